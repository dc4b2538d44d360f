/*
 * Fills a list of user and facility assignments, one of them twice, and checks lookups, both kinds
 * of removal and the failure on an index past the end.
 */
#include "services/users/user_facility_map.h"

#include "gtest/gtest.h"

namespace station {
namespace {

TEST(UserFacilityMap, FindsAndRemovesAssignments) {
  TZRUserFacilityMapListModel map;
  for (const auto& [user, facility, name] :
       {std::tuple{1, 10, "City"}, {2, 10, "City"}, {1, 10, "City"}, {1, 20, "Lake"}}) {
    TZRUserFacilityMapModel& model = map.Add();
    model.InternalUserID = user;
    model.InternalFacilityID = facility;
    model.FacilityName = name;
  }
  EXPECT_EQ(map.SearchModelByName(1, "Lake")->InternalFacilityID, 20);
  EXPECT_EQ(map.SearchModelByName(1, "lake"), nullptr);
  EXPECT_EQ(map.SearchModelByID(2, 20), nullptr);

  const TZRUserFacilityMapListModel copy = map;
  map.Delete(1, 10);
  EXPECT_NE(map, copy);
  // Of the two equal entries for user 1 and facility 10 just the first goes, so 4 becomes 3 and
  // user 2 moves to the front.
  EXPECT_EQ(map.Count(), 3);
  EXPECT_EQ(map.GetItem(0).InternalUserID, 2);
  EXPECT_NE(map.SearchModelByID(1, 10), nullptr);
  map.Delete(20);
  map.Delete(20);
  EXPECT_FALSE(map.ContainsFacility(20));
  EXPECT_TRUE(map.ContainsUser(2));
  EXPECT_THROW(map.GetItem(2), std::out_of_range);
}

}  // namespace
}  // namespace station
