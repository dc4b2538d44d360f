#pragma once

// For the import's own files only.

#include <optional>
#include <string>

#include "data/patients/patient_identity.h"
#include "dicom/import/rows/import_module.h"
#include "dicom/import/rows/object_changes.h"
#include "dicom/import/station_time.h"

namespace station {

// When a device made an object: as it says itself, and by the station's clock.
struct TimeOfMaking {
  std::string date, time;
  std::optional<TDateTime> here;
};

// An object on its way into the database, in one attempt: how it is to be taken in, from where it
// comes, and when it was made. All of this stays as it is; only the object changes, through
// `changes`.
class Arrival {
 public:
  // Gives the object the UTC offset and the issuer of the patient's ID where it lacks them.
  Arrival(DbConnection& connection, TZRDicomObject& object, const ImportOptions& options,
          ImportRules& rules);

  DbConnection& connection;
  TZRDicomObject& object;
  const ImportOptions& options;
  ImportRules& rules;
  const SendingStation station;
  const std::string user_name;
  const std::string study_uid, accession_number;  // as the object came
  ObjectChanges changes;

  // Whether the object says who issued the patient's ID. Few devices do.
  const bool names_issuer;
  // Whether it says by how much its clock differs from UTC. Few devices do.
  const bool names_offset;
  const TimeOfMaking made;
  // By the station's clock, too. An object that is changed for its storage here is newer than a
  // stored copy, though it tells of patient and study what the device knew.
  const std::optional<TDateTime> revised;

  // The patient as the object names them by now.
  PatientIdentity Patient() const;
  // Whether a patient, or the patient of a study, has the ID that the object names.
  bool BearsIDOf(const DbRow& row) const;

  // The key in the name of a folder that the object's file lies in already, from the volume's root;
  // 0 without one. Rows that are made anew get the keys that they had.
  int StoredKey(int folder) const;

  // A date and a time of the object as the station's clock shows them, or that of a UTC offset.
  std::optional<TDateTime> Time(const Text& date, const Text& time,
                                std::optional<int> utc_offset = {}) const;

  // Whether what the object tells, as it was at `told`, is newer than a row of this time stamp.
  bool IsNewer(std::optional<TDateTime> told, TDateTime time_stamp) const;
  // Whether patient and study stay as the database has them, however new the object is.
  bool TrustsDatabase() const;

 private:
  bool SettleIssuer();
  bool SettleOffset();
  TimeOfMaking ReadTime() const;
  std::optional<TDateTime> Revise();
};

}  // namespace station
