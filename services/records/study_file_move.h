#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "data/storage/dicom_file_system.h"
#include "database/connection/db_statement.h"

namespace station {

// The files of a study that is given to another patient, in whose folder they belong. They are
// copied first, and the old ones are left to the service that deletes files, so that the station
// finds them whatever fails. So are copies that come to nothing: only that service makes sure that
// nobody else has given the study to the same patient meanwhile, whose files they are then.
//
//   StudyFileMove files(*this, study, old_patient, new_patient);
//   ChangeScope([&] { …; files.RecordFiles(*this); });
class StudyFileMove {
 public:
  // Copies the files. Throws EZRFileOperation.
  StudyFileMove(DbClient& db, int internal_study_id, int old_patient, int new_patient);

  // Leads the study's objects to the copies. One whose file is lost, out of reach or newer by now
  // stays where it is.
  void RecordFiles(DbClient& db);

 private:
  struct Object {
    std::string uid;
    std::int64_t version;  // of its file when that was copied
  };

  std::vector<Object> objects_;
  std::vector<TZRDICOMFileSystem::FileMove> copies_;  // of their files, in the same order
};

// The same for a study that was given away within a larger change, which would have kept others
// waiting for the copies, and would have forgotten them when it failed. Call it after that. Files
// that can't be moved stay where they are, as those of merged patients do.
void MoveFilesToPatient(DbClient& db, int internal_study_id, int former_patient);

}  // namespace station
