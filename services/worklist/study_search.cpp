#include "services/worklist/study_search.h"

#include <algorithm>
#include <limits>

#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "foundation/dates.h"
#include "foundation/text.h"
#include "services/base/rows.h"
#include "services/worklist/saved_criteria.h"
#include "services/worklist/study_dates.h"
#include "services/worklist/study_descriptions.h"

namespace station {
namespace {

// The alerts that the user is to see.
Sql AlertsFor(const TDetailedUser& user) {
  return {
      "COALESCE(ALERT.GROUPID, ?) = ? AND COALESCE(ALERT.ROLEID, ?) = ?"
      " AND ALERT.ALERTSTARTTIME <= ?",
      user.GroupID,
      user.GroupID,
      user.RoleID,
      user.RoleID,
      NowUTC()};
}

// If the search is limited to studies of one user or group, the condition on their players.
Sql SharedPlayer(const TDetailedUser& user, StudyScope scope) {
  using enum TGroupAccessType;
  const TGroupAccessType access = user.Group->VisibilitySpecifier->AccessType;
  if (scope == StudyScope::Emergency) return {};
  if (scope == StudyScope::OwnStudies || access == gatCanOnlyAccessOwnStudies) {
    return {"USERID = ?", user.UserID};
  }
  if (access == gatCanOnlyAccessOwnGroupStudies) return {"GROUPID = ?", user.Group->GroupID};
  return {};
}

// The table that the search begins with. Busy users and large groups have many of the latest
// studies, so these are read first. For others, who may have none of them, it begins with their own
// studies.
Sql StudiesToSearch(DbClient& db, const TDetailedUser& user, StudyScope scope,
                    const SavedCriteria& saved) {
  constexpr int kFewStudies = 5000;
  const Sql player = SharedPlayer(user, scope);
  if (player.empty() || Value<int>(db, {"SELECT COUNT(*) FROM"
                                        " (SELECT FIRST ? 1 AS ONE FROM STUDYPLAYERLIST WHERE %s)",
                                        kFewStudies, player}) == kFewStudies) {
    return saved.studies.empty() ? Sql("WORKLISTDISPLAY S") : saved.studies;
  }
  // An outer join keeps the database from beginning with the other table.
  return {
      "(SELECT DISTINCT INTERNALSTUDYID FROM STUDYPLAYERLIST WHERE %s) THEIRS"
      " LEFT JOIN WORKLISTDISPLAY S ON S.INTERNALSTUDYID = THEIRS.INTERNALSTUDYID",
      player};
}

void AddOrder(TSQLSelect& search, const TStudyQueryInfo& wanted) {
  const SqlName date = StudyDateColumn(wanted);
  if (!wanted.IsWorklistQuery) {
    search.AddOrder({"S.INTERNALSTUDYID"});
  } else if (wanted.SortDescDateTimeOnly) {
    search.AddOrder({"S.%s DESC", date});
  } else if (wanted.SortAscDateTime) {
    search.AddOrder({"S.PRIORITY"});
    if (Configuration().System().WorklistPriorityAlertSort.GetValue()) {
      search.AddOrder({"HASALERT DESC"});
    }
    search.AddOrder({"S.%s", date});
  } else {
    search.AddOrder({"S.PRIORITYMINUS DESC"});
    search.AddOrder({"S.%s DESC", date});
  }
}

}  // namespace

void AddVisibleStudies(TSQLSelect& search, const StudySearchUsers& users, StudyScope scope) {
  AddVisibleStudies(search, *users.requesting, "VISIBLE", scope);
  if (users.login->UserID != users.requesting->UserID) {
    const bool is_own = scope == StudyScope::OwnStudies;  // which are not those of the login
    AddVisibleStudies(search, *users.login, "LOGINVISIBLE", is_own ? StudyScope::All : scope);
  }
}

StudySearch::StudySearch(DbClient& db, const TStudySearchRequest& request,
                         const StudySearchUsers& users)
    : query_(&db) {
  const TStudyQueryInfo& wanted = *request.StudyQueryInfo;
  const StudyScope scope = wanted.IsEmergencyAccessQuery ? StudyScope::Emergency
                           : wanted.OrAllPhysicians      ? StudyScope::OwnStudies
                                                         : StudyScope::All;
  const Sql alerts = AlertsFor(*users.requesting);
  const Sql has_alert(
      "EXISTS(SELECT 1 FROM ALERTEDSTUDIES ALERT"
      " WHERE ALERT.INTERNALSTUDYID = S.INTERNALSTUDYID AND %s)",
      alerts);
  // Devices write "SCHAEDEL" and "FUSS" there, too.
  const Sql description = DescribedStudies(
      db, SearchName({"S.STUDYDESCRIPTION"}, AddLikeWildcard(Trim(wanted.StudyDescription)),
                     Accents::Ignored));
  const SavedCriteria saved = ReadSavedCriteria(db, wanted.AdditionalCriteria);
  const auto compose = [&](const Sql& flag, const Sql& from, const Sql& condition) {
    TSQLSelect search(
        {"SELECT S.INTERNALSTUDYID, S.STUDYINSTANCEUID, %s AS HASALERT FROM %s", flag, from});
    search.AddCriteria(condition);
    AddVisibleStudies(search, users, scope);
    AddStudyCriteria(db, search, wanted, *users.requesting,
                     request.SupportAccentInsensitiveSearch ? Accents::Ignored : Accents::Count);
    search.AddCriteria(description);
    search.AddExplicitJoin(saved.joins);
    search.AddCriteria(saved.condition);
    AddOrder(search, wanted);
    search.AddExpectedRows(std::int64_t(request.CurrentRecCountOnServer) + request.NumberOfRecords);
    return search.GetSQLStatement();
  };

  const Sql all = StudiesToSearch(db, *users.requesting, scope, saved);
  if (Configuration().System().WorklistPriorityAlertSort.GetValue()) {
    query_.Open(compose({"IIF(%s, 1, 0)", has_alert}, all, {}));
  } else if (!Value<int>(db, {"SELECT 1 FROM ALERTEDSTUDIES ALERT WHERE %s ROWS 1", alerts})) {
    query_.Open(compose({"0"}, all, {}));
  } else {
    const Sql alerted(
        "ALERTEDSTUDIES ALERT JOIN WORKLISTDISPLAY S ON S.INTERNALSTUDYID = ALERT.INTERNALSTUDYID");
    query_.Open(compose({"1"}, alerted, alerts));
    others_ = compose({"0"}, all, {"NOT %s", has_alert});
  }
}

std::optional<FoundStudy> StudySearch::Next() {
  for (;;) {
    while (query_.Fetch()) {
      const int id = query_[0].AsInteger();
      if (!passed_.insert(id).second) continue;
      return FoundStudy{id, query_[1].AsString(), query_[2].AsBoolean()};
    }
    if (!others_) return std::nullopt;
    query_.Open(*std::exchange(others_, std::nullopt));
  }
}

StudyPage ReadPage(StudySearch& search, const TStudySearchRequest& request) {
  StudyPage page;
  const auto read_until = [&](std::int64_t count, const std::string& last_uid) {
    while (std::ssize(page.studies) < count) {
      std::optional<FoundStudy> study = search.Next();
      if (!study) return false;
      page.studies.push_back(std::move(*study));
      if (page.studies.back().StudyInstanceUID == last_uid) return true;
    }
    return false;
  };

  std::int64_t wanted = std::max(0, request.NumberOfRecords);
  const std::string& last_uid = request.LastStudyInstanceUID;
  if (!last_uid.empty()) {
    // It is looked for from the first study on. A search from its present place would be faster far
    // down the list, but the study may have moved since, and those that it passed would be left
    // out. New studies may have pushed it back by a page.
    const int known = std::max(0, request.CurrentRecCountOnClient);
    const auto keeps_its_place = [&] {
      // Behind a study that has gone to the top, say by an alert, is what the client has already. A
      // few may have left the list.
      const std::int64_t missing = known - std::ssize(page.studies);
      return missing <= (page.studies.back().has_alert ? 0 : wanted / 2);
    };
    // Some front ends tell no more than the last study.
    const std::int64_t before = request.CurrentRecCountOnServer;
    const std::int64_t most = before > 0 ? before + wanted : std::numeric_limits<int>::max();
    if (read_until(most, last_uid) && keeps_its_place()) {
      page.from_first = false;
      page.end = static_cast<int>(page.studies.size());
      page.studies.clear();
    } else {
      wanted += known;
      if (std::ssize(page.studies) > wanted) page.studies.resize(wanted);
    }
  }
  read_until(wanted, {});
  page.is_last = std::ssize(page.studies) < wanted;
  page.end += static_cast<int>(page.studies.size());
  return page;
}

}  // namespace station
