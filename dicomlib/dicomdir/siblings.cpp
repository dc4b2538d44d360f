/*
 * Keeps the records below one parent findable and in order. places_ runs parallel to the parent's
 * children, one entry for each at the same index, and records_ leads from an identifying value to
 * the record. find_or_add looks there first, and otherwise builds a record and enters it in the
 * tree, places_ and records_; remove takes it out of all three. A change to the children that
 * bypasses these methods would shift the indices.
 */
#include "dicomlib/dicomdir/siblings.h"

#include <algorithm>
#include <cstdlib>
#include <memory>

#include "dcmtk/dcmdata/dctk.h"
#include "dicomlib/charset.h"
#include "dicomlib/data_object.h"
#include "dicomlib/dicomdir/records.h"
#include "dicomlib/item_access.h"
#include "dicomlib/paths.h"

namespace quennic {
namespace {

// Other makers' records of studies may leave the UID to the file that they refer to.
std::string study_uid_in_file(DcmItem& record, const std::filesystem::path& file_set) {
  const std::filesystem::path path =
      file_path(stored_text(record, DCM_ReferencedFileID)).lexically_normal();
  DataObject object;
  // After normalizing, a ".." that leads out of the folder stands at the front: A\..\B is B and is
  // read, A\..\..\B is ../B and is not. An absolute path would replace file_set in the division
  // below.
  if (path.empty() || path.is_absolute() || *path.begin() == ".." ||
      object.load(file_set / path).bad())
    return {};
  return stored_text(object.dataset(), DCM_StudyInstanceUID);
}

// The files of a patient may have several character sets.
std::string text_of(DcmItem& item, const DcmTagKey& tag) {
  const std::string text = stored_text(item, tag);
  // Brought to UTF-8, the same name matches whether it was stored in ISO_IR 100 or in ISO_IR 192.
  return is_plain(text) ? text : CharacterSet::of(item).to_utf8(text);
}

// Patients of two hospitals may have the same ID.
std::string id_and_issuer(DcmItem& patient) {
  // The backslash separates values in DICOM and so cannot be part of one. ID 12 of issuer A gives
  // 12\A, and without an issuer 12\, which find also looks for.
  return text_of(patient, DCM_PatientID) + '\\' + text_of(patient, DCM_IssuerOfPatientID);
}

// What tells a record from others of its kind.
std::string identity(E_DirRecType type, const DcmTagKey& tag, const std::string& value) {
  // Type and tag are part of the key, so a patient's name cannot be taken for another patient's
  // ID.
  return std::to_string(type) + tag.toString() + value;
}

}  // namespace

Siblings::Siblings(DcmDirectoryRecord& parent, const std::filesystem::path& file_set)
    : parent_(parent) {
  DcmDirectoryRecord* record = nullptr;
  // Takes in all children, also those that only point to a shared record, because places_ must
  // have the same indices as the tree.
  while ((record = parent.nextSub(record))) {
    places_.push_back(place_of(*record));
    remember(*record);
    if (record->getRecordType() == ERT_Study && !FindElement(record, DCM_StudyInstanceUID))
      remember(*record, DCM_StudyInstanceUID, study_uid_in_file(*record, file_set));
  }
}

void Siblings::remember(DcmDirectoryRecord& record) {
  const auto by = [&](const DcmTagKey& tag) { remember(record, tag, text_of(record, tag)); };
  switch (record.getRecordType()) {
    case ERT_Patient:
      by(DCM_PatientID), by(DCM_PatientName);
      // The entry under this tag holds ID and issuer together, not the issuer alone.
      remember(record, DCM_IssuerOfPatientID, id_and_issuer(record));
      break;
    case ERT_Study:
      by(DCM_StudyInstanceUID);
      break;
    case ERT_Series:
      by(DCM_SeriesInstanceUID);
      break;
    default:
      by(DCM_ReferencedSOPInstanceUIDInFile);
  }
}

void Siblings::remember(DcmDirectoryRecord& record, const DcmTagKey& tag,
                        const std::string& value) {
  // Records without the value are not entered, so they cannot be mistaken for each other.
  if (!value.empty()) records_.emplace(identity(record.getRecordType(), tag, value), &record);
}

DcmDirectoryRecord* Siblings::find(E_DirRecType type, Dataset& dataset) const {
  const auto with = [&](const DcmTagKey& tag, const std::string& value) {
    const auto found = records_.find(identity(type, tag, value));
    return value.empty() || found == records_.end() ? nullptr : found->second;
  };
  const auto by = [&](const DcmTagKey& tag, const DcmTagKey& in_object) {
    return with(tag, text_of(dataset, in_object));
  };
  switch (type) {
    case ERT_Patient: {
      const std::string id = text_of(dataset, DCM_PatientID);
      // Without an ID the name has to do. If that is empty too, nothing matches and a new record
      // is made.
      if (id.empty()) return by(DCM_PatientName, DCM_PatientName);
      // An object that names no issuer accepts a patient with this ID whatever the issuer.
      if (stored_text(dataset, DCM_IssuerOfPatientID).empty()) return with(DCM_PatientID, id);
      // For ID 12 of issuer A this tries 12\A, then 12\. A record with 12\B is another patient.
      DcmDirectoryRecord* same = with(DCM_IssuerOfPatientID, id_and_issuer(dataset));
      return same ? same : with(DCM_IssuerOfPatientID, id + '\\');  // of no issuer
    }
    case ERT_Study:
      return by(DCM_StudyInstanceUID, DCM_StudyInstanceUID);
    case ERT_Series:
      return by(DCM_SeriesInstanceUID, DCM_SeriesInstanceUID);
    default:
      return by(DCM_ReferencedSOPInstanceUIDInFile, DCM_SOPInstanceUID);
  }
}

Siblings::Place Siblings::place_of(DcmDirectoryRecord& record) {
  const DcmTagKey ordering = ordering_of(record.getRecordType());
  // Text that isn't a number counts as 0, and of several values the first one counts: "007" is 7,
  // "3\4" is 3.
  return {ordering, std::strtol(stored_text(record, ordering).c_str(), nullptr, 10)};
}

DcmDirectoryRecord* Siblings::find_or_add(E_DirRecType type, const ListedFile& file) {
  if (DcmDirectoryRecord* found = find(type, file.object.dataset())) return found;
  std::unique_ptr<DcmDirectoryRecord> record = build_record(type, file);
  if (!record) return nullptr;

  // Behind those with the same or a lower number.
  const Place own = place_of(*record);
  // Siblings ordered by another attribute count as 0, as their numbers cannot be compared. With 1,
  // 2, 5 present, a new 3 goes before index 2.
  const auto next = std::find_if(places_.begin(), places_.end(), [&](const Place& place) {
    return (place.ordering == own.ordering ? place.number : 0) > own.number;
  });
  const OFCondition inserted =
      next == places_.end()
          ? parent_.insertSub(record.get())
          : parent_.insertSub(record.get(), static_cast<unsigned long>(next - places_.begin()),
                              OFTrue);
  // The unique_ptr still owns the record here and deletes it; the tree takes it over only on
  // success.
  if (inserted.bad()) return nullptr;
  DcmDirectoryRecord& added = *record.release();
  places_.insert(next, own);
  remember(added);
  return &added;
}

void Siblings::remove(DcmDirectoryRecord& record) {
  auto place = places_.begin();
  // Counts up to the position of `record`, which must be a child of parent_, or the loop would not
  // end.
  for (DcmDirectoryRecord* other = nullptr; (other = parent_.nextSub(other)) != &record;) ++place;
  places_.erase(place);
  // A patient can be entered under several keys, so all entries with this pointer are erased,
  // before the record is deleted.
  std::erase_if(records_, [&](const auto& known) { return known.second == &record; });
  delete parent_.removeSub(&record);
}

}  // namespace quennic
