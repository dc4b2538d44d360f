#include "dicom/import/rows/found_rows.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <set>
#include <utility>
#include <vector>

#include "data/dicomtypes/dicom_dates.h"
#include "data/storage/backup_volume.h"
#include "data/storage/dicom_file_system.h"
#include "dicom/derived_uid.h"
#include "dicom/documents/sr.h"
#include "dicom/import/rows/patient_registration.h"
#include "dicom/object_file.h"
#include "dicom/pstate/presentation_state.h"
#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "foundation/dates.h"
#include "foundation/log.h"
#include "foundation/text.h"

namespace station {
namespace {

bool IsSameStudy(const std::optional<DbRow>& a, const std::optional<DbRow>& b) {
  return a && b && a->AsInteger("INTERNALSTUDYID") == b->AsInteger("INTERNALSTUDYID");
}

// One search, whose steps follow each other: the study that the object names, the object itself,
// then its parents.
class RowSearch {
 public:
  RowSearch(Arrival& arrival, bool is_immutable)
      : arrival_(arrival),
        object_(arrival.object),
        connection_(arrival.connection),
        changes_(arrival.changes),
        is_immutable_(is_immutable) {
    found_.exam_uid = object_.StudyAttribute.StudyInstanceUID();
    found_.volume_id = kUnassignedVolume;
    found_.told = arrival.made.here;
  }

  FoundRows Run() {
    if (!arrival_.options.skip_parent_info) {
      SettleStudy();
      SettleAccessionNumber();
    }
    came_as_ = arrival_.Patient();
    FindInstance();
    if (!found_.refusal.empty()) return std::move(found_);
    if (!found_.instance) FindParents();
    TakeUIDs();
    if (!arrival_.options.skip_parent_info) FindOwner();
    return std::move(found_);
  }

 private:
  void SettleStudy();
  bool IsNextExamOfFormerPatient(const DbRow& study) const;
  bool IsNewFromDevice() const;
  std::optional<TDateTime> TimeBegun() const;
  void SettleAccessionNumber();

  void NameExam(const std::optional<DbRow>& own_study);
  void FindInstance();
  bool HasComeBack();
  bool IsOfOtherStudy(const std::optional<DbRow>& own_study);
  bool IsRecordedFile() const;
  void RemoveRefusedInstance();
  bool IsStoredAlready(const std::string& file_name) const;
  bool HasMovedHere(const std::string& file_name) const;

  void FindParents();
  void ResolveStudyConflict();
  void RememberStudyUID(const std::string& uid);
  void SettleSeries();
  std::optional<DbRow> StudyOfImages(const std::optional<DbRow>& own_study) const;
  std::optional<DbRow> StudyPartedFromOthers() const;
  std::optional<DbRow> StudyOfMovedImages(const std::optional<DbRow>& own_study) const;
  DbValue PlaceOfSeries() const;
  void FollowImages(DbRow study);
  std::vector<std::string> SubstituteSeriesUIDs(const std::optional<DbRow>& own_study) const;
  bool WasTakenFromOwnStudy(const DbRow& series) const;
  void TakeUIDs();

  void FindOwner();
  void FindPatientOfStudy();
  void FindPatientOfNewStudy();
  std::optional<DbRow> PatientOfFolder(const TPatientRegistrationInfo& arrived) const;
  bool HasOldName(const DbRow& patient) const;
  void IdentifyArrived(const ArrivedPatient& arrived);

  PatientIdentity StoredPatient() const;
  std::optional<int> PatientOfPlannedExam() const;
  bool IsSomebodyElses(const DbRow& study) const;
  std::string MatchableAccessionNumber() const;
  bool IsMeantByNumber(const std::string& number, const DbRow& study) const;
  bool IsOfOtherTime(const DbRow& row, const char* column) const;
  bool IsExamKnown() const;

  Arrival& arrival_;
  TZRDicomObject& object_;
  DbConnection& connection_;
  ObjectChanges& changes_;
  const bool is_immutable_;

  FoundRows found_;
  PatientIdentity came_as_;  // before the patient of a merged or corrected study is put in
  bool names_study_ = true;
  bool was_exam_known_ = false;  // before its study was looked for
};

// Some devices use the UID of a study again for the next patient. Those images then make a study of
// their own, and the user learns of it as of other conflicts between patients.
void RowSearch::SettleStudy() {
  auto& uid = object_.StudyAttribute.StudyInstanceUID;
  names_study_ = !uid().empty();
  if (!names_study_) changes_.Set(uid, StudyUIDFromContents(object_));
  found_.study = FindStudy(connection_, uid());
  found_.exam_uid = uid();
  NameExam(found_.study);
  if (!found_.study ||
      !(IsSomebodyElses(*found_.study) || IsNextExamOfFormerPatient(*found_.study))) {
    return;
  }
  const PatientIdentity own = arrival_.Patient();
  const FoundPatient owner{PatientConflictType::PatientIDIssuerConflictFound,
                           static_cast<int>(found_.study->AsInteger("INTERNALPATIENTID"))};
  std::vector<std::string> texts = {uid(), own.PatientID, own.IssuerOfPatientID};
  if (own.PatientID.empty()) {
    const auto& patient = object_.PatientAttribute;
    texts.insert(texts.end(), {patient.PatientsName(), patient.PatientsBirthDate()});
  }
  const std::string own_uid = DerivedUID(texts);
  const auto own_study = FindStudy(connection_, own_uid);
  if (!own_study) {
    found_.conflict = owner;
    // A station that has met this patient first knows the other one's study by such a UID.
    const DbRow& other = *found_.study;
    RememberStudyUID(
        DerivedUID({uid(), other.AsString("PATIENTID"), other.AsString("ISSUEROFPATIENTID")}));
  }
  changes_.Set(uid, own_uid);
  found_.exam_uid = own_uid;
  found_.study = own_study;
}

// Whoever lay in the scanner under another patient's name has got the exam since, and now the other
// one is scanned under the same UID. What the device still sends of the first exam has begun before
// that one's last series.
bool RowSearch::IsNextExamOfFormerPatient(const DbRow& study) const {
  const auto begun = TimeBegun();
  if (!IsNewFromDevice() || !begun || arrival_.BearsIDOf(study)) return false;
  const TPatientRegistrationInfo arrived = PatientRegistration(object_);
  const auto patient = FindPatient(connection_, study.AsInteger("INTERNALPATIENTID"));
  const auto series = FindSeries(connection_, object_.SeriesAttribute.SeriesInstanceUID());
  const bool goes_on =
      series && series->AsInteger("INTERNALSTUDYID") == study.AsInteger("INTERNALSTUDYID");
  if (goes_on || !patient ||
      (HasNameOf(*patient, arrived) && IsBornWith(*patient, arrived).value_or(true)) ||
      AreLinkedPatients(connection_, {arrived.PatientID, arrived.IssuerOfPatientID},
                        {study.AsString("PATIENTID"), study.AsString("ISSUEROFPATIENTID")})) {
    return false;
  }
  DbStatement next(connection_,
                   "SELECT FIRST 1 1 FROM STUDYPATIENTHISTORY S JOIN PATIENTIDHISTORY P"
                   " ON P.PATIENTID = S.PATIENTID AND P.ISSUEROFPATIENTID = S.ISSUEROFPATIENTID"
                   " WHERE S.INTERNALSTUDYID = :STUDY AND S.PATIENTID = :ID"
                   " AND P.INTERNALPATIENTID <> :OWNER AND P.ISBORROWED IS NULL"
                   " AND :BEGUN > (SELECT MAX(G.SERIESDATETIME) FROM GENERALSERIES G"
                   " WHERE G.INTERNALSTUDYID = S.INTERNALSTUDYID"
                   " AND COALESCE(G.FIRSTSTUDYINSTANCEUID, G.STUDYINSTANCEUID) = :UID"
                   " AND EXISTS(SELECT 1 FROM SERIESOBJECTS O"
                   " WHERE O.SERIESINSTANCEUID = G.SERIESINSTANCEUID"
                   " AND SHOWS_EXAM(O.SOPCLASSUID)))");
  next.Open({{"STUDY", study.AsInteger("INTERNALSTUDYID")},
             {"ID", ZRUpperCase(arrived.PatientID)},
             {"OWNER", study.AsInteger("INTERNALPATIENTID")},
             {"BEGUN", *begun},
             {"UID", found_.exam_uid}});
  return next.Fetch();
}

bool RowSearch::IsNewFromDevice() const {
  const ImportOptions& options = arrival_.options;
  return !options.is_copy && !options.process_all && !options.is_from_reader;
}

std::optional<TDateTime> RowSearch::TimeBegun() const {
  const auto& study = object_.StudyAttribute;
  const auto time = TryDicomDAAndTMToDateTime(study.StudyDate(), study.StudyTime());
  return time && *time > 0 ? time : std::nullopt;
}

// What was scanned at once for several orders may have no number of its own, but name theirs. That
// is no news for a study that has a number.
void RowSearch::SettleAccessionNumber() {
  constexpr DcmTagKey kOrders{0x0040, 0x0275}, kNumber{0x0008, 0x0050};
  const ImportOptions& options = arrival_.options;
  Text& number = object_.StudyAttribute.AccessionNumber;
  if (options.is_copy || options.process_all || !number().empty() ||
      (found_.study && found_.study->AsString("ACCESSIONNUMBER") != MadeNumber(*found_.study))) {
    return;
  }
  for (DcmItem* const order : object_.DicomInfo().ListTagSQ(kOrders)) {
    const std::string ordered = TDicomInfo(object_.File(), order).GetTagStr(kNumber);
    if (!ordered.empty()) return changes_.Set(number, ordered);
  }
}

// One that was merged into the study has kept its own UID. An order may have another one than the
// device names.
void RowSearch::NameExam(const std::optional<DbRow>& own_study) {
  if (!own_study || own_study->AsString("STUDYINSTANCEUID") == found_.exam_uid) return;
  // "+ 0" keeps the database from reading the index of former keys, which few studies have.
  DbStatement known(connection_,
                    "SELECT FIRST 1 O.STUDYINSTANCEUID FROM STUDYUIDHISTORY U"
                    " LEFT JOIN STUDYUIDHISTORY O ON O.INTERNALSTUDYID = U.INTERNALSTUDYID"
                    " AND O.FORMERKEY + 0 IS NOT DISTINCT FROM U.FORMERKEY"
                    " WHERE U.STUDYINSTANCEUID = :UID AND EXISTS(SELECT 1 FROM GENERALSERIES G"
                    " WHERE COALESCE(G.FIRSTSTUDYINSTANCEUID, G.STUDYINSTANCEUID)"
                    " = O.STUDYINSTANCEUID)"
                    " ORDER BY IIF(O.STUDYINSTANCEUID = U.STUDYINSTANCEUID, 0, 1)");
  known.Open({{"UID", found_.exam_uid}});
  found_.exam_uid = known.Fetch() ? known[0].AsString() : own_study->AsString("STUDYINSTANCEUID");
}

// The object's own row tells its series and study, whatever the object says.
void RowSearch::FindInstance() {
  auto& attribute = object_.SeriesObjectAttribute;
  const std::string uid = attribute.SOPInstanceUID();
  found_.instance = FindObjectRow(connection_, tables::kObject, uid);
  if (!found_.instance) return;
  const DbRow& instance = *found_.instance;
  found_.series = FindSeries(connection_, instance.AsString("SERIESINSTANCEUID"));
  if (!found_.series) throw EDicomDB("Series record is missing");
  std::optional<DbRow> own_study = std::exchange(found_.study, std::nullopt);
  if (!own_study) {
    const PatientIdentity patient = StoredPatient();
    own_study = FindStudy(connection_, object_.StudyAttribute.StudyInstanceUID(), patient.PatientID,
                          patient.IssuerOfPatientID, MatchableAccessionNumber());
  }
  NameExam(own_study);
  found_.study = FindStudy(connection_, found_.series->AsInteger("INTERNALSTUDYID"));
  if (!found_.study) throw EDicomDB("Study record is missing");

  const std::string volume_id = instance.AsString("VOLUMEID");
  const std::string file_name = instance.AsString("LOCALFILEID");
  const bool has_volume = !volume_id.empty() && volume_id != kUnassignedVolume;
  if (IsOfOtherStudy(own_study)) {
    if (has_volume) {
      throw EDuplicateUID("Object " + uid + " already exists and object StudyInstanceUID " +
                          object_.StudyAttribute.StudyInstanceUID() +
                          " differs from DB StudyInstanceUID " +
                          found_.study->AsString("STUDYINSTANCEUID") + " so discarding.");
    }
    RemoveRefusedInstance();
    found_.study = std::move(own_study);
    return;
  }

  // What the stored object tells may have been corrected at the station that sends it again.
  if (arrival_.station.OverwriteExistingObject) found_.told = arrival_.revised;
  if (attribute.FileName().empty()) {
    changes_.OnUndo([&attribute] { attribute.SetFileName({}); });
    attribute.SetFileName(file_name);
  }
  if (has_volume) found_.volume_id = volume_id;
  if (!has_volume || !IsStoredAlready(file_name)) return;
  if (arrival_.options.distribute && Configuration().System().RouteObjectIfExists.GetValue() &&
      !HasComeBack()) {
    AddRoutingObjectQueue(connection_, uid, found_.study->AsString("STUDYINSTANCEUID"),
                          arrival_.station.AETitle);
  }
  found_.refusal = is_immutable_ ? "Object " + uid + " already exists."
                                 : "Newer version of object " + uid +
                                       " already exists. Older version has been discarded";
}

// Whether the object comes from a station to which the rules send it. Two that send each other what
// they get would do so for ever.
bool RowSearch::HasComeBack() {
  if (arrival_.station.AETitle.empty()) return false;
  DbStatement query(connection_, "SELECT IS_ROUTED_TO(:STUDY, :SENDER) FROM RDB$DATABASE");
  query.Open({{"STUDY", found_.study->AsString("STUDYINSTANCEUID")},
              {"SENDER", arrival_.station.AETitle}});
  return query.Fetch() && query[0].AsBoolean();
}

// Whether an object of another study has the UID. A user may have moved the series to that study,
// though.
bool RowSearch::IsOfOtherStudy(const std::optional<DbRow>& own_study) {
  if (!names_study_ || IsSameStudy(own_study, found_.study)) return false;
  if (IsRecordedFile() || IsSameStudy(StudyOfImages(own_study), found_.study) ||
      IsSameStudy(StudyOfMovedImages(own_study), found_.study)) {
    found_.is_study_given = true;
    return false;
  }
  const std::string series_uid = found_.series->AsString("SERIESINSTANCEUID");
  // The other patient whose study had the UID first may be gone by now.
  const auto is_substitute_of = [&](const std::optional<DbRow>& study) {
    return std::ranges::count(SubstituteSeriesUIDs(study), series_uid) > 0;
  };
  const bool is_own_series = series_uid == object_.SeriesAttribute.SeriesInstanceUID() ||
                             is_substitute_of(own_study) || is_substitute_of(found_.study);
  found_.is_study_given =
      is_own_series && (WasTakenFromOwnStudy(*found_.series) || !IsSomebodyElses(*found_.study));
  return !found_.is_study_given;
}

// Whether the object was read from the very file that its row names. That may tell a study between
// the object's first one and the present one. A database that was restored may not know yet that
// the object was given to another patient since: then the file is newer.
bool RowSearch::IsRecordedFile() const {
  const auto& file = object_.SeriesObjectAttribute;
  return !arrival_.options.save_file && !file.FileName().empty() &&
         file.VolumeID == found_.instance->AsString("VOLUMEID") &&
         file.FileName() == found_.instance->AsString("LOCALFILEID") &&
         !arrival_.IsNewer(found_.told, found_.instance->AsDateTime("LASTREVISEDDATE"));
}

// The other study never got the object's file.
void RowSearch::RemoveRefusedInstance() {
  DbStatement(connection_, "REMOVE_REFUSED_OBJECT")
      .Execute({{"SOPINSTANCEUID", object_.SeriesObjectAttribute.SOPInstanceUID()},
                {"INTERNALSTUDYID", nullptr},
                {"INTERNALPATIENTID", nullptr}});
  found_.instance.reset();
  found_.series.reset();
}

// Whether the station has the object's file, and the object is no newer.
bool RowSearch::IsStoredAlready(const std::string& file_name) const {
  const ImportOptions& options = arrival_.options;
  const DbRow& instance = *found_.instance;
  const bool is_newer =
      (!is_immutable_ || options.process_all) &&
      (options.is_changed || arrival_.IsNewer(found_.told, instance.AsDateTime("LASTREVISEDDATE")));
  return !is_newer && !arrival_.station.OverwriteExistingObject &&
         instance.AsString("FILEEXISTS") == "Y" &&
         !GlobalDICOMFileSystem().IsMissing(found_.volume_id, file_name) &&
         !HasMovedHere(file_name) &&
         !(options.save_file &&
           IsDamaged(found_.volume_id, file_name, object_.SeriesObjectAttribute.SOPInstanceUID()));
}

// For an object that was found on a volume: whether a restored database names one that the object
// has left since. Such a volume may be empty, and then looks like a disk that isn't mounted.
bool RowSearch::HasMovedHere(const std::string& file_name) const {
  const std::string& here = object_.SeriesObjectAttribute.VolumeID;
  if (arrival_.options.save_file || here.empty() || IsBackupVolume(here)) return false;
  const auto recorded = GlobalDICOMFileSystem().GetVolumeByID(found_.volume_id);
  const TDateTime revised = found_.instance->AsDateTime("LASTREVISEDDATE");
  return recorded && recorded->VolumeType() == TVolumeRecord::kDisk &&
         !recorded->FileExists(file_name) && found_.told && !IsNewer(revised, *found_.told);
}

void RowSearch::FindParents() {
  assert(!found_.instance);
  auto& series_uid = object_.SeriesAttribute.SeriesInstanceUID;
  if (arrival_.options.skip_parent_info) {
    found_.series = FindSeries(connection_, series_uid());
    if (!found_.series) throw EDicomDB("Series record is missing");
    found_.study = FindStudy(connection_, found_.series->AsInteger("INTERNALSTUDYID"));
    if (!found_.study) throw EDicomDB("Study record is missing");
    return;
  }
  was_exam_known_ = !found_.study && IsExamKnown();
  const bool may_be_outdated =
      !found_.study || (!arrival_.TrustsDatabase() &&
                        arrival_.IsNewer(found_.told, found_.study->AsDateTime("STUDYTIMESTAMP")));
  if (may_be_outdated) ResolveStudyConflict();
  NameExam(found_.study);
  if (series_uid().empty()) {
    changes_.Set(series_uid, DerivedUID({object_.StudyAttribute.StudyInstanceUID(), {}}));
  }
  found_.series = FindSeries(connection_, series_uid());
  if (auto study = StudyOfImages(found_.study)) return FollowImages(std::move(*study));
  if (found_.series && found_.study &&
      found_.series->AsInteger("INTERNALSTUDYID") == found_.study->AsInteger("INTERNALSTUDYID")) {
    return;
  }
  auto parted = StudyPartedFromOthers();
  if (!parted) parted = StudyOfMovedImages(found_.study);
  if (parted) {
    found_.study = std::move(parted);
    found_.is_study_given = true;
    found_.conflict.reset();
  } else if (found_.series) {
    SettleSeries();
  }
}

// The database knows studies that were merged, corrected or given to somebody else since the object
// was made, and those that were planned under an accession number.
void RowSearch::ResolveStudyConflict() {
  auto& patient = object_.PatientAttribute;
  auto& study = object_.StudyAttribute;
  const std::string accession_number = MatchableAccessionNumber();
  const PatientIdentity stored = found_.study ? arrival_.Patient() : StoredPatient();
  // What users of another station have corrected counts as much as what was ordered here.
  const char* const is_as_ordered = arrival_.options.process_all ? "Y" : "N";
  DbStatement resolve(connection_, "STUDYRESOLVE_CONFLICTS");
  resolve.Execute({{"INPUTPATIENTID", stored.PatientID},
                   {"INPUTISSUEROFPATIENTID", stored.IssuerOfPatientID},
                   {"INPUTSTUDYINSTANCEUID", study.StudyInstanceUID()},
                   {"INPUTACCESSIONNUMBER", accession_number},
                   {"INPUTLASTMODIFIED", found_.told.value_or(0)},
                   {"INPUTHL7UPDATED", is_as_ordered},
                   {"INPUTUPDATEUSER", arrival_.user_name}});
  if (resolve["OUTPUTNEWSTUDY"].AsString() != "N") return;
  const std::string study_uid = resolve["OUTPUTSTUDYINSTANCEUID"].AsString();
  changes_.Set(patient.PatientID, resolve["OUTPUTPATIENTID"].AsString());
  changes_.Set(patient.IssuerOfPatientID, resolve["OUTPUTISSUEROFPATIENTID"].AsString());
  if (study.AccessionNumber() == accession_number) {
    changes_.Set(study.AccessionNumber, resolve["OUTPUTACCESSIONNUMBER"].AsString());
  }
  if (study_uid != study.StudyInstanceUID()) {
    LogMsgFmt("ProcessStudyInfo - Change StudyInstanceUID to %s", study_uid);
    const bool is_planned = !found_.study;
    found_.study = FindStudy(connection_, study_uid);
    if (is_planned) RememberStudyUID(study.StudyInstanceUID());
    changes_.Set(study.StudyInstanceUID, study_uid);
  }
}

// What else comes with the UID belongs to the study, whatever becomes of its accession number. So
// does what the device has told of the exam before its first image.
void RowSearch::RememberStudyUID(const std::string& uid) {
  if (!found_.study) return;
  DbStatement(connection_,
              "EXECUTE PROCEDURE MOVE_ROWS('MPPSRELATION', 'STUDYINSTANCEUID', :UID, :PRESENT)")
      .Execute({{"UID", uid}, {"PRESENT", found_.study->AsString("STUDYINSTANCEUID")}});
  DbStatement(
      connection_,
      "INSERT INTO STUDYUIDHISTORY (INTERNALSTUDYID, STUDYINSTANCEUID) VALUES (:STUDY, :UID)")
      .Execute({{"STUDY", found_.study->AsInteger("INTERNALSTUDYID")}, {"UID", uid}});
}

// The object's series is stored in another study than its own. When a user moved the series there,
// the object follows. But there are devices that use a series UID again for the next patient or
// exam, and nobody's images may come to somebody else: the series then is a new one in the object's
// study.
void RowSearch::SettleSeries() {
  const std::vector<std::string> substitutes = SubstituteSeriesUIDs(found_.study);
  std::optional<DbRow> own_series;
  for (const std::string& uid : substitutes) {
    if (!own_series) own_series = FindSeries(connection_, uid);
  }
  const bool is_here =
      own_series && found_.study &&
      own_series->AsInteger("INTERNALSTUDYID") == found_.study->AsInteger("INTERNALSTUDYID");
  if (own_series && !is_here && WasTakenFromOwnStudy(*own_series)) {
    found_.series = std::exchange(own_series, std::nullopt);
  }
  std::optional<DbRow> other_study =
      FindStudy(connection_, found_.series->AsInteger("INTERNALSTUDYID"));
  const bool is_same_patient =
      found_.study && other_study &&
      found_.study->AsInteger("INTERNALPATIENTID") == other_study->AsInteger("INTERNALPATIENTID");
  if (WasTakenFromOwnStudy(*found_.series) ||
      (is_same_patient && !own_series && !IsOfOtherTime(*found_.series, "SERIESDATETIME"))) {
    found_.study = std::move(other_study);
    found_.is_study_given = true;
    found_.conflict.reset();
    return;
  }
  changes_.Set(object_.SeriesAttribute.SeriesInstanceUID, substitutes.front());
  found_.series = std::move(own_series);
}

// Returns where the images are on which a reader has drawn, or which were selected: in the object's
// study or in the one to which a user has moved all of them meanwhile.
std::optional<DbRow> RowSearch::StudyOfImages(const std::optional<DbRow>& own_study) const {
  std::set<std::string> uids;
  if (const auto* const state = dynamic_cast<const TZRDicomPS*>(&object_)) {
    for (const auto& image : state->PSAttribute.ImageReferences()) uids.insert(image.SeriesUID);
  } else if (const auto* const selection = dynamic_cast<const TZRDicomKO*>(&object_)) {
    try {
      for (const auto& image :
           selection->SRAttribute.References(ReferenceList::CurrentRequestedProcedureEvidence)) {
        uids.insert(image.SeriesInstanceUID);
      }
    } catch (const ESRException&) {
      return std::nullopt;  // nobody can tell
    }
  }
  std::optional<DbRow> study;
  for (const std::string& uid : uids) {
    const std::optional<DbRow> series = FindSeries(connection_, uid);
    if (!series) return std::nullopt;
    if (series->AsString("MODALITY") == "PR") continue;  // it follows the images, too
    auto there = FindStudy(connection_, series->AsInteger("INTERNALSTUDYID"));
    if (!IsSameStudy(there, own_study) && !WasTakenFromOwnStudy(*series)) return std::nullopt;
    if (study && !IsSameStudy(there, study)) return std::nullopt;
    study = std::move(there);
  }
  return study;
}

// Where two exams were merged by mistake, users move the series of one of them to another study.
// What else the device sends of it belongs there, too, though the merge has made its UID the other
// one's: whatever comes for the patient of that study, or everything once no series of the exam is
// left.
std::optional<DbRow> RowSearch::StudyPartedFromOthers() const {
  if (!found_.study) return std::nullopt;
  const bool is_for_owner =
      came_as_ == PatientIdentity{found_.study->AsString("PATIENTID"),
                                  found_.study->AsString("ISSUEROFPATIENTID")};
  if (is_for_owner && found_.exam_uid == found_.study->AsString("STUDYINSTANCEUID")) {
    return std::nullopt;
  }
  DbStatement parted(connection_,
                     "SELECT MAX(S.INTERNALSTUDYID) FROM PATIENTMODULE P"
                     " JOIN PATIENTSTUDY S ON S.INTERNALPATIENTID = P.INTERNALPATIENTID"
                     " JOIN GENERALSERIES G ON G.INTERNALSTUDYID = S.INTERNALSTUDYID"
                     " WHERE P.PATIENTID = :PATIENTID AND P.ISSUEROFPATIENTID = :ISSUER"
                     " AND G.FIRSTSTUDYINSTANCEUID = :UID AND HOLDS_IMAGES(G.SERIESINSTANCEUID)"
                     " AND S.INTERNALSTUDYID = COALESCE(:PLACE, S.INTERNALSTUDYID)"
                     " AND (P.INTERNALPATIENTID <> :OWNER OR NOT EXISTS("
                     "SELECT 1 FROM GENERALSERIES L"
                     " WHERE L.INTERNALSTUDYID = :MERGED AND L.FIRSTSTUDYINSTANCEUID = :UID))");
  parted.Open({{"PATIENTID", came_as_.PatientID},
               {"ISSUER", came_as_.IssuerOfPatientID},
               {"UID", found_.exam_uid},
               {"OWNER", found_.study->AsInteger("INTERNALPATIENTID")},
               {"MERGED", found_.study->AsInteger("INTERNALSTUDYID")},
               {"PLACE", PlaceOfSeries()}});
  if (!parted.Fetch() || parted[0].IsNull()) return std::nullopt;
  return FindStudy(connection_, parted[0].AsInteger());
}

// The study of the object's series, if that is stored.
DbValue RowSearch::PlaceOfSeries() const {
  return found_.series ? DbValue(found_.series->AsInteger("INTERNALSTUDYID")) : DbValue();
}

// Users move the series of somebody who was scanned under another patient's name, before that one
// or afterwards. What the device only now sends of it, such as a reconstruction, was made before
// the last of these images was, and belongs to whoever was scanned last until then. The study that
// was left without images may be deleted by now.
std::optional<DbRow> RowSearch::StudyOfMovedImages(const std::optional<DbRow>& own_study) const {
  const auto& instance = object_.SeriesObjectAttribute;
  const auto made =
      TryDicomDAAndTMToDateTime(instance.AcquisitionDate(), instance.AcquisitionTime());
  if (!made || *made <= 0 || !IsNewFromDevice()) return std::nullopt;
  // What the database has as the time of an image may be that of its computation. The outer join
  // keeps it from beginning with all images. Of CT and MR there may be thousands, for each of which
  // the function would take longer than all else.
  DbStatement moved(
      connection_,
      "WITH IMAGES AS (SELECT G.INTERNALSTUDYID, G.STUDYINSTANCEUID,"
      " COALESCE(O.ACQUISITIONDATETIME, G.SERIESDATETIME) AS MADE,"
      " COALESCE(MINVALUE(O.ACQUISITIONDATETIME, G.SERIESDATETIME),"
      " O.ACQUISITIONDATETIME, G.SERIESDATETIME) AS BEGUN FROM GENERALSERIES G"
      " LEFT JOIN SERIESOBJECTS O ON O.SERIESINSTANCEUID = G.SERIESINSTANCEUID"
      " WHERE COALESCE(G.FIRSTSTUDYINSTANCEUID, G.STUDYINSTANCEUID) = :UID"
      " AND (G.MODALITY IN ('CT', 'MR') OR SHOWS_EXAM(O.SOPCLASSUID)))"
      " SELECT FIRST 1 IIF(I.STUDYINSTANCEUID <> :UID"
      " AND I.INTERNALSTUDYID = COALESCE(:PLACE, I.INTERNALSTUDYID)"
      " AND EXISTS(SELECT 1 FROM IMAGES M"
      " WHERE M.INTERNALSTUDYID = I.INTERNALSTUDYID AND M.MADE >= :MADE), I.INTERNALSTUDYID, NULL)"
      " FROM IMAGES I WHERE I.BEGUN <= :MADE"
      " ORDER BY I.BEGUN DESC, IIF(I.STUDYINSTANCEUID = :UID, 0, 1)");
  moved.Open({{"UID", found_.exam_uid}, {"PLACE", PlaceOfSeries()}, {"MADE", *made}});
  if (!moved.Fetch() || moved[0].IsNull()) return std::nullopt;
  auto study = FindStudy(connection_, moved[0].AsInteger());
  return IsSameStudy(study, own_study) ? std::nullopt : std::move(study);
}

// Else the object would bring back the former study after that was deleted. Its series may have
// others that were drawn on images of another study by now.
void RowSearch::FollowImages(DbRow study) {
  const int key = study.AsInteger("INTERNALSTUDYID");
  if (!found_.study || found_.study->AsInteger("INTERNALSTUDYID") != key) {
    found_.study = std::move(study);
    found_.is_study_given = true;
    found_.conflict.reset();
  }
  if (!found_.series || found_.series->AsInteger("INTERNALSTUDYID") == key) return;
  Text& uid = object_.SeriesAttribute.SeriesInstanceUID;
  changes_.Set(uid, DerivedUID({found_.study->AsString("STUDYINSTANCEUID"), uid()}));
  found_.series = FindSeries(connection_, uid());
}

// The UIDs that the object's series may have here where another study's has its own one: they are
// derived from that and from the study's UID, which may have changed since.
std::vector<std::string> RowSearch::SubstituteSeriesUIDs(
    const std::optional<DbRow>& own_study) const {
  const std::string series = object_.SeriesAttribute.SeriesInstanceUID();
  std::vector<std::string> uids{DerivedUID({object_.StudyAttribute.StudyInstanceUID(), series})};
  if (!own_study) return uids;
  DbStatement earlier(
      connection_, "SELECT STUDYINSTANCEUID FROM STUDYUIDHISTORY WHERE INTERNALSTUDYID = :STUDY");
  for (earlier.Open({{"STUDY", own_study->AsInteger("INTERNALSTUDYID")}}); earlier.Fetch();) {
    uids.push_back(DerivedUID({earlier[0].AsString(), series}));
  }
  return uids;
}

// Whether a user has moved the series away from the study that the object names.
bool RowSearch::WasTakenFromOwnStudy(const DbRow& series) const {
  const std::string first = series.AsString("FIRSTSTUDYINSTANCEUID");
  const std::string own = object_.StudyAttribute.StudyInstanceUID();
  if (first.empty() || first == own) return !first.empty();
  return IsSameStudy(FindStudy(connection_, first), FindStudy(connection_, own));
}

void RowSearch::TakeUIDs() {
  if (found_.series) {
    changes_.Set(object_.SeriesAttribute.SeriesInstanceUID,
                 found_.series->AsString("SERIESINSTANCEUID"));
  }
  if (found_.study) {
    changes_.Set(object_.StudyAttribute.StudyInstanceUID,
                 found_.study->AsString("STUDYINSTANCEUID"));
  }
}

void RowSearch::FindOwner() {
  const ImportOptions& options = arrival_.options;
  if (!found_.study && !options.study_row) {
    throw EInvalidDICOM("The study of object " + object_.SeriesObjectAttribute.SOPInstanceUID() +
                        " has been deleted.");
  }
  if (options.patient_row && !Configuration().System().AllowCaseSensitivePersonName.GetValue()) {
    Text& name = object_.PatientAttribute.PatientsName;
    changes_.Set(name, ZRUpperCase(name()));
  }
  if (found_.study) return FindPatientOfStudy();
  assert(options.patient_row);  // a new study may need a new patient
  FindPatientOfNewStudy();
}

void RowSearch::FindPatientOfStudy() {
  const DbRow& study = *found_.study;
  found_.patient = FindPatient(connection_, study.AsInteger("INTERNALPATIENTID"));
  if (!found_.patient) {
    throw EDicomDB("Cannot find the patient of study " + study.AsString("STUDYINSTANCEUID"));
  }
  const DbRow& patient = *found_.patient;
  const int key = patient.AsInteger("INTERNALPATIENTID");
  TPatientRegistrationInfo arrived = PatientRegistration(object_);
  arrived.PatientID = came_as_.PatientID;
  arrived.IssuerOfPatientID = came_as_.IssuerOfPatientID;
  const bool has_name = HasNameOf(patient, arrived);
  const bool has_id = came_as_ == PatientIdentity{patient.AsString("PATIENTID"),
                                                  patient.AsString("ISSUEROFPATIENTID")};
  const bool may_be_patient = has_name && (has_id || came_as_.PatientID.empty());
  const auto is_known_as_other = [&] {
    return FindKnownPatient(connection_, arrived).value_or(key) != key;
  };
  // A correction is newer: the study may have come under the corrected name before.
  found_.names_former_patient = !arrival_.options.process_all &&
                                ((!may_be_patient && WasStoredAs(connection_, study, arrived)) ||
                                 (found_.is_study_given && (!has_name || is_known_as_other())));
  found_.has_old_identity = has_id ? HasOldName(patient) : HasComeAs(connection_, key, came_as_);
}

void RowSearch::FindPatientOfNewStudy() {
  const ArrivedPatient& arrived = found_.arrived.emplace(object_);
  found_.patient = PatientOfFolder(arrived.record);
  if (!found_.patient) IdentifyArrived(arrived);
  if (!was_exam_known_ && IsExamKnown()) {
    throw EDicomDB("Another study of this exam has come at the same moment");
  }
  found_.has_old_identity =
      found_.patient && (!arrival_.BearsIDOf(*found_.patient) || HasOldName(*found_.patient));
}

// A file that the station finds again lies in the folder of its patient, who may have had another
// name when it came. In a database that was restored, somebody else may have the folder's key, and
// with it the ID that the station has made.
std::optional<DbRow> RowSearch::PatientOfFolder(const TPatientRegistrationInfo& arrived) const {
  const int key = arrival_.options.save_file ? 0 : arrival_.StoredKey(0);
  if (key <= 0 || !LockPatient(connection_, key)) return std::nullopt;
  std::optional<DbRow> patient = FindPatient(connection_, key);
  const bool is_same = patient && arrival_.BearsIDOf(*patient) &&
                       (!HasMadeID(*patient) || IsBornWith(*patient, arrived).value_or(false));
  return is_same ? std::move(patient) : std::nullopt;
}

// Devices may go on with the name of a registration that was merged. Users of other stations mean
// it.
bool RowSearch::HasOldName(const DbRow& patient) const {
  return !arrival_.options.process_all &&
         HasMergedName(connection_, patient, PatientRegistration(object_),
                       NameInFirstScript(object_));
}

void RowSearch::IdentifyArrived(const ArrivedPatient& arrived) {
  const auto& settings = Configuration().System();
  const auto identify = [&] {
    return IdentifyPatient(connection_, arrived.record,
                           settings.PatientConflictProcessingRule.GetValue(),
                           arrived.name_in_first_script);
  };
  FoundPatient found = identify();
  if (found.type != PatientConflictType::ConflictProcessed) {
    WaitForOtherRegistrations(connection_);
    // A desk doesn't wait. The patient whom it registers from here on has the ID of the row that is
    // to be made, which is refused then, and is found by the next attempt.
    const PatientIdentity own = arrival_.Patient();
    found_.is_id_taken = FindPatient(connection_, own.PatientID, own.IssuerOfPatientID).has_value();
    found = identify();
  }
  if (found.id < 0) return;
  // A merge of the patient that begins now would wait for this import, and the import for the
  // merge.
  if (!LockPatient(connection_, found.id)) {
    throw EDicomDB("The patient has been deleted or merged");
  }
  std::optional<DbRow> patient = FindPatient(connection_, found.id);
  const bool has_same_last_name =
      CompareTextIgnoreAccents(arrived.record.LastName, patient->AsString("FAMILYNAME")) == 0;
  if (found.type == PatientConflictType::ConflictProcessed ||
      (found.type == PatientConflictType::PatientIDIssuerConflictFound && found_.is_id_taken &&
       has_same_last_name && settings.AutoUpdateOnPatientIDIssuerAndLastNameConflict.GetValue())) {
    found_.patient = std::move(patient);
    return;
  }
  found_.conflict = found;
}

// The ID under which the station has the patient, and so the exams that were planned.
PatientIdentity RowSearch::StoredPatient() const {
  const ArrivedPatient arrived(object_);
  std::optional<int> known =
      FindKnownPatient(connection_, arrived.record, arrived.name_in_first_script);
  if (!known) known = PatientOfPlannedExam();
  if (const auto patient = known ? FindPatient(connection_, *known) : std::nullopt) {
    return {patient->AsString("PATIENTID"), patient->AsString("ISSUEROFPATIENTID")};
  }
  return arrival_.Patient();
}

// Where the object doesn't say who issued the ID, or has none, the exam that was planned for it
// tells. Its patient may have been merged into another one since. Where the station has made the ID
// and a second device takes part in the exam, the name has to agree, too.
std::optional<int> RowSearch::PatientOfPlannedExam() const {
  const PatientIdentity own = arrival_.Patient();
  TPatientRegistrationInfo arrived = PatientRegistration(object_);
  DbStatement exam(connection_,
                   "SELECT MIN(S.INTERNALPATIENTID), MAX(S.INTERNALPATIENTID) FROM PATIENTSTUDY S"
                   " JOIN PATIENTIDHISTORY H ON H.INTERNALPATIENTID = S.INTERNALPATIENTID"
                   " WHERE UPPER(S.ACCESSIONNUMBER) = :NUMBER AND (H.PATIENTID = :PATIENTID"
                   " OR (CAST(:PATIENTID AS VARCHAR(64)) = '' AND H.BIRTHDATE = :BORN))"
                   " AND H.ISSUEROFPATIENTID = COALESCE(:ISSUER, H.ISSUEROFPATIENTID)"
                   " AND H.ISBORROWED IS NULL AND (NOT HAS_IMAGES(S.INTERNALSTUDYID) OR"
                   " (H.ISSUEROFPATIENTID STARTING WITH :MADE"
                   " AND IS_SPELLED_ALIKE(COALESCE(H.FAMILYNAME, ''), :LASTNAME)"
                   " AND IS_SPELLED_ALIKE(COALESCE(H.GIVENNAME, ''), :FIRSTNAME)"
                   " AND (H.BIRTHDATE IS NULL OR H.BIRTHDATE = COALESCE(:BORN, H.BIRTHDATE))))");
  exam.Open({{"NUMBER", TrimAndTruncate(object_.StudyAttribute.AccessionNumber(), 16)},
             {"PATIENTID", own.PatientID},
             {"ISSUER", arrival_.names_issuer ? DbValue(own.IssuerOfPatientID) : DbValue()},
             {"MADE", std::string(kMadeIssuer)},
             {"LASTNAME", arrived.LastName},
             {"FIRSTNAME", arrived.FirstName},
             {"BORN", arrived.BirthDate > 0 ? DbValue(arrived.BirthDate) : DbValue()}});
  if (!exam.Fetch() || exam[0].IsNull() || exam[0].AsInteger() != exam[1].AsInteger()) return {};
  const int patient = static_cast<int>(exam[0].AsInteger());
  if (!own.PatientID.empty()) return patient;
  // The name has to be one that would do with the ID, too.
  const auto row = FindPatient(connection_, patient);
  if (!row) throw EDicomDB("The patient has been deleted or merged");
  arrived.PatientID = row->AsString("PATIENTID");
  arrived.IssuerOfPatientID = row->AsString("ISSUEROFPATIENTID");
  return FindKnownPatient(connection_, arrived) == patient ? std::optional(patient) : std::nullopt;
}

// Whether the object is another patient's than the study whose UID it bears.
bool RowSearch::IsSomebodyElses(const DbRow& study) const {
  const TPatientRegistrationInfo arrived = PatientRegistration(object_);
  // Where nobody says who issued the ID, two may have the same one.
  const auto is_shared = [&] {
    if (ZRUpperCase(arrived.IssuerOfPatientID) == study.AsString("ISSUEROFPATIENTID")) return false;
    const auto patient = FindPatient(connection_, study.AsInteger("INTERNALPATIENTID"));
    return patient && !IsBornWith(*patient, arrived).value_or(true);
  };
  return (!arrival_.BearsIDOf(study) || is_shared()) &&
         !MayBeOwner(connection_, study, arrived, StudyClue::UID);
}

// Empty for a number that would lead to another exam, or that no exam has yet: the next one may get
// it at any moment. Also for one that the database can't hold: what it keeps of it may be the
// beginning of another number.
std::string RowSearch::MatchableAccessionNumber() const {
  constexpr std::size_t kLongest = 16;
  const std::string whole = object_.DicomInfo().GetTagStr({0x0008, 0x0050});
  if (TrimAndTruncate(whole, kLongest) != whole) return {};
  const std::string number = object_.StudyAttribute.AccessionNumber();
  if (found_.study || number.empty()) return number;  // the UID has told the study
  const PatientIdentity patient = StoredPatient();
  const auto study =
      FindStudy(connection_, {}, patient.PatientID, patient.IssuerOfPatientID, number);
  const bool is_meant =
      study && IsMeantByNumber(number, *study) &&
      MayBeOwner(connection_, *study, PatientRegistration(object_), StudyClue::AccessionNumber);
  return is_meant ? number : std::string();
}

// A study without images was planned, and is known by its number until they come. Later the number
// may be another exam's: devices begin to count anew, and where a study came without a number, the
// station has made one. Devices know that only of an order, and other stations have made the same.
bool RowSearch::IsMeantByNumber(const std::string& number, const DbRow& study) const {
  if (!HasImages(connection_, study)) return true;
  // Some devices write "0" or "NONE" for every exam.
  if (number.find_first_of("123456789") == std::string::npos) return false;
  const bool is_told =
      number != MadeNumber(study) || (!arrival_.options.is_copy && WasEntered(connection_, study));
  return is_told && !IsOfOtherTime(study, "STUDYDATETIME");
}

// Delayed images of an exam come within days.
bool RowSearch::IsOfOtherTime(const DbRow& row, const char* column) const {
  constexpr double kLongestExam = 30;
  const auto& study = object_.StudyAttribute;
  const auto time = TryDicomDAAndTMToDateTime(study.StudyDate(), study.StudyTime());
  return time && *time > 0 && !row.IsNull(column) &&
         std::abs(*time - row.AsDateTime(column)) > kLongestExam;
}

// Under its accession number and the object's own patient ID.
bool RowSearch::IsExamKnown() const {
  const std::string number = object_.StudyAttribute.AccessionNumber();
  const PatientIdentity own = arrival_.Patient();
  return !number.empty() &&
         FindStudy(connection_, {}, own.PatientID, own.IssuerOfPatientID, number).has_value();
}

}  // namespace

ArrivedPatient::ArrivedPatient(const TZRDicomObject& object)
    : record(PatientRegistration(object)), name_in_first_script(NameInFirstScript(object)) {}

std::optional<int> FoundRows::JoinedPatient() const {
  if (patient) return static_cast<int>(patient->AsInteger("INTERNALPATIENTID"));
  return conflict && conflict->is_linked ? std::optional(conflict->id) : std::nullopt;
}

FoundRows FindRows(Arrival& arrival, bool is_immutable) {
  return RowSearch(arrival, is_immutable).Run();
}

FoundRows FindRowsOfStored(Arrival& arrival) {
  auto& attribute = arrival.object.SeriesObjectAttribute;
  const std::string series_uid = arrival.object.SeriesAttribute.SeriesInstanceUID();
  FoundRows found{.is_own_file = true, .told = arrival.made.here};
  found.series = FindSeries(arrival.connection, series_uid);
  if (!found.series) throw EDicomDB("Missing series " + series_uid);
  found.instance = FindObjectRow(arrival.connection, tables::kObject, attribute.SOPInstanceUID());
  if (!found.instance) throw EDicomDB("Missing series object " + attribute.SOPInstanceUID());
  found.study = FindStudy(arrival.connection, found.series->AsInteger("INTERNALSTUDYID"));
  if (!found.study) throw EDicomDB("Missing study of series " + series_uid);
  found.volume_id = found.instance->AsString("VOLUMEID");
  attribute.SetFileName({});  // the row's name stays as it was written
  attribute.VolumeID = found.volume_id;
  return found;
}

}  // namespace station
