#include "services/priors/prior_query.h"

#include <algorithm>
#include <optional>

#include "data/access/priority_model.h"
#include "data/dicomtypes/dicom_codes.h"
#include "data/dicomtypes/dicom_dates.h"
#include "data/dicomtypes/person_name.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "services/base/person.h"
#include "services/base/rows.h"
#include "services/base/text_search.h"

namespace station {
namespace {

constexpr const char* kStudySql = R"(
  SELECT P.FAMILYNAME, P.GIVENNAME, P.MIDDLENAME, P.NAMEPREFIX, P.NAMESUFFIX, P.BIRTHDATE,
         P.PATIENTID, P.ISSUEROFPATIENTID AS PIDISSUER,
         COALESCE(S.STUDYDATETIME, W.STUDYDATETIME) AS STUDYDATETIME, S.STUDYID,
         S.ACCESSIONNUMBER, W.SCHEDULEDMODALITY AS MODALITY, S.PRIORITY AS PRIORITYVALUE,
         S.INSTITUTIONNAME AS INSTITUTION, V.STATUS, S.STUDYDESCRIPTION,
         W.SCHEDULEDBODYPARTEXAMINED AS SCHEDULEDBODYPART
    FROM PATIENTSTUDY S
    LEFT JOIN WORKLISTDISPLAY W ON W.INTERNALSTUDYID = S.INTERNALSTUDYID
    JOIN PATIENTMODULE P ON P.INTERNALPATIENTID = S.INTERNALPATIENTID
    LEFT JOIN STUDYSTATUSVALUES V ON V.STATUSORDER = S.STATUSORDER
   WHERE S.STUDYINSTANCEUID = ?)";

// Tags that copy a member of the reference study.
const struct {
  std::string_view tag;
  std::string TDicomQueryInfo::*member;
} kCopied[] = {
    {"PatientName", &TDicomQueryInfo::PatientName},
    {"PatientDOB", &TDicomQueryInfo::PatientDOB},
    {"PatientID", &TDicomQueryInfo::PatientID},
    {"IssuerOfPatientID", &TDicomQueryInfo::PIDIssuer},
    {"Modality", &TDicomQueryInfo::Modality},
    {"Institution", &TDicomQueryInfo::Institution},
    {"ScheduledBodyPart", &TDicomQueryInfo::ScheduledBodyPart},
};

std::string DateText(const DbField& date) {
  return date.IsNull() ? "" : ConvertDateTimeToDicomDA(date.AsDateTime());
}

constexpr double kCentury = 36525;

// So many weeks around the date; empty without one.
std::string DateRange(const std::string& date, const std::string& weeks) {
  const TrailingNumber number = SplitTrailingNumber(weeks);
  if (!number.head.empty() || number.number < 0) {
    throw EConvertError("\"" + weeks + "\" is no number of weeks for the query tag StudyDate");
  }
  const std::optional<TDateTime> day = TryDicomDAToDate(date);
  if (date.empty() || !day) return {};
  const double days = std::min(7.0 * number.number, kCentury);
  return ConvertDateTimeToDicomDA(*day - days) + "-" + ConvertDateTimeToDicomDA(*day + days);
}

// Nothing for a token without a meaning.
std::optional<std::string> TokenValue(const std::string& token, const TDicomQueryInfo& reference) {
  if (token == "MODALITY") return reference.Modality;
  if (token == "BODYPART") return reference.ScheduledBodyPart;
  if (token == "REFSTUDYDESC") return reference.StudyDescription;
  const TrailingNumber word = SplitTrailingNumber(token);
  if (word.head != "REFSTUDYDESC" || word.number < 1) return std::nullopt;
  return GetNthNonEmptyString(ParseTextForWords(reference.StudyDescription), word.number);
}

// "%REFSTUDYDESC2%" is the second word of the reference study's description.
std::string ExpandTokens(std::string text, const TDicomQueryInfo& reference) {
  for (std::size_t offset = 0;;) {
    const DelimitedToken found = ExtractDelimitedToken(text, "%", offset);
    if (found.position == std::string::npos) return text;
    const std::size_t length = found.token.size() + 2;
    const std::optional<std::string> value = TokenValue(found.token, reference);
    if (value) text.replace(found.position, length, *value);
    offset = found.position + (value ? value->size() : length);
  }
}

void ApplyTag(const std::string& tag, const TDicomQueryInfo& reference, TDicomQueryInfo& query) {
  const std::size_t colon = tag.find(':');
  const std::string name = tag.substr(0, colon);
  const std::string value = colon == tag.npos ? "" : tag.substr(colon + 1);
  for (const auto& copied : kCopied) {
    if (copied.tag != name) continue;
    query.*copied.member = reference.*copied.member;
    return;
  }
  if (name.starts_with("StudyDate")) {
    query.StudyDate = DateRange(reference.StudyDate, value);
  } else if (name.starts_with("StudyDescription")) {
    const std::string wanted =
        value.empty() ? reference.StudyDescription : ExpandTokens(value, reference);
    if (!wanted.empty()) query.StudyDescription = "*" + wanted + "*";
  } else if (name.starts_with("Status")) {
    query.Status = value;
  } else {
    LogMsgFmt("TStudyMatchService.ComposeDicomQuery - Ignoring unknown QueryTag '%s'", tag);
  }
}

void AddName(TSQLSelect& search, const std::string& full_name) {
  const TZRDicomName name = TZRDicomName::FromFullName(full_name);
  const struct {
    SqlName column;
    const std::string& part;
  } parts[] = {{"FAMILYNAME", name.FamilyName},
               {"GIVENNAME", name.GivenName},
               {"MIDDLENAME", name.MiddleName},
               {"NAMEPREFIX", name.Prefix},
               {"NAMESUFFIX", name.Suffix}};
  for (const auto& [column, part] : parts) {
    search.AddCriteria(SearchName({"S.%s", column}, part, Accents::Count, Match::Whole));
  }
}

// Names of statuses with "\" between them; wildcards mean nothing there.
void AddStatuses(TSQLSelect& search, std::string statuses) {
  std::erase_if(statuses, [](char c) { return c == '%' || c == '*'; });
  search.AddCriteria(
      {"S.STATUSORDER IN (SELECT V.STATUSORDER FROM STUDYSTATUSVALUES V"
       " WHERE V.STATUS IN %s)",
       InList(SplitSearchList(statuses))});
}

}  // namespace

Ref<TDicomQueryInfo> GetDicomQueryInfo(DbClient& db, const std::string& study_uid) {
  Ref<TDicomQueryInfo> info;
  OpenQuery study(db, {kStudySql, study_uid});
  if (!study.Fetch()) return info;
  RowReader(TDicomQueryInfo::Type).Read(study, *info);
  info->PatientName = NameIn(study, kPatientName).FullName();
  info->PatientDOB = DateText(study["BIRTHDATE"]);
  info->StudyDate = DateText(study["STUDYDATETIME"]);
  if (const DbField priority = study["PRIORITYVALUE"]; !priority.IsNull()) {
    info->Priority = PriorityToStudyPriorityID(
        TZRPriorityListModel::Read(*db.Connection()).ToWordNumber(priority.AsInteger()));
  }
  return info;
}

TDicomQueryInfo ComposeDicomQuery(std::string_view query_tags, const TDicomQueryInfo& reference) {
  TDicomQueryInfo query;
  for (std::size_t begin = 0; begin < query_tags.size();) {
    const std::size_t end = std::min(query_tags.find(',', begin), query_tags.size());
    ApplyTag(std::string(query_tags.substr(begin, end - begin)), reference, query);
    begin = end + 1;
  }
  return query;
}

bool IsEmpty(const TDicomQueryInfo& query) {
  for (const auto& copied : kCopied) {
    if (!(query.*copied.member).empty()) return false;
  }
  return query.StudyDate.empty() && query.StudyDescription.empty() && query.Status.empty();
}

void AddQueryCriteria(TSQLSelect& search, const TDicomQueryInfo& query) {
  const auto add = [&](SqlPattern<std::string> condition, const std::string& value) {
    if (!value.empty()) search.AddCriteria({condition, value});
  };
  search.AddCriteria({"S.ISBOOKED IS NULL"});  // it is still to be made
  AddName(search, query.PatientName);
  if (!query.PatientDOB.empty()) {
    search.AddCriteria({"S.BIRTHDATE = ?", DA(query.PatientDOB).GetRange().Start});
  }
  add("S.PATIENTID = STORED_PATIENTID(?)", query.PatientID);
  add("S.ISSUEROFPATIENTID = STORED_ISSUER(?)", query.PIDIssuer);
  add("S.MODALITIES CONTAINING ?", query.Modality);
  add("S.SCHEDULEDBODYPARTEXAMINED COLLATE UNICODE_CI_AI = ?", query.ScheduledBodyPart);
  add("S.INSTITUTIONNAME COLLATE UNICODE_CI_AI = ?", query.Institution);
  if (!query.Status.empty()) AddStatuses(search, query.Status);
  if (!query.StudyDate.empty()) {
    const DateTimeRange days = DA(query.StudyDate).GetRange();
    search.AddCriteria(
        {"S.STUDYDATETIME >= ? AND S.STUDYDATETIME < ?", days.Start, DayNumber(days.End) + 1.0});
  }
  if (!query.StudyDescription.empty()) {
    search.AddCriteria({"S.STUDYDESCRIPTION COLLATE UNICODE_CI_AI LIKE ?",
                        ConvertWildcardsToSQL(query.StudyDescription)});
  }
}

}  // namespace station
