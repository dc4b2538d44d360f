#include "dicom/image/ultrasound.h"

#include "dicom/factory.h"

namespace station {
namespace {

const DicomClass<TZRDicomUSImage> ultrasound{
    "1.2.840.10008.5.1.4.1.1.3",
    "1.2.840.10008.5.1.4.1.1.3.1",
    "1.2.840.10008.5.1.4.1.1.6",
    "1.2.840.10008.5.1.4.1.1.6.1",
};

}  // namespace

std::vector<TZRUSRegionCalibration> TZRDicomUSImage::Regions() const {
  std::vector<TZRUSRegionCalibration> regions;
  for (DcmItem* item : DicomInfo().ListTagSQ({0x0018, 0x6011})) {
    const TDicomInfo region(File(), item);
    regions.push_back({.RegionLocationMinX0 = region.GetTagUint32({0x0018, 0x6018}),
                       .RegionLocationMinY0 = region.GetTagUint32({0x0018, 0x601A}),
                       .RegionLocationMaxX1 = region.GetTagUint32({0x0018, 0x601C}),
                       .RegionLocationMaxY1 = region.GetTagUint32({0x0018, 0x601E}),
                       .PhysicalUnitsXDirection = region.GetTagUint16({0x0018, 0x6024}),
                       .PhysicalUnitsYDirection = region.GetTagUint16({0x0018, 0x6026}),
                       .PhysicalDeltaX = region.GetTagFloat({0x0018, 0x602C}),
                       .PhysicalDeltaY = region.GetTagFloat({0x0018, 0x602E}),
                       .RegionSpatialFormat = region.GetTagUint16({0x0018, 0x6012}),
                       .RegionDataType = region.GetTagUint16({0x0018, 0x6014}),
                       .RegionFlags = region.GetTagUint32({0x0018, 0x6016})});
  }
  return regions;
}

}  // namespace station
