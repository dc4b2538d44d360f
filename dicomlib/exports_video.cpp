#include <algorithm>
#include <vector>

#include "dcmtk/dcmdata/dcpxitem.h"
#include "dcmtk/dcmdata/dctk.h"
#include "dicomlib/byte_source.h"
#include "dicomlib/data_object.h"
#include "dicomlib/frames.h"
#include "quennic/pixels.h"

using namespace quennic;

namespace {

// Long videos come in several fragments, which follow the offset table. None of what is no video.
std::vector<DcmPixelItem*> fragments_of(DataObject& object) {
  Dataset& dataset = object.dataset();
  DcmPixelSequence* const sequence = GetPixelSequence(dataset.find(DCM_PixelData));
  std::vector<DcmPixelItem*> fragments;
  if (!sequence || RowOf(dataset.pixel_syntax()).codec != FrameCodec::kVideo) return fragments;
  DcmObject* item = sequence->nextInContainer(nullptr);
  while (item && (item = sequence->nextInContainer(item)))
    fragments.push_back(static_cast<DcmPixelItem*>(item));
  return fragments;
}

}  // namespace

bool DCMDescribeVideo(_DcmFileFormatHnd* object, QuennicVideo* video) {
  if (!video) return false;
  *video = {};
  return call(
      false,
      [&](DataObject& asked) {
        const std::vector<DcmPixelItem*> fragments = fragments_of(asked);
        if (fragments.empty()) return false;
        for (DcmPixelItem* fragment : fragments) video->length += fragment->getLengthField();
        const StoredValue first = StoredValue::of(*fragments[0]);
        if (!first.source) return true;
        std::ranges::copy(first.source->identity(), video->identity);
        video->identity[3] = first.position;
        return true;
      },
      object);
}

uint64_t DCMReadVideo(_DcmFileFormatHnd* object, uint64_t position, void* buffer, uint64_t length) {
  if (!buffer) return 0;
  return call(
      std::uint64_t{0},
      [&](DataObject& read) {
        std::span rest(static_cast<std::uint8_t*>(buffer), length);
        for (DcmPixelItem* fragment : fragments_of(read)) {
          const std::uint64_t size = fragment->getLengthField();
          if (position < size) {
            const auto part = rest.first(std::min<std::uint64_t>(rest.size(), size - position));
            ReadValue(*fragment, position, part);
            rest = rest.subspan(part.size());
          }
          position -= std::min(position, size);
        }
        return length - rest.size();
      },
      object);
}
