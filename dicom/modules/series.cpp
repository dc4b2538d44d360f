#include "dicom/modules/series.h"

namespace station {

int TZRSeriesAttribute::SeriesNumber() const {
  return TagExists(kSeriesNumber) ? GetTagIS(kSeriesNumber) : 1;
}

void TZRSeriesAttribute::CopyDBAttribute(const TZRSeriesAttribute& source) {
  SeriesInstanceUID = source.SeriesInstanceUID;
  SetSeriesNumber(source.SeriesNumber());
  Laterality = source.Laterality;
  SeriesDescription = source.SeriesDescription;
  BodyPartExamined = source.BodyPartExamined;
  Modality = source.Modality;
  SeriesDate = source.SeriesDate;
  SeriesTime = source.SeriesTime;
}

void TZRSeriesObjectAttribute::SetSOPInstanceUID(const std::string& uid) {
  SetTagStr({0x0008, 0x0018}, uid);
  SetMetaInfoTagStr({0x0002, 0x0003}, uid);
}

double TZRSeriesObjectAttribute::LossyImageCompressionRatio() {
  double ratio = GetTagFloat(kRatio);
  if (ratio == 0) {
    DCMSetCompRatio(File()->Handle(), /*new_identity=*/false);
    ratio = GetTagFloat(kRatio);
    if (ratio != 0) File()->SetModified();
  }
  return ratio;
}

void TZRSeriesObjectAttribute::SetFileName(std::string name) {
  if (!name.empty() && name.front() != '\\') name.insert(0, 1, '\\');
  file_name_ = std::move(name);
}

void TZRSeriesObjectAttribute::CopyDBAttribute(const TZRSeriesObjectAttribute& source) {
  UTCOffset = source.UTCOffset;
  SOPClassUID = source.SOPClassUID;
  SetSOPInstanceUID(source.SOPInstanceUID());
  SeriesInstanceUID = source.SeriesInstanceUID;
  // Without numbers the station makes one; 0 would be one already.
  for (const DcmTagKey tag : {DcmTagKey{0x0020, 0x0013}, DcmTagKey{0x0020, 0x0012}}) {
    const std::string number = source.GetTagStr(tag);
    if (!number.empty() && number != GetTagStr(tag)) SetTagStr(tag, number);
  }
  SetFileName(source.FileName());
  VolumeID = source.VolumeID;
  InstanceCreationDate = source.InstanceCreationDate;
  InstanceCreationTime = source.InstanceCreationTime;
  // An object that doesn't tell this has the time at which a station has stored it, and says so.
  constexpr DcmTagKey kInstanceCoercionDateTime{0x0008, 0x0015};
  Text(this, kInstanceCoercionDateTime, {.optional = true}) =
      source.GetTagStr(kInstanceCoercionDateTime);
  InstanceCreatorUID = source.InstanceCreatorUID;
  AcquisitionDateTime = source.AcquisitionDateTime;
  ContentDate = source.ContentDate;
  ContentTime = source.ContentTime;
  // The texts that are here come along, unless that set lacks one of their characters.
  if (const std::string set = source.SpecificCharacterSet(); set != SpecificCharacterSet()) {
    DCMConvertToCharacterSet(File()->Handle(), set.c_str());
    File()->SetModified({0x0008, 0x0005});
  }
  // The database keeps whole numbers only.
  if (const double ratio = source.GetTagFloat(kRatio); ratio > 0 && GetTagFloat(kRatio) == 0) {
    SetTagFloatArray(kRatio, {ratio});
  }
}

}  // namespace station
