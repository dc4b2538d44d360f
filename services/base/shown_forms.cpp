#include "services/base/shown_forms.h"

#include <algorithm>
#include <bit>
#include <iterator>
#include <limits>
#include <utility>
#include <vector>

#include "contract/message_service.h"
#include "contract/tessarondel.h"
#include "contract/tessarondelrodltypes.h"
#include "foundation/text.h"
#include "platform/vcl_types.h"
#include "services/base/rows.h"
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

template <class T>
T& In(Record& record, const Member& member) {
  return *static_cast<T*>(member.In(&record));
}
template <class T>
const T& In(const Record& record, const Member& member) {
  return *static_cast<const T*>(member.In(&record));
}

// Returns where the text has these as whole lines: "Pain" isn't what "No pain" says.
std::size_t FindLines(const std::string& text, const std::string& lines) {
  const auto ends_line = [&](std::size_t at) {
    return at == text.size() || text[at] == '\r' || text[at] == '\n';
  };
  std::size_t begin = text.find(lines);
  while (begin != text.npos &&
         ((begin > 0 && text[begin - 1] != '\n') || !ends_line(begin + lines.size()))) {
    begin = text.find(lines, begin + 1);
  }
  return begin;
}

// Returns false where two have written something else each, which leaves the form's text. Front
// ends may leave out the line end after a note, and others may have added lines to it.
bool MergeText(std::string& form, const std::string& shown, const std::string& stored) {
  const std::string before = Trim(shown);
  if (Trim(stored) == before) return true;
  if (HasSameLines(Trim(form), before)) {
    form = stored;
    return true;
  }
  if (FindLines(form, Trim(stored)) != form.npos) return true;  // both have written the same
  const std::size_t place = before.empty() ? stored.npos : FindLines(stored, before);
  if (place == stored.npos) return false;
  form = std::string(stored).replace(place, before.size(), form);
  return true;
}

// What tells which record of a list it is.
struct Identity {
  const Member* key;                  // without one, there is only one such record
  const Member* name;                 // of records that have one each
  std::vector<const Member*> rest{};  // of a key in several parts
};

// Users change these records member by member, and lists of them entry by
// entry. Others go as a whole.
const Identity* FindIdentity(const Record& form, const Member& member) {
  const auto by = [](const RecordType& its_type, std::string_view name, std::string_view key) {
    return std::pair{&its_type, Identity{its_type.Find(key), its_type.Find(name)}};
  };
  const auto by_name = [](const RecordType& its_type, std::string_view prefix,
                          std::string_view suffix) {
    return std::pair{&its_type, Identity{its_type.Find("LastName"),
                                         nullptr,
                                         {its_type.Find("FirstName"), its_type.Find("MiddleName"),
                                          its_type.Find(prefix), its_type.Find(suffix)}}};
  };
  using Procedure = TProcAndStudyDetailSummaryInfo;  // may be there for either side
  const std::pair procedure{
      &Procedure::Type,
      Identity{Procedure::Type.Find("InternalProcCodeID"),
               nullptr,
               {Procedure::Type.Find("Modifier1"), Procedure::Type.Find("Modifier2"),
                Procedure::Type.Find("Modifier3"), Procedure::Type.Find("Modifier4")}}};
  static const std::map<const RecordType*, Identity> all{
      by(TVisibilitySpecifier::Type, "", ""),
      by_name(TName::Type, "NamePrefix", "NameSuffix"),
      by_name(TRISPhysicianSummaryInfo::Type, "Prefix", "Suffix"),
      by(TPatientVisitInfo::Type, "", "InternalVisitID"),
      by(TDiagCodeInfo::Type, "", "InternalDiagCodeID"),
      procedure,
      by(TDepartmentInfo::Type, "DepartmentName", "InternalDepartmentID"),
      by(TRoomInfo::Type, "Room", "InternalRoomID"),
      by(TUserFacilityInfo::Type, "", "InternalFacilityID"),
      by(TMailboxUserInfo::Type, "", "UserID"),
      by(TMailboxAddressInfo::Type, "", "MessagingAddress")};
  // Here, the facility that an entry names may be another one: it comes from that one's form.
  static const Identity user_of_facility{TUserFacilityInfo::Type.Find("InternalUserID"), nullptr};
  if (member.record == &TUserFacilityInfo::Type && &form.type() == &TFacilityInfo::Type) {
    return &user_of_facility;
  }
  const auto found = all.find(member.record);
  return found == all.end() ? nullptr : &found->second;
}

bool IsSameEntry(const Identity& identity, const Record& a, const Record& b) {
  if (!identity.key) return true;
  const bool is_new =
      identity.key->kind == ValueKind::Integer && In<std::int32_t>(a, *identity.key) < 1;
  const auto is_same = [&](const Member* part) { return IsSameMember(a, b, *part); };
  return !is_new && is_same(identity.key) && std::ranges::all_of(identity.rest, is_same);
}

using Records = Values<RecordPointer>;

const Record* Find(const Identity& identity, const Records& list, const RecordPointer& entry) {
  const auto found = std::ranges::find_if(list, [&](const RecordPointer& other) {
    return entry.Get() && other.Get() && IsSameEntry(identity, *entry.Get(), *other.Get());
  });
  return found == list.end() ? nullptr : found->Get();
}

// Without entries, a group's issuers and a user's facilities limit nothing.
bool IsLimit(const Record& record, const Member& member) {
  return member.kind == ValueKind::TextList ||
         (member.record == &TUserFacilityInfo::Type && &record.type() != &TFacilityInfo::Type);
}

// Takes out of a form's list what others have taken out, and adds what they
// have added. Where limits are lifted, or both users together would lift them,
// the form's list stands.
template <class T>
void MergeEntries(Values<T>& form, const Values<T>& shown, const Values<T>& stored, bool is_limit,
                  const auto& find) {
  if (is_limit && (form.empty() || stored.empty())) return;
  Values<T> merged = form;
  std::erase_if(merged, [&](const T& entry) { return find(shown, entry) && !find(stored, entry); });
  for (const T& entry : stored) {
    if (!find(shown, entry) && !find(merged, entry)) merged.push_back(entry);
  }
  if (!is_limit || !merged.empty()) form = std::move(merged);
}

void MergeMembers(const Record* shown, const Record* stored, Record& form);
void MergeLists(const Identity& identity, bool is_limit, const Records& shown,
                const Records& stored, Records& form);

// Gives the form what others have stored since it was shown.
void Merge(Record& form, const Record& shown, const Record& stored, const Member& member) {
  if (IsSameMember(form, shown, member)) return CopyMember(stored, form, member);
  if (IsSameMember(stored, shown, member)) return;
  if (member.kind == ValueKind::Text) {
    MergeText(In<std::string>(form, member), In<std::string>(shown, member),
              In<std::string>(stored, member));
    return;
  }
  if (member.kind == ValueKind::TextList) {
    using Texts = Values<std::string>;
    return MergeEntries(
        In<Texts>(form, member), In<Texts>(shown, member), In<Texts>(stored, member),
        IsLimit(form, member),
        [](const Texts& list, const std::string& text) { return list.IndexOf(text) >= 0; });
  }
  const Identity* const identity = FindIdentity(form, member);
  if (!identity || IsAbsentList(form, member)) return;
  if (member.kind == ValueKind::Record) {
    Record* const part = In<RecordPointer>(form, member).Get();
    const Record* const before = In<RecordPointer>(shown, member).Get();
    const Record* const now = In<RecordPointer>(stored, member).Get();
    if (part && before && now && IsSameEntry(*identity, *part, *before) &&
        IsSameEntry(*identity, *part, *now)) {
      MergeMembers(before, now, *part);
    }
    return;
  }
  MergeLists(*identity, IsLimit(form, member), In<RecordList>(shown, member).Elements(),
             In<RecordList>(stored, member).Elements(), In<RecordList>(form, member).Elements());
}

// Without `shown`, both users have added the record.
void MergeMembers(const Record* shown, const Record* stored, Record& form) {
  if (!stored) return;
  const RecordPointer none(shown ? nullptr : form.type().make());
  for (const Member& member : form.type().members) {
    Merge(form, shown ? *shown : *none.Get(), *stored, member);
  }
}

void MergeLists(const Identity& identity, bool is_limit, const Records& shown,
                const Records& stored, Records& form) {
  const auto find = [&](const Records& list, const RecordPointer& entry) {
    return Find(identity, list, entry);
  };
  MergeEntries(form, shown, stored, is_limit, find);
  for (const RecordPointer& entry : form) {
    if (entry.Get()) MergeMembers(find(shown, entry), find(stored, entry), *entry.Get());
  }
}

// Lists of entries that may come without their keys.
const Identity* FindNamed(const Record& form, const Member& member) {
  if (member.kind != ValueKind::RecordList) return nullptr;
  const Identity* const identity = FindIdentity(form, member);
  return identity && identity->name ? identity : nullptr;
}

// Returns the same entry in whichever list of this kind the form has it.
const Record* FindAnywhere(const Record& form, const Member& list, const RecordPointer& entry) {
  for (const Member& member : form.type().members) {
    const Identity* const identity = FindNamed(form, member);
    if (!identity) continue;
    const Records& entries = In<RecordList>(form, member).Elements();
    if (&member == &list) return Find(*identity, entries, entry);
    for (const RecordPointer& owner : entries) {
      const Record* const found = owner.Get() ? FindAnywhere(*owner.Get(), list, entry) : nullptr;
      if (found) return found;
    }
  }
  return nullptr;
}

// Others may have changed a room that the form has moved to another department.
void MergeMoved(Record& part, const Record& shown, const Record& stored) {
  for (const Member& member : part.type().members) {
    if (!FindNamed(part, member)) continue;
    for (const RecordPointer& entry : In<RecordList>(part, member).Elements()) {
      if (!entry.Get()) continue;
      const Record* const before = FindAnywhere(shown, member, entry);
      if (before) MergeMembers(before, FindAnywhere(stored, member, entry), *entry.Get());
      MergeMoved(*entry.Get(), shown, stored);
    }
  }
}

}  // namespace

ShownForms::NewEntries ShownForms::FindKeys(Record& form, const NewEntries& known,
                                            const Record& stored) {
  UsedKeys used;
  FindUsedKeys(form, used);
  NewEntries found;
  FindKeys(form, 0, known, &stored, used, found);
  return found;
}

void ShownForms::FindUsedKeys(const Record& form, UsedKeys& used) {
  for (const Member& member : form.type().members) {
    const Identity* const identity = FindNamed(form, member);
    if (!identity) continue;
    for (const RecordPointer& entry : In<RecordList>(form, member).Elements()) {
      if (!entry.Get()) continue;
      used.emplace(&member, In<std::int32_t>(*entry.Get(), *identity->key));
      FindUsedKeys(*entry.Get(), used);
    }
  }
}

void ShownForms::FindKeys(Record& form, std::int32_t owner, const NewEntries& known,
                          const Record* stored, UsedKeys& used, NewEntries& found) {
  for (const Member& member : form.type().members) {
    const Identity* const identity = FindNamed(form, member);
    if (!identity || IsAbsentList(form, member)) continue;
    Records& entries = In<RecordList>(form, member).Elements();
    std::erase_if(entries, [](const RecordPointer& entry) { return !entry.Get(); });
    const auto key_of = [&](const RecordPointer& entry) -> std::int32_t& {
      return In<std::int32_t>(*entry.Get(), *identity->key);
    };
    const auto name_of = [&](const RecordPointer& entry) {
      return Trim(In<std::string>(*entry.Get(), *identity->name));
    };
    const auto take_keys = [&](const NewEntries& candidates, bool by_name) {
      for (const RecordPointer& entry : entries) {
        if (key_of(entry) > 0) continue;
        const auto same = std::ranges::find_if(candidates, [&](const NewEntry& candidate) {
          return candidate.list == &member && candidate.owner == owner &&
                 (!by_name || candidate.name == name_of(entry)) &&
                 !used.contains({&member, candidate.key});
        });
        if (same == candidates.end()) continue;
        key_of(entry) = same->key;
        used.emplace(&member, same->key);
      }
    };
    Records rows;
    if (stored) rows = In<RecordList>(*stored, member).Elements();
    NewEntries others;
    for (const RecordPointer& row : rows) {
      others.push_back({&member, owner, key_of(row), name_of(row)});
    }
    const Records sent = entries;
    take_keys(known, /*by_name=*/true);
    take_keys(others, /*by_name=*/true);
    take_keys(known, /*by_name=*/false);
    for (std::size_t i = 0; i < entries.size(); ++i) {
      if (key_of(sent[i]) > 0 || key_of(entries[i]) < 1) continue;
      found.push_back({&member, owner, key_of(entries[i]), name_of(entries[i])});
    }
    for (const RecordPointer& entry : entries) {
      FindKeys(*entry.Get(), key_of(entry), known, station::Find(*identity, rows, entry), used,
               found);
    }
  }
}

void ShownForms::Note(const std::string& session, const Record& record) {
  const MutexLock lock(mutex_);
  Remember(session, record, {});
}

void ShownForms::Remember(const std::string& session, const Record& record, NewEntries entries) {
  if (version_ && !HasVersion(record, *version_)) return;
  Shown latest{.record = RecordPointer(type_.clone(record)),
               .earlier_lists = {},
               .new_entries = std::move(entries),
               .turn = {}};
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
    if (std::ranges::any_of(latest.earlier_lists,
                            [&](const Member* list) { return FindNamed(record, *list); })) {
      std::ranges::move(shown.new_entries, std::back_inserter(latest.new_entries));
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

void ShownForms::NoteAgain(const std::string& session, const Record& form, const Record& saved) {
  const MutexLock lock(mutex_);
  const auto shown = shown_.find(IdOf(session, form));
  if (shown == shown_.end()) return;
  const RecordPointer with_keys(type_.clone(form));
  NewEntries entries = FindKeys(*with_keys.Get(), shown->second.new_entries, saved);
  Remember(session, *with_keys.Get(), std::move(entries));
}

bool ShownForms::Forget(const std::string& session, const Record& record) {
  using Version = std::numeric_limits<std::int64_t>;
  const std::int32_t key = In<std::int32_t>(record, key_);
  const MutexLock lock(mutex_);
  const auto first = shown_.lower_bound({session, key, Version::min()});
  const auto end = shown_.upper_bound({session, key, Version::max()});
  if (first == end) return false;
  for (auto form = first; form != end; ++form) turns_.erase(form->second.turn);
  shown_.erase(first, end);
  return true;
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
  const bool is_known = found != shown_.end();
  FindKeys(form, is_known ? found->second.new_entries : NewEntries(), stored);
  if (!is_known) return;
  const Record& shown = *found->second.record.Get();
  const auto is_of_another_form = [&](const Member& member) {
    return IsAbsentList(shown, member) ||
           (IsAbsentList(form, member) && found->second.earlier_lists.contains(&member));
  };
  for (const Member& member : type_.members) {
    if (&member != version_ && !is_of_another_form(member)) {
      Merge(form, shown, stored, member);
    }
  }
  MergeMoved(form, shown, stored);
}

void ShownForms::Update(const std::string& session, RecordList& forms, const RecordList& stored) {
  for (const RecordPointer& form : forms.Elements()) {
    for (const RecordPointer& row : stored.Elements()) {
      if (form.Get()) Update(session, *form.Get(), *row.Get());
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

bool IsChangedByImages(DbClient& db, SqlName table, SqlName key, int id, int known_version,
                       const std::string& session) {
  return Value<int>(db,
                    {"SELECT 1 FROM %s WHERE %s = ? AND (USERVERSION <= ? OR USERSESSIONGUID = ?)",
                     table, key, id, known_version, session})
      .has_value();
}

std::string MergeNotes(std::string form, const std::string& shown, const std::string& stored) {
  if (MergeText(form, shown, stored)) return form;
  const bool is_known = Trim(form).empty() || FindLines(stored, Trim(form)) != stored.npos;
  if (is_known) return stored;
  return Trim(stored).empty() ? form : stored + "\r\n" + form;
}

void ShownLists::Note(const std::string& session, const RecordList& list) {
  const MutexLock lock(mutex_);
  std::erase_if(shown_, [&](const Shown& shown) { return shown.session == session; });
  if (shown_.size() == kMostLists) shown_.pop_front();
  shown_.push_back({session, list});
}

void ShownLists::NoteAgain(const std::string& session, const RecordList& form,
                           const RecordList& left) {
  const std::optional<RecordList> shown = Find(session);
  if (!shown) return;
  RecordList list = form;
  for (const RecordPointer& entry : shown->Elements()) {
    if (!FindEntry(form, entry) && FindEntry(left, entry)) list.Elements().push_back(entry);
  }
  Note(session, list);
}

void ShownLists::Remove(const std::string& session, std::string_view key) {
  std::optional<RecordList> shown = Find(session);
  if (!shown) return;
  std::erase_if(shown->Elements(), [&](const RecordPointer& entry) {
    return entry.Get() && In<std::string>(*entry.Get(), key_) == key;
  });
  Note(session, *shown);
}

void ShownLists::Update(const std::string& session, RecordList& form, const RecordList& stored) {
  std::optional<RecordList> shown = Find(session);
  if (!shown) return;
  // What the session has added since, by itself, is as the form has it.
  for (const RecordPointer& entry : stored.Elements()) {
    if (!FindEntry(*shown, entry) && FindEntry(form, entry)) shown->Elements().push_back(entry);
  }
  MergeLists({&key_, nullptr}, /*is_limit=*/false, shown->Elements(), stored.Elements(),
             form.Elements());
}

const Record* ShownLists::FindEntry(const RecordList& list, const RecordPointer& entry) const {
  return station::Find({&key_, nullptr}, list.Elements(), entry);
}

std::optional<RecordList> ShownLists::Find(const std::string& session) {
  const MutexLock lock(mutex_);
  const auto shown = std::ranges::find(shown_, session, &Shown::session);
  return shown == shown_.end() ? std::nullopt : std::optional(shown->list);
}

}  // namespace station
