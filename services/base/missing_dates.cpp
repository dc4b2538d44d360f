#include "services/base/missing_dates.h"

#include <algorithm>

#include "contract/patient_registration_info_service.h"
#include "contract/service_tasks_service.h"
#include "contract/tessarondel.h"
#include "contract/tessarondelrodltypes.h"
#include "contract/vodedero.h"
#include "contract/worklist.h"
#include "foundation/dates.h"

namespace station {
namespace {

struct DatesWithoutZero {
  const RecordType& record;
  std::string_view member = {};  // all of them, if it is empty
};

const DatesWithoutZero kDatesWithoutZero[] = {{TStudySourceInfo::Type},
                                              {TFindStudyInfo::Type},
                                              {TFindSourceInfo::Type},
                                              {TPatientRecordInfo::Type},
                                              {TPatientRegistrationInfo::Type},
                                              {TPatientAllergyInfo::Type, "OnSetDate"},
                                              {TPatientAllergyInfo::Type, "RecordedDate"},
                                              {TServiceTaskInfo::Type, "LastRun"},
                                              {TCDStudyInfo::Type},
                                              {TCDGeneralSeriesInfo::Type},
                                              {TCDSeriesObjectInfo::Type},
                                              {TSRObjectInfo::Type},
                                              {TPSObjectInfo::Type},
                                              {TCDPatientInfo::Type},
                                              {TPatientVisit::Type},
                                              {TCDStudyPlayerInfo::Type},
                                              {TCDDiagCodeInfo::Type}};

}  // namespace

TDateTime MissingDate(const RecordType& record, const Member& member) {
  const bool is_birth =
      member.name.find("Birth") != member.name.npos || member.name.ends_with("DOB");
  const bool has_no_zero = is_birth || std::ranges::any_of(kDatesWithoutZero, [&](auto& dates) {
                             return record.DescendsFrom(dates.record) &&
                                    (dates.member.empty() || dates.member == member.name);
                           });
  return has_no_zero ? kNoDate : 0;
}

}  // namespace station
