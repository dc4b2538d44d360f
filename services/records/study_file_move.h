#pragma once

#include <cstdint>
#include <string>
#include <unordered_map>
#include <vector>

#include "database/connection/db_statement.h"

namespace station {

// The files of a study that is given to another patient, in whose folder they belong. They are
// copied first, and the old ones are left to the service that deletes files, so that the station
// finds them whatever fails. So are the copies before, in case the station is killed.
//
//   StudyFileMove files(*this, study, old_patient, new_patient);
//   ChangeScope([&] { …; files.RecordFiles(*this); });
//   files.KeepCopies();
class StudyFileMove {
 public:
  // Copies the files. When that fails, it throws EZRFileOperation and leaves no copies.
  StudyFileMove(DbClient& db, int internal_study_id, int old_patient, int new_patient);
  // Deletes the copies that are not in use.
  ~StudyFileMove();
  StudyFileMove(const StudyFileMove&) = delete;

  // Leads the study's objects to the copies. An object without one, or with a newer file by now,
  // stays where it is, and so does what lies in the old folder but belongs to another study.
  void RecordFiles(DbClient& db);

  // Once the change is committed.
  void KeepCopies() { recorded_.clear(); }

 private:
  struct File {
    std::string name;
    std::string volume_id;
  };
  struct Copy {
    File from;
    File to;
  };
  struct StoredObject {
    std::string uid;
    File file;
    std::int64_t version;  // of the file
  };

  std::vector<StoredObject> ReadObjects(DbClient& db) const;

  // With the folders that are empty then.
  static void Delete(const std::vector<File>& files, const std::string& folder);

  const int study_;
  std::string old_folder_;
  std::string new_folder_;
  std::unordered_map<std::string, std::int64_t> versions_;  // of the files before, by object
  std::unordered_map<std::string, Copy> copies_;            // by the old name in capitals
  std::vector<Copy> recorded_;
};

}  // namespace station
