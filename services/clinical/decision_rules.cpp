#include "services/clinical/decision_rules.h"

#include <string_view>

#include "database/connection/queries.h"

namespace station {
namespace {

constexpr const char* kPatientSql = R"(
  SELECT FIRST 1 PM.PATIENTID
    FROM PATIENTMODULE PM
    LEFT JOIN PATIENTPROBLEM PP ON PP.INTERNALPATIENTID = PM.INTERNALPATIENTID
    LEFT JOIN PROBCODES PB ON PB.PROBCODEID = PP.PROBCODEID
    LEFT JOIN PATIENTRACE PR ON PR.INTERNALPATIENTID = PM.INTERNALPATIENTID
    LEFT JOIN PATIENTMEDICATIONS PMED ON PMED.INTERNALPATIENTID = PM.INTERNALPATIENTID
    LEFT JOIN PATIENTALLERGIES PA ON PA.INTERNALPATIENTID = PM.INTERNALPATIENTID
    LEFT JOIN PATIENTLABRESULT PLAB ON PLAB.INTERNALPATIENTID = PM.INTERNALPATIENTID
    LEFT JOIN PATIENTVISIT PV ON PV.INTERNALPATIENTID = PM.INTERNALPATIENTID
   WHERE PM.INTERNALPATIENTID = :RULEPATIENTID)";

constexpr std::string_view kAge = "PM.AGE";
constexpr std::string_view kAgeInSql = "(DATEDIFF(DAY, PM.BIRTHDATE, CURRENT_DATE) / 365.000)";

}  // namespace

bool MeetsCriteria(DbClient& db, int internal_patient_id, const std::string& criteria) {
  std::string condition = criteria;
  for (std::size_t place = 0; (place = condition.find(kAge, place)) != condition.npos;
       place += kAgeInSql.size()) {
    condition.replace(place, kAge.size(), kAgeInSql);
  }
  TZRADOQuery query(&db, kPatientSql + (condition.empty() ? "" : " AND (" + condition + ")"));
  query.OpenForeign({{"RULEPATIENTID", internal_patient_id}});
  return query.Fetch();
}

}  // namespace station
