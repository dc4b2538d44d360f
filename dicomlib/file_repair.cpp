#include "dicomlib/file_repair.h"

#include <set>
#include <span>
#include <string>
#include <string_view>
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

constexpr Uint32 kModerate = 64 * 1024;

// Elements as a dataset with implicit representations holds them.
class ImplicitStream {
 public:
  void append(DcmElement& element) {
    Uint8* bytes = nullptr;
    if (element.getUint8Array(bytes).bad()) return;
    DcmTag tag(element.getTag());
    if (const char* const creator = tag.getPrivateCreator())
      append_creator({tag.getGroup(), static_cast<Uint16>(tag.getElement() >> 8)}, creator);
    const std::size_t length = bytes ? element.getLengthField() : 0;
    append(tag, {reinterpret_cast<const char*>(bytes), length});
  }

  std::vector<std::uint8_t> bytes;
  unsigned long elements = 0;

 private:
  // By which private elements are known. The dataset names it before them, once.
  void append_creator(const DcmTagKey& block, std::string name) {
    if (!blocks_.insert(block).second) return;
    if (name.size() % 2 == 1) name += ' ';
    append(block, name);
  }

  void append(const DcmTagKey& tag, std::string_view value) {
    for (const std::uint32_t number : {tag.getGroup() | std::uint32_t{tag.getElement()} << 16,
                                       static_cast<std::uint32_t>(value.size())})
      for (int shift = 0; shift < 32; shift += 8)
        bytes.push_back(static_cast<std::uint8_t>(number >> shift));
    bytes.insert(bytes.end(), value.begin(), value.end());
    ++elements;
  }

  std::set<DcmTagKey> blocks_;
};

// Whether the dictionary knows how to read the element. Long values deserve it where they were too
// long for their own representation, as texts and lists of points can be, and where they hold
// further elements. Pixels are left alone.
bool is_to_restore(DcmObject& element) {
  if (element.getVR() != EVR_UN || element.getTag() == DCM_PixelData) return false;
  DcmTag tag(element.getTag());
  const char* const creator = tag.getPrivateCreator();
  const DcmTag known =
      creator ? DcmTag(tag.getGroup(), tag.getElement(), creator) : DcmTag(DcmTagKey(tag));
  return !known.isUnknownVR() && (element.getLength() <= kModerate || known.getEVR() == EVR_SQ ||
                                  !known.getVR().usesExtendedLengthEncoding());
}

// Gives the elements their own representation. Changes nothing and returns false when the bytes of
// one don't fit the dictionary: some writers store a sequence so whose items name representations.
bool restore(DcmItem& item, std::span<DcmElement* const> elements) {
  ImplicitStream stream;
  for (DcmElement* element : elements) stream.append(*element);

  // DCMTK gives them the right class when it reads them from there.
  DcmDataset restored;
  SourceStream source(ByteSource::of(std::move(stream.bytes)));
  restored.transferInit();
  const OFCondition result =
      restored.read(source, EXS_LittleEndianImplicit, EGL_noChange, kModerate);
  restored.transferEnd();
  if (result.bad() || restored.card() != stream.elements) return false;
  while (DcmElement* element = restored.remove(0ul)) item.insert(element, OFTrue);
  return true;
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
  std::vector<DcmElement*> unknown;
  for (DcmObject* object = item.nextInContainer(nullptr); object;
       object = item.nextInContainer(object)) {
    if (object->ident() == EVR_SQ) {
      for (DcmObject* nested = object->nextInContainer(nullptr); nested;
           nested = object->nextInContainer(nested))
        restore_representations(static_cast<DcmItem&>(*nested));
    } else if (is_to_restore(*object)) {
      unknown.push_back(static_cast<DcmElement*>(object));
    }
  }
  if (unknown.empty() || restore(item, unknown)) return;
  for (DcmElement* element : unknown) restore(item, {&element, 1});
}

}  // namespace quennic
