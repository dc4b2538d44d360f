#include "dicom/documents/presentation_state.h"

#include <charconv>

#include "dicom/factory.h"

namespace station {
namespace {

const DicomClass<TZRDicomPS> presentation_state{"1.2.840.10008.5.1.4.1.1.11.1"};

constexpr DcmTagKey kReferencedSeries{0x0008, 0x1115};
constexpr DcmTagKey kReferencedImages{0x0008, 0x1140};

std::vector<int> FramesOf(const TDicomInfo& image) {
  std::vector<int> frames;
  for (const std::string& text : image.GetTagStrArray({0x0008, 0x1160})) {
    int& frame = frames.emplace_back(0);  // stays for what is no number
    std::from_chars(text.data(), text.data() + text.size(), frame);
  }
  return frames;
}

}  // namespace

std::vector<TImageReferenceInfo> TZRPSAttribute::ImageReferences() const {
  std::vector<TImageReferenceInfo> references;
  const std::string study_uid = GetTagStr({0x0020, 0x000D});
  for (std::uint32_t i = 0; DcmItem* series_item = GetTagSQ(kReferencedSeries, i); ++i) {
    const TDicomInfo series(File(), series_item);
    for (std::uint32_t j = 0; DcmItem* image_item = series.GetTagSQ(kReferencedImages, j); ++j) {
      const TDicomInfo image(File(), image_item);
      references.push_back({.StudyUID = study_uid,
                            .SeriesUID = series.GetTagStr({0x0020, 0x000E}),
                            .SOPClassUID = image.GetTagStr({0x0008, 0x1150}),
                            .SOPInstanceUID = image.GetTagStr({0x0008, 0x1155}),
                            .Frames = FramesOf(image)});
    }
  }
  return references;
}

}  // namespace station
