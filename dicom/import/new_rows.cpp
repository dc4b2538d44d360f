#include "dicom/import/new_rows.h"

#include <set>

#include "database/connection/db_statement.h"
#include "database/connection/pools.h"
#include "database/connection/retry.h"
#include "dicom/import/object_turn.h"
#include "foundation/log.h"
#include "platform/lock.h"

namespace station {
namespace {

struct NewRows {
  Mutex mutex;
  std::set<std::string> objects GUARDED_BY(mutex);
  // Without any stored file.
  std::set<int> studies GUARDED_BY(mutex), patients GUARDED_BY(mutex);
};

NewRows& Rows() {
  static NewRows& rows = *new NewRows;
  return rows;
}

}  // namespace

void ExpectFile(const RecordedObject& object) {
  NewRows& rows = Rows();
  const MutexLock lock(rows.mutex);
  if (object.is_new) rows.objects.insert(object.sop_instance_uid);
  if (object.is_new_study) rows.studies.insert(object.internal_study_id);
  if (object.is_new_patient) rows.patients.insert(object.internal_patient_id);
}

void EndExpectation(const RecordedObject& object) {
  NewRows& rows = Rows();
  const MutexLock lock(rows.mutex);
  rows.objects.erase(object.sop_instance_uid);
  rows.studies.erase(object.internal_study_id);
  rows.patients.erase(object.internal_patient_id);
}

void RemoveRefusedObject(const RecordedObject& object) {
  if (object.sop_instance_uid.empty()) return;
  // One after the other: of two that left together, neither would see the study empty.
  static Mutex& removal = *new Mutex;
  const MutexLock one_at_a_time(removal);
  NewRows& rows = Rows();
  bool is_new = false;
  DbValue study, patient;
  {
    const MutexLock lock(rows.mutex);
    is_new = rows.objects.erase(object.sop_instance_uid) > 0;
    if (rows.studies.contains(object.internal_study_id)) study = object.internal_study_id;
    if (rows.patients.contains(object.internal_patient_id)) patient = object.internal_patient_id;
  }
  const auto remove = [&] {
    const LentConnection connection = BorrowConnection(*GetADODBPool());
    // In one step: with the turn, another station would take over rows that are about to go.
    DbTransaction changes(*connection);
    if (is_new) {
      DbStatement(*connection, "REMOVE_REFUSED_OBJECT")
          .Execute({{"SOPINSTANCEUID", object.sop_instance_uid},
                    {"INTERNALSTUDYID", study},
                    {"INTERNALPATIENTID", patient}});
    }
    EndTurnOfStation(*connection, object.sop_instance_uid);
    changes.Commit();
  };
  try {
    // Of a series that seems empty, another import may be recording an object.
    Retry(10, remove, {firebird_status::kForeignKey});
  } catch (const std::exception& e) {
    LogMsgFmt("RemoveRefusedObject - SOPInstanceUID %s - Exception %s", object.sop_instance_uid,
              e.what());
    FreeTurnOfStation(object.sop_instance_uid);  // the rows stay until somebody looks for such
  }
}

}  // namespace station
