#include "services/worklist/patient_search.h"

#include "foundation/dates.h"
#include "foundation/text.h"
#include "services/base/rows.h"
#include "services/base/visibility.h"

namespace station {
namespace {

constexpr SqlName kPatientSql = R"(
  SELECT P.INTERNALPATIENTID, P.PATIENTID, P.ISSUEROFPATIENTID, P.BIRTHDATE, P.SEX, P.PATIENTVERSION,
         P.FINANCIALTYPEID,
         (SELECT FULLNAME FROM GET_DICOMNAME(P.FAMILYNAME, P.GIVENNAME, P.MIDDLENAME, P.NAMEPREFIX,
                                             P.NAMESUFFIX)) AS PATIENTNAME,
         (SELECT FIRST 1 1 FROM PATIENTCOVERAGEMAP M
            JOIN INSURANCECOVERAGE C ON C.INTERNALCOVERAGEID = M.INTERNALCOVERAGEID
           WHERE M.INTERNALPATIENTID = P.INTERNALPATIENTID AND C.STATUS = 'A') AS HASINSURANCE,
         (SELECT ALLERGIES FROM GET_PATIENTALLERGIES(P.INTERNALPATIENTID)) AS ALLERGIES
    FROM PATIENTMODULE P)";

Sql Beginning(const Sql& column, const std::string& text) {
  return Trim(text).empty() ? Sql() : Sql("%s STARTING WITH ?", column, text);
}

void AddCriteria(TSQLSelect& search, const TPatientQueryInfo& wanted, SqlName collation) {
  TSQLSubCriteria numbers;  // of which social security numbers are stored with and without dashes
  numbers.AddOptionalCriteria(Beginning({"P.PATIENTID"}, wanted.PatientID));
  numbers.AddOptionalCriteria(Beginning({"P.SSN"}, wanted.PatientID));
  numbers.AddOptionalCriteria(Beginning({"P.SSN"}, KeepAlphaNumericAndPercent(wanted.PatientID)));
  numbers.AddOptionalCriteria(Beginning({"P.ACCOUNTNUMBER"}, wanted.PatientID));
  search.AddCriteria(numbers.SQLSubCriteria());
  search.AddCriteria(Beginning({"P.ISSUEROFPATIENTID%s", collation}, wanted.IssuerOfPatientID));
  search.AddCriteria(Beginning({"P.FAMILYNAME%s", collation}, wanted.LastName));
  search.AddCriteria(Beginning({"P.GIVENNAME%s", collation}, wanted.FirstName));
  // A request that does not say anything about it holds 0.
  if (wanted.DateOfBirth > kNoDate && wanted.DateOfBirth != 0) {
    search.AddCriteria({"P.BIRTHDATE = ?", double(DayNumber(wanted.DateOfBirth))});
  }
}

}  // namespace

TPatientSearchResponse FindPatients(DbClient& db, const TPatientSearchRequest& request,
                                    const TDetailedUser& user) {
  TPatientSearchResponse response;
  response.PatientSourceInfoList.MakePresent();
  TSQLSelect search({"%s", kPatientSql});
  if (!request.LastPatientID.empty()) {
    const auto last =
        Value<int>(db,
                   "SELECT INTERNALPATIENTID FROM PATIENTMODULE WHERE PATIENTID = :ID AND"
                   " COALESCE(ISSUEROFPATIENTID, '') = :ISSUER",
                   {{"ID", request.LastPatientID}, {"ISSUER", request.LastIssuerOfPatientID}});
    if (!last) return response;
    search.AddCriteria({"P.INTERNALPATIENTID > ?", *last});
  }
  search.AddCriteria(VisibleIssuers(user, "P.ISSUEROFPATIENTID"));
  AddCriteria(
      search, *request.PatientQueryInfo,
      request.SupportAccentInsensitiveSearch ? SqlName(" COLLATE UNICODE_CI_AI") : SqlName(""));
  search.AddOrder({"P.INTERNALPATIENTID"});
  search.AddRowsLimit(std::max(0, request.NumberOfRecords));

  response.PatientSourceInfoList = Rows<TPatientSourceInfoList>({db, search});
  for (TPatientSourceInfo& patient : response.PatientSourceInfoList) {
    patient.Age = patient.BirthDate == kNoDate ? -1 : YearsBetweenDates(patient.BirthDate, Now());
  }
  response.HaveAllRecordsBeenReceived =
      std::ssize(response.PatientSourceInfoList) < request.NumberOfRecords;
  return response;
}

}  // namespace station
