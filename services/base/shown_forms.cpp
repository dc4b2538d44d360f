#include "services/base/shown_forms.h"

#include <algorithm>
#include <cstddef>

#include "services/base/same_record.h"

namespace station {
namespace {

constexpr std::size_t kMostForms = 100;  // a facility's has all its users

}  // namespace

void ShownForms::Note(const std::string& session, const Record& record) {
  Shown shown{session, RecordPointer(type_.clone(record))};
  const MutexLock lock(mutex_);
  std::erase_if(latest_, [&](const Shown& other) { return IsAbout(other, session, record); });
  latest_.push_back(std::move(shown));
  if (latest_.size() > kMostForms) latest_.pop_front();
}

void ShownForms::Note(const std::string& session, const RecordList& records) {
  const Values<RecordPointer>& all = records.Elements();
  for (std::size_t i = all.size() - std::min(all.size(), kMostForms); i < all.size(); ++i) {
    Note(session, *all[i].Get());
  }
}

RecordPointer ShownForms::Find(const std::string& session, const Record& form) {
  const MutexLock lock(mutex_);
  const auto shown = std::ranges::find_if(
      latest_, [&](const Shown& other) { return IsAbout(other, session, form); });
  return shown == latest_.end() ? RecordPointer() : shown->record;
}

void ShownForms::Update(const std::string& session, Record& form, const Record& stored) {
  const RecordPointer shown = Find(session, form);
  if (!shown.Get() || !IsSameMember(form, stored, *type_.Find(key_))) return;  // it may be gone
  for (const Member& member : type_.members) {
    if (member.name != version_ && IsSameMember(form, *shown.Get(), member)) {
      CopyMember(stored, form, member);
    }
  }
}

bool ShownForms::IsAbout(const Shown& shown, const std::string& session,
                         const Record& record) const {
  const auto has_same = [&](std::string_view member) {
    return member.empty() || IsSameMember(record, *shown.record.Get(), *type_.Find(member));
  };
  return shown.session == session && has_same(key_) && has_same(version_);
}

}  // namespace station
