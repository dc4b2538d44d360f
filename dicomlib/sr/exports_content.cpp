#include <algorithm>
#include <cstring>

#include "dicomlib/sr/buffers.h"
#include "dicomlib/sr/report.h"
#include "quennic/report_content.h"

using namespace quennic;

namespace {

using Tree = ContentTree;
using Item = DSRContentItem;
using List = DSRSOPInstanceReferenceList;

std::string given(const char* text) {
  return text ? text : "";
}

// Changes of the tree and moves of its cursor result in an ID.
template <class Move>
std::uint64_t move(TSRDocumentTree* tree, Move apply) {
  return call(
      std::uint64_t{0}, [&](Tree& moved) { return std::uint64_t{apply(moved)}; }, tree);
}

template <class R, class Ask>
R ask(TZRContentItem* item, R empty, Ask ask) {
  return call(
      empty, [&](ContentItem& asked) { return R{ask(*asked.value)}; }, item);
}

// Takes a value out of an item with one of DCMTK's getters and copies it when it is there.
template <class Value, class Copy>
bool get(TZRContentItem* item, OFCondition (Item::*getter)(Value&) const, Copy copy) {
  return ask(item, false, [&](Item& asked) {
    Value value;
    const bool found = (asked.*getter)(value).good();
    if (found) copy(value);
    return found;
  });
}

enum class Check { Whole, Presence };

// Sets a value with one of DCMTK's setters.
template <class Value>
bool set(TZRContentItem* item, OFCondition (Item::*setter)(const Value&, OFBool),
         const Value& value, Check check = Check::Whole) {
  return ask(item, false,
             [&](Item& changed) { return (changed.*setter)(value, check == Check::Whole).good(); });
}

DSRCodedEntryValue code(const char* value, const char* scheme, const char* meaning) {
  return {given(value), given(scheme), given(meaning)};
}

void copy_code(const DSRCodedEntryValue& code, char* value, char* scheme, char* meaning) {
  copy_text(code.getCodeValue(), value);
  copy_text(code.getCodingSchemeDesignator(), scheme);
  copy_text(code.getCodeMeaning(), meaning);
}

// Whether an item has this code already, as far as callers see it. Then it has to stay: they don't
// see where it comes from, of which version, say.
bool is_same(const DSRCodedEntryValue* code, const char* value, const char* scheme,
             const char* meaning) {
  const auto is_seen_as = [](const OFString& stored, const char* text) {
    return beginning(stored, kBufferSize - 1) == given(text);
  };
  return code && !code->isEmpty() && is_seen_as(code->getCodeValue(), value) &&
         is_seen_as(code->getCodingSchemeDesignator(), scheme) &&
         is_seen_as(code->getCodeMeaning(), meaning);
}

// References are only checked for presence: they may lead to kinds of objects that DCMTK does not
// know, and real UIDs break the rules for UIDs.
template <class Reference>
Reference reference(const char* sop_class_uid, const char* sop_instance_uid) {
  return {given(sop_class_uid), given(sop_instance_uid), OFFalse};
}

void copy_reference(const DSRCompositeReferenceValue& reference, char* sop_class_uid,
                    char* sop_instance_uid) {
  copy_text(reference.getSOPClassUID(), sop_class_uid);
  copy_text(reference.getSOPInstanceUID(), sop_instance_uid);
}

// Whatever else their references tell.
bool is_same_object(const DSRCompositeReferenceValue& one,
                    const DSRCompositeReferenceValue& other) {
  return !one.isEmpty() && one == other;
}

bool set_state(DSRImageReferenceValue& image, const char* sop_class_uid,
               const char* sop_instance_uid) {
  const auto state = reference<DSRCompositeReferenceValue>(sop_class_uid, sop_instance_uid);
  return image.setPresentationState(state, OFFalse).good();
}

void add_frames(DSRImageReferenceValue& image, const std::int32_t* frames, std::int32_t count) {
  for (std::int32_t i = 0; frames && i < count; ++i) image.getFrameList().addOnlyNewItem(frames[i]);
}

void copy_frames(const DSRImageReferenceValue& image, std::int32_t* frames) {
  OFVector<Sint32> numbers;
  image.getFrameList().getItems(numbers);
  if (frames) std::copy(numbers.begin(), numbers.end(), frames);
}

void copy_uid(TSRSOPInstanceReferenceList* list, const OFString& (List::*getter)(OFString&) const,
              char* buffer) {
  call(
      false,
      [&](List& asked) {
        OFString uid;
        if (!(asked.*getter)(uid).empty()) copy_text(uid, buffer);
        return true;
      },
      list);
}

}  // namespace

uint64_t TSRDocumentTree_addContentItem(TSRDocumentTree* tree, int32_t relationship,
                                        int32_t content_type, int32_t add_mode) {
  return move(tree, [&](Tree& changed) {
    return changed.addContentItem(static_cast<DSRTypes::E_RelationshipType>(relationship),
                                  static_cast<DSRTypes::E_ValueType>(content_type),
                                  static_cast<DSRTypes::E_AddMode>(add_mode));
  });
}

uint64_t TSRDocumentTree_addByReferenceRelationship(TSRDocumentTree* tree, int32_t relationship,
                                                    uint64_t target_id) {
  return move(tree, [&](Tree& changed) {
    return changed.addByReferenceRelationship(
        static_cast<DSRTypes::E_RelationshipType>(relationship), target_id);
  });
}

uint64_t TSRDocumentTree_removeCurrentContentItem(TSRDocumentTree* tree) {
  return move(tree, [](Tree& t) { return t.removeCurrentContentItem(); });
}

void TSRDocumentTree_removeSignatures(TSRDocumentTree* tree) {
  if (tree) open(*tree).removeSignatures();
}

void TSRDocumentTree_unmarkAllContentItems(TSRDocumentTree* tree) {
  if (tree) open(*tree).unmarkAllContentItems();
}

uint64_t TSRDocumentTree_goToNode(TSRDocumentTree* tree, uint64_t id, bool from_root) {
  return move(tree, [&](Tree& t) { return t.gotoNode(id, from_root); });
}

uint64_t TSRDocumentTree_goToRoot(TSRDocumentTree* tree) {
  return move(tree, [](Tree& t) { return t.gotoRoot(); });
}

uint64_t TSRDocumentTree_goToPrevious(TSRDocumentTree* tree) {
  return move(tree, [](Tree& t) { return t.gotoPrevious(); });
}

uint64_t TSRDocumentTree_goToNext(TSRDocumentTree* tree) {
  return move(tree, [](Tree& t) { return t.gotoNext(); });
}

uint64_t TSRDocumentTree_goUp(TSRDocumentTree* tree) {
  return move(tree, [](Tree& t) { return t.goUp(); });
}

uint64_t TSRDocumentTree_goDown(TSRDocumentTree* tree) {
  return move(tree, [](Tree& t) { return t.goDown(); });
}

uint64_t TSRDocumentTree_iterate(TSRDocumentTree* tree) {
  return move(tree, [](Tree& t) { return t.iterate(); });
}

uint64_t TSRDocumentTree_getNodeID(TSRDocumentTree* tree) {
  return move(tree, [](Tree& t) { return t.getNodeID(); });
}

uint32_t TSRDocumentTree_getCurrentLevel(TSRDocumentTree* tree) {
  return static_cast<std::uint32_t>(move(tree, [](Tree& t) { return t.getLevel(); }));
}

bool TSRDocumentTree_isValidNode(TSRDocumentTree* tree) {
  return tree && open(*tree).isCursorValid();
}

bool TSRDocumentTree_isEmpty(TSRDocumentTree* tree) {
  return !tree || open(*tree).isEmpty();
}

TZRContentItem* TSRDocumentTree_getCurrentContentItem(TSRDocumentTree* tree) {
  return tree ? reinterpret_cast<TZRContentItem*>(&open(*tree).currentItem()) : nullptr;
}

int32_t TZRContentItem_getValueType(TZRContentItem* item) {
  return ask(item, std::int32_t{QUENNIC_CONTENT_NONE},
             [](Item& asked) { return asked.getValueType(); });
}

int32_t TZRContentItem_getRelationshipType(TZRContentItem* item) {
  return ask(item, std::int32_t{QUENNIC_RELATIONSHIP_NONE},
             [](Item& asked) { return asked.getRelationshipType(); });
}

bool TZRContentItem_getConceptName(TZRContentItem* item, char* code_value, char* coding_scheme,
                                   char* code_meaning) {
  return get<DSRCodedEntryValue>(item, &Item::getConceptName, [&](const auto& name) {
    copy_code(name, code_value, coding_scheme, code_meaning);
  });
}

bool TZRContentItem_setConceptName(TZRContentItem* item, const char* code_value,
                                   const char* coding_scheme, const char* code_meaning) {
  const DSRCodedEntryValue name = code(code_value, coding_scheme, code_meaning);
  // What can't be a code is empty by now, and would only take away the name that is there.
  const bool is_lost = name.isEmpty() && !(given(code_value) + given(code_meaning)).empty();
  return ask(item, false, [&](Item& named) {
    return is_same(named.getConceptNamePtr(), code_value, coding_scheme, code_meaning) ||
           (!is_lost && named.setConceptName(name).good());
  });
}

bool TZRContentItem_getObservationDateTime(TZRContentItem* item, char* date_time) {
  return ask(item, false, [&](Item& asked) {
    copy_text(asked.getObservationDateTime(), date_time);
    return true;
  });
}

bool TZRContentItem_setObservationDateTime(TZRContentItem* item, const char* date_time) {
  return set(item, &Item::setObservationDateTime, given(date_time));
}

uint32_t TZRContentItem_getStringLength(TZRContentItem* item) {
  return ask(item, std::uint32_t{0},
             [](Item& asked) { return static_cast<std::uint32_t>(asked.getStringValue().size()); });
}

bool TZRContentItem_getStringValue(TZRContentItem* item, char* text) {
  if (!text) return false;
  return ask(item, false, [&](Item& asked) {
    std::strcpy(text, asked.getStringValue().c_str());
    return true;
  });
}

bool TZRContentItem_setStringValue(TZRContentItem* item, const char* text) {
  std::string value = given(text);
  // Other stations refuse a report with control characters, which word processors have at line
  // breaks and in words that may be parted, or with a text of blanks alone, since those at the end
  // of a text don't count.
  std::ranges::replace(value, '\v', '\n');
  std::erase_if(value, [](unsigned char c) {
    return c == 0x7F || (c < ' ' && !std::strchr("\t\n\f\r\x1B", c));
  });
  const bool is_blank = !value.empty() && value.find_first_not_of(' ') == value.npos;
  if (is_blank && TZRContentItem_getValueType(item) == QUENNIC_CONTENT_TEXT) value += '\n';
  return set(item, &Item::setStringValue, value);
}

bool TZRContentItem_getCodeValue(TZRContentItem* item, char* code_value, char* coding_scheme,
                                 char* code_meaning) {
  return get<DSRCodedEntryValue>(item, &Item::getCodeValue, [&](const auto& value) {
    copy_code(value, code_value, coding_scheme, code_meaning);
  });
}

bool TZRContentItem_setCodeValue(TZRContentItem* item, const char* code_value,
                                 const char* coding_scheme, const char* code_meaning) {
  return ask(item, false, [&](Item& changed) {
    return is_same(changed.getCodeValuePtr(), code_value, coding_scheme, code_meaning) ||
           changed.setCodeValue(code(code_value, coding_scheme, code_meaning)).good();
  });
}

bool TZRContentItem_getNumericValue(TZRContentItem* item, char* number, char* unit_code,
                                    char* unit_scheme, char* unit_meaning) {
  return get<DSRNumericMeasurementValue>(item, &Item::getNumericValue, [&](const auto& value) {
    copy_text(value.getNumericValue(), number);
    copy_code(value.getMeasurementUnit(), unit_code, unit_scheme, unit_meaning);
  });
}

bool TZRContentItem_setNumericValue(TZRContentItem* item, const char* number, const char* unit_code,
                                    const char* unit_scheme, const char* unit_meaning) {
  return ask(item, false, [&](Item& changed) {
    const DSRNumericMeasurementValue* const now = changed.getNumericValuePtr();
    if (!now) return false;
    const DSRCodedEntryValue& unit = now->getMeasurementUnit();
    const bool has_unit = is_same(&unit, unit_code, unit_scheme, unit_meaning);
    // Some tell why they have no number.
    if (now->isComplete() && now->getNumericValue() == given(number) &&
        (has_unit || given(number).empty()))
      return true;
    const DSRNumericMeasurementValue value(
        given(number), has_unit ? unit : code(unit_code, unit_scheme, unit_meaning));
    return changed.setNumericValue(value).good();
  });
}

bool TZRContentItem_getCompositeReferenceValue(TZRContentItem* item, char* sop_class_uid,
                                               char* sop_instance_uid) {
  return get<DSRCompositeReferenceValue>(
      item, &Item::getCompositeReference,
      [&](const auto& value) { copy_reference(value, sop_class_uid, sop_instance_uid); });
}

bool TZRContentItem_setCompositeReferenceValue(TZRContentItem* item, const char* sop_class_uid,
                                               const char* sop_instance_uid) {
  return set(item, &Item::setCompositeReference,
             reference<DSRCompositeReferenceValue>(sop_class_uid, sop_instance_uid),
             Check::Presence);
}

bool TZRContentItem_getWaveformReferenceValue(TZRContentItem* item, char* sop_class_uid,
                                              char* sop_instance_uid) {
  return get<DSRWaveformReferenceValue>(item, &Item::getWaveformReference, [&](const auto& value) {
    copy_reference(value, sop_class_uid, sop_instance_uid);
  });
}

bool TZRContentItem_setWaveformReferenceValue(TZRContentItem* item, const char* sop_class_uid,
                                              const char* sop_instance_uid) {
  const auto waveform = reference<DSRWaveformReferenceValue>(sop_class_uid, sop_instance_uid);
  return ask(item, false, [&](Item& changed) {
    const DSRWaveformReferenceValue* const now = changed.getWaveformReferencePtr();
    return (now && is_same_object(*now, waveform)) ||  // whose channels stay
           changed.setWaveformReference(waveform, OFFalse).good();
  });
}

bool TZRContentItem_getImageReferenceValue(TZRContentItem* item, char* sop_class_uid,
                                           char* sop_instance_uid) {
  return TZRContentItem_getImagePSFrameReferenceValue(item, sop_class_uid, sop_instance_uid,
                                                      nullptr, nullptr, nullptr);
}

bool TZRContentItem_setImageReferenceValue(TZRContentItem* item, const char* sop_class_uid,
                                           const char* sop_instance_uid) {
  return TZRContentItem_setImagePSFrameReferenceValue(item, sop_class_uid, sop_instance_uid,
                                                      nullptr, nullptr, nullptr, 0);
}

bool TZRContentItem_getImagePSReferenceValue(TZRContentItem* item, char* sop_class_uid,
                                             char* sop_instance_uid, char* ps_sop_class_uid,
                                             char* ps_sop_instance_uid) {
  return TZRContentItem_getImagePSFrameReferenceValue(
      item, sop_class_uid, sop_instance_uid, ps_sop_class_uid, ps_sop_instance_uid, nullptr);
}

bool TZRContentItem_setImagePSReferenceValue(TZRContentItem* item, const char* sop_class_uid,
                                             const char* sop_instance_uid,
                                             const char* ps_sop_class_uid,
                                             const char* ps_sop_instance_uid) {
  return TZRContentItem_setImagePSFrameReferenceValue(
      item, sop_class_uid, sop_instance_uid, ps_sop_class_uid, ps_sop_instance_uid, nullptr, 0);
}

bool TZRContentItem_getImagePSFrameReferenceValue(TZRContentItem* item, char* sop_class_uid,
                                                  char* sop_instance_uid, char* ps_sop_class_uid,
                                                  char* ps_sop_instance_uid, int32_t* frames) {
  return get<DSRImageReferenceValue>(item, &Item::getImageReference, [&](const auto& image) {
    copy_reference(image, sop_class_uid, sop_instance_uid);
    const DSRCompositeReferenceValue& state = image.getPresentationState();
    if (!state.getSOPInstanceUID().empty())
      copy_reference(state, ps_sop_class_uid, ps_sop_instance_uid);
    copy_frames(image, frames);
  });
}

bool TZRContentItem_setImagePSFrameReferenceValue(TZRContentItem* item, const char* sop_class_uid,
                                                  const char* sop_instance_uid,
                                                  const char* ps_sop_class_uid,
                                                  const char* ps_sop_instance_uid,
                                                  const int32_t* frames, int32_t count) {
  auto image = reference<DSRImageReferenceValue>(sop_class_uid, sop_instance_uid);
  set_state(image, ps_sop_class_uid, ps_sop_instance_uid);
  add_frames(image, frames, count);
  return ask(item, false, [&](Item& changed) {
    DSRImageReferenceValue* const now = changed.getImageReferencePtr();
    if (now && is_same_object(*now, image)) {
      if (image.getFrameList().isEmpty()) image.getSegmentList() = now->getSegmentList();
      if (*now == image) return true;  // whose icon stays
    }
    return changed.setImageReference(image, OFFalse).good();
  });
}

bool TZRContentItem_setPSReferenceValue(TZRContentItem* item, const char* ps_sop_class_uid,
                                        const char* ps_sop_instance_uid) {
  return ask(item, false, [&](Item& changed) {
    DSRImageReferenceValue* image = changed.getImageReferencePtr();
    return image && set_state(*image, ps_sop_class_uid, ps_sop_instance_uid);
  });
}

bool TZRContentItem_setFrameReferenceValue(TZRContentItem* item, const int32_t* frames,
                                           int32_t count) {
  return ask(item, false, [&](Item& changed) {
    DSRImageReferenceValue* image = changed.getImageReferencePtr();
    if (image) add_frames(*image, frames, count);
    return image != nullptr;
  });
}

bool TZRContentItem_getFrameReferenceValue(TZRContentItem* item, int32_t* frames) {
  return get<DSRImageReferenceValue>(item, &Item::getImageReference,
                                     [&](const auto& image) { copy_frames(image, frames); });
}

uint32_t TZRContentItem_getNumberOfItems(TZRContentItem* item) {
  return ask(item, std::uint32_t{0}, [](Item& asked) {
    return static_cast<std::uint32_t>(asked.getImageReference().getFrameList().getNumberOfItems());
  });
}

uint32_t TZRContentItem_getSpatialCoordinateGraphicDataCount(TZRContentItem* item) {
  return ask(item, std::uint32_t{0}, [](Item& asked) {
    DSRSpatialCoordinatesValue* shape = asked.getSpatialCoordinatesPtr();
    return shape ? static_cast<std::uint32_t>(shape->getGraphicDataList().getNumberOfItems()) : 0;
  });
}

bool TZRContentItem_getSpatialCoordinateValue(TZRContentItem* item, int32_t* graphic_type,
                                              float* points) {
  return get<DSRSpatialCoordinatesValue>(item, &Item::getSpatialCoordinates, [&](auto& shape) {
    if (graphic_type) *graphic_type = shape.getGraphicType();
    OFVector<DSRGraphicDataItem> stored;
    shape.getGraphicDataList().getItems(stored);
    for (const DSRGraphicDataItem& point : stored) {
      if (!points) return;
      *points++ = point.Column;
      *points++ = point.Row;
    }
  });
}

uint64_t TZRContentItem_getReferencedNodeID(TZRContentItem* item) {
  return ask(item, std::uint64_t{0}, [](Item& asked) { return asked.getReferencedNodeID(); });
}

bool TZRContentItem_getReferencedContentItem(TZRContentItem* item, char* position) {
  return call(
      false,
      [&](ContentItem& asked) {
        copy_text(asked.tree->positionOf(asked.value->getReferencedNodeID()), position);
        return true;
      },
      item);
}

bool TSRSOPInstanceReferenceList_addItem(TSRSOPInstanceReferenceList* list,
                                         const char* study_instance_uid,
                                         const char* series_instance_uid, const char* sop_class_uid,
                                         const char* sop_instance_uid) {
  return call(
      false,
      [&](List& changed) {
        return changed.addItem(given(study_instance_uid), given(series_instance_uid),
                               given(sop_class_uid), given(sop_instance_uid), OFFalse);
      },
      list);
}

bool TSRSOPInstanceReferenceList_removeItem(TSRSOPInstanceReferenceList* list) {
  return call(
      false, [](List& changed) { return changed.removeItem(); }, list);
}

bool TSRSOPInstanceReferenceList_empty(TSRSOPInstanceReferenceList* list) {
  return !list || open(*list).isEmpty();
}

bool TSRSOPInstanceReferenceList_gotoFirstItem(TSRSOPInstanceReferenceList* list) {
  return call(
      false, [](List& moved) { return moved.gotoFirstItem(); }, list);
}

bool TSRSOPInstanceReferenceList_gotoNextItem(TSRSOPInstanceReferenceList* list) {
  return call(
      false, [](List& moved) { return moved.gotoNextItem(); }, list);
}

void TSRSOPInstanceReferenceList_getStudyInstanceUID(TSRSOPInstanceReferenceList* list, char* uid) {
  copy_uid(list, &List::getStudyInstanceUID, uid);
}
void TSRSOPInstanceReferenceList_getSeriesInstanceUID(TSRSOPInstanceReferenceList* list,
                                                      char* uid) {
  copy_uid(list, &List::getSeriesInstanceUID, uid);
}
void TSRSOPInstanceReferenceList_getSOPClassUID(TSRSOPInstanceReferenceList* list, char* uid) {
  copy_uid(list, &List::getSOPClassUID, uid);
}
void TSRSOPInstanceReferenceList_getSOPInstanceUID(TSRSOPInstanceReferenceList* list, char* uid) {
  copy_uid(list, &List::getSOPInstanceUID, uid);
}
