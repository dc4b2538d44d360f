#include "services/base/shown_forms.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "platform/vcl_types.h"
#include "services/base/same_record.h"

namespace station {
namespace {

constexpr std::size_t kMostForms = 500;  // a facility's has all its users

bool IsAbsentList(const Record& record, const Member& member) {
  return member.kind == ValueKind::RecordList &&
         !static_cast<const RecordList*>(member.In(&record))->IsPresent();
}

// Callers who don't say which version they know send 0.
bool HasVersion(const Record& record, const Member& version) {
  return version.kind == ValueKind::DateTime
             ? *static_cast<const TDateTime*>(version.In(&record)) > 0
             : *static_cast<const std::int32_t*>(version.In(&record)) > 0;
}

// Two changes may be a millisecond apart.
bool IsSameVersion(const Record& form, const Record& other, const Member& version) {
  const auto time = [&](const Record& record) {
    return *static_cast<const TDateTime*>(version.In(&record));
  };
  return version.kind == ValueKind::DateTime ? time(form) == time(other)
                                             : IsSameMember(form, other, version);
}

}  // namespace

void ShownForms::Note(const std::string& session, const Record& record) {
  if (version_ && !HasVersion(record, *version_)) return;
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

void ShownForms::NoteAgain(const std::string& session, const Record& record) {
  if (Find(session, record).Get()) Note(session, record);
}

RecordPointer ShownForms::Find(const std::string& session, const Record& form) {
  const MutexLock lock(mutex_);
  const auto shown = std::ranges::find_if(
      latest_, [&](const Shown& other) { return IsAbout(other, session, form); });
  return shown == latest_.end() ? RecordPointer() : shown->record;
}

bool ShownForms::IsAsShown(const std::string& session, const Record& stored) {
  const RecordPointer shown = Find(session, stored);
  return shown.Get() && IsSameRecord(*shown.Get(), stored, type_);
}

void ShownForms::Update(const std::string& session, Record& form, const Record& stored) {
  const RecordPointer shown = Find(session, form);
  if (!shown.Get() || !IsSameMember(form, stored, key_)) return;  // it may be gone
  for (const Member& member : type_.members) {
    if (&member != version_ && !IsAbsentList(*shown.Get(), member) &&
        IsSameMember(form, *shown.Get(), member)) {
      CopyMember(stored, form, member);
    }
  }
}

bool ShownForms::IsAbout(const Shown& shown, const std::string& session,
                         const Record& record) const {
  const Record& other = *shown.record.Get();
  return shown.session == session && IsSameMember(record, other, key_) &&
         (!version_ || IsSameVersion(record, other, *version_));
}

}  // namespace station
