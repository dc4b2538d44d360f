#include "services/providers/shown_patients.h"

#include <algorithm>

#include "platform/fold_case.h"
#include "services/base/rows.h"
#include "services/base/visibility.h"
#include "services/reading/study_players.h"

namespace station {
namespace {

// Whoever has the ID or, if nobody does, had it before a merge or a correction.
constexpr const char* kPatientSql = R"(
  SELECT P.INTERNALPATIENTID, P.PATIENTID, P.ISSUEROFPATIENTID FROM PATIENTMODULE P
   WHERE P.INTERNALPATIENTID =
         COALESCE((SELECT O.INTERNALPATIENTID FROM PATIENTMODULE O
                    WHERE O.PATIENTID = STORED_PATIENTID(:ID)
                      AND O.ISSUEROFPATIENTID = STORED_ISSUER(:ISSUER)),
                  LOGGED_PATIENT(NULL, STORED_PATIENTID(:ID), STORED_ISSUER(:ISSUER))))";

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
  OpenQuery patient(db, kPatientSql,
                    {{"ID", TextOf(request.Params, "PATIENTID")},
                     {"ISSUER", TextOf(request.Params, "ISSUEROFPATIENTID")}});
  const bool is_known = patient.Fetch();
  const Sql key{"SELECT INTERNALPATIENTID FROM PATIENTMODULE WHERE INTERNALPATIENTID = ?",
                is_known ? patient[0].AsInteger() : -1};
  if (!SeesAll(db, TextOf(request.Params, "USERNAME"), key)) {
    request.Params.clear();
  } else if (is_known) {  // the first of several parameters of one name counts
    request.Params.insert(request.Params.begin(), {{"PATIENTID", patient[1].AsString()},
                                                   {"ISSUEROFPATIENTID", patient[2].AsString()}});
  }
}

void ShowStudy(DbClient& db, RecordsRequest& request) {
  ShowStudyNamedBy("STUDYINSTANCEUID", db, request);
}

void ShowStudyNamedBy(std::string_view parameter, DbClient& db, RecordsRequest& request) {
  const std::string named = TextOf(request.Params, parameter);
  const std::string study = PresentStudyUID(db, named).value_or(named);
  if (!SeesStudysPatient(db, TextOf(request.Params, "USERNAME"), study)) {
    request.Params.clear();
  } else if (study != named) {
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
