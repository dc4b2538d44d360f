#pragma once

#include <optional>
#include <string>

#include "data/dicomtypes/dicom_errors.h"
#include "dicom/import/import_options.h"
#include "dicom/object.h"
#include "platform/exceptions.h"

namespace station {

class DbConnection;

// The object is not to be stored, because a copy that is as new is there already.
class EDiscardObject : public EAbort {
 public:
  using EAbort::EAbort;
};

// The object is not to be stored, because the settings of the station that it comes from say so.
class ESkipObject : public EDiscardObject {
 public:
  using EDiscardObject::EDiscardObject;
};

// The object can't be stored, because an object of another study has its UID.
class EDuplicateUID : public EInvalidDICOM {
 public:
  using EInvalidDICOM::EInvalidDICOM;
};

// What the database holds of an object's patient, study or series doesn't fit together.
class EDicomDB : public EStationError {
 public:
  using EStationError::EStationError;
};

// Another station on the same database is just storing the object.
class EObjectIsTaken : public EDicomDB {
 public:
  using EDicomDB::EDicomDB;
};

// Where a study is on its way through the station, by the numbers of its statuses.
struct StudyStatus {
  std::optional<int> StatusOrder;
  std::optional<int> ExpectedStatusOrder;  // once all of it has arrived
};

// The station that an object comes from, and what its settings say.
struct SendingStation {
  std::string AETitle;  // empty: not known
  int ServiceID = -1;   // no settings are known
  bool OverwriteStudyStatus = false;
  int StatusOrder = -1;
  bool OverwriteExistingObject = false;
  bool IsStandIn = false;  // it has sent nothing: what is handed in counts as its own
};

// What the import of an object asks its caller. The import coordinators derive from it.
class ImportRules {
 public:
  virtual ~ImportRules() = default;

  virtual SendingStation GetSendingStation() { return {}; }
  // Changes the study's status because an object of `object_status` (0: none) has come. Returns
  // whether the object may still bring its own status.
  virtual bool UpdateStatus(StudyStatus&, int /*object_status*/) { return true; }
  // Throws when a study of this status takes no such object.
  virtual void ProcessStatusAttribute(int /*study_status*/, int /*object_status*/,
                                      const TZRDicomObject&) {}
};

// Values that the other studies of a study group are to take over.
struct TZRStudyGroupSyncAttributeModel {
  std::string StudyInstanceUID;
  std::string UserName;
  std::optional<int> StudyStatusOrder;
  std::optional<int> FormerStatusOrder;
  std::optional<std::string> ReadingPhysician;  // full DICOM names
  std::optional<std::string> Transcriptionist;
};

struct RecordedObject {
  std::string sop_instance_uid;
  int internal_patient_id = 0;
  int internal_study_id = 0;
  std::string study_instance_uid;
  bool is_new = false;  // the object's row was made for it, and so were those of its parents:
  bool is_new_study = false;
  bool is_new_patient = false;
  std::string volume_id;            // that holds the file already, or "UNASSIGNED"
  std::optional<int> new_status;    // that the study will have; none: unchanged
  std::optional<int> new_priority;  // none: unchanged
  TZRStudyGroupSyncAttributeModel study_group;
};

// Writes the rows of an object's patient, visit, study and series and its own, all or none. At
// every level the newer one wins: the object's values go into the row, or the row's into the
// object, so that the file that is stored afterwards tells what the database does. An empty value
// never replaces one.
//
// It keeps nothing between calls; any number of threads may use it, each with its own connection.
// Within a DbTransaction of the caller many objects share one commit, and one that fails undoes
// itself only.
class TAbstractDicomImportModule {
 public:
  virtual ~TAbstractDicomImportModule() = default;

  // The object then has its FileName. Throws EDiscardObject, EDuplicateUID, EInvalidDICOM, EDicomDB
  // or, when all attempts failed, what the last one threw; the object is then as it was.
  RecordedObject ProcessObject(DbConnection& connection, TZRDicomObject& object,
                               const ImportOptions& options, ImportRules& rules) const;

  // Brings the rows of a stored object and its series up to date with an object that was changed
  // where it is shown; those of its study and patient stay. Throws EDicomDB for one without rows.
  void UpdateRows(DbConnection& connection, TZRDicomObject& object) const;

  // The way back: gives a stored object what the rows of its kind say by now. `utc_offset`:
  // minutes, in which the study's times are stored.
  virtual void UpdateKindInfo(DbConnection& /*connection*/, TZRDicomObject& /*object*/,
                              int /*utc_offset*/) const {}

 protected:
  // Objects of this kind never change under their UID: a stored one is never replaced.
  virtual bool IsImmutable() const { return false; }

  // What an object of this kind says of its study is true of those that are read together with it.
  virtual bool SpeaksForGroup() const { return true; }

  // Writes the rows that only objects of this kind have, in the transaction of all others.
  virtual void ProcessKindInfo(DbConnection& /*connection*/, TZRDicomObject& /*object*/,
                               int /*utc_offset*/) const {}

 private:
  RecordedObject Attempt(DbConnection& connection, TZRDicomObject& object,
                         const ImportOptions& options, ImportRules& rules) const;
};

}  // namespace station
