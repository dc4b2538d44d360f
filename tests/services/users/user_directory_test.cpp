/*
 * Checks who is found in the user directory and how much of a record is shown. Three accounts are
 * changed by direct SQL and then read through the service, mostly as ann. Text searches, lookups
 * by address, the lists limited by shared facilities and the choice of roles for study players are
 * compared by name or by count. Rows that come with the test database count too, hence the lower
 * bounds in some checks.
 */
#include <gmock/gmock.h>

#include <algorithm>

#include "contract/user_info_service.h"
#include "tests/services/service_test.h"

namespace station {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::SizeIs;

class UserDirectoryTest : public ServiceTest {
 protected:
  static std::vector<std::string> Names(const TUserSummaryList& users) {
    std::vector<std::string> names;
    for (const TUserSummary& user : users) names.push_back(user.UserName);
    return names;
  }

  const int ann = AddUser("ann");
  const int bob = AddUser("bob");
  const int eve = AddUser("eve");
  CoUserInfoService service{LogIn("ann")};
};

TEST_F(UserDirectoryTest, UsersAreFoundByTheBeginningsOfTheirNames) {
  Execute(
      "UPDATE USERLIST SET LASTNAME = 'Miller', FIRSTNAME = 'Ann', NAMEPREFIX = 'Dr.'"
      " WHERE USERNAME = 'ann'");
  Execute("UPDATE USERLIST SET LASTNAME = 'Mills', FIRSTNAME = 'Bob' WHERE USERNAME = 'bob'");
  // A caret or comma parts the last name from the first, and both parts are beginnings: Mill^B
  // leaves out Ann Miller. Case counts, so mill finds nobody, and a third part must match too,
  // which X does not.
  const struct {
    const char* text;
    std::vector<std::string> found;
  } cases[] = {{"Mill", {"ann", "bob"}}, {"Mill^B", {"bob"}},
               {"Mill,A", {"ann"}},      {"Ann", {"ann"}},
               {"ev", {"eve"}},          {"mill", {}},
               {"Mill^Bob^X", {}},       {"Miller, Ann Dr.", {"ann"}}};
  for (const auto& [text, found] : cases) EXPECT_EQ(Names(service.FindUsers(text)), found) << text;
  // The empty middle name keeps its place, so two carets stand before the prefix.
  EXPECT_EQ(service.FindUsers("Miller")[0].FullName, "Miller^Ann^^Dr.");
  EXPECT_EQ(service.FindUsers("Miller")[0].Role, "ann");
  EXPECT_EQ(service.FindUsers("Miller")[0].Group, "ann");
  EXPECT_GE(service.FindUsers("").size(), 4u);
}

TEST_F(UserDirectoryTest, DirectAddressesHaveNoCase) {
  Execute("UPDATE USERLIST SET DIRECTADDRESS = 'Bob@Direct.example' WHERE USERNAME = 'bob'");
  EXPECT_THAT(Names(service.GetUserByDirectAddress("bob@direct.EXAMPLE")), ElementsAre("bob"));
  EXPECT_THAT(service.GetUserByDirectAddress(""), IsEmpty());
  EXPECT_EQ(service.GetUserByDirectAddress("bob@direct.example")[0].Role, "") << "only who it is";
}

TEST_F(UserDirectoryTest, UsersOfFacilitiesSeeEachOther) {
  const std::size_t all = service.GetAllAccessableUserSummaryInfo(ann).size();
  EXPECT_GE(all, 4u);
  Execute("INSERT INTO FACILITIES (INTERNALFACILITYID, FACILITYNAME) VALUES (7, 'EAST')");
  for (const int user : {ann, bob, Number("SELECT USERID FROM USERLIST WHERE ROLEID = 1")}) {
    Execute("INSERT INTO USERTOFACILITYMAP (INTERNALUSERID, INTERNALFACILITYID) VALUES (:ID, 7)",
            {{"ID", user}});
  }
  // By character code a capital B sorts before a small a; the expected order, ann and then Bob,
  // ignores case. The third user of the facility, who has role 1, is not listed.
  Execute("UPDATE USERLIST SET USERNAME = 'Bob' WHERE USERNAME = 'bob'");
  EXPECT_THAT(Names(service.GetAllAccessableUserSummaryInfo(ann)), ElementsAre("ann", "Bob"));
  EXPECT_EQ(service.GetAllAccessableUserSummaryInfo(ann)[1].Role, "bob");
  EXPECT_EQ(service.GetAllAccessableUserSummaryInfo(ann)[1].Group, "");
  CoUserInfoService of_eve(LogIn("eve"));
  EXPECT_THAT(of_eve.GetAllAccessableUserSummaryInfo(eve), SizeIs(all));
  // Neither sees more by naming the other.
  EXPECT_THAT(service.GetAllAccessableUserSummaryInfo(eve), SizeIs(2));
  EXPECT_THAT(of_eve.GetAllAccessableUserSummaryInfo(ann), SizeIs(2));

  UserArray users;
  GroupArray groups;
  RoleArray roles;
  service.GetAllUserGroupRoleInfo(ann, users, groups, roles);
  ASSERT_THAT(users, SizeIs(2));
  EXPECT_EQ(users[1].UserName, "Bob");
  // Bob's password is replaced by 128 asterisks, while ann's own entry differs.
  EXPECT_EQ(users[1].UserPassword, std::string(128, '*'));
  EXPECT_NE(users[0].UserPassword, users[1].UserPassword);
  const auto group = std::ranges::find(groups, "ann", &TGroup::GroupName);
  ASSERT_NE(group, groups.end());
  EXPECT_EQ(group->VisibilitySpecifier->StatusEnd, 999);
  EXPECT_EQ(roles.size(), service.GetAllRoleInfo().size());
}

TEST_F(UserDirectoryTest, StudyPlayersHaveRolesOfTheirKind) {
  // Clearing the three marks on all roles first makes the counts below exact.
  Execute(
      "UPDATE ROLELIST SET ISREFERRINGPHYSICIAN = 'N', ISREADINGPHYSICIAN = 'N',"
      " ISPERFORMINGPHYSICIAN = 'N'");
  Execute("UPDATE ROLELIST SET ISREFERRINGPHYSICIAN = 'Y' WHERE ROLENAME = 'ann'");
  Execute("UPDATE ROLELIST SET ISREADINGPHYSICIAN = 'Y' WHERE ROLENAME = 'bob'");
  // The first pair is spelled out because the type of the braced list is deduced from it. Type 7
  // finds both roles, and 263, which is 256 + 7, gives the same count.
  for (const auto& [type, count] : {std::pair(1, 1u), {0, 1u}, {2, 0u}, {7, 2u}, {263, 2u}}) {
    GroupArray groups;
    RoleArray roles;
    service.GetStudyPlayerGroupsAndRoles(type, groups, roles);
    EXPECT_THAT(roles, SizeIs(count)) << type;
    EXPECT_GE(groups.size(), 3u);
  }
}

}  // namespace
}  // namespace station
