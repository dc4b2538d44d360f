// Which studies go where when they have come in: rules, each with its destinations, its hours and
// the stations that are asked for earlier studies.

#include "contract/routing_rule_service.h"

#include <algorithm>
#include <cmath>
#include <set>
#include <string>

#include "contract/cache_distribution_service.h"
#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "foundation/text.h"
#include "host/config_viewer.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/batch_save.h"
#include "services/base/shown_forms.h"
#include "services/settings/visible_stations.h"
#include "services/users/physician_search.h"

namespace station {
namespace {

// Details know their rule by a text that its author chose, and that never changes.
const Table<TZRRoutingRuleInfo> kRules{
    {.name = "ROUTINGLIST", .key = "RoutingRuleID", .renamed = {{"Facility", "INSTITUTIONNAME"}}}};
const Table<TZRRoutingRuleDetailDestinationMapInfo> kDestinations{
    {.name = "ROUTINGDESTINATIONMAP",
     .key = "RoutingDestinationMapID",
     .renamed = {{"RoutingDestinationMapID", "ROUTINGDESTINATIONID"}}}};
const Table<TZRRoutingRuleDetailScheduleInfo> kSchedules{
    {.name = "ROUTINGSCHEDULE", .key = "RoutingScheduleID"}};
const Table<TZRRoutingRuleDetailSourceMapInfo> kSources{
    {.name = "ROUTINGSOURCESMAP", .key = "RoutingSourceID"}};

ShownForms rule_forms{TZRRoutingRuleInfo::Type, "RoutingRuleID", {}, 5000};  // listed together

constexpr auto kCriteria = {
    &TZRRoutingRuleInfo::Modality,           &TZRRoutingRuleInfo::BodyPart,
    &TZRRoutingRuleInfo::Facility,           &TZRRoutingRuleInfo::ReadingPhysician,
    &TZRRoutingRuleInfo::ReferringPhysician, &TZRRoutingRuleInfo::ReceivedAETitle};

constexpr SqlName kPhysicians = R"(
  SELECT U.LASTNAME, U.FIRSTNAME, U.MIDDLENAME, U.NAMEPREFIX AS PREFIX, U.NAMESUFFIX AS SUFFIX,
         U.USERID AS INTERNALUSERID, U.ID AS NPI, U.EMAIL
    FROM USERLIST U JOIN ROLELIST R ON R.ROLEID = U.ROLEID)";
constexpr SqlName kReading = "R.ISREADINGPHYSICIAN";
constexpr SqlName kReferring = "R.ISREFERRINGPHYSICIAN";

TDateTime WholeSeconds(TDateTime time) {
  constexpr double kSecondsPerDay = 86400;
  constexpr double kHalfMillisecond = 0.0005;
  return std::floor(time * kSecondsPerDay + kHalfMillisecond) / kSecondsPerDay;
}

void RequireID(const TZRRoutingRuleInfo& rule) {
  if (Trim(rule.RuleID).empty()) {
    throw ERecordRefused("Without an ID, nothing leads from a rule to its destinations");
  }
}

bool HasRule(const TZRRoutingRuleInfoList& rules, const std::string& id) {
  return std::ranges::find(rules, id, &TZRRoutingRuleInfo::RuleID) != rules.end();
}

// Takes out the new details of rules that were refused: by the text that they share, they would
// become another rule's.
template <class D>
List<D> WithoutRefused(const List<D>& details, std::int32_t D::*key,
                       const TZRRoutingRuleInfoList& refused_rules, List<D>& refused) {
  List<D> ready;
  for (const D& detail : details) {
    const bool is_refused = detail.*key <= 0 && HasRule(refused_rules, detail.RuleID);
    (is_refused ? refused : ready).Add(detail);
  }
  return ready;
}

class TRoutingRuleService : public TZRSecureRemoteADODataModule, public IRoutingRuleService {
 public:
  void GetAllRoutingRulesAndDetails(
      int, TZRRoutingRuleInfoList& RoutingRuleInfoList,
      TZRRoutingRuleDetailDestinationMapInfoList& RoutingRuleDetailDestinationMapInfoList,
      TZRRoutingRuleDetailScheduleInfoList& RoutingRuleDetailScheduleInfoList,
      TZRRoutingRuleDetailSourceMapInfoList& RoutingRuleDetailSourceMapInfoList,
      TModalityList& ModalityList, TBodyPartList& BodyPartList, TStatusSummaryListInfo& StatusList,
      TFacilitySummaryList& FacilityList, TAETitleList& AETitleList,
      TUserSummaryList& ReceipentList, TZRDicomServiceInfoList& DestinationsServiceList,
      TZRDicomServiceInfoList& SourcesServiceList, TQueryModelList& QueryModelList,
      TClientMachineInfoList& ClientMachineList, TRISPhysicianSummaryInfoList& ReadingPhysicianList,
      TRISPhysicianSummaryInfoList& ReferringPhysicianList,
      TClientHellandorInfoList& ClientHellandorInfoList, bool& CompleteReadingPhysicians,
      bool& CompleteReferringPhysicians) override {
    const Sql own_facilities = OwnFacilities();
    const Sql is_own = own_facilities.empty()
                           ? Sql("1 = 1")
                           : Sql("UPPER(T.INSTITUTIONNAME) IN"
                                 " (SELECT UPPER(F.FACILITYNAME) FROM FACILITIES F WHERE %s)",
                                 own_facilities);
    RoutingRuleInfoList = ReadAll(
        *this, kRules,
        {"WHERE T.INSTITUTIONNAME = '%' OR %s ORDER BY T.RULENAME COLLATE UNICODE_CI_AI", is_own});
    if (HasRight("ISADMIN")) rule_forms.Note(SessionGUID(), RoutingRuleInfoList);
    if (!RoutingRuleInfoList.empty()) {
      GetRoutingRuleDetails(RoutingRuleInfoList[0].RuleID, RoutingRuleDetailDestinationMapInfoList,
                            RoutingRuleDetailScheduleInfoList, RoutingRuleDetailSourceMapInfoList);
    }

    ModalityList = Rows<TModalityList>(
        *this, "SELECT MODKEY AS MODALITYNAME FROM MODALITYVALUES ORDER BY MODKEY");
    BodyPartList = Rows<TBodyPartList>(
        *this,
        "SELECT NAME AS BODYPARTNAME FROM BODYPARTSVALUES ORDER BY NAME COLLATE UNICODE_CI_AI");
    StatusList = Rows<TStatusSummaryListInfo>(
        *this,
        "SELECT STATUS AS STATUSNAME, STATUSORDER FROM STUDYSTATUSVALUES ORDER BY STATUSORDER");
    FacilityList = Rows<TFacilitySummaryList>(
        *this, Sql("SELECT F.FACILITYNAME, F.INTERNALFACILITYID FROM FACILITIES F WHERE %s"
                   " ORDER BY F.FACILITYNAME COLLATE UNICODE_CI_AI",
                   own_facilities.empty() ? Sql("1 = 1") : own_facilities));
    AETitleList = Rows<TAETitleList>(*this,
                                     "SELECT DISTINCT S.AETITLE FROM SERVICELIST S JOIN"
                                     " RECEIVESERVICE R ON R.SERVICEID = S.SERVICEID"
                                     " ORDER BY S.AETITLE");
    ReceipentList = Rows<TUserSummaryList>(
        *this, "SELECT USERNAME FROM USERLIST ORDER BY USERNAME COLLATE UNICODE_CI_AI");
    DestinationsServiceList = Stations("SENDSERVICE");
    SourcesServiceList = Stations("RECEIVESERVICE");
    QueryModelList = Rows<TQueryModelList>(
        *this, "SELECT MODELID, MODELNAME AS DISPLAYNAME FROM QUERYMODELDEFS");
    ClientMachineList =
        Rows<TClientMachineInfoList>(*this,
                                     "SELECT CLIENTMACHINENAME, CLIENTTYPE AS CLIENTMACHINETYPE"
                                     " FROM CLIENTMACHINELIST ORDER BY CLIENTMACHINENAME");
    ClientHellandorInfoList =
        CoCacheDistributionService(Neighbours()).GetClientsConnectedHellandor();
    ReadingPhysicianList = FirstPhysicians(kReading, CompleteReadingPhysicians);
    ReferringPhysicianList = FirstPhysicians(kReferring, CompleteReferringPhysicians);
  }

  TDBPostResultInfo PostRoutingRulesAndDetails(
      const TZRRoutingRuleInfoList& RoutingRuleInfoList, const IntArray& WebServiceDeletionIDs,
      TZRRoutingRuleInfoList& woSuccessModels, TZRRoutingRuleInfoList& woFailureModels,
      IntArray& woOriginalSuccessIDsObject,
      const TZRRoutingRuleDetailDestinationMapInfoList& RoutingRuleDetailDestinationMapInfoList,
      const IntArray& DetailDestinationMapWebServiceDeletionIDs,
      TZRRoutingRuleDetailDestinationMapInfoList& DetailDestinationMapwoSuccessModels,
      TZRRoutingRuleDetailDestinationMapInfoList& DetailDestinationMapwoFailureModels,
      IntArray& DetailDestinationMapwoOriginalSuccessIDsObject,
      const TZRRoutingRuleDetailScheduleInfoList& RoutingRuleDetailScheduleInfoList,
      const StringArray& DetailScheduleWebServiceDeletionIDs,
      TZRRoutingRuleDetailScheduleInfoList& DetailSchedulewoSuccessModels,
      TZRRoutingRuleDetailScheduleInfoList& DetailSchedulewoFailureModels,
      IntArray& DetailSchedulewoOriginalSuccessIDsObject,
      const TZRRoutingRuleDetailSourceMapInfoList& RoutingRuleDetailSourceMapInfoList,
      const IntArray& DetailSourceMapWebServiceDeletionIDs,
      TZRRoutingRuleDetailSourceMapInfoList& DetailSourceMapwoSuccessModels,
      TZRRoutingRuleDetailSourceMapInfoList& DetailSourceMapwoFailureModels,
      IntArray& DetailSourceMapwoOriginalSuccessIDsObject) override {
    TZRRoutingRuleInfoList rules = RoutingRuleInfoList;
    for (TZRRoutingRuleInfo& rule : rules) {
      for (const auto criterion : kCriteria) {
        if (Trim(rule.*criterion).empty()) (rule.*criterion).assign(1, '%');
      }
    }
    rule_forms.Update(SessionGUID(), rules, ReadAll(*this, kRules));
    TZRRoutingRuleDetailScheduleInfoList schedules = RoutingRuleDetailScheduleInfoList;
    for (TZRRoutingRuleDetailScheduleInfo& hours : schedules) {
      hours.StartTime = WholeSeconds(hours.StartTime);
      hours.EndTime = WholeSeconds(hours.EndTime);
    }

    const TDBPostResultInfo results[] = {
        BatchSave(*this, kRules, rules, WebServiceDeletionIDs, woSuccessModels, woFailureModels,
                  woOriginalSuccessIDsObject, {.details = RequireID}),
        BatchSave(*this, kDestinations,
                  WithoutRefused(RoutingRuleDetailDestinationMapInfoList,
                                 &TZRRoutingRuleDetailDestinationMapInfo::RoutingDestinationMapID,
                                 woFailureModels, DetailDestinationMapwoFailureModels),
                  DetailDestinationMapWebServiceDeletionIDs, DetailDestinationMapwoSuccessModels,
                  DetailDestinationMapwoFailureModels,
                  DetailDestinationMapwoOriginalSuccessIDsObject),
        PostSchedules(
            WithoutRefused(schedules, &TZRRoutingRuleDetailScheduleInfo::RoutingScheduleID,
                           woFailureModels, DetailSchedulewoFailureModels),
            DetailScheduleWebServiceDeletionIDs, woFailureModels, DetailSchedulewoSuccessModels,
            DetailSchedulewoFailureModels, DetailSchedulewoOriginalSuccessIDsObject),
        BatchSave(*this, kSources,
                  WithoutRefused(RoutingRuleDetailSourceMapInfoList,
                                 &TZRRoutingRuleDetailSourceMapInfo::RoutingSourceID,
                                 woFailureModels, DetailSourceMapwoFailureModels),
                  DetailSourceMapWebServiceDeletionIDs, DetailSourceMapwoSuccessModels,
                  DetailSourceMapwoFailureModels, DetailSourceMapwoOriginalSuccessIDsObject)};
    rule_forms.Note(SessionGUID(), woSuccessModels);
    const auto* const failure = std::ranges::find_if(results, [](const TDBPostResultInfo& result) {
      return result.Status != TDBResultStatus::dbrsSuccess;
    });
    return failure == std::end(results) ? TDBPostResultInfo() : *failure;
  }

  void GetRoutingRuleDetails(
      const std::string& RoutingRuleID,
      TZRRoutingRuleDetailDestinationMapInfoList& RoutingRuleDetailDestinationMapInfoList,
      TZRRoutingRuleDetailScheduleInfoList& RoutingRuleDetailScheduleInfoList,
      TZRRoutingRuleDetailSourceMapInfoList& RoutingRuleDetailSourceMapInfoList) override {
    RoutingRuleDetailDestinationMapInfoList = ReadAll(
        *this, kDestinations,
        {"WHERE T.RULEID = ? ORDER BY T.DESTINATIONTYPE, T.DESTINATIONNAME", RoutingRuleID});
    RoutingRuleDetailScheduleInfoList = ReadAll(
        *this, kSchedules, {"WHERE T.RULEID = ? ORDER BY T.ROUTINGSCHEDULEID", RoutingRuleID});
    RoutingRuleDetailSourceMapInfoList =
        ReadAll(*this, kSources,
                {"WHERE T.RULEID = ? ORDER BY T.SOURCENAME, T.QUERYMODELID", RoutingRuleID});
  }

  TRISPhysicianSummaryInfoList FindReadingPhysicians(const std::string& ASearchCriteria) override {
    return FindPhysicians(kReading, ASearchCriteria);
  }
  TRISPhysicianSummaryInfoList FindReferringPhysicians(
      const std::string& ASearchCriteria) override {
    return FindPhysicians(kReferring, ASearchCriteria);
  }

 private:
  // A condition on FACILITIES F; empty for users who see all.
  Sql OwnFacilities() {
    const int user = SessionUserID();
    const bool is_limited =
        !HasRight("ISSYSWIDEADMIN") &&
        Value<int>(*this,
                   {"SELECT FIRST 1 1 FROM USERTOFACILITYMAP WHERE INTERNALUSERID = ?", user});
    if (!is_limited) return {};
    return {
        "F.INTERNALFACILITYID IN (SELECT M.INTERNALFACILITYID FROM USERTOFACILITYMAP M"
        " WHERE M.INTERNALUSERID = ?)",
        user};
  }

  // System-wide administrators see those that offer the service, others all that they may see.
  TZRDicomServiceInfoList Stations(SqlName service) {
    return Rows<TZRDicomServiceInfoList>(
        *this,
        Sql("SELECT S.SERVICENAME FROM SERVICELIST S WHERE %s ORDER BY S.SERVICENAME COLLATE "
            "UNICODE_CI_AI",
            HasRight("ISSYSWIDEADMIN") ? Sql("S.SERVICEID IN (SELECT SERVICEID FROM %s)", service)
                                       : IsVisibleStation(SessionUserID())));
  }

  // A rule whose hours are replaced keeps the old ones if the new ones can't be saved. So does the
  // one that has the ID of a refused rule: without hours it would send at any time.
  TDBPostResultInfo PostSchedules(TZRRoutingRuleDetailScheduleInfoList schedules,
                                  const StringArray& replaced_rules,
                                  const TZRRoutingRuleInfoList& refused_rules,
                                  TZRRoutingRuleDetailScheduleInfoList& saved,
                                  TZRRoutingRuleDetailScheduleInfoList& refused,
                                  IntArray& sent_keys) {
    DbTransaction transaction(*Connection());
    std::set<std::string> replaced;
    for (const std::string& rule : replaced_rules) {
      if (HasRule(refused_rules, rule)) continue;
      Execute(*this, {"DELETE FROM ROUTINGSCHEDULE WHERE RULEID = ?", rule});
      replaced.insert(rule);
    }
    // Hours that the form has read, or saved before, have lost their rows and are new, too.
    IntArray keys;
    for (TZRRoutingRuleDetailScheduleInfo& hours : schedules) {
      std::int32_t& key = hours.RoutingScheduleID;
      keys.push_back(key);
      if (key < 0 || replaced.contains(hours.RuleID)) key = -static_cast<int>(keys.size());
    }
    const auto as_sent = [&](std::int32_t key) { return key < 0 ? keys[-key - 1] : key; };
    const std::size_t first_refused = refused.size();
    const TDBPostResultInfo result =
        BatchSave(*this, kSchedules, schedules, {}, saved, refused, sent_keys);
    for (std::int32_t& key : sent_keys) key = as_sent(key);
    for (std::size_t i = first_refused; i < refused.size(); ++i) {
      refused[i].RoutingScheduleID = as_sent(refused[i].RoutingScheduleID);
    }
    if (result.Status == TDBResultStatus::dbrsSuccess) {
      transaction.Commit();
    } else {
      saved = {};
      sent_keys = {};
    }
    return result;
  }

  // As many as a menu has room for; `complete` tells whether that is all of them.
  TRISPhysicianSummaryInfoList FirstPhysicians(SqlName right, bool& complete) {
    const int most = Configuration().System().MaxPhysiciansQueryCountForRightClick.GetValue();
    TRISPhysicianSummaryInfoList found = Physicians(right, {"U.USERID > 0"}, {" ROWS ?", most + 1});
    complete = std::ssize(found.Elements()) <= most;
    if (!complete) found.Elements().resize(most);
    return found;
  }

  TRISPhysicianSummaryInfoList FindPhysicians(SqlName right, const std::string& text) {
    const Sql named = IsNamed(text);
    TRISPhysicianSummaryInfoList found;
    if (!named.empty()) found = Physicians(right, named);
    return found.empty() ? Physicians(right, {"U.ID STARTS WITH ?", text}) : found;
  }

  TRISPhysicianSummaryInfoList Physicians(SqlName right, const Sql& condition,
                                          const Sql& rest = {}) {
    return Rows<TRISPhysicianSummaryInfoList>(
        *this,
        Sql("%s WHERE (%s) AND %s = 'Y' AND U.USERID >= 0 AND U.STATUS IS DISTINCT FROM 'INACTIVE'"
            " ORDER BY U.LASTNAME COLLATE UNICODE_CI_AI, U.FIRSTNAME COLLATE UNICODE_CI_AI,"
            " U.MIDDLENAME, U.NAMEPREFIX, U.NAMESUFFIX%s",
            kPhysicians, condition, right, rest));
  }
};

const ServiceRegistration<TRoutingRuleService> registration{"RoutingRuleService"};

}  // namespace
}  // namespace station
