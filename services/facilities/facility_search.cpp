#include "services/facilities/facility_search.h"

#include <algorithm>

#include "data/access/long_list.h"
#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "foundation/text.h"
#include "services/base/rows.h"

namespace station {
namespace {

constexpr SqlName kFacilitySql = R"(
    SELECT F.INTERNALFACILITYID, F.FACILITYNAME, F.EMAIL, F.IMAGING, F.REFERRING,
           F.CONTACTNAME AS PRIMARYFACILITYCONTACT, F.CONTACTPHONE AS BUSINESSPHONENUMBER,
           F.FAXNUMBER, F.STATE, F.ZIPCODE AS ZIP, F.COUNTRY, F.GROUPNPI, F.DIRECTADDRESS)";

// Forms show the beginning of an address; whoever sends something needs all of it.
constexpr SqlName kShortAddress = "LEFT(F.ADDRESS, 16) AS ADDRESS, LEFT(F.CITY, 16) AS CITY";
constexpr SqlName kAddress = "F.ADDRESS, F.CITY";

TSQLSelect SelectFacilities(SqlName address) {
  return TSQLSelect(Sql("%s, %s FROM FACILITIES F", kFacilitySql, address));
}

constexpr const char* kUsersSql = R"(
    SELECT M.INTERNALFACILITYID, U.USERID AS INTERNALUSERID, U.USERNAME, U.LASTNAME, U.FIRSTNAME,
           U.MIDDLENAME, U.NAMEPREFIX AS PREFIX, U.NAMESUFFIX AS SUFFIX
      FROM USERTOFACILITYMAP M
      JOIN USERLIST U ON U.USERID = M.INTERNALUSERID
     WHERE M.INTERNALFACILITYID = ?
     ORDER BY U.USERNAME COLLATE UNICODE_CI_AI)";

constexpr const char* kResourcesSql = R"(
    SELECT R.INTERNALRESOURCEID, R.RESOURCENAME, T.INTERNALTYPEID AS "RESOURCETYPE.INTERNALTYPEID",
           T.TYPENAME AS "RESOURCETYPE.TYPENAME", C.INTERNALCLASSID AS "RESOURCECLASS.INTERNALCLASSID",
           C.CLASSNAME AS "RESOURCECLASS.RESOURCECLASSNAME", D.INTERNALDEPTID AS "DEPARTMENT.DEPTID",
           D.DEPTNAME AS "DEPARTMENT.DEPTNAME", O.INTERNALROOMID AS "ROOM.ROOMID",
           O.ROOM AS "ROOM.ROOMNAME"
      FROM DEPARTMENTS D
      JOIN ROOMS O ON O.INTERNALDEPTID = D.INTERNALDEPTID
      LEFT JOIN RESOURCES R ON R.INTERNALROOMID = O.INTERNALROOMID
      LEFT JOIN RESOURCETYPEMAP M ON M.INTERNALTYPEMAPID = R.INTERNALTYPEMAPID
      LEFT JOIN RESOURCECLASS C ON C.INTERNALCLASSID = M.INTERNALCLASSID
      LEFT JOIN RESOURCETYPE T ON T.INTERNALTYPEID = M.INTERNALTYPEID
     WHERE D.INTERNALFACILITYID = ?
     ORDER BY R.RESOURCENAME COLLATE UNICODE_CI_AI)";

bool HasFacilities(DbClient& db, int user_id) {
  return user_id > 0 &&
         Value<int>(db, {"SELECT FIRST 1 1 FROM GET_USERFACILITIES(?)", user_id}).has_value();
}

// Within the search, the database would look up the user's facilities anew for each one there is.
Sql OfUser(DbClient& db, int user_id) {
  return IsIn(
      "F.INTERNALFACILITYID",
      Column<IntArray>(db, {"SELECT INTERNALFACILITYID FROM GET_USERFACILITIES(?)", user_id}));
}

Sql Begins(const std::string& text) {
  return Trim(text).empty() ? Sql()
                            : Sql("UPPER(F.FACILITYNAME) STARTING WITH ?", ZRUpperCase(text));
}

Sql HasActive(SqlName role) {
  return {
      "EXISTS(SELECT 1 FROM USERTOFACILITYMAP M JOIN USERLIST U ON U.USERID = M.INTERNALUSERID"
      " JOIN ROLELIST R ON R.ROLEID = U.ROLEID"
      " WHERE M.INTERNALFACILITYID = F.INTERNALFACILITYID AND R.%s = 'Y'"
      " AND COALESCE(U.STATUS, 'ACTIVE') = 'ACTIVE')",
      role};
}

Sql SuitsRole(TStudyPlayerType role) {
  using enum TStudyPlayerType;
  switch (role) {
    case sptReadingPhysician:
      return HasActive("ISREADINGPHYSICIAN");
    case sptTranscriptionist:
      return HasActive("ISTRANSCRIPTIONIST");
    case sptReferringPhysician:
    case sptConsultingPhysician:
      return {"F.REFERRING = 'Y'"};
    case sptPerformingTechnologist:
      return {"F.IMAGING = 'Y'"};
    default:
      return {};
  }
}

void Limit(TSQLSelect& search) {
  search.AddRowsLimit(Configuration().System().MetaSearchMaxRecordNumber.GetValue());
}

TFacilitySummaryList Names(DbClient& db, const TSQLSubCriteria& criteria) {
  TSQLSelect search({"SELECT F.INTERNALFACILITYID, F.FACILITYNAME FROM FACILITIES F"});
  search.AddCriteria(criteria.SQLSubCriteria());
  search.AddOrder({"F.FACILITYNAME COLLATE UNICODE_CI_AI"});
  Limit(search);
  return Rows<TFacilitySummaryList>(db, search);
}

bool IsAdministratorOfAll(DbClient& db, int user_id) {
  return user_id > 0 &&
         Value<int>(db, {"SELECT 1 FROM USERLIST U JOIN ROLELIST R ON R.ROLEID = U.ROLEID"
                         " WHERE U.USERID = ? AND R.ISSYSWIDEADMIN = 'Y'",
                         user_id})
             .has_value();
}

}  // namespace

std::vector<std::string> PresentFacilities(DbClient& db, const StringArray& names) {
  std::vector<std::string> present;
  for (const std::string& name : names) {
    const auto found = Value<std::string>(
        db, {"SELECT PRESENT_FACILITY(?) FROM RDB$DATABASE", TrimAndTruncate(name, 64)});
    if (std::ranges::count(present, found.value_or("")) == 0) present.push_back(found.value_or(""));
  }
  return present;
}

TFacilityInfoList FindFacilities(DbClient& db, const FacilitySearch& wanted) {
  const bool has_own = HasFacilities(db, wanted.user_id);
  const bool any_will_do = wanted.role == TStudyPlayerType::sptAllPhysician ||
                           (wanted.user_id == -1 && !Trim(wanted.text).empty());
  TSQLSelect search = SelectFacilities(kShortAddress);
  if (has_own) {
    search.AddCriteria(OfUser(db, wanted.user_id));
  } else if (!any_will_do) {
    search.AddCriteria({"1 = 0"});
  }
  search.AddCriteria(Begins(wanted.text));
  search.AddCriteria(SuitsRole(wanted.role));
  if (wanted.role == TStudyPlayerType::sptPerformingTechnologist && !wanted.only.empty()) {
    search.AddCriteria(IsIn("F.FACILITYNAME", PresentFacilities(db, wanted.only)));
  }
  search.AddOrder({"F.FACILITYNAME COLLATE UNICODE_CI_AI"});
  if (!wanted.all) Limit(search);
  return Rows<TFacilityInfoList>(db, search);
}

TFacilityInfoList FindReceivingFacilities(DbClient& db, const std::string& text, int user_id,
                                          TFacilityQueryType by, const StringArray& only) {
  TSQLSelect search = SelectFacilities(kAddress);
  if (HasFacilities(db, user_id)) search.AddCriteria(OfUser(db, user_id));
  search.AddCriteria(Begins(text));
  if (!only.empty()) search.AddCriteria(IsIn("F.FACILITYNAME", only));
  search.AddCriteria(by == TFacilityQueryType::fqtRegisteredFax ? Sql("F.FAXNUMBER IS NOT NULL")
                                                                : Sql("F.EMAIL IS NOT NULL"));
  search.AddOrder({"F.FACILITYNAME COLLATE UNICODE_CI_AI"});
  Limit(search);
  return Rows<TFacilityInfoList>(db, search);
}

TFacilitySummaryList FindFacilityNames(DbClient& db, const std::string& text, int user_id) {
  TSQLSubCriteria criteria;
  criteria.AddCriteria(Trim(text).empty() ? Sql("1 = 0") : Begins(text));
  if (HasFacilities(db, user_id)) criteria.AddCriteria(OfUser(db, user_id));
  return Names(db, criteria);
}

TFacilitySummaryList FindAssignableFacilities(DbClient& db, const std::string& text,
                                              int administrator, const FutureUser& user) {
  const bool gets_all =
      Value<int>(db,
                 {"SELECT 1 FROM ROLELIST WHERE ROLENAME = ? AND ISSYSWIDEADMIN = 'Y'", user.role})
          .has_value();
  const bool is_administrator = IsAdministratorOfAll(db, user.user_id);
  std::optional<int> group;
  if (!is_administrator) {
    group = Value<int>(db, {"SELECT GROUPID FROM GROUPLIST WHERE GROUPNAME = ?", user.group});
  }
  if (!group) {
    group = Value<int>(db, {"SELECT GROUPID FROM USERLIST WHERE USERID = ?", user.user_id});
  }

  TSQLSubCriteria criteria;
  criteria.AddCriteria(Begins(text));
  criteria.AddCriteria({"MAY_SEE_ISSUER(?, F.ISSUEROFPATIENTID)", group.value_or(-1)});
  const bool is_unrestricted = gets_all || is_administrator || administrator < 0 ||
                               IsAdministratorOfAll(db, administrator) ||
                               (administrator > 0 && !HasFacilities(db, administrator));
  if (!is_unrestricted) criteria.AddCriteria(OfUser(db, administrator));
  return Names(db, criteria);
}

TUserFacilityArray ReadUsersOfFacility(DbClient& db, int facility, const std::string& name) {
  return Rows<TUserFacilityArray>(
      db, BoundSql{kUsersSql, {facility}}, {},
      [&](const DbStatement&, TUserFacilityInfo& user) { user.FacilityName = name; });
}

TRISResourceInfoList ReadResourcesOfFacility(DbClient& db, int facility) {
  return Rows<TRISResourceInfoList>(db, BoundSql{kResourcesSql, {facility}});
}

int FindDepartment(DbClient& db, const std::string& facility, const std::string& name) {
  return Value<int>(db, {"SELECT PRESENT_DEPARTMENT(PRESENT_FACILITY(?), ?) FROM RDB$DATABASE",
                         TrimAndTruncate(facility, 64), TrimAndTruncate(name, 64)})
      .value_or(-1);
}

}  // namespace station
