#include "services/worklist/study_criteria.h"

#include <algorithm>
#include <span>

#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "foundation/dates.h"
#include "foundation/text.h"
#include "platform/unicode.h"
#include "services/base/rows.h"
#include "services/facilities/facility_search.h"
#include "services/worklist/study_dates.h"
#include "services/worklist/study_people.h"

namespace station {
namespace {

// Where a number is looked for; servers elsewhere know the first of each only.
constexpr SqlName kPatientNumbers[] = {"PATIENTID", "ACCOUNTNUMBER"};
constexpr SqlName kStudyNumbers[] = {"ACCESSIONNUMBER", "STUDYID", "VISITNUMBER"};
constexpr SqlName kIssuer[] = {"ISSUEROFPATIENTID"};
constexpr SqlName kIssuerWithoutIndex[] = {"ISSUEROFPATIENTID || ''"};
constexpr SqlName kPlaces[] = {"LOCATION", "ROOM", "DEPARTMENT"};
constexpr SqlName kFacilities[] = {"INSTITUTIONNAME", "REFERRINGFACILITY", "READINGFACILITY",
                                   "TRANSCRIPTIONFACILITY"};

struct DeliveryMethod {
  std::string_view name;
  SqlName condition;
};
constexpr DeliveryMethod kDeliveryMethods[] = {
    {"Film", "S.FILM = 'Y'"},
    {"CD", "S.BURNCD = 'Y'"},
    {"Courier", "S.COURIER = 'Y'"},
    {"Auto Fax Preliminary", "S.AUTOFAXLIST IN ('PRELIMINARY', 'PRELIMINARY\\APPROVED')"},
    {"Auto Fax Final", "S.AUTOFAXLIST IN ('APPROVED', 'PRELIMINARY\\APPROVED')"},
    {"Auto Email Preliminary", "S.AUTOEMAILLIST IN ('PRELIMINARY', 'PRELIMINARY\\APPROVED')"},
    {"Auto Email Final", "S.AUTOEMAILLIST IN ('APPROVED', 'PRELIMINARY\\APPROVED')"},
};

// By what is wanted: billing not started, 2 for started, 4 for completed.
constexpr SqlName kBilling[8] = {
    "",
    "COALESCE(S.POSTEDCHARGE, 'N') = 'N' AND COALESCE(S.HL7BILLED, 'N') = 'N'",
    "S.POSTEDCHARGE = 'Y' AND COALESCE(S.HL7BILLED, 'N') = 'N'",
    "COALESCE(S.HL7BILLED, 'N') = 'N'",
    "S.HL7BILLED = 'Y'",
    "(S.POSTEDCHARGE = 'Y' AND S.HL7BILLED = 'Y') OR COALESCE(S.POSTEDCHARGE, 'N') = 'N'",
    "S.POSTEDCHARGE = 'Y' OR S.HL7BILLED = 'Y'",
    "",
};

class StudyCriteria {
 public:
  StudyCriteria(DbClient& db, TSQLSelect& search, const TStudyQueryInfo& wanted,
                const TDetailedUser& user, Accents accents)
      : db_(db),
        search_(search),
        wanted_(wanted),
        user_(user),
        accents_(accents),
        collation_(accents == Accents::Ignored ? SqlName(" COLLATE UNICODE_CI_AI") : SqlName("")),
        match_(wanted.DoExactMatch ? Match::Whole : Match::Beginning) {}

  void Add() {
    AddNumbers();
    AddPatient();
    AddPlaces();
    AddSeries();
    AddState();
    AddStudyPeopleCriteria(db_, search_, wanted_, user_, accents_);
    search_.AddCriteria(StudyDateCriteria(wanted_));
  }

 private:
  void AddNumbers() {
    const bool whole = Configuration().System().DoPartialExactMatchOnSearch.GetValue();
    const Match match = whole ? Match::Whole : match_;
    const auto known = [&](std::span<const SqlName> columns) {
      return wanted_.IsRemoteQuery ? columns.first(1) : columns;
    };
    const auto ssn = [&](const std::string& text) {
      return SearchText({"S.SSN"}, KeepAlphaNumericAndPercent(text), match);
    };

    TSQLSubCriteria patient;
    patient.AddOptionalCriteria(InAny(known(kPatientNumbers), wanted_.PatientID, match));
    if (!wanted_.IsRemoteQuery) {
      patient.AddOptionalCriteria(
          HadNumber(db_, {"S.INTERNALPATIENTID"}, wanted_.PatientID, wanted_.IssuerOfPatientID));
      patient.AddOptionalCriteria(ssn(wanted_.PatientID));
    }
    search_.AddCriteria(patient.SQLSubCriteria());
    search_.AddCriteria(ssn(wanted_.SSN));
    search_.AddCriteria(InAny(known(kStudyNumbers), wanted_.AccessionNumber, match));
    search_.AddCriteria(SearchCapitals({"S.STUDYID"}, wanted_.StudyID, match_));
    search_.AddCriteria(SearchText({"S.STUDYINSTANCEUID"}, wanted_.StudyInstanceUID, match_));
  }

  void AddPatient() {
    // The database would rather read all studies of an issuer than look for a number in several
    // indexes.
    const bool has_number = !wanted_.PatientID.empty() || !wanted_.AccessionNumber.empty();
    search_.AddCriteria(
        ListOrText(has_number && accents_ == Accents::Count ? kIssuerWithoutIndex : kIssuer,
                   wanted_.IssuerOfPatientID));
    const TName& name = *wanted_.PatientName;
    AddMainName("FAMILYNAME", Name("FAMILYNAME", name.LastName));
    AddMainName("GIVENNAME", SearchGivenNames("S", "GIVENNAME", name.FirstName, accents_, match_));
    search_.AddCriteria(Name("MIDDLENAME", name.MiddleName));
    search_.AddCriteria(Name("NAMEPREFIX", name.NamePrefix));
    search_.AddCriteria(Name("NAMESUFFIX", name.NameSuffix));
    // A request that does not say anything about it holds 0.
    if (wanted_.DateOfBirth > kNoDate && wanted_.DateOfBirth != 0) {
      search_.AddCriteria({"S.BIRTHDATE = ?", double(DayNumber(wanted_.DateOfBirth))});
    }
  }

  Sql Name(SqlName column, const std::string& part) const {
    return SearchName({"S.%s", column}, part, accents_, match_);
  }

  // Emergency searches give the patient's whole name: an empty part means that there is none.
  void AddMainName(SqlName column, const Sql& condition) {
    const bool is_missing = wanted_.IsEmergencyAccessQuery && condition.empty();
    search_.AddCriteria(is_missing ? Sql("S.%s IS NULL", column) : condition);
  }

  void AddPlaces() {
    search_.AddCriteria(SearchText({"S.ROOM COLLATE UNICODE_CI_AI"}, wanted_.Room, match_));
    search_.AddCriteria(AnyOf("S.SCHEDULEDEXAMROOM = ?", wanted_.ScheduledExamRooms));
    search_.AddCriteria(InAny(kPlaces, wanted_.Location, match_, " COLLATE UNICODE_CI_AI"));
    AddFacility();
  }

  // Viewers go on with the name that a facility had when they were opened.
  void AddFacility() {
    const std::string& wanted = wanted_.InstitutionName;
    const Sql named = ListOrText(kFacilities, wanted);
    if (named.empty()) return;
    StringArray names;
    for (const std::string& name : SplitSearchList(wanted)) names.push_back(name);
    std::string present;
    for (const std::string& name : PresentFacilities(db_, names)) present += name + "\\";
    TSQLSubCriteria any;
    any.AddOptionalCriteria(named);
    any.AddOptionalCriteria(ListOrText(kFacilities, present));
    // Images also come from facilities that nobody has entered here.
    any.AddOptionalCriteria(
        SearchText({"S.INSTITUTIONNAME COLLATE UNICODE_CI_AI"}, wanted, match_));
    for (const std::string& beginning : FacilityBeginnings(Trim(wanted))) {
      any.AddOptionalCriteria(InAny(kFacilities, beginning, match_, collation_));
    }
    search_.AddCriteria(any.SQLSubCriteria());
  }

  // "East" and "EAST" for "east".
  StringArray FacilityBeginnings(const std::string& typed) {
    return Column<StringArray>(db_, {"SELECT DISTINCT LEFT(FACILITYNAME, ?) FROM FACILITIES"
                                     " WHERE UPPER(FACILITYNAME) STARTING WITH ?",
                                     static_cast<int>(CharacterCount(typed)), ZRUpperCase(typed)});
  }

  void AddSeries() {
    const bool scheduled = wanted_.IsWorklistQuery || wanted_.SearchByScheduledModalityAndBodyPart;
    search_.AddCriteria(scheduled ? AnyOf("S.SCHEDULEDMODALITY = ?", wanted_.Modalities)
                                  : InSeries("MODALITY", wanted_.Modalities));
    search_.AddCriteria(
        scheduled || wanted_.IsRemoteQuery
            ? AnyOf("S.SCHEDULEDBODYPARTEXAMINED COLLATE UNICODE_CI_AI = ?", wanted_.BodyParts)
            : InSeries("BODYPART", wanted_.BodyParts, " COLLATE UNICODE_CI_AI"));
    search_.AddCriteria(InSeries("MODALITY", wanted_.Objects));
  }

  void AddState() {
    TSQLSubCriteria priorities;
    for (const std::string& name : wanted_.Priorities) {
      OpenQuery shown(db_, {"SELECT FIRSTNUMBER, LASTNUMBER"
                            " FROM SHOWN_AS_PRIORITY(PRIORITY_CALLED(?))",
                            name});
      if (!shown.Fetch()) continue;
      priorities.AddOptionalCriteria(
          {"S.PRIORITY BETWEEN ? AND ?", shown[0].AsInteger(), shown[1].AsInteger()});
    }
    search_.AddCriteria(priorities.SQLSubCriteria());

    std::vector<int> statuses;
    for (const std::string& name : wanted_.Statuses) {
      for (OpenQuery row(db_, {"SELECT NUMBER FROM STATUSES_CALLED(?)", name}); row.Fetch();) {
        statuses.push_back(row[0].AsInteger());
      }
    }
    search_.AddCriteria(AnyOf("S.STATUSORDER = ?", statuses));
    if (wanted_.ExcludeDiscontinuedStudy) {
      search_.AddCriteria(
          {"S.STATUSORDER <> ?", Configuration().System().ExamDisContinuedStatusValue.GetValue()});
    }

    TSQLSubCriteria delivery;
    for (const std::string& name : wanted_.DeliveryMethods) {
      const auto* method = std::ranges::find(kDeliveryMethods, name, &DeliveryMethod::name);
      if (method != std::end(kDeliveryMethods)) {
        delivery.AddOptionalCriteria({"%s", method->condition});
      }
    }
    search_.AddCriteria(delivery.SQLSubCriteria());
    search_.AddCriteria({"%s", kBilling[wanted_.BillingNotStarted + 2 * wanted_.BillingStarted +
                                        4 * wanted_.BillingCompleted]});
  }

  // In one of several columns.
  Sql InAny(std::span<const SqlName> columns, std::string_view text, Match match,
            SqlName collation = "") const {
    TSQLSubCriteria any;
    for (const SqlName column : columns) {
      any.AddOptionalCriteria(SearchCapitals({"S.%s%s", column, collation}, text, match));
    }
    return any.SQLSubCriteria();
  }

  // "CITY\STATE" names two whole values; anything else is a text like others.
  Sql ListOrText(std::span<const SqlName> columns, const std::string& text) const {
    if (text.find('\\') == text.npos) return InAny(columns, text, match_, collation_);
    const std::vector<std::string> values = SplitSearchList(text);
    if (values.empty()) return {};
    TSQLSubCriteria any;
    for (const SqlName column : columns) {
      any.AddOptionalCriteria({"S.%s%s IN %s", column, collation_, InList(values)});
    }
    return any.SQLSubCriteria();
  }

  // What the series of a study are lies in eight columns.
  static Sql InSeries(SqlName column, const StringArray& values, SqlName collation = "") {
    constexpr SqlName kNumbers[] = {"1", "2", "3", "4", "5", "6", "7", "8"};
    Sql columns;
    for (const SqlName number : kNumbers) {
      columns +=
          {"%sS.%s%s%s", columns.empty() ? SqlName("") : SqlName(", "), column, number, collation};
    }
    TSQLSubCriteria any;
    for (const std::string& value : values) any.AddOptionalCriteria({"? IN (%s)", value, columns});
    return any.SQLSubCriteria();
  }

  DbClient& db_;
  TSQLSelect& search_;
  const TStudyQueryInfo& wanted_;
  const TDetailedUser& user_;
  const Accents accents_;
  const SqlName collation_;
  const Match match_;
};

}  // namespace

void AddStudyCriteria(DbClient& db, TSQLSelect& search, const TStudyQueryInfo& wanted,
                      const TDetailedUser& user, Accents accents) {
  StudyCriteria(db, search, wanted, user, accents).Add();
}

}  // namespace station
