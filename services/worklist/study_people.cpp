#include "services/worklist/study_people.h"

#include "services/base/rows.h"

namespace station {
namespace {

using enum TStudyPlayerSearchType;

constexpr SqlName kJoinPlayers =
    "JOIN STUDYPLAYERLIST PHY ON PHY.INTERNALSTUDYID = S.INTERNALSTUDYID";
constexpr SqlName kJoinConsulting =
    "LEFT JOIN STUDYPLAYERLIST CONPHY"
    " ON CONPHY.INTERNALSTUDYID = S.INTERNALSTUDYID AND CONPHY.PLAYERTYPE > 4";

class PeopleCriteria {
 public:
  PeopleCriteria(DbClient& db, TSQLSelect& search, const TStudyQueryInfo& wanted, int me,
                 Accents accents)
      : db_(db), search_(search), wanted_(wanted), me_(me), accents_(accents) {}

  // Only the first way to name people that a search uses counts.
  void Add() {
    const TName& referring = *wanted_.ReferringPhysician;
    if (wanted_.OrAllPhysicians) {
      AddPlayer({"PHY.USERID = ?", me_});
    } else if (wanted_.ReferringPhysicianSearchType == spstOther && !referring.LastName.empty()) {
      TSQLSubCriteria name;
      if (referring.FirstName.empty()) {
        name.AddOptionalCriteria(Name("LASTNAME", referring.LastName));
        name.AddOptionalCriteria(Name("FIRSTNAME", referring.LastName));
      } else {
        name.AddCriteria(Name("LASTNAME", referring.LastName));
        name.AddCriteria(FirstNames(referring.FirstName));
      }
      const Sql bearers = WhoAre(name.SQLSubCriteria());
      if (!bearers.empty()) AddPlayer({"PHY.PLAYERTYPE = 1 AND (%s)", bearers});
    } else if (wanted_.StudyPlayerSearchType != spstNone) {
      if (wanted_.StudyPlayerSearchType == spstOther) {
        AddPlayer(WhoAre(AnyPlayer(*wanted_.StudyPlayer)));
      }
    } else {
      AddUsers("READPHY", wanted_.ReadingPhysicianSearchType);
      AddUsers("REFPHY", wanted_.ReferringPhysicianSearchType);
      AddUsers("PERPHY", wanted_.PerformingPhysicianSearchType);
      AddUsers("PERTECH", wanted_.PerformingTechnologistSearchType);
      AddUsers("TRANS", wanted_.TranscriptionistSearchType);
      AddConsulting();
    }
  }

 private:
  void AddPlayer(const Sql& condition) {
    if (condition.empty()) return;
    search_.AddExplicitJoin({"%s", kJoinPlayers});
    search_.AddCriteria(condition);
  }

  Sql Name(SqlName column, const std::string& part) const {
    return SearchName({"PHY.%s", column}, part, accents_);
  }

  Sql FirstNames(const std::string& names) const {
    return SearchGivenNames("PHY", "FIRSTNAME", names, accents_);
  }

  // Users have the name that they bear today, whatever it was when they got the study.
  Sql WhoAre(const Sql& name) const {
    if (name.empty()) return {};
    constexpr int kMostInList = 1000;
    const Sql bearers("SELECT PHY.USERID FROM USERLIST PHY WHERE %s", name);
    const IntArray users = Column<IntArray>(db_, {"%s ROWS ?", bearers, kMostInList + 1});
    return {"PHY.USERID IS NULL AND (%s) OR PHY.USERID IN %s", name,
            users.size() > kMostInList ? Sql("(%s)", bearers) : InList(users)};
  }

  Sql AnyPlayer(const TName& name) const {
    TSQLSubCriteria all;
    all.AddCriteria(Name("LASTNAME", name.LastName));
    all.AddCriteria(FirstNames(name.FirstName));
    all.AddCriteria(Name("MIDDLENAME", name.MiddleName));
    all.AddCriteria(Name("NAMEPREFIX", name.NamePrefix));
    all.AddCriteria(Name("NAMESUFFIX", name.NameSuffix));
    // A single name may be the first one, too.
    const bool single = name.FirstName.empty() && name.MiddleName.empty() &&
                        name.NamePrefix.empty() && name.NameSuffix.empty();
    if (single) all.AddOptionalCriteria(Name("FIRSTNAME", name.LastName));
    return all.SQLSubCriteria();
  }

  void AddUsers(SqlName player, TStudyPlayerSearchType type) {
    const Sql column("S.%sUSERID", player);
    switch (type) {
      case spstMe:
        return search_.AddCriteria({"%s = ?", column, me_});
      case spstNotMe:
        return search_.AddCriteria({"%s IS DISTINCT FROM ?", column, me_});
      case spstAssigned:
        return search_.AddCriteria({"%s > 0", column});
      case spstUnAssigned:
        return search_.AddCriteria({"%s IS NULL", column});
      case spstUnAssignedOrMe:
        return search_.AddCriteria({"%s = ? OR %s IS NULL", column, me_, column});
      default:
        return;
    }
  }

  void AddConsulting() {
    const auto add = [&](const Sql& condition) {
      search_.AddExplicitJoin({"%s", kJoinConsulting});
      search_.AddCriteria(condition);
    };
    switch (wanted_.ConsultingPhysiciansSearchType) {
      case spstMe:
        return AddPlayer({"PHY.PLAYERTYPE > 4 AND PHY.USERID = ?", me_});
      case spstNotMe:
        return add({"CONPHY.USERID IS DISTINCT FROM ?", me_});
      case spstAssigned:
        return AddPlayer(
            {"PHY.PLAYERTYPE > 4 AND (PHY.USERID IS NOT NULL OR PHY.LASTNAME IS NOT NULL)"});
      case spstUnAssigned:
        return add({"CONPHY.USERID IS NULL AND CONPHY.LASTNAME IS NULL"});
      case spstUnAssignedOrMe:
        return add({"CONPHY.USERID = ? OR CONPHY.USERID IS NULL", me_});
      default:
        return;
    }
  }

  DbClient& db_;
  TSQLSelect& search_;
  const TStudyQueryInfo& wanted_;
  const int me_;
  const Accents accents_;
};

}  // namespace

void AddStudyPeopleCriteria(DbClient& db, TSQLSelect& search, const TStudyQueryInfo& wanted,
                            const TDetailedUser& user, Accents accents) {
  PeopleCriteria(db, search, wanted, user.UserID, accents).Add();
}

}  // namespace station
