#pragma once

// For the import's own files only.

#include <optional>
#include <string>

#include "data/access/dicom_rows.h"
#include "data/patients/patient_identity.h"
#include "dicom/import/rows/arrival.h"

namespace station {

// The patient as the object has named them, before the database's name and ID take their place.
struct ArrivedPatient {
  explicit ArrivedPatient(const TZRDicomObject& object);

  TPatientRegistrationInfo record;
  TZRDicomName name_in_first_script;
};

// What the database has of an object and of what it belongs to, before anything is written. It is
// found once, and all that is written follows from it.
struct FoundRows {
  // Why the object is not to be stored; empty when it is. Then the rest doesn't count.
  std::string refusal;

  // None: the row is still to be made.
  std::optional<DbRow> patient, study, series, instance;
  std::string volume_id;  // has the object's file already, or "UNASSIGNED"
  // The object was read from the very file that the row names, and the row follows it.
  bool is_own_file = false;

  // By which the database knows the images of the object's own exam. They may have joined another
  // study since.
  std::string exam_uid;
  // From when is what the object tells of patient and study.
  std::optional<TDateTime> told;
  // Somebody has moved the object's series to this study. What the object tells of its own one
  // doesn't count.
  bool is_study_given = false;
  // The object names whom the study belonged to before, and tells nothing of its patient.
  bool names_former_patient = false;
  // The object names the patient as known before a merge or, by the ID, before a correction.
  bool has_old_identity = false;
  // The sender may add the object to its study, but change neither that nor the patient.
  bool is_only_added = false;

  // The patient of a new study, and the one with whom they may be confused.
  std::optional<ArrivedPatient> arrived;
  std::optional<FoundPatient> conflict;
  bool is_id_taken = false;  // somebody else has the new patient's ID

  // The patient whose records the object joins: its own, or the one with whom a new patient is
  // linked at once. None for somebody new.
  std::optional<int> JoinedPatient() const;
};

// Finds the rows of an arriving object. Where its UIDs are missing, or mean somebody else's study,
// it gets others. `is_immutable`: objects of its kind never change under their UID. Throws
// EDuplicateUID, EInvalidDICOM, EDicomDB.
FoundRows FindRows(Arrival& arrival, bool is_immutable);

// Finds those of a stored object that was changed where it is shown. Throws EDicomDB.
FoundRows FindRowsOfStored(Arrival& arrival);

}  // namespace station
