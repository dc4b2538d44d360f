#include "services/providers/shown_patients.h"

#include <algorithm>

#include "platform/fold_case.h"
#include "services/base/rows.h"
#include "services/base/visibility.h"
#include "services/reading/study_players.h"

namespace station {
namespace {

bool SeesAll(DbClient& db, const std::string& user, const Sql& patients) {
  if (user.empty()) return true;
  const auto user_id = Value<int>(db, {"SELECT USERID FROM USERLIST WHERE USERNAME = ?", user});
  const auto found = Column<IntArray>(db, patients);
  return user_id && !found.empty() && std::ranges::all_of(found, [&](int patient) {
           return SeesPatient(db, *user_id, patient);
         });
}

}  // namespace

void ShowPatient(DbClient& db, RecordsRequest& request) {
  const Sql patients{
      "SELECT INTERNALPATIENTID FROM PATIENTMODULE"
      " WHERE PATIENTID = STORED_PATIENTID(?) AND ISSUEROFPATIENTID = STORED_ISSUER(?)",
      TextOf(request.Params, "PATIENTID"), TextOf(request.Params, "ISSUEROFPATIENTID")};
  if (!SeesAll(db, TextOf(request.Params, "USERNAME"), patients)) request.Params.clear();
}

void ShowStudy(DbClient& db, RecordsRequest& request) {
  ShowStudyNamedBy("STUDYINSTANCEUID", db, request);
}

void ShowStudyNamedBy(std::string_view parameter, DbClient& db, RecordsRequest& request) {
  const std::string named = TextOf(request.Params, parameter);
  const std::string study = PresentStudyUID(db, named).value_or(named);
  if (!SeesStudysPatient(db, TextOf(request.Params, "USERNAME"), study)) {
    request.Params.clear();
  } else if (study != named) {  // the first of several parameters of one name counts
    request.Params.insert(request.Params.begin(), {std::string(parameter), study});
  }
}

bool SeesStudysPatient(DbClient& db, const std::string& user_name, const DbValue& study_uid) {
  return SeesAll(
      db, user_name,
      {"SELECT INTERNALPATIENTID FROM PATIENTSTUDY WHERE STUDYINSTANCEUID = ?", study_uid});
}

std::string TextOf(const std::vector<DbParam>& params, std::string_view name) {
  const auto found = std::ranges::find_if(
      params, [&](const DbParam& param) { return SameText(param.name, name); });
  const auto* text =
      found == params.end() ? nullptr : std::get_if<std::string>(&found->value.Get());
  return text ? *text : std::string();
}

}  // namespace station
