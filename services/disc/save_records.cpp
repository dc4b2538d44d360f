#include "services/disc/save_records.h"

#include <optional>

#include "data/access/or_null.h"
#include "data/access/sql.h"
#include "dicom/import/session_context.h"
#include "foundation/dates.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "services/base/rows.h"
#include "services/base/table.h"

namespace station {
namespace {

const Table<TCDPatientInfo> kPatients{
    {.name = "PATIENTMODULE",
     .not_saved = {"FinancialTypeID", "InternalEmployerID", "Allergies", "Race",
                   "HealthVaultConnectionDateTime"}}};
const Table<TCDStudyInfo> kStudies{
    {.name = "PATIENTSTUDY",
     .renamed = {{"OrigignalReceievedAETitle", "ORIGINALRECEIVEDAETITLE"}},
     .not_saved = {"Modalities", "BodyParts", "Employment", "AutoAccident", "OtherAccident",
                   "PlaceState", "DateOfInjuryLMP"}}};
const Table<TPatientVisit> kVisits{{.name = "PATIENTVISIT"}};
const Table<TCDStudyPlayerInfo> kStudyPlayers{{.name = "STUDYPLAYERLIST"}};
const Table<TCDDiagCodeInfo> kStudyDiagnoses{
    {.name = "STUDYTODIAGNOSISMAP", .not_saved = {"Insert"}}};
const Table<TCDProcCodeInfo> kStudyProcedures{
    {.name = "STUDYTOPROCEDURECODEMAP", .not_saved = {"Insert"}}};
const Table<TCDInternalDiagCodeInfo> kDiagnosisCodes{
    {.name = "DIAGCODES",
     .renamed = {{"InternalDiagCodeID", "DIAGCODEID"},
                 {"Active", "ISACTIVE"},
                 {"Critical", "ISCRITICAL"},
                 {"CodingSytemID", "INTERNALCODINGSYSTEMID"}}}};
const Table<TCDInternalProcCodeInfo> kProcedureCodes{
    {.name = "PROCCODES",
     .renamed = {{"InternalProcCodeID", "PROCCODEID"},
                 {"Active", "ISACTIVE"},
                 {"Critical", "ISCRITICAL"},
                 {"Billable", "ISBILLABLE"},
                 {"CodingSytemID", "INTERNALCODINGSYSTEMID"}},
     .not_saved = {"OfficeVisit", "EducationResourceURL", "SeenByPhysician"}}};
const Table<TCDGeneralSeriesInfo> kSeries{{.name = "GENERALSERIES"}};

const Table<TCDSeriesObjectInfo> kObjects{
    {.name = "SERIESOBJECTS", .renamed = {{"FrameOfReferenceID", "FRAMEOFREFERENCEUID"}}}};
const Table<TCDSeriesObjectFramesInfo> kFrames{{.name = "SERIESOBJECTSFRAMES"}};
const Table<TSRObjectInfo> kReports{{.name = "SROBJECTS"}};
const Table<TSRObjectInfo> kPDFDocuments{
    {.name = "PDFOBJECTS",
     .not_saved = {"FileKind", "Completed", "Verified", "ObservationDateTime", "CodeValue",
                   "CodeSchemeDesig", "CodeMeaning", "RISPageNumber", "RISSectionNumber"}}};
const Table<TPSObjectInfo> kPresentationStates{{.name = "PSOBJECTS"}};
const Table<TCDKeyObjectMappingInfo> kKeyObjects{{.name = "KEYOBJECTSMAPPING"}};
const Table<TCDRefSeriesObjectsMappingInfo> kReferencedObjects{{.name = "REFSERIESOBJECTSMAPPING"}};

const Table<TCDViewportAnnotationInfo> kAnnotations{{.name = "VIEWPORTANNOTATIONS"}};
const Table<TCDStatusInfo> kStatuses{{.name = "STUDYSTATUSVALUES"}};
const Table<TCDPriorityInfo> kPriorities{{.name = "PRIORITY"}};
const Table<TCDBodyPartInfo> kBodyParts{{.name = "BODYPARTS"}};
const Table<TCDLateralityInfo> kLateralities{{.name = "LATERALITIES"}};
const Table<TCDModalityInfo> kModalities{{.name = "MODALITIES"}};
const Table<TCDDocumentTypeInfo> kDocumentTypes{{.name = "DOCUMENTTYPE"}};

constexpr const char* kPDFStorage = "1.2.840.10008.5.1.4.1.1.104.1";

constexpr std::size_t kLongestCity = 24;

// An authorization without dates comes with day 0.
TDateTime DateOrNone(TDateTime value) {
  return value == 0 ? kNoDate : DayNumber(value);
}

template <class R>
void InsertAll(DbClient& db, const Table<R>& table, const List<R>& records) {
  for (const R& record : records) table.Insert(db, record);
}

// The disc tells when the station's record was changed last, not when the disc was written.
template <class R>
void InsertAsOf(TDateTime last_change, DbClient& db, const Table<R>& table, const R& record,
                const ColumnValues& also = {}) {
  std::optional<TimeOfChanges> time;
  if (last_change > kNoDate) time.emplace(*db.Connection(), last_change);
  table.Insert(db, record, also);
}

template <class R>
void InsertUnlessThere(DbClient& db, const Table<R>& table, const R& record) {
  try {
    table.Insert(db, record);
  } catch (const FirebirdError& refusal) {
    if (!refusal.Has(firebird_status::kUniqueKey)) throw;
  }
}

template <class R>
void Replace(DbClient& db, const Table<R>& table, const List<R>& records) {
  Execute(db, {"DELETE FROM %s", table.Name()});
  InsertAll(db, table, records);
}

// Those that studies of the disc have been in can only be changed.
void ReplaceStatuses(DbClient& db, const TCDStatusInfoList& statuses) {
  Execute(db,
          "DELETE FROM STUDYSTATUSVALUES S WHERE NOT EXISTS"
          "(SELECT 1 FROM STUDYSTATUSTRANSITIONS T WHERE T.STATUSORDER = S.STATUSORDER)");
  for (const TCDStatusInfo& status : statuses) {
    if (!kStatuses.UpdateWhere(db, status, {}, {"STATUSORDER = ?", status.StatusOrder})) {
      kStatuses.Insert(db, status);
    }
  }
}

}  // namespace

void SavePatient(DbClient& db, TCDPatientInfo patient) {
  patient.City = TrimAndTruncate(patient.City, kLongestCity);
  patient.BirthDate = DayNumber(patient.BirthDate);
  InsertAsOf(patient.PatientTimeStamp, db, kPatients, patient);

  const auto add_race = [&](const std::string& code) {
    Execute(db,
            "UPDATE OR INSERT INTO PATIENTRACE (INTERNALPATIENTID, RACECODE) VALUES (:ID, :CODE)",
            {{"ID", patient.InternalPatientID}, {"CODE", code}});
  };
  bool has_race = false;
  for (const std::string& race : SplitSearchList(patient.Race)) {
    const auto code = Value<std::string>(
        db, "SELECT CODE FROM RACE WHERE CODE = :RACE OR NAME = :RACE", {{"RACE", race}});
    if (code) add_race(*code);
    has_race |= code.has_value();
  }
  if (!has_race) add_race("UNK");
}

void SaveStudy(DbClient& db, TCDStudyInfo study) {
  study.AuthorizationStartDate = DateOrNone(study.AuthorizationStartDate);
  study.AuthorizationEndDate = DateOrNone(study.AuthorizationEndDate);
  InsertAsOf(study.StudyTimeStamp, db, kStudies, study);

  const TPatientVisit& visit = *std::as_const(study).PatientVisit;
  if (visit.InternalVisitID >= 0 && visit.InternalPatientID == study.InternalPatientID) {
    InsertUnlessThere(db, kVisits, visit);  // studies may share one
  }
  for (const TCDDiagCodeInfo& diagnosis : study.DiagCodeList) {
    if (diagnosis.Insert) {
      Execute(db,
              "DELETE FROM DIAGCODES WHERE DIAGCODEID = :ID OR (DIAGCODENAME = :NAME"
              " AND COALESCE(INTERNALCODINGSYSTEMID, 0) = :SYSTEM)",
              {{"NAME", diagnosis.DiagCodeInfo->DiagCodeName},
               {"SYSTEM", diagnosis.DiagCodeInfo->CodingSytemID},
               {"ID", diagnosis.DiagCodeInfo->InternalDiagCodeID}});
      kDiagnosisCodes.Insert(db, *diagnosis.DiagCodeInfo);
    }
    kStudyDiagnoses.Insert(db, diagnosis);
  }
  for (const TCDProcCodeInfo& procedure : study.ProcCodeList) {
    if (procedure.Insert) {
      Execute(db,
              "DELETE FROM PROCCODES WHERE PROCCODEID = :ID OR (PROCCODENAME = :NAME"
              " AND COALESCE(INTERNALCODINGSYSTEMID, 0) = :SYSTEM)",
              {{"NAME", procedure.ProcCodeInfo->ProcCodeName},
               {"SYSTEM", procedure.ProcCodeInfo->CodingSytemID},
               {"ID", procedure.ProcCodeInfo->InternalProcCodeID}});
      kProcedureCodes.Insert(db, *procedure.ProcCodeInfo);
    }
    kStudyProcedures.Insert(db, procedure);
  }
  InsertAll(db, kStudyPlayers, study.StudyPlayerList);
}

void SaveSeries(DbClient& db, TCDGeneralSeriesInfo series, const TCDSeriesObjectInfo& first) {
  const int number = series.InternalSeriesID;
  Call numbering(db, "BI_SERIES_PROC",
                 {{"OLDSERIESNUMBER", OrNull(number)},
                  {"OLDSERIESUID", series.SeriesInstanceUID},
                  {"STUDYUID", series.StudyInstanceUID}});
  series.InternalSeriesID = numbering["SERIESNUMBER"].AsInteger();
  const TDateTime made =
      first.AcquisitionDateTime > 0 ? first.AcquisitionDateTime : first.ContentDateTime;
  InsertAsOf(series.SeriesTimeStamp, db, kSeries, series, {{"SERIESDATETIME", OrNull(made)}});
}

void SaveObject(DbClient& db, TCDSeriesObjectInfo object,
                const TCDSeriesObjectFramesInfoList& frames, const TSRObjectInfo& document,
                const TPSObjectInfo& presentation_state,
                const TCDKeyObjectMappingInfoList& key_objects,
                const TCDRefSeriesObjectsMappingInfoList& referenced_objects) {
  object.OldVolumeID = std::exchange(object.VolumeID, "CD");
  InsertUnlessThere(db, kObjects, object);
  if (!document.SOPInstanceUID.empty()) {
    const bool is_pdf = object.SOPClassUID == kPDFStorage;
    InsertUnlessThere(db, is_pdf ? kPDFDocuments : kReports, document);
  }
  if (!presentation_state.SOPInstanceUID.empty()) {
    InsertUnlessThere(db, kPresentationStates, presentation_state);
  }
  for (const auto& frame : frames) InsertUnlessThere(db, kFrames, frame);
  for (const auto& key_object : key_objects) {
    if (key_object.SOPInstanceUID == object.SOPInstanceUID) {
      InsertUnlessThere(db, kKeyObjects, key_object);
    } else {
      LogMsgFmt(
          "TVODederoService.SaveObjectInfo - SOPInstanceUID has changed from %s to %s, we discard "
          "KO mapping",
          key_object.SOPInstanceUID, object.SOPInstanceUID);
    }
  }
  for (const auto& reference : referenced_objects) {
    InsertUnlessThere(db, kReferencedObjects, reference);
  }
}

void SaveLists(DbClient& db, const TCDViewportAnnotationInfoList& annotations,
               const TCDStatusInfoList& statuses, const TCDPriorityInfoList& priorities,
               const TCDBodyPartInfoList& body_parts, const TCDLateralityInfoList& lateralities,
               const TCDModalityInfoList& modalities,
               const TCDDocumentTypeInfoList& document_types) {
  Replace(db, kAnnotations, annotations);
  ReplaceStatuses(db, statuses);
  Replace(db, kPriorities, priorities);
  Replace(db, kBodyParts, body_parts);
  Replace(db, kLateralities, lateralities);
  Replace(db, kModalities, modalities);
  Replace(db, kDocumentTypes, document_types);
  // Readers compare the names of document types, which an unknown value would not allow.
  Execute(db, "UPDATE DOCUMENTTYPE SET DOCTYPENAME = '' WHERE DOCTYPENAME IS NULL");
}

}  // namespace station
