#include "imaging/stored_grays.h"

#include <utility>

#include "imaging/modality_map.h"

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
  if (IsNegative(frame, presentation)) std::swap(Black, White);
  // Padding isn't shown, whatever its value.
  if (!frame.Padding || White < frame.Padding->first || White > frame.Padding->second) return;
  const std::int32_t next = White > Black ? frame.Padding->first - 1 : frame.Padding->second + 1;
  if (next >= frame.MinStored() && next <= frame.MaxStored()) White = next;
}

std::uint16_t StoredGrays::At(std::uint16_t gray) const {
  return static_cast<std::uint16_t>(Black + (std::int64_t(White) - Black) * gray / 0xFFFF);
}

}  // namespace station
