#pragma once

#include <string>
#include <vector>

#include "contract/ris_study_info_service.h"
#include "contract/tessarondel.h"
#include "contract/zrcommontypes.h"
#include "data/access/sql.h"

namespace station {

// Finds facilities for pick lists, while somebody types the beginning of a name.

// Finds the facilities for which a user may take a role in a study: those of the user in which the
// role exists. The user -1 stands for nobody, and any facility of that name will do.
struct FacilitySearch {
  std::string text;
  int user_id = -1;
  TStudyPlayerType role{};
  StringArray only = {};  // the names that a technologist's may have; empty: any
  bool all = false;       // more than searches usually show
};
TFacilityInfoList FindFacilities(DbClient& db, const FacilitySearch& wanted);

// Finds facilities to which reports can be faxed or mailed. `only` is as above.
TFacilityInfoList FindReceivingFacilities(DbClient& db, const std::string& text, int user_id,
                                          TFacilityQueryType by, const StringArray& only);

// Finds the facilities of a user. Users without one find all.
TFacilitySummaryList FindFacilityNames(DbClient& db, const std::string& text, int user_id);

// Finds the facilities that an administrator may give to a user: those that the administrator
// belongs to, too, and whose issuers the user's group sees. Users who aren't stored yet have the
// group and the role that are named.
struct FutureUser {
  int user_id = -1;
  std::string group;
  std::string role;
};
TFacilitySummaryList FindAssignableFacilities(DbClient& db, const std::string& text,
                                              int administrator, const FutureUser& user);

// Return the users of a facility and what studies are made with there, rooms without devices, too.
TUserFacilityArray ReadUsersOfFacility(DbClient& db, int facility, const std::string& name);
TRISResourceInfoList ReadResourcesOfFacility(DbClient& db, int facility);

// Returns the department that the facility calls so, or called so before, or -1.
int FindDepartment(DbClient& db, const std::string& facility, const std::string& name);

// The names that these facilities have now, each once. Sessions, forms and lists that were opened
// before one was renamed go on with the former name.
std::vector<std::string> PresentFacilities(DbClient& db, const StringArray& names);

}  // namespace station
