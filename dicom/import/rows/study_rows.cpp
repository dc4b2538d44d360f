// The study of an object: its row, status and priority.

#include "data/access/priority_model.h"
#include "data/dicomtypes/dicom_codes.h"
#include "data/dicomtypes/dicom_dates.h"
#include "dicom/import/rows/columns.h"
#include "dicom/import/rows/object_import.h"
#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "foundation/text.h"
#include "foundation/utc_offset.h"

namespace station {
namespace {

constexpr int kLeastUrgent = 20;

constexpr const char* kMadeWithItSql = R"(
  UPDATE PATIENTSTUDY
     SET STATUSORDER = :COMPLETE, STUDYDATETIME = COALESCE(STUDYDATETIME, :MADE),
         UTCOFFSET = COALESCE(UTCOFFSET, :UTCOFFSET), LASTUPDATEUSER = :USERNAME,
         LASTUPDATEUSERSESSIONGUID = NULL
   WHERE INTERNALPATIENTID = :PATIENT AND ACCESSIONNUMBER = :NUMBER AND INTERNALSTUDYID <> :STUDY
     AND INTERNALSTUDYTYPEID IS NOT NULL AND STATUSORDER <= :READY AND STATUSORDER <> :CANCELLED)";

std::optional<int> StoredNumber(const DbRow& row, const char* column) {
  if (row.IsNull(column)) return std::nullopt;
  return row.AsInteger(column);
}

}  // namespace

void ObjectImport::ProcessStudyInfo() {
  auto& attribute = object_.StudyAttribute;
  Precedence precedence = !study_           ? kObjectFirst
                          : study_is_given_ ? kRowStays
                                            : Compare(*study_, "STUDYTIMESTAMP");
  // Status and priority are no gaps that an object fills where the database is trusted.
  const Precedence progress = study_ && TrustsDatabase() ? kRowStays : precedence;
  if (study_ && precedence.object_wins &&
      IsCorrected(2, "S.INTERNALSTUDYID", study_->AsInteger("INTERNALSTUDYID"))) {
    precedence = kRowFirst;
  }
  if (!study_) {
    study_.emplace(connection_, tables::kStudy);
    study_->AssignFieldValue("STUDYINSTANCEUID", attribute.StudyInstanceUID());
    study_->Set("INTERNALPATIENTID", patient_->AsInteger("INTERNALPATIENTID"));
    study_->Set("HL7UPDATED", "N");
    const int key = StoredKey(1);
    if (key > 0 && !FindStudy(connection_, key)) study_->Set("INTERNALSTUDYID", key);
  }

  if (!station_.AETitle.empty() && study_->IsNull("ORIGINALRECEIVEDAETITLE")) {
    study_->AssignFieldValue("ORIGINALRECEIVEDAETITLE", ZRUpperCase(station_.AETitle));
    changes_.Set(attribute.SourceAETitle, station_.AETitle);
  } else if (!study_->IsNull("ORIGINALRECEIVEDAETITLE")) {
    changes_.Set(attribute.SourceAETitle, study_->AsString("ORIGINALRECEIVEDAETITLE"));
  }

  ProcessStudyTime(precedence);
  ProcessStatus(progress);
  ProcessPriority(progress);

  // What was ordered is what was done and is billed, whatever a device calls it and its
  // institution.
  const bool is_ordered =
      study_->AsString("HL7UPDATED") == "Y" || !study_->IsNull("INTERNALSTUDYTYPEID");
  // Who reads a study may change its people and codes with his report, but not what it is.
  const Precedence people = is_ordered && precedence.object_wins ? kRowFirst : precedence;
  const Precedence texts =
      study_->IsStored() && RepeatsWhatWasShown() && people.object_wins ? kRowFirst : people;
  ExchangeAll(*study_, attribute, kStudyColumns, texts);
  std::string diagnosis = attribute.SuspectedDiagnosis();
  if (Exchange(*study_, "SUSPECTEDDIAGNOSIS", diagnosis, texts)) {
    changes_.OnUndo([&attribute, old = attribute.SuspectedDiagnosis()] {
      attribute.SetSuspectedDiagnosis(old);
    });
    attribute.SetSuspectedDiagnosis(diagnosis);
  }
  ProcessDepartment(texts);
  if (visit_ && !RowWins(*study_, "INTERNALVISITID", precedence)) {
    study_->AssignFieldValue("INTERNALVISITID", visit_->AsInteger("INTERNALVISITID"));
  }

  const int locked_from = Configuration().System().LockAssignedPersonnelStatus.GetValue();
  const bool is_locked = locked_from >= 1 && original_status_ >= locked_from;
  result.is_new_study = !study_->IsStored();
  Post(*study_);
  result.internal_study_id = study_->AsInteger("INTERNALSTUDYID");
  changes_.Set(attribute.StudyInstanceUID, study_->AsString("STUDYINSTANCEUID"));
  Exchange(*study_, "ACCESSIONNUMBER", attribute.AccessionNumber, kRowStays);
  result.study_group.StudyInstanceUID = study_->AsString("STUDYINSTANCEUID");

  ProcessStudyPlayers(is_locked && people.object_wins ? kRowFirst : people);
  ProcessCodes(StudyCodes::Procedures, people);
  ProcessCodes(StudyCodes::Diagnoses, people);
  CompleteOtherExams();
}

// The study's times are kept in its own UTC offset.
void ObjectImport::ProcessStudyTime(Precedence precedence) {
  const int offset = GetTimeBiasInt(object_.SeriesObjectAttribute.UTCOffset());
  const bool is_complete =
      study_->AsInteger("STATUSORDER") >= Configuration().System().StudyCompleteStatus.GetValue();
  if (study_->IsNull("UTCOFFSET")) {
    study_->Set("UTCOFFSET", offset);
  } else if (precedence.object_wins && !is_complete && study_->AsInteger("UTCOFFSET") != offset) {
    if (!study_->IsNull("STUDYDATETIME")) {
      study_->Set("STUDYDATETIME",
                  CovertTimeFromZONEAtoZONEB(study_->AsInteger("UTCOFFSET"), offset,
                                             study_->AsDateTime("STUDYDATETIME")));
    }
    study_->Set("UTCOFFSET", offset);
  }
  ExchangeTime(*study_, "STUDYDATETIME", StudyUTCOffset(), object_.StudyAttribute.StudyDate,
               object_.StudyAttribute.StudyTime, precedence);
}

void ObjectImport::ProcessStatus(Precedence precedence) {
  auto& attribute = object_.StudyAttribute.StudyStatusID;
  const int prior = Configuration().System().AutoDetectPriorStudyStatus.GetValue();
  const StudyStatus before{StoredNumber(*study_, "STATUSORDER"),
                           StoredNumber(*study_, "EXPECTEDSTATUSORDER")};
  const bool is_awaited = IsAwaited(before);
  int object_status = GetStatusValue(connection_, attribute());
  // Where the object comes from, nobody has to read the study; here somebody has.
  if (object_status == prior && is_awaited && !options_.overwrite_status) object_status = 0;
  StudyStatus status = before;
  original_status_ = before.StatusOrder.value_or(0);

  const bool can_override =
      !precedence.row_may_change || rules_.UpdateStatus(status, object_status);
  if (status.ExpectedStatusOrder != before.ExpectedStatusOrder) {
    result.new_status = status.ExpectedStatusOrder;
  }
  rules_.ProcessStatusAttribute(status.StatusOrder.value_or(0), object_status, object_);

  if (precedence.object_wins) {
    const bool is_forward = status.StatusOrder.value_or(0) < object_status;
    if (can_override && object_status > 0 && (options_.overwrite_status || is_forward)) {
      status.StatusOrder = object_status;
    }
    if (!is_awaited && IsPriorStudy()) {
      (can_override ? status.StatusOrder : status.ExpectedStatusOrder) = prior;
    }
  }

  // An ordered exam that has images was made, whether or not anybody noted that the patient came,
  // and also when somebody has cancelled it.
  const auto& settings = Configuration().System();
  const bool is_cancelled =
      study_->IsStored() && status.StatusOrder == settings.CancelledStatusValue.GetValue();
  if ((is_cancelled || IsOrdered(status)) && ShowsExam()) {
    status.StatusOrder = settings.StudyCompleteStatus.GetValue();
  }

  if (status.StatusOrder && status.StatusOrder != before.StatusOrder) {
    study_->Set("STATUSORDER", *status.StatusOrder);
    if (study_->IsStored()) result.study_group.StudyStatusOrder = status.StatusOrder;
  }
  if (status.ExpectedStatusOrder) {
    study_->AssignFieldValue("EXPECTEDSTATUSORDER", *status.ExpectedStatusOrder);
  }
  const std::string name = GetStatusName(
      connection_, status.ExpectedStatusOrder.value_or(status.StatusOrder.value_or(0)));
  if (!name.empty()) changes_.Set(attribute, name);
}

bool ObjectImport::IsOrdered(const StudyStatus& status) const {
  if (!study_->IsStored()) return false;
  const auto& settings = Configuration().System();
  const int now = status.StatusOrder.value_or(0);
  const bool is_planned = !study_->IsNull("INTERNALSTUDYTYPEID") &&
                          now <= settings.ReadyForScanStatusValue.GetValue() &&
                          now != settings.CancelledStatusValue.GetValue();
  return is_planned || now == settings.OrderedStatusValue.GetValue();
}

// One scan may be what several orders asked for: then its images name them all, and come as one
// study.
void ObjectImport::CompleteOtherExams() {
  const std::vector<DcmItem*> requests = object_.DicomInfo().ListTagSQ({0x0040, 0x0275});
  if (requests.size() < 2 || !ShowsExam()) return;
  const auto& settings = Configuration().System();
  const DbValue made =
      study_->IsNull("STUDYDATETIME") ? DbValue() : DbValue(study_->AsDateTime("STUDYDATETIME"));
  DbStatement complete(connection_, kMadeWithItSql);
  for (DcmItem* const item : requests) {
    const TZRStudyAttribute request(object_.File(), item);
    complete.Execute({{"COMPLETE", settings.StudyCompleteStatus.GetValue()},
                      {"MADE", made},
                      {"UTCOFFSET", StudyUTCOffset()},
                      {"USERNAME", user_name_},
                      {"PATIENT", study_->AsInteger("INTERNALPATIENTID")},
                      {"NUMBER", request.AccessionNumber()},
                      {"STUDY", result.internal_study_id},
                      {"READY", settings.ReadyForScanStatusValue.GetValue()},
                      {"CANCELLED", settings.CancelledStatusValue.GetValue()}});
  }
}

// Letters and reports may be kept with an exam that is still to be made.
bool ObjectImport::ShowsExam() const {
  DbStatement shows(connection_, "SELECT 1 FROM RDB$DATABASE WHERE SHOWS_EXAM(:CLASS)");
  shows.Open({{"CLASS", object_.SeriesObjectAttribute.SOPClassUID()}});
  return shows.Fetch();
}

// By whoever ordered the study, or is still to read or sign it.
bool ObjectImport::IsAwaited(const StudyStatus& status) const {
  if (!study_->IsStored()) return false;
  const auto& settings = Configuration().System();
  const int now = status.StatusOrder.value_or(0);
  const bool arrives = now == settings.TransmitionInProgressStatusValue.GetValue();
  const int next = arrives ? status.ExpectedStatusOrder.value_or(0) : now;
  return IsOrdered(status) || (next >= settings.StudyCompleteStatus.GetValue() &&
                               next < settings.SignedStatusValue.GetValue());
}

// An old study that arrives serves for comparison; nobody is to read it.
bool ObjectImport::IsPriorStudy() const {
  const auto& settings = Configuration().System();
  const bool station_decides = station_.OverwriteStudyStatus && station_.StatusOrder >= 0;
  if (!options_.auto_prior_can_overwrite || station_decides) return false;
  const auto time = ObjectTime(object_.StudyAttribute.StudyDate, object_.StudyAttribute.StudyTime);
  return time &&
         DayNumber(Now()) - DayNumber(*time) > settings.AutoDetectPriorStudyAge.GetValue() &&
         !GetStatusName(connection_, settings.AutoDetectPriorStudyStatus.GetValue()).empty();
}

// A smaller number is more urgent. An object only ever makes its study more urgent.
void ObjectImport::ProcessPriority(Precedence precedence) {
  auto& attribute = object_.StudyAttribute;
  const auto priorities = TZRPriorityListModel::Read(connection_);
  std::optional<int> priority = priorities.GetPriorityValue(attribute.RPPriority());
  if (!priority && !attribute.StudyPriorityID().empty()) {
    priority = StudyPriorityIDToPriority(attribute.StudyPriorityID());
  }
  const std::optional<int> stored = StoredNumber(*study_, "PRIORITY");
  if (!priority) priority = stored;
  const int critical = Configuration().System().CriticalTestStudyPriorityValue.GetValue();
  if (priority.value_or(kLeastUrgent) > critical &&
      (HasCriticalCode(connection_, StudyCodes::Procedures, ObjectCodes(StudyCodes::Procedures)) ||
       HasCriticalCode(connection_, StudyCodes::Diagnoses, ObjectCodes(StudyCodes::Diagnoses)))) {
    priority = critical;
  }

  if (priority && (!stored || (precedence.row_may_change && *priority < *stored))) {
    study_->Set("PRIORITY", *priority);
    if (study_->IsStored()) result.new_priority = priority;
    return;
  }
  if (!stored) return;
  if (const std::string name = priorities.GetPriorityName(*stored); !name.empty()) {
    changes_.Set(attribute.RPPriority, name);
  }
  if (const std::string name = PriorityToStudyPriorityID(*stored); !name.empty()) {
    changes_.Set(attribute.StudyPriorityID, name);
  }
}

void ObjectImport::ProcessDepartment(Precedence precedence) {
  auto& attribute = object_.StudyAttribute;
  const std::string name = attribute.DepartmentName();
  if (!name.empty() && !RowWins(*study_, "DEPARTMENTNAME", precedence)) {
    DbStatement find(connection_,
                     "SELECT D.INTERNALDEPTID FROM DEPARTMENTS D"
                     " JOIN FACILITIES F ON F.INTERNALFACILITYID = D.INTERNALFACILITYID"
                     " WHERE F.FACILITYNAME = :FACILITY AND D.DEPTNAME = :NAME");
    find.Open({{"FACILITY", attribute.InstitutionName()}, {"NAME", name}});
    if (find.Fetch()) study_->AssignFieldValue("INTERNALDEPARTMENTID", find[0].AsInteger());
    study_->AssignFieldValue("DEPARTMENTNAME", name);
    return;
  }
  const std::string stored = GetDepartmentName(connection_, *study_);
  if (!stored.empty()) changes_.Set(attribute.DepartmentName, stored);
}

}  // namespace station
