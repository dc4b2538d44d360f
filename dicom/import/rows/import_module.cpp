#include "dicom/import/rows/import_module.h"

#include <cassert>
#include <chrono>
#include <thread>

#include "data/access/row_target.h"
#include "data/dicomtypes/dicom_errors.h"
#include "database/connection/retry.h"
#include "dicom/import/object_turn.h"
#include "dicom/import/parent_info.h"
#include "dicom/import/rows/import_step.h"
#include "dicom/import/session_context.h"
#include "dicom/parent_info_object.h"
#include "foundation/config/config_main.h"
#include "foundation/config/dicom_settings.h"
#include "foundation/log.h"
#include "foundation/random.h"

namespace station {
namespace {

// What another station may need for a large object.
constexpr std::chrono::minutes kLongestSaving{2};

// Whether another attempt can end differently: somebody else was writing the same rows, or has
// deleted one.
bool MayPass(const std::exception& failure) {
  if (dynamic_cast<const EDicomDB*>(&failure) || dynamic_cast<const ERowNotFound*>(&failure)) {
    return true;
  }
  const auto* refusal = dynamic_cast<const FirebirdError*>(&failure);
  return refusal && MayPass(*refusal, {firebird_status::kForeignKey});
}

void PauseBeforeRetry(const std::string& sop_instance_uid) {
  static TZRRandomGenerator random;
  const int pause = 50 + random.Random(300);
  LogMsgFmt("ProcessObject - Object %s, ApplyAllCDSUpdates Retry: Sleep Time: %d ms",
            sop_instance_uid, pause);
  std::this_thread::sleep_for(std::chrono::milliseconds(pause));
}

}  // namespace

RecordedObject TAbstractDicomImportModule::Attempt(DbConnection& connection, TZRDicomObject& object,
                                                   const ImportOptions& options,
                                                   ImportRules& rules) const {
  const SourceOfChanges source(connection, rules.GetSendingStation().AETitle);
  DbTransaction transaction(connection);
  const std::string uid = object.SeriesObjectAttribute.SOPInstanceUID();
  const bool is_info =
      object.SeriesObjectAttribute.SOPClassUID() == TZRDicomParentInfo::kSOPClassUID;
  const bool gets_file = options.save_file && !is_info;
  if (gets_file && !TakeTurnOfStation(connection, uid)) {
    throw EObjectIsTaken("Another station is storing object " + uid);
  }
  Arrival arrival(connection, object, options, rules);
  FoundRows found = FindRows(arrival, IsImmutable());
  RecordedObject result{.volume_id = found.volume_id};
  const ImportStep step(arrival, found, result);
  if (!found.refusal.empty()) {
    if (options.is_copy && !arrival.TrustsDatabase()) SettleStudyNumbers(step, *found.study);
    if (gets_file) EndTurnOfStation(connection, uid);
    transaction.Commit();  // it may have been sent to routing
    throw EDiscardObject(found.refusal);
  }
  if (const auto joined = found.JoinedPatient(); joined && options.check_patient) {
    const auto study =
        found.study ? std::optional<int>(found.study->AsInteger("INTERNALSTUDYID")) : std::nullopt;
    found.is_only_added = !options.check_patient(*joined, study);
  }

  std::optional<DbRow> patient = found.patient, study = found.study, series = found.series;
  if (!options.skip_parent_info) {
    if (options.patient_row) patient = WritePatient(step);
    assert(patient);
    if (found.is_only_added) {
      study = CompleteStudy(step, *patient);
      DescribeStudy(connection, object.StudyAttribute.StudyInstanceUID(), object);
    } else if (options.study_row) {
      study = WriteStudy(step, *patient, WriteVisit(step, *patient));
    }
    assert(study);
    if (options.series_row) series = WriteSeries(step, *study);
  }
  if (!is_info) {
    assert(study && series);
    WriteInstance(step, *study, *series);
    ProcessKindInfo(connection, object, StudyUTCOffset(*study));
  }
  transaction.Commit();
  arrival.changes.Keep();
  result.study_instance_uid = object.StudyAttribute.StudyInstanceUID();
  if (!SpeaksForGroup()) result.study_group = {};
  return result;
}

RecordedObject TAbstractDicomImportModule::ProcessObject(DbConnection& connection,
                                                         TZRDicomObject& object,
                                                         const ImportOptions& options,
                                                         ImportRules& rules) const {
  const std::string uid = object.SeriesObjectAttribute.SOPInstanceUID();
  if (uid.empty()) throw EInvalidDICOM("Invalid DICOM object. SOPInstanceUID is blank");
  for (const std::string& each : {uid, object.StudyAttribute.StudyInstanceUID(),
                                  object.SeriesAttribute.SeriesInstanceUID()}) {
    if (each.size() > 64) throw EInvalidDICOM("Invalid DICOM object. A UID is too long: " + each);
  }
  const int max_retries = options.max_retries
                              ? *options.max_retries
                              : Configuration().Dicom().ProcessObjectMaxRetryNum.GetValue();
  const auto longest_wait = std::chrono::steady_clock::now() + kLongestSaving;
  for (int retries = 0;;) {
    try {
      return Attempt(connection, object, options, rules);
    } catch (const EDiscardObject&) {
      throw;
    } catch (const EObjectIsTaken&) {
      if (max_retries == 0 || std::chrono::steady_clock::now() > longest_wait) throw;
    } catch (const std::exception& error) {
      LogMsgFmt("TAbstractDicomImportModule.ProcessObject - Object %s, SOPClassUID %s, failed: %s",
                uid, object.SeriesObjectAttribute.SOPClassUID(), error.what());
      // Of many who add series to one exam, one may find its number taken time and again.
      const int most = IsKeyTaken(error) ? 4 * max_retries : max_retries;
      if (retries++ >= most || !MayPass(error)) throw;
      if (!options.sleep_retry) continue;
    }
    PauseBeforeRetry(uid);
  }
}

void TAbstractDicomImportModule::UpdateRows(DbConnection& connection,
                                            TZRDicomObject& object) const {
  const ImportOptions options{
      .save_user = "VIEWERPROCESS", .process_all = true, .skip_parent_info = true};
  ImportRules rules;
  Retry(3, [&] {
    DbTransaction transaction(connection);
    Arrival arrival(connection, object, options, rules);
    const FoundRows found = FindRowsOfStored(arrival);
    RecordedObject result;
    const ImportStep step(arrival, found, result);
    // Once for all its objects.
    const bool is_series_done = found.series->AsString("LASTUPDATEUSER") == arrival.user_name;
    const DbRow series = is_series_done ? *found.series : WriteSeries(step, *found.study);
    WriteInstance(step, *found.study, series);
    ProcessKindInfo(connection, object, StudyUTCOffset(*found.study));
    transaction.Commit();
    arrival.changes.Keep();
  });
}

}  // namespace station
