/*
 * Reads full user records through the service and checks what is joined to them: the role, the
 * group with its visibility limits, and the facilities. Rows are prepared by SQL, and a session is
 * then opened for the user whose view matters. The tests cover lookups by login name, personal
 * name and ID, and what different callers see of a password.
 */
#include "contract/user_info_service.h"

#include <gmock/gmock.h>

#include "tests/services/service_test.h"

namespace station {
namespace {

using ::testing::ElementsAre;

class UserInfoServiceTest : public ServiceTest {};

TEST_F(UserInfoServiceTest, AUserComesWithGroupRoleAndFacilities) {
  const int smith = AddUser("smith");
  Execute(
      "UPDATE GROUPLIST SET ACCESSTYPE = 3, STATUSSTART = 20, STATUSEND = 200"
      " WHERE GROUPNAME = 'smith'");
  Execute(
      "INSERT INTO GROUPISSUEROFPATIENTIDS (GROUPID, ISSUEROFPATIENTID)"
      " SELECT GROUPID, 'CITY' FROM GROUPLIST WHERE GROUPNAME = 'smith'");
  // Both facilities exist, but one is assigned, so WEST alone must appear among the institutions
  // and in the user's list.
  Execute("INSERT INTO FACILITIES (FACILITYNAME, IMAGING) VALUES ('EAST', 'Y')");
  Execute("INSERT INTO FACILITIES (FACILITYNAME, IMAGING) VALUES ('WEST', 'Y')");
  Execute(
      "INSERT INTO USERTOFACILITYMAP (INTERNALUSERID, INTERNALFACILITYID)"
      " SELECT :ID, INTERNALFACILITYID FROM FACILITIES WHERE FACILITYNAME = 'WEST'",
      {{"ID", smith}});

  CoUserInfoService users(LogIn("smith"));
  // The blanks around the name are ignored in the lookup.
  const Ref<TDetailedUser> user = users.GetDetailedUserWithUserName(" smith ");
  ASSERT_TRUE(user);
  EXPECT_EQ(user->UserID, smith);
  EXPECT_EQ(user->Role->RoleName, "smith");
  EXPECT_EQ(user->Role->CanViewImages, TPrivilegesValueType::pvtYes);
  EXPECT_EQ(user->Role->IsAdmin, TPrivilegesValueType::pvtNo);
  const TVisibilitySpecifier& visible = *user->Group->VisibilitySpecifier;
  EXPECT_EQ(static_cast<int>(visible.AccessType), 3);
  EXPECT_EQ(visible.StatusStart, 20);
  EXPECT_EQ(visible.StatusEnd, 200);
  EXPECT_THAT(visible.IssuerOfPatientIDs, ElementsAre("CITY"));
  EXPECT_THAT(visible.InstitutionNames, ElementsAre("WEST"));
  ASSERT_EQ(user->UserFacilityList.size(), 1u);
  EXPECT_TRUE(user->UserFacilityList[0].IsImaging);

  TName name;
  name.LastName = "smith";
  EXPECT_EQ(users.GetDetailedUserWithName(name)->UserID, smith);
  // The given parts of a name must match together: smith has no first name Ann, so the answer is
  // an empty reference.
  name.FirstName = "Ann";
  EXPECT_FALSE(users.GetDetailedUserWithName(name));
  // With a NULL last name the user must still be found by a name whose last name is empty.
  Execute("UPDATE USERLIST SET LASTNAME = NULL, FIRSTNAME = 'Prince' WHERE USERNAME = 'smith'");
  name = {};
  name.FirstName = "Prince";
  EXPECT_EQ(users.GetDetailedUserWithName(name)->UserID, smith);
  EXPECT_FALSE(users.GetDetailedUserWithUserID(smith + 1));
}

TEST_F(UserInfoServiceTest, SystemWideAdministratorsAreNotLimitedToFacilities) {
  Execute("INSERT INTO FACILITIES (FACILITYNAME) VALUES ('EAST')");
  const auto admin = CoUserInfoService(LogIn("admin")).GetDetailedUserWithUserName("admin");
  // No assignment was written for this user, yet the one facility is listed, while the institution
  // names stay empty and so set no limit.
  EXPECT_EQ(admin->UserFacilityList.size(), 1u);
  EXPECT_TRUE(admin->Group->VisibilitySpecifier->InstitutionNames.empty());
}

TEST_F(UserInfoServiceTest, PasswordsAreForTheirOwnersAndAdministrators) {
  const int smith = AddUser("smith");
  AddUser("jones");
  const auto password_seen_by = [&](const char* user) {
    return CoUserInfoService(LogIn(user)).GetDetailedUserWithUserID(smith)->UserPassword;
  };
  const std::string stored = password_seen_by("smith");
  EXPECT_EQ(stored.size(), 128u);
  EXPECT_EQ(password_seen_by("admin"), stored);
  EXPECT_EQ(password_seen_by("jones"), std::string(128, '*'));
}

}  // namespace
}  // namespace station
