#include "services/users/physician_search.h"

#include <vector>

#include "data/access/long_list.h"
#include "data/dicomtypes/person_name.h"
#include "data/patients/patient_identity.h"
#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "foundation/text.h"
#include "services/base/rows.h"
#include "services/base/text_search.h"
#include "services/facilities/facility_search.h"

namespace station {
namespace {

constexpr const char* kPhysiciansSql = R"(
    SELECT U.USERID AS INTERNALUSERID, U.USERNAME, U.ID AS NPI, U.LASTNAME, U.FIRSTNAME,
           U.MIDDLENAME, U.NAMEPREFIX AS PREFIX, U.NAMESUFFIX AS SUFFIX, U.EMAIL, U.DIRECTADDRESS,
           COALESCE(NULLIF(U.BUSINESSPHONE, ''), U.CELLPHONE) AS CONTACTNUMBER,
           U.FAXNUMBER AS FAX, U.ADDRESS, U.CITY, U.STATE, U.COUNTRY AS COUNTRYCODE,
           R.ISREFERRINGPHYSICIAN, R.CANACCESSMESSAGING, U.GROUPID,
           -1 AS "FACILITYINFO.INTERNALFACILITYID"
      FROM USERLIST U
      JOIN ROLELIST R ON R.ROLEID = U.ROLEID
      JOIN GROUPLIST G ON G.GROUPID = U.GROUPID)";

constexpr SqlName kIsActive = "COALESCE(U.STATUS, 'ACTIVE') = 'ACTIVE'";

constexpr SqlName kWithoutFacility =
    "R.ISSYSWIDEADMIN IS DISTINCT FROM 'Y' AND NOT EXISTS("
    "SELECT 1 FROM USERTOFACILITYMAP M WHERE M.INTERNALUSERID = U.USERID)";

Sql HasRole(TStudyPlayerType role) {
  using enum TStudyPlayerType;
  switch (role) {
    case sptReadingPhysician:
      return {"R.ISREADINGPHYSICIAN = 'Y'"};
    case sptReferringPhysician:
      return {"R.ISREFERRINGPHYSICIAN = 'Y'"};
    case sptPerformingPhysician:
      return {"R.ISPERFORMINGPHYSICIAN = 'Y'"};
    case sptPerformingTechnologist:
      return {"R.ISPERFORMINGTECHNOLOGIST = 'Y'"};
    case sptTranscriptionist:
      return {"R.ISTRANSCRIPTIONIST = 'Y'"};
    default:
      return {"'Y' IN (R.ISREFERRINGPHYSICIAN, R.ISREADINGPHYSICIAN, R.ISPERFORMINGPHYSICIAN)"};
  }
}

Sql BelongsTo(DbClient& db, const StringArray& facilities, bool also_without) {
  if (facilities.empty()) return {};
  const std::vector<std::string> names = PresentFacilities(db, facilities);
  TSQLSubCriteria belongs;
  belongs.AddOptionalCriteria({"R.ISSYSWIDEADMIN = 'Y'"});
  belongs.AddOptionalCriteria(
      {"(SELECT COUNT(*) FROM USERTOFACILITYMAP M"
       " JOIN FACILITIES F ON F.INTERNALFACILITYID = M.INTERNALFACILITYID"
       " WHERE M.INTERNALUSERID = U.USERID AND %s) >= ?",
       IsIn("F.FACILITYNAME", names), names.size()});
  if (also_without) belongs.AddOptionalCriteria({"%s", kWithoutFacility});
  return belongs.SQLSubCriteria();
}

// Patients whose ID the station has made belong to the issuers of the facilities.
Sql SeesPatientsOf(DbClient& db, const StringArray& issuers, const StringArray& facilities) {
  TSQLSubCriteria sees;
  for (const std::string& issuer : issuers) {
    if (!issuer.starts_with(kMadeIssuer)) {
      sees.AddCriteria({"MAY_SEE_ISSUER(G.GROUPID, ?)", issuer});
    } else if (!facilities.empty()) {
      sees.AddCriteria(
          {"NOT EXISTS(SELECT 1 FROM FACILITIES F"
           " WHERE %s AND NOT MAY_SEE_ISSUER(G.GROUPID, F.ISSUEROFPATIENTID))",
           IsIn("F.FACILITYNAME", PresentFacilities(db, facilities))});
    }
  }
  return sees.SQLSubCriteria();
}

TRISPhysicianSummaryInfoList Read(DbClient& db, TSQLSelect& search, bool all) {
  search.AddCriteria({"U.USERID >= 0"});
  search.AddOrder(
      {"U.LASTNAME COLLATE UNICODE_CI_AI, U.FIRSTNAME COLLATE UNICODE_CI_AI, U.MIDDLENAME"});
  if (!all) search.AddRowsLimit(Configuration().System().MetaSearchMaxRecordNumber.GetValue());
  return Rows<TRISPhysicianSummaryInfoList>(db, search);
}

TRISPhysicianSummaryInfoList Nobody() {
  TRISPhysicianSummaryInfoList nobody;
  nobody.MakePresent();
  return nobody;
}

}  // namespace

Sql IsNamed(const std::string& text) {
  const TZRDicomName name = TZRDicomName::FromFullName(text);
  const auto begins = [](const Sql& column, const std::string& part) {
    return SearchName(column, part, Accents::Ignored);
  };
  TSQLSubCriteria named;
  if (name.GivenName.empty() && name.MiddleName.empty()) {
    for (const SqlName column :
         {SqlName("U.LASTNAME"), SqlName("U.FIRSTNAME"), SqlName("U.MIDDLENAME")}) {
      named.AddOptionalCriteria(begins({"%s", column}, name.FamilyName));
    }
  } else {
    named.AddCriteria(begins({"U.LASTNAME"}, name.FamilyName));
    named.AddCriteria(SearchGivenNames("U", "FIRSTNAME", name.GivenName, Accents::Ignored));
    named.AddCriteria(begins({"U.MIDDLENAME"}, name.MiddleName));
  }
  // A practice may stand there with the names of its physicians.
  if (text.find(',') != text.npos) {
    named.AddOptionalCriteria(SearchName({"U.LASTNAME"}, text, Accents::Ignored));
  }
  return named.SQLSubCriteria();
}

TRISPhysicianSummaryInfoList FindPhysicians(DbClient& db, const PhysicianSearch& wanted) {
  const std::string text = Trim(wanted.text);
  if (text.empty() && !wanted.all) return Nobody();
  TSQLSelect search{Sql(kPhysiciansSql)};
  search.AddCriteria({"%s", kIsActive});
  search.AddCriteria(HasRole(wanted.role));
  const Sql named = IsNamed(text);
  if (!named.empty()) {
    search.AddCriteria({"%s OR U.ID STARTING WITH ? OR UPPER(U.USERNAME) STARTING WITH ?", named,
                        text, ZRUpperCase(text)});
  }
  search.AddCriteria(SeesPatientsOf(db, wanted.issuers, wanted.facilities));
  search.AddCriteria(BelongsTo(db, wanted.facilities, wanted.also_without_facility));
  return Read(db, search, wanted.all);
}

TRISPhysicianSummaryInfoList FindOrderingPhysicians(DbClient& db, const std::string& text) {
  TSQLSelect search{Sql(kPhysiciansSql)};
  search.AddCriteria({"'Y' IN (R.ISREADINGPHYSICIAN, R.ISPERFORMINGPHYSICIAN)"});
  const Sql named = IsNamed(text);
  if (!named.empty()) search.AddCriteria({"%s OR U.ID STARTING WITH ?", named, Trim(text)});
  return Read(db, search, true);
}

TRISPhysicianSummaryInfoList FindRecipients(DbClient& db, const std::string& name, int facility,
                                            TPhysicianQueryType by, const std::string& study_uid) {
  if (Trim(name).empty()) return Nobody();
  TSQLSelect search{Sql(kPhysiciansSql)};
  search.AddCriteria({"%s", kIsActive});
  search.AddCriteria(IsNamed(name));
  TSQLSubCriteria known;
  known.AddOptionalCriteria({"R.ISREFERRINGPHYSICIAN = 'Y'"});
  if (!study_uid.empty()) {
    known.AddOptionalCriteria(
        {"EXISTS(SELECT 1 FROM STUDYPLAYERLIST L"
         " JOIN PATIENTSTUDY S ON S.INTERNALSTUDYID = L.INTERNALSTUDYID"
         " WHERE S.STUDYINSTANCEUID = ? AND L.USERID = U.USERID)",
         study_uid});
  }
  search.AddCriteria(known.SQLSubCriteria());
  search.AddCriteria(by == TPhysicianQueryType::pqtRegisteredFax ? Sql("U.FAXNUMBER IS NOT NULL")
                                                                 : Sql("U.EMAIL IS NOT NULL"));
  if (facility >= 0) {
    search.AddCriteria(
        {"%s OR R.ISSYSWIDEADMIN = 'Y' OR EXISTS(SELECT 1 FROM USERTOFACILITYMAP M"
         " WHERE M.INTERNALUSERID = U.USERID AND M.INTERNALFACILITYID = ?)",
         kWithoutFacility, facility});
  }
  return Read(db, search, false);
}

}  // namespace station
