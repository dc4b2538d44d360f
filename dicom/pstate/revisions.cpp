#include "dicom/pstate/revisions.h"

#include <algorithm>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "dicom/pstate/presentation_state.h"
#include "dicomlib/pstate/presentation_state.h"

namespace station {
namespace {

// Puts the elements of a private group in place of those that are there.
void CopyGroup(std::uint16_t group, ::DcmItem& source, ::DcmItem& target) {
  for (unsigned long i = target.card(); i-- > 0;) {
    if (target.getElement(i)->getGTag() == group) delete target.remove(i);
  }
  for (unsigned long i = 0; i < source.card(); ++i) {
    const ::DcmElement* element = source.getElement(i);
    if (element->getGTag() != group) continue;
    target.insert(static_cast<::DcmElement*>(element->clone()), /*replaceOld=*/true);
  }
}

// A step back restores how images look, not whose the state is, who made it and when.
bool IsRestored(const ::DcmElement& element) {
  const std::uint16_t number = element.getETag();
  switch (element.getGTag()) {
    case 0x0008:
      return number == 0x1115;  // images
    case 0x0018:
    case 0x0028:
      return true;
    case 0x0070:
      return number < 0x0082 || number > 0x0086;
    default:
      return element.getGTag() > 0x2000;
  }
}

std::vector<::DcmElement*> Elements(::DcmItem& item, bool (*is_wanted)(const ::DcmElement&)) {
  std::vector<::DcmElement*> elements;
  for (unsigned long i = 0; i < item.card(); ++i) {
    if (is_wanted(*item.getElement(i))) elements.push_back(item.getElement(i));
  }
  return elements;
}

// Without padding, which a text has or hasn't by whether it was read before. Nothing where the
// element is no text.
std::optional<std::string_view> TextOf(::DcmElement& element) {
  char* text = nullptr;
  std::uint32_t length = 0;
  if (!element.isaString() || element.getString(text, length).bad()) return {};
  const std::string_view value(text ? text : "", text ? length : 0);
  return value.substr(0, value.find_last_not_of(std::string_view(" \0", 2)) + 1);
}

// DCMTK's own comparison takes all texts of some representations for one.
bool IsSame(::DcmElement* a, ::DcmElement* b) {
  if (a->getTag() != b->getTag()) return false;
  auto* const items = dynamic_cast<::DcmSequenceOfItems*>(a);
  auto* const others = dynamic_cast<::DcmSequenceOfItems*>(b);
  if (items && others) {
    constexpr auto kAll = [](const ::DcmElement&) { return true; };
    if (items->card() != others->card()) return false;
    for (unsigned long i = 0; i < items->card(); ++i) {
      if (!std::ranges::equal(Elements(*items->getItem(i), kAll),
                              Elements(*others->getItem(i), kAll), IsSame)) {
        return false;
      }
    }
    return true;
  }
  if (const auto text = TextOf(*a), other = TextOf(*b); text && other) return text == other;
  const std::uint32_t length = a->getLengthField();
  if (items || others || length != b->getLengthField()) return false;
  std::vector<char> value(length), other(length);
  return length == 0 || (a->getPartialValue(value.data(), 0, length).good() &&
                         b->getPartialValue(other.data(), 0, length).good() && value == other);
}

bool LookAlike(::DcmItem& a, ::DcmItem& b) {
  return std::ranges::equal(Elements(a, IsRestored), Elements(b, IsRestored), IsSame);
}

// Names all that users can hide: layers, and marks by their layer and place.
template <class Visit>
void VisitMarks(quennic::TPresentationState& state, Visit visit) {
  for (quennic::DVPSGraphicLayer& layer : state.layers) {
    if (layer.getName()) visit(std::string(layer.getName()), layer.visible);
  }
  for (quennic::DVPSGraphicAnnotation& annotation : state.annotations) {
    const auto visit_mark = [&](const std::vector<float>& places, bool& visible) {
      std::string name = annotation.layer + '\n';
      for (const float place : places) name += std::to_string(place) + ' ';
      visit(name, visible);
    };
    for (quennic::DVPSGraphicObject& figure : annotation.figures) {
      std::vector<float> places;
      float x, y;
      for (std::uint32_t i = 0; figure.getPoint(i, x, y).good(); ++i) {
        places.insert(places.end(), {x, y});
      }
      visit_mark(places, figure.visible);
    }
    for (quennic::DVPSTextObject& text : annotation.texts) {
      const auto box = text.getBoundingBoxTLHC(), anchor = text.getAnchorPoint();
      visit_mark({box.x, box.y, anchor.x, anchor.y}, text.visible);
    }
  }
}

}  // namespace

void TZRDicomPSRevisionCache::Insert(TZRDicomPSRevision revision) {
  if (!revisions_.empty()) revisions_.resize(position_ + 1);
  revisions_.push_back(std::move(revision));
  if (revisions_.size() > std::max<std::size_t>(capacity_, 2)) {
    revisions_[2].IsSpatialOperation |= revisions_[1].IsSpatialOperation;  // one step undoes both
    revisions_.erase(revisions_.begin() + 1);
  }
  position_ = revisions_.size() - 1;
}

const TZRDicomPSRevision* TZRDicomPSRevisionCache::Peek(int step) const {
  const auto index = static_cast<std::ptrdiff_t>(position_) + step;
  return index >= 0 && index < std::ssize(revisions_) ? &revisions_[index] : nullptr;
}

bool TZRDicomPSRevisionCache::IsSpatial(int step) const {
  if (!Peek(step)) return false;
  // A way begins or ends at a revision whose own change it leaves alone: the older one.
  const auto [older, newer] = std::minmax({position_, position_ + step});
  return std::any_of(revisions_.begin() + older + 1, revisions_.begin() + newer + 1,
                     [](const auto& passed) { return passed.IsSpatialOperation; });
}

void TZRPSAttribute::SetupRevisionCache(std::size_t capacity) {
  if (revisions_) return;
  revisions_.emplace(capacity);
  CacheCurrentRevision({}, /*is_spatial_operation=*/false);
}

bool TZRPSAttribute::IsKept() const {
  const TZRDicomPSRevision* const current = revisions_->Peek(0);
  if (!current) return false;
  if (revisions_->Changes == File()->Changes) return true;
  // Who corrects the patient's name, say, leaves nothing to be undone.
  return !unwritten_ && current->TakesWindows == State()->takes_vois_from_images &&
         LookAlike(*DCMGetDICOMDataset(current->Data->Handle()), *Dataset());
}

void TZRPSAttribute::KeepLastChange() {
  CacheCurrentRevision("Edit", /*is_spatial_operation=*/true);  // which nobody said it isn't
}

void TZRPSAttribute::SetUpdateStart() {
  KeepLastChange();
  is_updating_ = true;
}

bool TZRPSAttribute::CacheCurrentRevision(const std::string& description,
                                          bool is_spatial_operation) {
  if (!revisions_) return false;
  if (!IsKept()) Write();
  if (IsKept()) {
    revisions_->Changes = File()->Changes;
    return false;
  }
  revisions_->Insert({std::make_shared<DicomFile>(DCMCopyFileFormat(File()->Handle())), description,
                      is_spatial_operation, State()->takes_vois_from_images});
  revisions_->Changes = File()->Changes;
  return true;
}

bool TZRPSAttribute::GotoRevision(int step) {
  CacheCurrentRevision({}, /*is_spatial_operation=*/true);
  const TZRDicomPSRevision* revision = revisions_ ? revisions_->Peek(step) : nullptr;
  if (!revision) return false;
  revisions_->Goto(step);
  Restore(*revision);
  return true;
}

std::string TZRPSAttribute::PeekRevision(int step) const {
  if (!revisions_) return {};
  // What isn't kept yet will be the newest.
  const TZRDicomPSRevision* revision = IsKept()   ? revisions_->Peek(step)
                                       : step < 0 ? revisions_->Peek(step + 1)
                                                  : nullptr;
  return revision ? revision->Description : std::string();
}

bool TZRPSAttribute::CheckGotoRevisionSpatialOperation(int step) {
  CacheCurrentRevision({}, /*is_spatial_operation=*/true);
  return revisions_ && revisions_->IsSpatial(step);
}

void TZRPSAttribute::Restore(const TZRDicomPSRevision& revision) {
  if (BeforeEdit) BeforeEdit();  // may make it another object, which no step back undoes
  // Patient, study and identity of the object may have been corrected meanwhile.
  ::DcmItem& kept = *DCMGetDICOMDataset(revision.Data->Handle());
  quennic::TPresentationState& state = *State();
  std::set<std::string> hidden;  // isn't stored, and stays
  VisitMarks(state, [&](const std::string& name, bool visible) {
    if (!visible) hidden.insert(name);
  });
  ReadPresentationState(kept, state);
  for (const std::uint16_t element : {0x0082, 0x0083, 0x0084}) {  // who made it, and when
    const std::string text = GetTagStr({0x0070, element});
    state.attributes.set_text(::DcmTagKey(0x0070, element), text.c_str());
  }
  if (state.writeInPlace(*Dataset(), /*replace_sop_instance_uid=*/false).bad()) {
    throw EPSException("Cannot write presentation state data");
  }
  for (const std::uint16_t group : {0x310D, 0x3115, 0x3117, 0x3125}) {
    CopyGroup(group, kept, *Dataset());
  }
  ReadPresentationState(*Dataset(), state);
  VisitMarks(state,
             [&](const std::string& name, bool& visible) { visible = !hidden.contains(name); });
  state.takes_vois_from_images = revision.TakesWindows;
  Attach();
  unwritten_ = false;
  ++File()->Removals;
  revisions_->Changes = File()->Changes + 1;
  Announce(PSChange::Objects);
}

}  // namespace station
