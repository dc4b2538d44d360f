#include "services/worklist/worklist_definition.h"

#include <fmt/format.h>

#include "data/access/field_objects.h"
#include "data/access/sql.h"
#include "foundation/dates.h"
#include "foundation/text.h"
#include "foundation/utc_offset.h"
#include "platform/xml.h"

namespace station {
namespace {

constexpr std::pair<const char*, const char*> kCriteriaFields[] = {
    {"SCHEDULEDMODALITY", "S.SCHEDULEDMODALITY"},
    {"SCHEDULEDBODYPARTEXAMINED", "S.SCHEDULEDBODYPARTEXAMINED"},
    {"PATIENTID", "S.PATIENTID"},
    {"ISSUEROFPATIENTID", "S.ISSUEROFPATIENTID"},
    {"FAMILYNAME", "S.FAMILYNAME"},
    {"GIVENNAME", "S.GIVENNAME"},
    {"STUDYDATETIME", "S.STUDYDATETIME"},
    {"ACCESSIONNUMBER", "S.ACCESSIONNUMBER"},
    {"INSTITUTIONNAME", "S.INSTITUTIONNAME"},
    {"SCHEDULEDLATERALITY", "S.SCHEDULEDLATERALITY"},
    {"PROCEDURECODE", "S.PROCCODENAME"},
    {"PATLOCDESC", "S.LOCATION"},
    {"PATLOCROOMDESC", "S.ROOM"},
    {"SEX", "S.SEX"},
    {"BIRTHDATE", "S.BIRTHDATE"},
    {"ACCOUNTSTATUS", "S.ACCOUNTSTATUS"},
    {"LANGUAGE", "S.LANGUAGE"},
    {"FINANCIALTYPE", "S.FINANCIALTYPE"},
    {"STATE", "S.STATE"},
    {"INSURANCEPAYER", "S.INSURANCEPAYER"},
    {"AUTHORIZATIONNUMBER", "S.AUTHORIZATIONNUMBER"},
    {"REFERRINGFACILITY", "S.REFERRINGFACILITY"},
    {"READINGFACILITY", "S.READINGFACILITY"},
    {"TRANSCRIPTIONFACILITY", "S.TRANSCRIPTIONFACILITY"},
    {"INSURANCESTATUS", "S.INSURANCESTATUS"},
    {"STUDYDESCRIPTION", "PS.STUDYDESCRIPTION"},
    {"STATUSORDER", "S.STATUSORDER"},
    {"READPHYUSERID", "S.READPHYUSERID"},
    {"REFPHYUSERID", "S.REFPHYUSERID"},
    {"PERPHYUSERID", "S.PERPHYUSERID"},
    {"PERTECHUSERID", "S.PERTECHUSERID"},
    {"TRANSUSERID", "S.TRANSUSERID"},
};

// Columns hold what the editor writes by now, or plain text from older ones.
StringArray StringArrayFromField(const DbField& field) {
  const std::string text = field.AsString();
  if (!IsXMLText(text)) return SplitSearchList(text);
  StringArray values;
  for (TZRGWLFObjectBO& object : ReadGWLFObjects(text)) {
    values.push_back(std::move(object.ElementName));
  }
  return values;
}

std::string AdditionalCriteria(const DbStatement& worklist) {
  const std::string criteria = WorklistCondition(worklist["CRITERIA"].AsString());
  const int lowest = worklist["STATUSMIN"].AsInteger();
  const int highest = worklist["STATUSMAX"].AsInteger();
  if (lowest == 0 && highest == 0) return criteria;
  const std::string status =
      fmt::format("({} <= S.STATUSORDER AND {} >= S.STATUSORDER)", lowest, highest);
  return criteria.empty() ? status : fmt::format("({}) AND ({})", criteria, status);
}

struct Period {
  TDateTime start;
  TDateTime end;
};

// From now on or until now: `value` counts days or hours, those to come from -2 on.
Period DateRange(int type, int value, TDateTime now) {
  constexpr int kDays = 0, kHours = 1;
  if (type == kDays) {
    if (value < 0) return {now + 1, now - 1 - value};
    return value < 2 ? Period{now - value, now - value} : Period{now - value + 1, now};
  }
  if (type == kHours) {
    return value < 0 ? Period{now, now + (-value - 1) / 24.0} : Period{now - value / 24.0, now};
  }
  return {now - value / 48.0, now + value / 48.0};
}

void SetDateRange(TStudyQueryInfo& search, const DbStatement& worklist, int client_utc_offset) {
  const DbField& value = worklist["DATERANGEVALUE"];
  search.DateRangeValue = value.IsNull() ? -1 : value.AsInteger();
  if (search.DateRangeValue == -1) return;
  const int type = worklist["DATETIMERANGETYPE"].AsInteger();
  const Period range = DateRange(type, search.DateRangeValue, search.DateTimeUTCNow);
  search.TimeLevelPrecision = type != 0;
  search.DateTimeUTCStart = range.start;
  search.DateTimeUTCEnd = range.end;
  search.DateTimeStart = ConvertTimeFromUTC(client_utc_offset, range.start);
  search.DateTimeEnd = ConvertTimeFromUTC(client_utc_offset, range.end);
}

}  // namespace

TStudyQueryInfo GetStudyQueryInfo(const DbStatement& worklist, int client_utc_offset) {
  const auto flag = [&](const char* column) { return worklist[column].AsBoolean(); };
  const auto players = [&](const char* column) {
    return static_cast<TStudyPlayerSearchType>(worklist[column].AsInteger());
  };
  TStudyQueryInfo search;
  search.IsWorklistQuery = true;
  search.DateOfBirth = kNoDate;
  search.AdditionalCriteria = AdditionalCriteria(worklist);
  search.BillingNotStarted = flag("BILLINGNOTSTARTED");
  search.BillingStarted = flag("BILLINGSTARTED");
  search.BillingCompleted = flag("BILLINGCOMPLETED");
  search.Modalities = StringArrayFromField(worklist["MODALITY"]);
  search.BodyParts = StringArrayFromField(worklist["BODYPART"]);
  search.Objects = StringArrayFromField(worklist["OBJECTS"]);
  search.Priorities = StringArrayFromField(worklist["PRIORITY"]);
  search.DeliveryMethods = StringArrayFromField(worklist["DELIVERYMETHODS"]);
  search.ReferringPhysicianSearchType = players("MATCHREFPHY");
  search.PerformingPhysicianSearchType = players("MATCHPERPHY");
  search.PerformingTechnologistSearchType = players("MATCHPERTECH");
  search.ReadingPhysicianSearchType = players("MATCHREADPHY");
  search.TranscriptionistSearchType = players("MATCHTRANS");
  search.ConsultingPhysiciansSearchType = players("MATCHCONSULTPHY");

  search.DateTimeType = static_cast<TDateTimeType>(worklist["DATETIMETYPE"].AsInteger());
  search.DateTimeZone = static_cast<TDateTimeZone>(worklist["DATETIMEZONE"].AsInteger());
  search.DateTimeUTCNow = NowUTC();
  SetDateRange(search, worklist, client_utc_offset);
  // Without one of them, hours begin or end at midnight.
  const auto time = [&](const char* column) {
    const DbField& field = worklist[column];
    const TDateTime hour = field.IsNull() ? TDateTime(0) : GetTimeOfDay(field.AsDateTime());
    return search.DateTimeZone == TDateTimeZone::dtzLocal
               ? ConvertTimeToUTC(client_utc_offset, hour)
               : hour;
  };
  if (!worklist["TIMESTART"].IsNull() || !worklist["TIMEEND"].IsNull()) {
    search.TimeStart = time("TIMESTART");
    search.TimeEnd = time("TIMEEND");
  }
  search.SortAscDateTime = flag("SORTASCDATETIME");
  search.IncludeNullDateTime = flag("INCLUDENULLDATETIME");
  return search;
}

std::string WorklistCondition(const std::string& criteria) {
  if (!IsXMLText(criteria)) return Trim(criteria);
  const std::vector<TZRGWLFObjectBO> objects = ReadGWLFObjects(criteria);
  return objects.empty() ? std::string() : Trim(objects.front().ElementName);
}

const TWorklistCriteriaFieldArray& WorklistCriteriaFields() {
  static const TWorklistCriteriaFieldArray fields = [] {
    TWorklistCriteriaFieldArray all;
    for (const auto& [name, origin] : kCriteriaFields) {
      TWorklistCriteriaField& field = all.Add();
      field.Name = name;
      field.Origin = origin;
    }
    return all;
  }();
  return fields;
}

std::string GetSchedulerResourceCriteria(std::string_view criteria) {
  std::string result;
  std::string_view rest = criteria;
  for (auto group = ParseParenthesizedExpression(rest); group.close != rest.npos;
       group = ParseParenthesizedExpression(rest)) {
    const std::string part = GetSchedulerResourceCriteria(group.inner);
    if (!part.empty()) {
      const std::string_view joiner = rest.substr(0, rest.find('('));
      const bool is_negated = Trim(joiner).ends_with("NOT");
      if (!result.empty()) {
        result += joiner;
      } else if (is_negated) {
        result = "NOT ";
      }
      result += part;
    }
    rest.remove_prefix(group.close + 1);
  }
  if (rest.size() == criteria.size()) {
    constexpr std::pair<const char*, const char*> kResourceColumns[] = {
        {"S.INSTITUTIONNAME", "F.FACILITYNAME"}, {"S.SCHEDULEDMODALITY", "RC.CLASSNAME"}};
    for (const auto& [column, resource_column] : kResourceColumns) {
      if (criteria.find(column) == criteria.npos) continue;
      result = FastStringReplace(criteria, column, resource_column, {.replace_all = true});
      break;
    }
  }
  return result.empty() ? result : "(" + result + ")";
}

}  // namespace station
