#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "data/storage/dicom_file_system.h"
#include "database/connection/db_statement.h"

namespace station {

// Moves the files of a study that is given to another patient into that patient's folder. The files
// are copied first, and the file deletion service deletes the old ones later, so that no failure
// leaves an object without its file. That service also deletes copies that were not needed in the
// end. A copy never replaces an existing file: after a database was restored, that may be an image.
//
//   StudyFileMove files(*this, study, old_patient, new_patient);
//   ChangeScope([&] { …; files.RecordFiles(*this); });
class StudyFileMove {
 public:
  // Copies the files. Throws EZRFileOperation.
  StudyFileMove(DbClient& db, int internal_study_id, int old_patient, int new_patient);

  // Records the copies as the files of the study's objects. An object whose file is lost, can't be
  // reached or has been replaced since keeps its old file.
  void RecordFiles(DbClient& db);

 private:
  struct Object {
    std::string uid;
    std::int64_t version;  // of its file when that was copied
  };

  std::vector<Object> objects_;
  std::vector<TZRDICOMFileSystem::FileMove> copies_;  // of their files, in the same order
};

// Does the same after a study was given away as part of a larger transaction. Copying within that
// one would keep others waiting, and a failure would lose track of the copies. Files that can't be
// moved stay where they are, as those of merged patients do.
void MoveFilesToPatient(DbClient& db, int internal_study_id, int former_patient);

}  // namespace station
