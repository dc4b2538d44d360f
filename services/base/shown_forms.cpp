#include "services/base/shown_forms.h"

#include <algorithm>
#include <bit>

#include "platform/vcl_types.h"
#include "services/base/same_record.h"

namespace station {
namespace {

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

}  // namespace

void ShownForms::Note(const std::string& session, const Record& record) {
  if (version_ && !HasVersion(record, *version_)) return;
  Shown latest{.record = RecordPointer(type_.clone(record)), .earlier_lists = {}, .turn = {}};
  const MutexLock lock(mutex_);
  const auto [entry, is_first] = shown_.try_emplace(IdOf(session, record));
  auto& [id, shown] = *entry;
  if (!is_first) {
    turns_.erase(shown.turn);
    for (const Member& member : type_.members) {
      if (version_ || !IsAbsentList(record, member) || IsAbsentList(*shown.record.Get(), member)) {
        continue;
      }
      CopyMember(*shown.record.Get(), *latest.record.Get(), member);
      latest.earlier_lists.insert(&member);
    }
  }
  latest.turn = turns_.insert(turns_.end(), &id);
  shown = std::move(latest);
  if (shown_.size() > most_) {
    shown_.erase(shown_.find(*turns_.front()));
    turns_.pop_front();
  }
}

void ShownForms::Note(const std::string& session, const RecordList& records) {
  for (const RecordPointer& record : records.Elements()) Note(session, *record.Get());
}

void ShownForms::NoteAgain(const std::string& session, const Record& record) {
  if (Find(session, record).Get()) Note(session, record);
}

RecordPointer ShownForms::Find(const std::string& session, const Record& form) {
  const MutexLock lock(mutex_);
  const auto shown = shown_.find(IdOf(session, form));
  return shown == shown_.end() ? RecordPointer() : shown->second.record;
}

bool ShownForms::IsAsShown(const std::string& session, const Record& stored) {
  const RecordPointer shown = Find(session, stored);
  return shown.Get() && std::ranges::all_of(type_.members, [&](const Member& member) {
           return IsAbsentList(*shown.Get(), member) || IsSameMember(*shown.Get(), stored, member);
         });
}

void ShownForms::Update(const std::string& session, Record& form, const Record& stored) {
  if (!IsSameMember(form, stored, key_)) return;  // it may be gone
  const MutexLock lock(mutex_);
  const auto found = shown_.find(IdOf(session, form));
  if (found == shown_.end()) return;
  const Record& shown = *found->second.record.Get();
  const auto is_of_another_form = [&](const Member& member) {
    return IsAbsentList(shown, member) ||
           (IsAbsentList(form, member) && found->second.earlier_lists.contains(&member));
  };
  for (const Member& member : type_.members) {
    if (&member != version_ && !is_of_another_form(member) && IsSameMember(form, shown, member)) {
      CopyMember(stored, form, member);
    }
  }
}

ShownForms::Id ShownForms::IdOf(const std::string& session, const Record& record) const {
  const auto number = [&](const Member& member) {
    return *static_cast<const std::int32_t*>(member.In(&record));
  };
  std::int64_t version = 0;
  if (version_) {
    version =
        version_->kind == ValueKind::DateTime
            ? std::bit_cast<std::int64_t>(*static_cast<const TDateTime*>(version_->In(&record)))
            : number(*version_);
  }
  return {session, number(key_), version};
}

}  // namespace station
