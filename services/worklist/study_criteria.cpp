#include "services/worklist/study_criteria.h"

#include <algorithm>
#include <span>

#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "foundation/dates.h"
#include "foundation/text.h"
#include "services/worklist/study_dates.h"

namespace station {
namespace {

using enum TStudyPlayerSearchType;

constexpr SqlName kJoinPlayers =
    "JOIN STUDYPLAYERLIST PHY ON PHY.INTERNALSTUDYID = S.INTERNALSTUDYID";
constexpr SqlName kJoinConsulting =
    "LEFT JOIN STUDYPLAYERLIST CONPHY"
    " ON CONPHY.INTERNALSTUDYID = S.INTERNALSTUDYID AND CONPHY.PLAYERTYPE > 4";

// Where a number is looked for; servers elsewhere know the first of each only.
constexpr SqlName kPatientNumbers[] = {"PATIENTID", "ACCOUNTNUMBER"};
constexpr SqlName kStudyNumbers[] = {"ACCESSIONNUMBER", "STUDYID", "VISITNUMBER"};
constexpr SqlName kIssuer[] = {"ISSUEROFPATIENTID"};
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

// Whether there is more than wildcards to search for.
bool IsGiven(std::string_view text) {
  return text.find_first_not_of("%_ \t\r\n") != text.npos;
}

// A text that holds "%" is a pattern; others are the whole value or its beginning.
enum class Match { Whole, Beginning };

Sql Compare(const Sql& column, std::string_view text, Match match) {
  if (!IsGiven(text)) return {};
  const std::string value = Trim(text);
  if (value.find('%') == value.npos) {
    const bool whole = match == Match::Whole;
    return {"%s %s ?", column, whole ? SqlName("=") : SqlName("STARTING WITH"), value};
  }
  // Indexes find the beginning of a pattern only.
  const std::string beginning = value.substr(0, value.find_first_of("%_"));
  if (beginning + "%" == value) return {"%s STARTING WITH ?", column, beginning};
  return {"%s STARTING WITH ? AND %s LIKE ?", column, beginning, column, value};
}

class StudyCriteria {
 public:
  StudyCriteria(TSQLSelect& search, const TStudyQueryInfo& wanted, const TDetailedUser& user,
                const StudyValues& values, bool ignore_accents)
      : search_(search),
        wanted_(wanted),
        me_(user.UserID),
        values_(values),
        collation_(ignore_accents ? SqlName(" COLLATE UNICODE_CI_AI") : SqlName("")),
        match_(wanted.DoExactMatch ? Match::Whole : Match::Beginning) {}

  void Add() {
    AddNumbers();
    AddPatient();
    AddPlaces();
    AddSeries();
    AddState();
    AddPeople();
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
      return Compare({"S.SSN"}, KeepAlphaNumericAndPercent(text), match);
    };

    TSQLSubCriteria patient;
    patient.AddOptionalCriteria(InAny(known(kPatientNumbers), wanted_.PatientID, match));
    if (!wanted_.IsRemoteQuery) patient.AddOptionalCriteria(ssn(wanted_.PatientID));
    search_.AddCriteria(patient.SQLSubCriteria());
    search_.AddCriteria(ssn(wanted_.SSN));
    search_.AddCriteria(InAny(known(kStudyNumbers), wanted_.AccessionNumber, match));
    search_.AddCriteria(Compare({"S.STUDYID"}, wanted_.StudyID, match_));
    search_.AddCriteria(Compare({"S.STUDYINSTANCEUID"}, wanted_.StudyInstanceUID, match_));
  }

  void AddPatient() {
    AddListOrText(kIssuer, wanted_.IssuerOfPatientID);
    const TName& name = *wanted_.PatientName;
    AddName("FAMILYNAME", name.LastName, wanted_.IsEmergencyAccessQuery);
    AddName("GIVENNAME", name.FirstName, wanted_.IsEmergencyAccessQuery);
    AddName("MIDDLENAME", name.MiddleName);
    AddName("NAMEPREFIX", name.NamePrefix);
    AddName("NAMESUFFIX", name.NameSuffix);
    // A request that does not say anything about it holds 0.
    if (wanted_.DateOfBirth > kNoDate && wanted_.DateOfBirth != 0) {
      search_.AddCriteria({"S.BIRTHDATE = ?", double(DayNumber(wanted_.DateOfBirth))});
    }
  }

  // Who asks in an emergency names the patient: an empty part is one that he does not have.
  void AddName(SqlName column, const std::string& part, bool must_fit = false) {
    const bool has_none = must_fit && !IsGiven(part);
    search_.AddCriteria(has_none ? Sql("S.%s IS NULL", column)
                                 : Compare({"S.%s%s", column, collation_}, part, match_));
  }

  void AddPlaces() {
    search_.AddCriteria(Compare({"S.ROOM"}, wanted_.Room, match_));
    search_.AddCriteria(AnyOf("S.SCHEDULEDEXAMROOM = ?", wanted_.ScheduledExamRooms));
    search_.AddCriteria(InAny(kPlaces, wanted_.Location, match_));
    AddListOrText(kFacilities, wanted_.InstitutionName);
  }

  void AddSeries() {
    const bool scheduled = wanted_.IsWorklistQuery || wanted_.SearchByScheduledModalityAndBodyPart;
    search_.AddCriteria(scheduled ? AnyOf("S.SCHEDULEDMODALITY = ?", wanted_.Modalities)
                                  : InSeries("MODALITY", wanted_.Modalities));
    search_.AddCriteria(
        scheduled || wanted_.IsRemoteQuery
            ? AnyOf("S.SCHEDULEDBODYPARTEXAMINED COLLATE UNICODE_CI_AI = ?", wanted_.BodyParts)
            : InSeries("BODYPART", wanted_.BodyParts));
    search_.AddCriteria(InSeries("MODALITY", wanted_.Objects));
    if (IsGiven(wanted_.StudyDescription)) {
      search_.AddExplicitJoin({"%s", kJoinPatientStudy});
      search_.AddCriteria({"PS.STUDYDESCRIPTION COLLATE UNICODE_CI_AI LIKE ?",
                           AddLikeWildcard(Trim(wanted_.StudyDescription))});
    }
  }

  void AddState() {
    std::vector<int> priorities;
    for (const std::string& name : wanted_.Priorities) {
      if (const auto value = values_.priorities.GetPriorityValue(name))
        priorities.push_back(*value);
    }
    search_.AddCriteria(AnyOf("S.PRIORITY = ?", priorities));

    std::vector<int> statuses;
    for (const std::string& name : wanted_.Statuses) {
      const auto status = values_.statuses.find(name);
      if (status != values_.statuses.end()) statuses.push_back(status->second);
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

  // Only the first way to name people that a search uses counts.
  void AddPeople() {
    const TName& referring = *wanted_.ReferringPhysician;
    if (wanted_.OrAllPhysicians) {
      AddPlayer({"PHY.USERID = ?", me_});
    } else if (wanted_.ReferringPhysicianSearchType == spstOther && !referring.LastName.empty()) {
      const bool has_both = !referring.FirstName.empty();
      AddPlayer({"PHY.PLAYERTYPE = 1 AND (%s %s %s)", PlayerName("LASTNAME", referring.LastName),
                 has_both ? SqlName("AND") : SqlName("OR"),
                 PlayerName("FIRSTNAME", has_both ? referring.FirstName : referring.LastName)});
    } else if (wanted_.StudyPlayerSearchType != spstNone) {
      if (wanted_.StudyPlayerSearchType == spstOther) AddPlayer(AnyPlayer(*wanted_.StudyPlayer));
    } else {
      AddUsers("READPHY", wanted_.ReadingPhysicianSearchType);
      AddUsers("REFPHY", wanted_.ReferringPhysicianSearchType);
      AddUsers("PERPHY", wanted_.PerformingPhysicianSearchType);
      AddUsers("PERTECH", wanted_.PerformingTechnologistSearchType);
      AddUsers("TRANS", wanted_.TranscriptionistSearchType);
      AddConsulting();
    }
  }

  void AddPlayer(const Sql& condition) {
    if (condition.empty()) return;
    search_.AddExplicitJoin({"%s", kJoinPlayers});
    search_.AddCriteria(condition);
  }

  Sql PlayerName(SqlName column, const std::string& part) const {
    return {"PHY.%s%s STARTING WITH ?", column, collation_, part};
  }

  // A single name may be the last or the first one.
  Sql AnyPlayer(const TName& name) const {
    TSQLSubCriteria all;
    int given = 0;
    const auto add = [&](SqlName column, const std::string& part) {
      if (part.empty()) return;
      all.AddCriteria(PlayerName(column, part));
      ++given;
    };
    add("LASTNAME", name.LastName);
    add("FIRSTNAME", name.FirstName);
    add("MIDDLENAME", name.MiddleName);
    add("NAMEPREFIX", name.NamePrefix);
    add("NAMESUFFIX", name.NameSuffix);
    if (given == 1 && !name.LastName.empty()) {
      all.AddOptionalCriteria(PlayerName("FIRSTNAME", name.LastName));
    }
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

  // In one of several columns.
  Sql InAny(std::span<const SqlName> columns, std::string_view text, Match match,
            SqlName collation = "") const {
    TSQLSubCriteria any;
    for (const SqlName column : columns) {
      any.AddOptionalCriteria(Compare({"S.%s%s", column, collation}, text, match));
    }
    return any.SQLSubCriteria();
  }

  // "CITY\STATE" names two whole values; anything else is a text like others.
  void AddListOrText(std::span<const SqlName> columns, const std::string& text) {
    if (text.find('\\') == text.npos) {
      return search_.AddCriteria(InAny(columns, text, match_, collation_));
    }
    const std::vector<std::string> values = SplitSearchList(text);
    if (values.empty()) return;
    TSQLSubCriteria any;
    for (const SqlName column : columns) {
      any.AddOptionalCriteria({"S.%s%s IN %s", column, collation_, InList(values)});
    }
    search_.AddCriteria(any.SQLSubCriteria());
  }

  // What the series of a study are lies in eight columns.
  static Sql InSeries(SqlName column, const StringArray& values) {
    TSQLSubCriteria any;
    for (const std::string& value : values) {
      any.AddOptionalCriteria({"? IN (S.%s1, S.%s2, S.%s3, S.%s4, S.%s5, S.%s6, S.%s7, S.%s8)",
                               value, column, column, column, column, column, column, column,
                               column});
    }
    return any.SQLSubCriteria();
  }

  TSQLSelect& search_;
  const TStudyQueryInfo& wanted_;
  const int me_;
  const StudyValues& values_;
  const SqlName collation_;
  const Match match_;
};

}  // namespace

void AddStudyCriteria(TSQLSelect& search, const TStudyQueryInfo& wanted, const TDetailedUser& user,
                      const StudyValues& values, bool ignore_accents) {
  StudyCriteria(search, wanted, user, values, ignore_accents).Add();
}

}  // namespace station
