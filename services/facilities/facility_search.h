#pragma once

#include <string>

#include "contract/ris_study_info_service.h"
#include "contract/tessarondel.h"
#include "contract/zrcommontypes.h"
#include "data/access/sql.h"

namespace station {

// Facilities as pick lists offer them while somebody types the beginning of a name.

// Those for which a user may take a part in a study: his own ones that the part is played in.
// Without a user, which is -1, it is any facility of that name.
struct FacilitySearch {
  std::string text;
  int user_id = -1;
  TStudyPlayerType role{};
  StringArray only = {};  // names among which a technologist's is; empty: any
  bool all = false;       // more than searches usually show
};
TFacilityInfoList FindFacilities(DbClient& db, const FacilitySearch& wanted);

// To which reports can be faxed or mailed. `only` is as above.
TFacilityInfoList FindReceivingFacilities(DbClient& db, const std::string& text, int user_id,
                                          TFacilityQueryType by, const StringArray& only);

// Those of a user, or all where he belongs to none.
TFacilitySummaryList FindFacilityNames(DbClient& db, const std::string& text, int user_id);

// Those that an administrator may give to a user: of the issuers that the user's group sees, as far
// as the administrator belongs to them himself. A user who isn't stored yet has the group and the
// role that are named.
struct FutureUser {
  int user_id = -1;
  std::string group;
  std::string role;
};
TFacilitySummaryList FindAssignableFacilities(DbClient& db, const std::string& text,
                                              int administrator, const FutureUser& user);

// Who works there, and what there is to make studies with. A room without anything counts, too.
TUserFacilityArray ReadUsersOfFacility(DbClient& db, int facility, const std::string& name);
TRISResourceInfoList ReadResourcesOfFacility(DbClient& db, int facility);

}  // namespace station
