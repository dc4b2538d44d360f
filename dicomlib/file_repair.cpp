#include "dicomlib/file_repair.h"

#include <vector>

#include "dcmtk/dcmdata/dcpxitem.h"
#include "dcmtk/dcmdata/dctk.h"
#include "dicomlib/byte_source.h"
#include "dicomlib/frames.h"

namespace quennic {
namespace {

bool is_incomplete(DcmElement& element) {
  const StoredValue stored = StoredValue::of(element);
  return stored.source ? element.getLengthField() > stored.available()
                       : element.transferState() != ERW_ready;
}

// Cuts a value down to the part that its source holds.
void shorten(DcmElement& element, E_ByteOrder order) {
  const auto available = static_cast<Uint32>(StoredValue::of(element).available());
  element.createValueFromTempFile(element.getInputStream()->clone(), available & ~1u, order);
}

bool settle_fragments(DcmPixelSequence& fragments, const DcmXfer& syntax) {
  DcmPixelItem* last = nullptr;
  if (fragments.card() == 0 || fragments.getItem(last, fragments.card() - 1).bad()) return true;
  if (!is_incomplete(*last)) return false;
  if (StoredValue::of(*last).source) {
    shorten(*last, syntax.getPixelDataByteOrder());
  } else {
    fragments.remove(last);
    delete last;
  }
  return true;
}

// Values that deserve it are short; sequences and pixels are left alone.
constexpr Uint32 kLongestRestored = 64 * 1024;

// An element as a dataset with implicit representations holds it.
void append_implicit(DcmElement& element, std::vector<std::uint8_t>& stream) {
  Uint8* bytes = nullptr;
  if (element.getUint8Array(bytes).bad()) return;
  const Uint32 length = bytes ? element.getLengthField() : 0;
  for (const std::uint32_t number :
       {element.getGTag() | std::uint32_t{element.getETag()} << 16, std::uint32_t{length}})
    for (int shift = 0; shift < 32; shift += 8)
      stream.push_back(static_cast<std::uint8_t>(number >> shift));
  stream.insert(stream.end(), bytes, bytes + length);
}

}  // namespace

bool settle_last_element(DcmItem& item, const DcmXfer& syntax) {
  bool was_missing = false;
  std::vector<DcmElement*> incomplete;
  for (DcmObject* object = item.nextInContainer(nullptr); object;
       object = item.nextInContainer(object)) {
    auto& element = static_cast<DcmElement&>(*object);
    if (DcmPixelSequence* fragments = GetPixelSequence(&element)) {
      was_missing |= settle_fragments(*fragments, syntax);
    } else if (auto* sequence = dynamic_cast<DcmSequenceOfItems*>(object)) {
      if (sequence->transferState() == ERW_ready) continue;
      was_missing = true;
      if (sequence->card() > 0)
        settle_last_element(*sequence->getItem(sequence->card() - 1), syntax);
    } else if (is_incomplete(element)) {
      incomplete.push_back(&element);
    }
  }
  for (DcmElement* element : incomplete) {
    was_missing |= element->getTag() != DCM_DataSetTrailingPadding;
    if (StoredValue::of(*element).source && StoredValue::of(*element).available() > 1)
      shorten(*element, element->getTag() == DCM_PixelData ? syntax.getPixelDataByteOrder()
                                                           : syntax.getByteOrder());
    else
      delete item.remove(element);
  }
  return was_missing;
}

void restore_representations(DcmItem& item) {
  std::vector<std::uint8_t> stream;
  for (DcmObject* object = item.nextInContainer(nullptr); object;
       object = item.nextInContainer(object)) {
    if (object->ident() == EVR_SQ) {
      for (DcmObject* nested = object->nextInContainer(nullptr); nested;
           nested = object->nextInContainer(nested))
        restore_representations(static_cast<DcmItem&>(*nested));
    } else if (object->getVR() == EVR_UN && object->getGTag() % 2 == 0 &&
               object->getLength() <= kLongestRestored && object->getTag() != DCM_PixelData &&
               !DcmTag(DcmTagKey(object->getTag())).isUnknownVR()) {
      append_implicit(static_cast<DcmElement&>(*object), stream);
    }
  }
  if (stream.empty()) return;

  // DCMTK gives them the right class when it reads them from there.
  DcmDataset restored;
  SourceStream source(ByteSource::of(std::move(stream)));
  restored.transferInit();
  restored.read(source, EXS_LittleEndianImplicit, EGL_noChange, kLongestRestored);
  restored.transferEnd();
  while (DcmElement* element = restored.remove(0ul)) item.insert(element, OFTrue);
}

}  // namespace quennic
