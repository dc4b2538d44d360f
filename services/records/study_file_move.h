#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "data/storage/dicom_file_system.h"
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

  // Leads the study's objects to the copies. One whose file is lost, out of reach or newer by now
  // stays where it is.
  void RecordFiles(DbClient& db);

  // Once the change is committed.
  void KeepCopies() { are_kept_ = true; }

 private:
  struct Object {
    std::string uid;
    std::int64_t version;   // of its file when that was copied
    bool has_copy = false;  // and is led to it
  };

  void DeleteUnused();

  std::vector<Object> objects_;
  std::vector<TZRDICOMFileSystem::FileMove> copies_;  // of their files, in the same order
  bool are_kept_ = false;
};

}  // namespace station
