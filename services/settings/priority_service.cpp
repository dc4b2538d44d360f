// The priorities that studies are read by.

#include <algorithm>
#include <utility>

#include "contract/priority.h"
#include "data/access/priority_model.h"
#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "foundation/text.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "platform/lock.h"
#include "services/base/batch_save.h"
#include "services/base/rows.h"
#include "services/base/shown_forms.h"

namespace station {
namespace {

const Table<TZRPriorityInfo> kPriorities{
    {.name = "PRIORITY", .key = "PriorityID", .exchangeable = "PriorityName"}};

ShownForms priority_forms{TZRPriorityInfo::Type, "PriorityID", {}, 5000};  // listed together

// What the database returns for a name that isn't there.
constexpr int kNoPriority = -9999;

// What a user has done to the list.
struct Replacement {
  IntArray added;  // their keys
  bool has_deletions = false;
};

// Where some priorities of a new list are refused, the user corrects these and saves them next.
// Only then is the list complete, and tells what is routine.
class Unfinished {
 public:
  // Returns all that belongs together once it is complete, and nothing before.
  Replacement Add(const std::string& session, Replacement saved, bool is_complete) {
    const MutexLock lock(mutex_);
    if (session == session_) {
      for (const int key : earlier_.added) saved.added.push_back(key);
      saved.has_deletions |= earlier_.has_deletions;
    }
    session_ = is_complete ? std::string() : session;
    earlier_ = is_complete ? Replacement() : saved;
    return is_complete ? saved : Replacement();
  }

 private:
  Mutex mutex_;
  std::string session_ GUARDED_BY(mutex_);
  Replacement earlier_ GUARDED_BY(mutex_);
};
Unfinished unfinished;

class TPriorityService : public TZRSecureRemoteADODataModule, public IPriorityService {
 public:
  TZRPriorityInfoList GetPriorities() override { return List({"ORDER BY PRIORITYVALUE"}); }

  // A value without a name of its own gets that of the priority before it, but is not known.
  bool GetPriorityName(int APriorityValue, std::string& APriorityName) override {
    Call procedure(*this, "GETPRIORITYNAME", {{"PRIORITYVALUE", APriorityValue}});
    APriorityName = procedure["PRIORITYNAME"].AsString();
    const bool known = !Trim(APriorityName).empty();
    if (!known) {
      APriorityName = TZRPriorityListModel::Read(*Connection()).GetPriorityName(APriorityValue);
    }
    return known;
  }

  bool GetPriorityValue(const std::string& APriorityName, int& APriorityValue) override {
    Call procedure(*this, "GETPRIORITYVALUE", {{"PRIORITYNAME", APriorityName}});
    APriorityValue = procedure["PRIORITYVALUE"].AsInteger();
    return APriorityValue != kNoPriority;
  }

  void PostPriorities(const TZRPriorityInfoList& AUpdatesAndInserts, const IntArray& ADeletionIDs,
                      TZRPriorityInfoList& SuccessModels, TZRPriorityInfoList& FailureModels,
                      IntArray& OldSuccessIDs, TDBPostResultInfo& DBPostResultInfo) override {
    TZRPriorityInfoList priorities = AUpdatesAndInserts;
    priority_forms.Update(SessionGUID(), priorities, ReadAll(*this, kPriorities));
    DBPostResultInfo = BatchSave(
        *this, kPriorities, priorities, ADeletionIDs, SuccessModels, FailureModels, OldSuccessIDs,
        {.details = RequireName(&TZRPriorityInfo::PriorityName, "A priority needs a name")});
    priority_forms.Note(SessionGUID(), SuccessModels);
    Configuration().Refresh();  // some settings have the numbers of priorities
    Replacement saved{.added = {}, .has_deletions = !ADeletionIDs.empty()};
    for (std::size_t i = 0; i < SuccessModels.size(); ++i) {
      if (OldSuccessIDs[i] < 0) saved.added.push_back(SuccessModels[i].PriorityID);
    }
    const bool is_complete = DBPostResultInfo.Status == TDBResultStatus::dbrsSuccess;
    const Replacement all = unfinished.Add(SessionGUID(), std::move(saved), is_complete);
    if (all.has_deletions || all.added.size() > 1) KeepRoutine(all.added);
  }

  TZRPriorityInfoList GetPrioritiesOrderByID() override { return List({"ORDER BY PRIORITYID"}); }

 private:
  TZRPriorityInfoList List(const Sql& order) {
    TZRPriorityInfoList priorities = ReadAll(*this, kPriorities, order);
    if (HasRight("ISADMIN")) priority_forms.Note(SessionGUID(), priorities);
    return priorities;
  }

  // Where the practice replaces the list, routine exams and the forms for new ones go on with what
  // is routine now, and what was more urgent stays so. In a list that is all new, the old numbers
  // mean nothing. Otherwise one that is still there keeps its exams, and what was merely deleted
  // may come back. The only one may be the first of more to come.
  void KeepRoutine(const IntArray& added) {
    const int routine = Configuration().System().DefaultNewStudyPriorityValue.GetValue();
    const auto priorities = TZRPriorityListModel::Read(*Connection());
    if (priorities.priorities.size() < 2) return;
    const int now = priorities.GetPriorityValue("ROUTINE").value_or(
        priorities.FindLowestPriority()->PriorityValue);
    const bool is_all_new = std::ranges::all_of(
        priorities.priorities,
        [&](const TZRPriorityInfo& priority) { return added.IndexOf(priority.PriorityID) >= 0; });
    const bool is_kept = !is_all_new && (now < routine || priorities.FindPriority(routine));
    if (is_kept || now == routine) return;
    ChangeBesideOthers([&] {
      const auto renumber = [&](int from, int to) {
        Call(*this, "RENUMBER_PRIORITY", {{"OLDNUMBER", from}, {"NEWNUMBER", to}});
      };
      const int urgent = priorities.FindShownPriority(now - 1)->PriorityValue;
      for (const int number : Column<IntArray>(*this, {"SELECT DISTINCT PRIORITY FROM PATIENTSTUDY"
                                                       " WHERE PRIORITY >= ? AND PRIORITY < ?",
                                                       now, routine})) {
        renumber(number, urgent);
      }
      renumber(routine, now);
    });
    Configuration().Refresh();
  }
};

const ServiceRegistration<TPriorityService> registration{"PriorityService"};

}  // namespace
}  // namespace station
