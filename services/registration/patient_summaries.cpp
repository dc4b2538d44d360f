#include "services/registration/patient_summaries.h"

#include <unicode/uloc.h>

#include <algorithm>

#include "data/dicomtypes/person_name.h"
#include "data/patients/patient_identity.h"
#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "foundation/dates.h"
#include "foundation/text.h"
#include "platform/unicode.h"
#include "services/base/rows.h"
#include "services/base/text_search.h"

namespace station {
namespace {

constexpr SqlName kSummarySql = R"(
    SELECT P.INTERNALPATIENTID, P.PATIENTID, P.ISSUEROFPATIENTID, P.FAMILYNAME AS LASTNAME,
           P.GIVENNAME AS FIRSTNAME, P.MIDDLENAME, P.NAMEPREFIX AS PREFIX, P.NAMESUFFIX AS SUFFIX,
           P.SEX, P.BIRTHDATE, P.SSN, P.FINANCIALTYPEID, P.HOMEPHONE, P.CELLPHONE, P.BUSINESSPHONE,
           P.ADDRESS, P.CITY, P.STATE, P.ZIPCODE, P.COUNTRY, P.LANGUAGE, P.ACCOUNTNUMBER,
           P.DIRECTADDRESS,
           (SELECT FIRST 1 'Y' FROM PATIENTCOVERAGEMAP M
              JOIN INSURANCECOVERAGE C ON C.INTERNALCOVERAGEID = M.INTERNALCOVERAGEID
             WHERE M.INTERNALPATIENTID = P.INTERNALPATIENTID AND C.STATUS = 'A') AS HASINSURANCE
      FROM PATIENTMODULE P)";

// Longer texts are no numbers.
constexpr std::size_t kLongestNumber = 64;

struct Search {
  TPatientMatchCriteria kind;
  Sql condition;  // empty: the text can't mean that
  Sql order = {};
};

Sql Sorted(SqlName column) {
  return {"%s COLLATE UNICODE_CI_AI", column};
}

// "smith" may be anybody's last or first name. Each is searched in the order of its index, so that
// the search ends with the first page.
std::vector<Search> NameSearches(const std::string& text) {
  const TZRDicomName name = TZRDicomName::FromFullName(text);
  const auto begins = [](const Sql& column, const std::string& part) {
    return SearchName(column, part, Accents::Ignored);
  };
  std::vector<Search> searches;
  if (!name.FamilyName.empty() && name.GivenName.empty()) {
    for (const SqlName column : {SqlName("P.FAMILYNAME"), SqlName("P.GIVENNAME")}) {
      searches.push_back({TPatientMatchCriteria::pmcLastNameFirstName,
                          begins({"%s", column}, name.FamilyName), Sorted(column)});
    }
    return searches;
  }
  // Behind a family name, users type all that lists show there, or a pattern for the given name.
  // That expression also keeps the index of given names from being read: "s, j" begins too many.
  const bool has_family = !name.FamilyName.empty();
  const bool may_be_all = has_family && name.GivenName.find('%') == std::string::npos;
  TSQLSubCriteria whole;
  whole.AddCriteria(begins({"P.FAMILYNAME"}, name.FamilyName));
  whole.AddCriteria(
      begins(may_be_all ? NamesBehindComma("P", "GIVENNAME") : Sql("P.GIVENNAME"), name.GivenName));
  whole.AddCriteria(begins({"P.MIDDLENAME"}, name.MiddleName));
  return {{TPatientMatchCriteria::pmcLastNameFirstName, whole.SQLSubCriteria(),
           Sorted(has_family ? SqlName("P.FAMILYNAME") : SqlName("P.GIVENNAME"))}};
}

// Whoever has married still has the former name in letters. An exam that was made under somebody
// else's name doesn't count: there, the first name is another one, too.
Sql HadName(DbClient& db, const std::string& text) {
  const TZRDicomName name = TZRDicomName::FromFullName(text);
  if (name.FamilyName.empty() || name.GivenName.empty()) return {};
  TSQLSelect former(
      {"SELECT DISTINCT H.INTERNALPATIENTID FROM PATIENTIDHISTORY H"
       " JOIN PATIENTMODULE P ON P.INTERNALPATIENTID = H.INTERNALPATIENTID"
       " AND P.FAMILYNAME COLLATE UNICODE_CI_AI <> H.FAMILYNAME"
       " AND P.GIVENNAME COLLATE UNICODE_CI_AI = H.GIVENNAME"});
  former.AddCriteria(SearchName({"H.FAMILYNAME"}, name.FamilyName, Accents::Ignored));
  former.AddCriteria(SearchName({"H.GIVENNAME"}, name.GivenName, Accents::Ignored));
  former.AddRowsLimit(Configuration().System().MetaSearchMaxRecordNumber.GetValue());
  const auto patients = Column<IntArray>(db, former);
  return patients.empty() ? Sql() : Sql("P.INTERNALPATIENTID IN %s", InList(patients));
}

Sql BirthDateCondition(const std::string& text, int windows_locale) {
  char locale[ULOC_FULLNAME_CAPACITY] = "";
  UErrorCode status = U_ZERO_ERROR;
  uloc_getLocaleForLCID(windows_locale, locale, sizeof locale, &status);
  // Windows has no number of its own for "English in Germany", and one for "as the user has it".
  const bool is_known = U_SUCCESS(status) && std::string_view(locale) != "root";
  std::optional<TDateTime> date =
      is_known ? ZRTryStrToDateTimeWithLocale(text, locale) : ZRStrToDateTimeWithLocale(text);
  if (date && DayNumber(*date) > DayNumber(Now())) {  // "3/14/28": the patient is from 1928
    const CalendarTime typed = DecodeDateTime(*date);
    date = TryEncodeDateTime({typed.year - 100, typed.month, typed.day});
  }
  if (!date || *date < 1) return {};
  return {"P.BIRTHDATE = ?", DayNumber(*date)};
}

// Typed and stored with dashes or without.
Sql SSNCondition(const std::string& text) {
  const bool is_ssn = text.find_first_not_of("0123456789-") == std::string::npos;
  return AnyOf("P.SSN STARTING WITH ?", is_ssn ? WaysToWriteSSN(text) : std::vector{text});
}

// Forms store the digits alone, and show them as "(555)867-5309". Images and other systems bring
// numbers as somebody has written them.
Sql PhoneDigits(SqlName column, const std::string& text) {
  std::string digits = text;
  std::erase_if(digits,
                [](char c) { return std::string_view(" ()-.").find(c) != std::string_view::npos; });
  if (!ContainsDigit(digits)) return {};
  return {
      "REPLACE(REPLACE(REPLACE(REPLACE(REPLACE(%s, ' ', ''), '(', ''), ')', ''), '-', ''), '.', '')"
      " STARTING WITH ?",
      column, digits};
}

// The index has namesakes in the order in which they were registered.
void SortNamesakes(TPatientSummaryInfoList& patients) {
  const auto comes_first = [](const RecordPointer& a, const RecordPointer& b) {
    const auto& one = static_cast<const TPatientSummaryInfo&>(*a.Get());
    const auto& other = static_cast<const TPatientSummaryInfo&>(*b.Get());
    const int family = CompareTextIgnoreAccents(one.LastName, other.LastName);
    return family ? family < 0 : CompareTextIgnoreAccents(one.FirstName, other.FirstName) < 0;
  };
  std::ranges::stable_sort(patients.Elements(), comes_first);
}

}  // namespace

TPatientSummaryInfoList ReadPatientSummaries(DbClient& db, const Sql& rest) {
  return Rows<TPatientSummaryInfoList>(db, Sql("%s %s", kSummarySql, rest));
}

TPatientSummaryInfoList SearchPatients(DbClient& db, const PatientSearch& wanted) {
  using enum TPatientMatchCriteria;
  const std::string text = Trim(AsTyped(wanted.text));
  const bool has_letter = ContainsLetter(text), has_digit = ContainsDigit(text);
  const bool may_be_number = CharacterCount(text) <= kLongestNumber;

  std::vector<Search> searches;
  if (has_letter) {
    searches = NameSearches(text);
    searches.push_back({pmcLastNameFirstName, HadName(db, text)});
    for (Search& search : searches) {
      if (search.condition.empty() || wanted.issuer.empty()) continue;
      search.condition = {"(%s) AND P.ISSUEROFPATIENTID = ?", search.condition,
                          ZRUpperCase(wanted.issuer)};
    }
  }
  if (has_digit) {
    searches.push_back(
        {pmcPatientID, {"P.PATIENTID STARTING WITH ?", ZRUpperCase(text)}, {"P.PATIENTID"}});
    if (may_be_number)
      searches.push_back({pmcPatientID, HadNumber(db, {"P.INTERNALPATIENTID"}, text)});
  }
  if (!has_letter) searches.push_back({pmcBirthDate, BirthDateCondition(text, wanted.locale)});
  if (may_be_number && has_digit) {
    searches.push_back({pmcSSN, SSNCondition(text), {"P.SSN"}});
  }
  if (may_be_number && !has_letter && !text.empty()) {
    for (const auto& [kind, column] : {std::pair{pmcHomePhone, SqlName("P.HOMEPHONE")},
                                       std::pair{pmcCellPhone, SqlName("P.CELLPHONE")}}) {
      searches.push_back({kind, {"%s STARTING WITH ?", column, text}, {"%s", column}});
      searches.push_back({kind, PhoneDigits(column, text)});
    }
  }

  const int limit = Configuration().System().MetaSearchMaxRecordNumber.GetValue();
  TPatientSummaryInfoList found;
  found.MakePresent();
  for (const Search& search : searches) {
    if (std::ssize(found) >= limit) break;
    if (search.condition.empty()) continue;
    TSQLSelect patients;
    patients.AddCriteria(search.condition);
    patients.AddCriteria(wanted.visible);
    if (!search.order.empty()) patients.AddOrder(search.order);
    patients.AddRowsLimit(limit);
    TPatientSummaryInfoList fitting = ReadPatientSummaries(db, patients.GetSQLStatement());
    if (search.kind == pmcLastNameFirstName) SortNamesakes(fitting);
    for (TPatientSummaryInfo& patient : fitting) {
      const auto is_same = [&](const TPatientSummaryInfo& other) {
        return other.InternalPatientID == patient.InternalPatientID;
      };
      if (std::ssize(found) >= limit || std::ranges::any_of(found, is_same)) continue;
      patient.MatchedCriteria = search.kind;
      found.Add(std::move(patient));
    }
  }
  return found;
}

}  // namespace station
