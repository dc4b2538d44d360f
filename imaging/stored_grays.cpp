#include "imaging/stored_grays.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "imaging/modality_map.h"
#include "imaging/pvalue_palette.h"

namespace station {
namespace {

bool Falls(const TLUTSequence& table) {
  return table.HasData() && table.Entries().back() < table.Entries().front();
}

}  // namespace

bool IsNegative(const ImageFrame& frame, const Presentation& presentation) {
  const ModalityMap modality(frame);
  const TLUTSequence& presentation_lut =
      presentation.PresentationLUT.HasData() ? presentation.PresentationLUT : frame.PresentationLUT;
  return (modality(frame.MinStored()) > modality(frame.MaxStored())) ^ presentation.Inverse ^
         Falls(presentation.VOILUT) ^ Falls(presentation_lut);
}

StoredGrays::StoredGrays(const ImageFrame& frame, const Presentation& presentation)
    : Black(frame.MinStored()), White(frame.MaxStored()) {
  const bool is_negative = IsNegative(frame, presentation);
  if (is_negative) std::swap(Black, White);

  Presentation shown = presentation;
  if (!shown.VOILUT.HasData()) ValidateVOILUT(frame, shown);
  const ValueRange window = ShownRange(frame, shown);
  const ModalityMap modality(frame);
  const auto stored = [&](double value) {
    return std::clamp<double>(modality.Stored(value), frame.MinStored(), frame.MaxStored());
  };
  std::tie(darkest_, brightest_) = std::minmax({stored(window.Min), stored(window.Max)});
  if (is_negative) std::swap(darkest_, brightest_);

  // Padding isn't shown, whatever its value.
  if (!frame.Padding || White < frame.Padding->first || White > frame.Padding->second) return;
  const std::int32_t next = White > Black ? frame.Padding->first - 1 : frame.Padding->second + 1;
  if (next >= frame.MinStored() && next <= frame.MaxStored()) White = next;
}

std::uint16_t StoredGrays::At(std::uint16_t gray) const {
  if (gray == 0 || gray == 0xFFFF) return static_cast<std::uint16_t>(gray ? White : Black);
  const double value = darkest_ + (brightest_ - darkest_) * gray / 0xFFFF;
  return static_cast<std::uint16_t>(static_cast<std::int32_t>(value));
}

}  // namespace station
