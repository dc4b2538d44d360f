#include <gmock/gmock.h>

#include <algorithm>
#include <array>

#include "contract/user_info_service.h"
#include "foundation/config/system_settings.h"
#include "host/config_viewer.h"
#include "host/exceptions.h"
#include "tests/services/service_test.h"
#include "tests/support/at_once.h"

namespace station {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::ThrowsMessage;

class RolesTest : public ServiceTest {
 protected:
  const int smith_id = AddUser("smith");
  const int admin_id = Number("SELECT USERID FROM USERLIST WHERE ROLEID = 1");
  CoUserInfoService admin{LogIn("admin")};
  CoUserInfoService smith{LogIn("smith")};
  static testing::Matcher<std::function<void()>> NeedsAdmin(const std::string& change) {
    return ThrowsMessage<EUserGroupRoleService>(
        HasSubstr("You cannot " + change + " without the 'Admin' privilege"));
  }
};

TEST_F(RolesTest, RolesAreFoundByNameAndByTheirRights) {
  const Ref<TRole> role = smith.GetRoleWithRoleName(" smith ");
  ASSERT_TRUE(role);
  EXPECT_EQ(smith.GetRoleWithRoleID(role->RoleID)->RoleName, "smith");
  EXPECT_FALSE(smith.GetRoleWithRoleName("nobody"));

  TPrivileges criteria;
  criteria.IsAdmin = TPrivilegesValueType::pvtYes;
  RoleArray found = smith.GetRolesMatchingCriteria(criteria);
  ASSERT_EQ(found.size(), 1u);
  EXPECT_EQ(found[0].RoleID, 1);
  criteria.CanBurnCD = TPrivilegesValueType::pvtNo;
  EXPECT_TRUE(smith.GetRolesMatchingCriteria(criteria).empty());
  EXPECT_EQ(smith.GetRolesMatchingCriteria(nullptr).size(), smith.GetAllRoleInfo().size());

  // Rights that were never set are not granted.
  criteria.IsAdmin = TPrivilegesValueType::pvtNo;
  criteria.CanViewImages = TPrivilegesValueType::pvtYes;
  criteria.AllowedMultipleLogin = TPrivilegesValueType::pvtYes;
  found = smith.GetRolesMatchingCriteria(criteria);
  ASSERT_EQ(found.size(), 1u);
  EXPECT_EQ(found[0].RoleName, "smith");
}

TEST_F(RolesTest, AdministratorsDeleteWhatIsNeitherUsedNorTheirOwn) {
  const TUserInfo user = admin.GetUser(smith_id);
  const int role = user.InternalRoleID;
  const int group = user.InternalGroupID;
  const int own_group = admin.GetUser(admin_id).InternalGroupID;
  Execute("UPDATE GROUPLIST SET ROLEID = :ID", {{"ID", role}});
  EXPECT_THAT(admin.CheckExistRoleDependency(role),
              ElementsAre(TRoleDependencyType::rdtUser, TRoleDependencyType::rdtGroup));

  const auto refused = [](const char* reason) {
    return ThrowsMessage<EUserGroupRoleService>(HasSubstr(reason));
  };
  EXPECT_THAT([&] { smith.DeleteUser(admin_id, smith_id); }, NeedsAdmin("delete a User"));
  EXPECT_THAT([&] { smith.DeleteRole(role, admin_id); }, NeedsAdmin("delete a Role"));
  EXPECT_THAT([&] { admin.DeleteUser(admin_id, admin_id); }, refused("your own User"));
  EXPECT_THAT([&] { admin.DeleteRole(1, admin_id); }, refused("your Group belongs"));
  EXPECT_THAT([&] { admin.DeleteGroup(own_group, admin_id); }, refused("which you belong"));
  EXPECT_THAT([&] { admin.DeleteRole(role, admin_id); }, refused("still need it"));
  EXPECT_THAT([&] { admin.DeleteGroup(group, admin_id); }, refused("still need it"));
  EXPECT_EQ(admin.GetUser(smith_id).InternalUserID, smith_id);

  admin.DeleteUser(smith_id, admin_id);
  admin.DeleteGroup(group, admin_id);
  Execute("INSERT INTO FINISHSTATUS (USERS) SELECT ROLENAME FROM ROLELIST WHERE ROLEID = :ROLE",
          {{"ROLE", role}});
  const int transitions = Number("SELECT COUNT(*) FROM FINISHSTATUS");
  admin.DeleteRole(role, admin_id);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM FINISHSTATUS"), transitions - 1)
      << "the next role of that name could do the same";
  EXPECT_FALSE(admin.GetRoleWithRoleID(role));
  EXPECT_EQ(Number("SELECT COUNT(ROLEID) FROM GROUPLIST"), 0) << "nor do groups name it any more";
  TGroupSummaryInfoList groups;
  TRoleSummaryInfoList roles;
  admin.GetAllGroupRoleInfo(groups, roles);
  EXPECT_EQ(std::ranges::find(groups, group, &TGroupSummaryInfo::GroupID), groups.end());
}

TEST_F(RolesTest, NewOnesGetFreeNumbersAfterOthersCameWithTheirOwn) {
  TRole role;
  TGroup group;
  group.DefaultRoleID = 1;
  const auto save = [&](const std::string& name, int role_id, int group_id) {
    role.RoleName = group.GroupName = name;
    role.RoleID = role_id;
    group.GroupID = group_id;
    return std::pair(admin.SaveAndReturnUpdatedRole(role, admin_id, 0)->RoleID,
                     admin.SaveAndReturnUpdatedGroup(group, admin_id)->GroupID);
  };
  const auto [last_role, last_group] = save("last", 0, 0);
  constexpr int kImported = 12;
  for (int i = 1; i <= kImported; ++i) {
    save("imported " + std::to_string(i), last_role + i, last_group + i);
  }
  EXPECT_EQ(save("new", 0, 0), std::pair(last_role + kImported + 1, last_group + kImported + 1));
}

TEST_F(RolesTest, ARoleKeepsItsSettingsUnderAnotherName) {
  IZRString& setting = ViewerConfiguration().System().PerformTechDefaultRole;
  TRole role = *admin.GetRoleWithRoleName(setting.GetValue());
  Execute(
      "INSERT INTO FINISHSTATUS (USERS, STARTSTATUSORDER, FINISHSTATUSORDER) VALUES (:ROLE, 20, "
      "77)",
      {{"ROLE", role.RoleName}});
  const int transitions = Number("SELECT COUNT(*) FROM FINISHSTATUS");
  role.RoleName = "RADIOGRAPHER";
  admin.SaveAndReturnUpdatedRole(role, admin_id, 0);
  EXPECT_EQ(setting.GetValue(), "RADIOGRAPHER");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM FINISHSTATUS WHERE USERS = 'RADIOGRAPHER'"
                   " AND FINISHSTATUSORDER = 77"),
            1);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM FINISHSTATUS"), transitions);
}

TEST_F(RolesTest, AFormLeftOpenGivesBackNoRightThatAColleagueHasTakenAway) {
  using enum TPrivilegesValueType;
  CoUserInfoService colleague{LogIn("admin")};
  TRole role = *admin.GetRoleWithRoleName("smith");
  role.CanBurnCD = pvtYes;
  role = *admin.SaveAndReturnUpdatedRole(role, admin_id, 0);
  TGroup group = *admin.GetDetailedUserWithUserID(smith_id)->Group;
  Execute("UPDATE GROUPLIST SET ROLEID = 1");
  UserArray users;
  GroupArray groups;
  RoleArray roles;
  admin.GetAllUserGroupRoleInfo(admin_id, users, groups, roles);
  for (const TGroup& each : groups) {
    if (each.GroupID == group.GroupID) group = each;
  }
  const TGroupAccessType access = group.VisibilitySpecifier->AccessType;

  const auto take_away = [&] {
    TRole less = *colleague.GetRoleWithRoleName("smith");
    less.CanBurnCD = pvtNo;
    colleague.SaveAndReturnUpdatedRole(less, admin_id, 0);
  };
  take_away();
  TGroup limited = group;
  limited.VisibilitySpecifier->AccessType = TGroupAccessType::gatCanOnlyAccessOwnStudies;
  limited.VisibilitySpecifier->IssuerOfPatientIDs = {"EAST"};
  ASSERT_NE(limited.VisibilitySpecifier->AccessType, access);
  colleague.SaveAndReturnUpdatedGroup(limited, admin_id);

  role.CanSend = pvtYes;
  const Ref<TRole> saved = admin.SaveAndReturnUpdatedRole(role, admin_id, 0);
  EXPECT_EQ(saved->CanBurnCD, pvtNo);
  EXPECT_EQ(saved->CanSend, pvtYes);
  group.GroupName = "WARD";
  group.VisibilitySpecifier->IssuerOfPatientIDs.push_back("WEST");
  const Ref<TGroup> ward = admin.SaveAndReturnUpdatedGroup(group, admin_id);
  EXPECT_EQ(ward->GroupName, "WARD");
  EXPECT_EQ(ward->VisibilitySpecifier->AccessType, limited.VisibilitySpecifier->AccessType);
  EXPECT_THAT(ward->VisibilitySpecifier->IssuerOfPatientIDs, ElementsAre("EAST", "WEST"));

  // Whoever sees that it is gone can give it back, also where the role is shown with a user.
  role = *admin.SaveAndReturnUpdatedRole(role, admin_id, 0);
  ASSERT_EQ(role.CanBurnCD, pvtYes);
  take_away();
  role = *admin.GetDetailedUserWithUserID(smith_id)->Role;
  ASSERT_EQ(role.CanBurnCD, pvtNo);
  role.CanBurnCD = pvtYes;
  EXPECT_EQ(admin.SaveAndReturnUpdatedRole(role, admin_id, 0)->CanBurnCD, pvtYes);
}

TEST_F(RolesTest, AFormThatHasAddedARecordKeepsWhatAColleagueChangesOfIt) {
  using enum TPrivilegesValueType;
  CoUserInfoService colleague{LogIn("admin")};
  TRole role;
  role.RoleName = "NIGHT";
  role = *admin.SaveAndReturnUpdatedRole(role, admin_id, 0);
  TRole newer_role = *colleague.GetRoleWithRoleID(role.RoleID);
  newer_role.CanSend = pvtYes;
  colleague.SaveAndReturnUpdatedRole(newer_role, admin_id, 0);
  role.CanBurnCD = pvtYes;
  EXPECT_EQ(admin.SaveAndReturnUpdatedRole(role, admin_id, 0)->CanSend, pvtYes);

  TGroup group;
  group.GroupName = "WARD";
  group.DefaultRoleID = role.RoleID;
  group = *admin.SaveAndReturnUpdatedGroup(group, admin_id);
  TGroup limited = group;
  limited.VisibilitySpecifier->IssuerOfPatientIDs = {"EAST"};
  colleague.SaveAndReturnUpdatedGroup(limited, admin_id);
  for (const char* const name : {"DAY WARD", "NIGHT WARD"}) {
    group.GroupName = name;
    EXPECT_THAT(
        admin.SaveAndReturnUpdatedGroup(group, admin_id)->VisibilitySpecifier->IssuerOfPatientIDs,
        ElementsAre("EAST"));
    group.VisibilitySpecifier = nullptr;  // as a program sends it that only gives another name
  }

  TUserInfo user = admin.GetUser(smith_id);
  user.Username = "jones";
  user.LastName = "Jones";
  Ref<TUserInfo> form, saved;
  ASSERT_EQ(admin.AddUser(user, form).ErrorMessage, "");
  TUserInfo blocked = colleague.GetUser(form->InternalUserID);
  blocked.Status = "INACTIVE";
  ASSERT_EQ(colleague.UpdateUser(blocked, saved).ErrorMessage, "");
  form->City = "Bonn";
  ASSERT_EQ(admin.UpdateUser(*form, saved).ErrorMessage, "");
  EXPECT_EQ(saved->Status, "INACTIVE");
}

// Without issuers, a group sees the patients of all, and without facilities, a user sees all exams.
TEST_F(RolesTest, TwoWhoNarrowLimitsDoNotLiftThem) {
  CoUserInfoService colleague{LogIn("admin")};
  Execute("UPDATE GROUPLIST SET ROLEID = 1");
  const auto read = [&](CoUserInfoService& service) {
    return *service.GetDetailedUserWithUserID(smith_id)->Group;
  };
  const auto save = [&](CoUserInfoService& service, TGroup group, const StringArray& issuers) {
    group.VisibilitySpecifier->IssuerOfPatientIDs = issuers;
    return service.SaveAndReturnUpdatedGroup(group, admin_id)
        ->VisibilitySpecifier->IssuerOfPatientIDs;
  };
  struct Case {
    StringArray theirs, own;
  };
  for (const auto& [theirs, own] : {Case{{"WEST"}, {"EAST"}}, Case{{}, {"EAST", "NORTH", "WEST"}},
                                    Case{{"EAST", "NORTH", "WEST"}, {}}}) {
    save(admin, read(admin), {"EAST", "WEST"});
    const TGroup form = read(admin);
    save(colleague, read(colleague), theirs);
    EXPECT_EQ(save(admin, form, own), own);
  }

  Execute("INSERT INTO FACILITIES (INTERNALFACILITYID, FACILITYNAME) VALUES (1, 'EAST')");
  Execute("INSERT INTO FACILITIES (INTERNALFACILITYID, FACILITYNAME) VALUES (2, 'WEST')");
  TUserInfo user = admin.GetUser(smith_id);
  for (const int facility : {1, 2}) user.UserFacilityList.Add().InternalFacilityID = facility;
  Ref<TUserInfo> saved;
  ASSERT_EQ(admin.UpdateUser(user, saved).ErrorMessage, "");
  user = admin.GetUser(smith_id);
  TUserInfo theirs = colleague.GetUser(smith_id);
  theirs.UserFacilityList.Delete(0);
  ASSERT_EQ(colleague.UpdateUser(theirs, saved).ErrorMessage, "");
  user.UserFacilityList.Delete(1);
  ASSERT_EQ(admin.UpdateUser(user, saved).ErrorMessage, "");
  ASSERT_EQ(saved->UserFacilityList.size(), 1);
  EXPECT_EQ(saved->UserFacilityList[0].FacilityName, "EAST");
}

TEST_F(RolesTest, TwoWhoChangeOneRoleAtTheSameMomentUndoNothing) {
  const std::array rights{&TRole::CanBurnCD, &TRole::CanSend};
  const std::array users{LogIn("admin"), LogIn("admin")};
  const ServiceConnection onlooker = LogIn("admin");
  std::array<int, rights.size()> undone{};
  const auto change = [&](int i) {
    CoUserInfoService service{users[i]};
    TRole role = *service.GetRoleWithRoleName("smith");
    for (int turn = 0; turn < 60; ++turn) {
      const auto value = turn % 2 == 0 ? TPrivilegesValueType::pvtYes : TPrivilegesValueType::pvtNo;
      role.*rights[i] = value;
      role = *service.SaveAndReturnUpdatedRole(role, admin_id, 0);
      const TRole stored = *CoUserInfoService(Another(onlooker)).GetRoleWithRoleID(role.RoleID);
      if (stored.*rights[i] != value) ++undone[i];
    }
  };
  EXPECT_THAT(AtOnce(rights.size(), change), ::testing::IsEmpty());
  EXPECT_THAT(undone, ElementsAre(0, 0));
}

TEST_F(RolesTest, RolesAndGroupsAreSavedByAdministrators) {
  TRole role;
  role.RoleName = "NIGHT";
  role.CanBurnCD = TPrivilegesValueType::pvtYes;
  const Ref<TRole> added = admin.SaveAndReturnUpdatedRole(role, admin_id, 0);
  ASSERT_TRUE(added);
  EXPECT_EQ(added->CanBurnCD, TPrivilegesValueType::pvtYes);
  EXPECT_EQ(added->CanSend, TPrivilegesValueType::pvtNo);
  role = *added;
  role.RoleName = "DAY";
  role.DefaultWorklist = " First";  // the blank has it listed before all others
  EXPECT_EQ(admin.SaveAndReturnUpdatedRole(role, admin_id, 0)->RoleID, added->RoleID);
  EXPECT_EQ(admin.GetRoleWithRoleName("DAY")->DefaultWorklist, " First");
  EXPECT_FALSE(admin.GetRoleWithRoleName("NIGHT"));

  TGroup group = *admin.GetDetailedUserWithUserID(admin_id)->Group;  // which the station began with
  EXPECT_EQ(admin.SaveAndReturnUpdatedGroup(group, admin_id)->GroupID, group.GroupID);
  group = {};
  group.GroupName = "WARD";
  group.DefaultRoleID = role.RoleID;
  group.VisibilitySpecifier->StatusStart = 5;
  group.VisibilitySpecifier->StatusEnd = 5;
  group.VisibilitySpecifier->IssuerOfPatientIDs = {"CITY", "City ", " ", "East"};
  group = *admin.SaveAndReturnUpdatedGroup(group, admin_id);
  EXPECT_GT(group.GroupID, 0);
  EXPECT_THAT(group.VisibilitySpecifier->IssuerOfPatientIDs, ElementsAre("CITY", "EAST"));
  IZRString& setting = ViewerConfiguration().System().PerformTechDefaultGroup;
  setting.SetValue("WARD");
  ViewerConfiguration().ApplyUpdates();
  group.GroupName = "WARD 2";
  admin.SaveAndReturnUpdatedGroup(group, admin_id);
  EXPECT_EQ(setting.GetValue(), "WARD 2");

  // What somebody else has deleted meanwhile comes back as it was known.
  admin.DeleteGroup(group.GroupID, admin_id);
  admin.DeleteRole(role.RoleID, admin_id);
  EXPECT_EQ(admin.SaveAndReturnUpdatedRole(role, admin_id, 0)->RoleID, role.RoleID);
  EXPECT_EQ(admin.SaveAndReturnUpdatedGroup(group, admin_id)->GroupID, group.GroupID);

  // One may also bring the number that the next one would get.
  TGroup brought = group, next = group;
  brought.GroupID = group.GroupID + 1;
  brought.GroupName = "WARD 3";
  next.GroupID = 0;
  next.GroupName = "WARD 4";
  EXPECT_EQ(admin.SaveAndReturnUpdatedGroup(brought, admin_id)->GroupID, brought.GroupID);
  EXPECT_GT(admin.SaveAndReturnUpdatedGroup(next, admin_id)->GroupID, brought.GroupID);

  const auto refused = [](const char* reason) {
    return ThrowsMessage<EUserGroupRoleService>(HasSubstr(reason));
  };
  EXPECT_THAT([&] { smith.SaveAndReturnUpdatedRole(role, smith_id, 0); },
              NeedsAdmin("update a Role"));
  EXPECT_THAT([&] { smith.SaveAndReturnUpdatedGroup(group, smith_id); },
              NeedsAdmin("update a Group"));
  role.RoleName = "smith";
  EXPECT_THAT([&] { admin.SaveAndReturnUpdatedRole(role, admin_id, 0); }, refused("conflicts"));
  group.GroupName = "smith";
  EXPECT_THAT([&] { admin.SaveAndReturnUpdatedGroup(group, admin_id); }, refused("conflicts"));
  group.VisibilitySpecifier->StatusStart = 6;
  EXPECT_THAT([&] { admin.SaveAndReturnUpdatedGroup(group, admin_id); }, refused("status range"));
  group.DefaultRoleID = 0;
  EXPECT_THAT([&] { admin.SaveAndReturnUpdatedGroup(group, admin_id); }, refused("Default Role"));
}

}  // namespace
}  // namespace station
