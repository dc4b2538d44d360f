#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <list>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

#include "data/access/sql.h"
#include "platform/lock.h"
#include "platform/rpc/record_type.h"

namespace station {

// Two users have the form of one record open, and save it one after the other. The second form
// still shows what the first user has changed as it was before, and would undo that. So the station
// remembers what it has shown, and of a form that comes back saves only what its user has changed.
//
//   ShownForms forms{TUserInfo::Type, "InternalUserID"};
//   forms.Note(SessionGUID(), user);             // when it is read
//   forms.Update(SessionGUID(), user, stored);   // before it is saved
//
// Only the latest forms are remembered. Others are saved as they come, and so are records that the
// session hasn't read, such as those that a script puts together itself.
class ShownForms {
 public:
  static constexpr std::size_t kMostForms = 500;

  // `key` and `version` name members. Without a version, a session's last form of a record counts.
  // Where lists of all records are forms, too, `most` has to be more than such a list has.
  explicit ShownForms(const RecordType& type, std::string_view key, std::string_view version = {},
                      std::size_t most = kMostForms)
      : type_(type),
        key_(*type.Find(key)),
        version_(version.empty() ? nullptr : type.Find(version)),
        most_(most) {}

  // Whatever gives a session such a record without a version has to note it. Otherwise a value that
  // the user has put back would look like one that the user has left alone. A list that is absent
  // wasn't asked for: what an earlier form has shown there still counts, but for that one only.
  void Note(const std::string& session, const Record& record);
  void Note(const std::string& session, const RecordList& records);

  // Gives the form what is stored by now, where it is as it was shown. Of lists, and of parts
  // such as a group's limits, that goes for each entry. One that has come without its key, by which
  // others know it, gets that first.
  void Update(const std::string& session, Record& form, const Record& stored);
  // For records that are saved together.
  void Update(const std::string& session, RecordList& forms, const RecordList& stored);

  // After a save, for a form that stays open. Does nothing if the session hadn't read it.
  void NoteAgain(const std::string& session, const Record& record);
  // For a form that isn't told the keys that its new entries have got. `saved` has them.
  void NoteAgain(const std::string& session, const Record& form, const Record& saved);

  // Forgets all versions of a record. Returns whether there were any.
  bool Forget(const std::string& session, const Record& record);

  // Returns the form as it was shown, or nothing if the station doesn't remember.
  RecordPointer Find(const std::string& session, const Record& form);

  // Whether the session has been shown what is stored, apart from lists that it hasn't asked for.
  bool IsAsShown(const std::string& session, const Record& stored);

 private:
  using Id = std::tuple<std::string, std::int32_t, std::int64_t>;  // session, key and version
  // An entry that the form has sent without its key.
  struct NewEntry {
    const Member* list;
    std::int32_t owner;  // the key of the entry that it is in, or 0
    std::int32_t key;
    std::string name;
  };
  using NewEntries = std::vector<NewEntry>;
  struct Shown {
    RecordPointer record;
    std::set<const Member*> earlier_lists;  // which the latest form doesn't have
    NewEntries new_entries;
    std::list<const Id*>::iterator turn;
  };
  Id IdOf(const std::string& session, const Record& record) const;
  using UsedKeys = std::set<std::pair<const Member*, std::int32_t>>;  // by the lists they are of
  static void FindUsedKeys(const Record& form, UsedKeys& used);
  // An entry without a key is the one of its name, among those that were sent without or those that
  // are stored, unless another entry of the form has that key. The others have got new names, and
  // come in the order in which they were sent. Returns which have got a key.
  static NewEntries FindKeys(Record& form, const NewEntries& known, const Record& stored);
  static void FindKeys(Record& form, std::int32_t owner, const NewEntries& known,
                       const Record* stored, UsedKeys& used, NewEntries& found);
  void Remember(const std::string& session, const Record& record, NewEntries entries)
      REQUIRES(mutex_);

  const RecordType& type_;
  const Member& key_;
  const Member* const version_;
  const std::size_t most_;
  Mutex mutex_;
  std::map<Id, Shown> shown_ GUARDED_BY(mutex_);
  std::list<const Id*> turns_ GUARDED_BY(mutex_);  // the oldest first
};

// Whether nobody but the session and arriving images has changed a row since the version that the
// session knows. A form that the station remembers can take over what images have brought.
bool IsChangedByImages(DbClient& db, SqlName table, SqlName key, int id, int known_version,
                       const std::string& session);

// What a form's notes are once images have brought some, too: those of both where both are new.
std::string MergeNotes(std::string form, const std::string& shown, const std::string& stored);

// The same for a list that is saved as a whole: what others have added to it since the session has
// read it stays, and what they have taken out of it doesn't come back.
//
//   ShownLists lists{TVolumeInfo::Type, "ID"};
class ShownLists {
 public:
  ShownLists(const RecordType& type, std::string_view key) : key_(*type.Find(key)) {}

  void Note(const std::string& session, const RecordList& list);
  // Before a save: gives the list what is stored by now, entry by entry.
  void Update(const std::string& session, RecordList& form, const RecordList& stored);
  // After it, for a form that stays open. Does nothing if the session hadn't read the list.
  // Callers may save some entries only; the others are then among those `left`.
  void NoteAgain(const std::string& session, const RecordList& form, const RecordList& left = {});
  // The session has deleted this entry, and may put it back.
  void Remove(const std::string& session, std::string_view key);

 private:
  static constexpr std::size_t kMostLists = 100;
  struct Shown {
    std::string session;
    RecordList list;
  };
  std::optional<RecordList> Find(const std::string& session);
  const Record* FindEntry(const RecordList& list, const RecordPointer& entry) const;

  const Member& key_;
  Mutex mutex_;
  std::deque<Shown> shown_ GUARDED_BY(mutex_);  // the oldest first
};

}  // namespace station
