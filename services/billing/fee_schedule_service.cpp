// What procedures and exams cost, in lists for facilities and insurers.

#include <algorithm>
#include <utility>
#include <vector>

#include "contract/ris_fee_schedule_service.h"
#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "foundation/dates.h"
#include "foundation/text.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "platform/lock.h"
#include "services/base/dependants.h"
#include "services/base/master_save.h"
#include "services/base/shown_forms.h"

namespace station {
namespace {

using Schedules = TRISFeeScheduleInfoList;
using Details = TRISFeeScheduleDetailInfoList;

constexpr Use kUses[] = {{1, "FACILITIES", "FEESCHEDULEID"},
                         {1, "FACILITIES", "SELFPAYFEESCHEDULEID"},
                         {2, "INSURANCECOMPANY", "FEESCHEDULEID"}};

const Table<TRISFeeScheduleInfo> kSchedules{{.name = "FEESCHEDULES",
                                             .key = "FeeScheduleID",
                                             .exchangeable = "FeeScheduleName",
                                             .uses = AsReferences(kUses)}};

const Table<TRISFeeScheduleDetailInfo> kDetails{
    {.name = "FEESCHEDULEDETAILS",
     .key = "InternalFeeDetailID",
     .exchangeable = "ModalityID",  // and with it the procedure, which lies in the same constraint
     .renamed = {{"ProcModifier1", "MODIFIER1"},
                 {"ProcModifier2", "MODIFIER2"},
                 {"ProcModifier3", "MODIFIER3"},
                 {"ProcModifier4", "MODIFIER4"}},
     .not_saved = {"OrderID", "CombinedProcModifiers"},  // the database combines them itself
     .references = {"ModalityID", "ProcCodeID"},
     .joined = {{"ModalityName", "M.MODALITYNAME"},
                {"ProcCodeName",
                 "P.PROCCODENAME || COALESCE(', ' || NULLIF(TRIM(P.DESCRIPTION), ''),"
                 " '')"}},
     .joins = "LEFT JOIN MODALITIES M ON M.MODALITYID = T.MODALITYID"
              " LEFT JOIN PROCCODES P ON P.PROCCODEID = T.PROCCODEID"}};

// Which schedules a session has seen the charges of.
ShownForms schedules_shown{TRISFeeScheduleInfo::Type, "FeeScheduleID"};

TRISFeeScheduleInfo WithKey(int schedule) {
  TRISFeeScheduleInfo key;
  key.FeeScheduleID = schedule;
  return key;
}

// GetAllFeeSchedulesList returns records without a type. One that was saved so would be in no list.
void CheckIsWhole(const TRISFeeScheduleInfo& schedule) {
  if (Trim(schedule.FeeScheduleName).empty()) throw ERecordRefused("A fee schedule needs a name");
  if (Trim(schedule.FeeScheduleType).empty()) throw ERecordRefused("A fee schedule needs a type");
}

// A charge that isn't set is shown as 0, and forms send that back. The database takes a negative
// one for not set.
constexpr Currency kStillOpen{-1};
constexpr Currency TRISFeeScheduleDetailInfo::*const kCharges[] = {
    &TRISFeeScheduleDetailInfo::ModalityChargeAmount, &TRISFeeScheduleDetailInfo::ProcAllowedAmount,
    &TRISFeeScheduleDetailInfo::ProcChargeAmount};

void LeaveOpen(DbClient& db, const std::string& session, TRISFeeScheduleDetailInfo& detail) {
  if (!schedules_shown.Find(session, WithKey(detail.FeeScheduleID)).Get()) return;
  OpenQuery stored(db, {"SELECT MODALITYCHARGEAMOUNT, PROCALLOWEDAMOUNT, PROCCHARGEAMOUNT"
                        " FROM FEESCHEDULEDETAILS WHERE INTERNALFEEDETAILID = ?",
                        detail.InternalFeeDetailID});
  if (!stored.Fetch()) return;
  for (int i = 0; i < 3; ++i) {
    if (detail.*kCharges[i] == Currency{} && stored[i].IsNull()) detail.*kCharges[i] = kStillOpen;
  }
}
void ShowOpen(Details& details) {
  for (TRISFeeScheduleDetailInfo& detail : details) {
    for (const auto charge : kCharges) {
      if (detail.*charge == kStillOpen) detail.*charge = {};
    }
  }
}

class TRISFeeScheduleService : public TZRSecureRemoteADODataModule, public IRISFeeScheduleService {
 public:
  void GetModalityFeeSchedulesAndDetails(Schedules& FeeScheduleInfoList,
                                         Details& FeeScheduleDetailInfoList,
                                         TModalitySummaryInfoList& ModalityList) override {
    ReadSchedules("MODALITY", FeeScheduleInfoList, FeeScheduleDetailInfoList);
    ModalityList = Rows<TModalitySummaryInfoList>(
        *this, "SELECT MODALITYID, MODALITYNAME FROM MODALITIES ORDER BY MODALITYNAME");
  }

  void GetProcedureFeeSchedulesAndDetails(Schedules& FeeScheduleInfoList,
                                          Details& FeeScheduleDetailInfoList) override {
    ReadSchedules("PROCEDURE", FeeScheduleInfoList, FeeScheduleDetailInfoList);
  }

  // A charge for every procedure has no modality, and one for a modality no procedure.
  Details GetFeeScheduleDetails(int FeeScheduleID) override {
    Details details =
        ReadAll(*this, kDetails,
                {"WHERE T.FEESCHEDULEID = ? ORDER BY T.INTERNALFEEDETAILID", FeeScheduleID});
    for (TRISFeeScheduleDetailInfo& detail : details) {
      for (std::int32_t* const key : {&detail.ModalityID, &detail.ProcCodeID}) {
        if (*key == 0) *key = -1;
      }
    }
    schedules_shown.Note(SessionGUID(), WithKey(FeeScheduleID));
    return details;
  }

  // Details of schedules that are refused are refused with them.
  TDBPostResultInfo PostFeeSchedulesAndDetails(
      const Schedules& AUpdatesAndInserts, const IntArray& ADeletionIDs,
      const Details& ADetailUpdatesAndInserts, const IntArray& ADetailDeletionIDs,
      Schedules& SuccessModels, Schedules& FailureModels, IntArray& OldSuccessIDs,
      Details& DetailSuccessModels, Details& DetailFailureModels,
      IntArray& DetailOldSuccessIDs) override {
    static Mutex renaming;  // of the defaults, whose settings follow afterwards
    const MutexLock turn(renaming);
    const auto defaults = Defaults();
    Schedules schedules = AUpdatesAndInserts;
    for (TRISFeeScheduleInfo& schedule : schedules) {
      // Forms may send the time at which a day was chosen.
      for (TDateTime* const day : {&schedule.StartDate, &schedule.EndDate}) {
        *day = std::max(0, DayNumber(*day));
      }
    }
    Details details = ADetailUpdatesAndInserts;
    for (TRISFeeScheduleDetailInfo& detail : details) LeaveOpen(*this, SessionGUID(), detail);
    const TDBPostResultInfo result = SaveWithDetails(
        *this,
        ListChanges<TRISFeeScheduleInfo>{kSchedules, schedules, ADeletionIDs, SuccessModels,
                                         FailureModels, OldSuccessIDs, CheckIsWhole},
        ListChanges{kDetails, details, ADetailDeletionIDs, DetailSuccessModels, DetailFailureModels,
                    DetailOldSuccessIDs},
        &TRISFeeScheduleDetailInfo::FeeScheduleID);
    ShowOpen(DetailSuccessModels);
    ShowOpen(DetailFailureModels);
    RenameDefaults(defaults);
    return result;
  }

  void GetProcedureFeeScheduleDetails(int FeeScheduleID,
                                      Details& FeeScheduleDetailInfoList) override {
    FeeScheduleDetailInfoList = GetFeeScheduleDetails(FeeScheduleID);
  }

  TDBPostResultInfo PostProcedureFeeSchedulesAndDetails(
      const Schedules& AUpdatesAndInserts, const IntArray& ADeletionIDs,
      const Details& ADetailUpdatesAndInserts, const IntArray& ADetailDeletionIDs,
      Schedules& SuccessModels, Schedules& FailureModels, IntArray& OldSuccessIDs,
      Details& DetailSuccessModels, Details& DetailFailureModels,
      IntArray& DetailOldSuccessIDs) override {
    return PostFeeSchedulesAndDetails(AUpdatesAndInserts, ADeletionIDs, ADetailUpdatesAndInserts,
                                      ADetailDeletionIDs, SuccessModels, FailureModels,
                                      OldSuccessIDs, DetailSuccessModels, DetailFailureModels,
                                      DetailOldSuccessIDs);
  }

  void GetAllFeeSchedulesList(Schedules& FeeScheduleInfoList) override {
    FeeScheduleInfoList =
        Rows<Schedules>(*this,
                        "SELECT FEESCHEDULEID, FEESCHEDULENAME FROM FEESCHEDULES"
                        " WHERE ISACTIVE = 'Y'"
                        " AND (CAST(STARTDATE AS DATE) <= CURRENT_DATE OR STARTDATE IS NULL)"
                        " AND (ENDDATE >= CURRENT_DATE OR ENDDATE IS NULL)"
                        " ORDER BY FEESCHEDULENAME COLLATE UNICODE_CI_AI");
  }

  int DependantsExistByFeeSchedule(const IntArray& FeeScheduleIDs, int& DependantType) override {
    return FirstDependant(*this, FeeScheduleIDs, kUses, UseOrder::ByKey, DependantType);
  }

 private:
  // The settings that name a schedule for whoever has no other one, with the keys of these.
  using DefaultSchedules = std::vector<std::pair<IZRString*, int>>;
  DefaultSchedules Defaults() {
    TConfigSystem& system = Configuration().System();
    DefaultSchedules defaults;
    for (IZRString* setting : {&system.DefaultFeeSchedule, &system.DefaultSelfPayFeeSchedule}) {
      const auto key =
          Value<int>(*this, {"SELECT FEESCHEDULEID FROM FEESCHEDULES WHERE FEESCHEDULENAME = ?",
                             setting->GetValue()});
      if (key) defaults.emplace_back(setting, *key);
    }
    return defaults;
  }
  void RenameDefaults(const DefaultSchedules& defaults) {
    for (const auto& [setting, key] : defaults) {
      const auto name = Value<std::string>(
          *this, {"SELECT FEESCHEDULENAME FROM FEESCHEDULES WHERE FEESCHEDULEID = ?", key});
      if (!name || *name == setting->GetValue()) continue;
      setting->SetValue(*name);
      Configuration().ApplyUpdates();
    }
  }

  // All of a kind, and what the first of them charges.
  void ReadSchedules(const std::string& type, Schedules& schedules, Details& details) {
    schedules = ReadAll(
        *this, kSchedules,
        {"WHERE T.FEESCHEDULETYPE = ? ORDER BY T.FEESCHEDULENAME COLLATE UNICODE_CI_AI", type});
    details = GetFeeScheduleDetails(schedules.empty() ? -1 : schedules[0].FeeScheduleID);
  }
};

const ServiceRegistration<TRISFeeScheduleService> registration{"RISFeeScheduleService"};

}  // namespace
}  // namespace station
