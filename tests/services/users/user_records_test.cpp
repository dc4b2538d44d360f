/*
 * Creates, changes and deletes users through the service and checks both the stored rows and
 * whether a login with a given password works. A change usually starts from a record read in a
 * session, which is edited and saved with UpdateUser or, as a detailed user, with
 * SaveAndReturnUpdatedUser. What a session was shown earlier matters at the save, so the tests
 * with a colleague use separate sessions of the same account, and the order of their reads and
 * saves must be kept.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "contract/user_info_service.h"
#include "foundation/dates.h"
#include "host/exceptions.h"
#include "tests/services/service_test.h"
#include "tests/support/at_once.h"

namespace station {
namespace {

using ::testing::ElementsAre;

class UserRecordsTest : public ServiceTest {
 protected:
  UserRecordsTest() {
    Execute(
        "INSERT INTO FACILITIES (INTERNALFACILITYID, FACILITYNAME, ZIPCODE) VALUES (7, 'EAST', "
        "'123')");
  }

  // A new user in the group and the role of smith.
  TUserInfo NewUser(const std::string& name) {
    const TUserInfo smith = admin.GetUser(smith_id);
    TUserInfo user;
    user.Username = name;
    user.LastName = name;
    user.InternalGroupID = smith.InternalGroupID;
    user.InternalRoleID = smith.InternalRoleID;
    user.UserPassword = "Secret 1";
    return user;
  }

  // Whether the user's password is this one, as the login sees it.
  static bool Opens(const std::string& name, const std::string& password) {
    bool existing, locked_out, deactivated, expired;
    // The flags are filled in by the login and not looked at here; an answer that is not empty
    // means success. Failed calls count as guesses and can lock the account, so their number in a
    // test matters.
    return !CoLogin(FrontEnd())
                .Login(name, password, true, existing, locked_out, "PC", deactivated, expired)
                .empty();
  }

  static TDBResultStatus Save(CoUserInfoService& service, const TUserInfo& user) {
    Ref<TUserInfo> saved;
    return service.UpdateUser(user, saved).Status;
  }

  const int smith_id = AddUser("smith");
  const int admin_id = Number("SELECT USERID FROM USERLIST WHERE ROLEID = 1");
  CoUserInfoService admin{LogIn("admin")};
  CoUserInfoService smith{LogIn("smith")};
};

// While a physician's group changes, exams still arrive under the former one.
TEST_F(UserRecordsTest, ExamsThatWereAssignedDuringTheChangeFollowToTheNewGroup) {
  Execute("INSERT INTO PATIENTMODULE (INTERNALPATIENTID) VALUES (7)");
  Execute(
      "INSERT INTO PATIENTSTUDY (INTERNALSTUDYID, STUDYINSTANCEUID, INTERNALPATIENTID)"
      " VALUES (1, '1.1', 7)");
  const std::string smith = std::to_string(smith_id);
  // The exam names smith but carries group 1 instead of his own, as if it had arrived under the
  // former group. His record is then saved without an edit, and that alone must correct the row.
  Execute(
      "INSERT INTO STUDYPLAYERLIST (INTERNALSTUDYID, PLAYERTYPE, USERID, GROUPID)"
      " VALUES (1, 0, " +
      smith + ", 1)");
  const std::string wrong = "SELECT COUNT(*) FROM STUDYPLAYERLIST WHERE GROUPID = 1";
  ASSERT_EQ(Number(wrong), 1);
  EXPECT_EQ(Save(admin, admin.GetUser(smith_id)), TDBResultStatus::dbrsSuccess);
  EXPECT_EQ(Number(wrong), 0);
}

TEST_F(UserRecordsTest, OneOfSeveralNewUsersGetsTheNameThatAllHave) {
  const ServiceConnection connection = LogIn("admin");
  std::vector<TUserInfo> users;
  for (int i = 0; i < 8; ++i) {
    // The login names differ, user0 to user7, so the rule about personal names is what lets just
    // one of the eight pass. Each call has a connection of its own, so a check followed by an
    // insert without a lock could let several through.
    users.push_back(NewUser("user" + std::to_string(i)));
    users.back().LastName = "Jones";
  }
  AtOnce(8, [&](int i) {
    Ref<TUserInfo> added;
    CoUserInfoService(Another(connection)).AddUser(users[i], added);
  });
  EXPECT_EQ(Number("SELECT COUNT(*) FROM USERLIST WHERE LASTNAME = 'Jones'"), 1);
}

TEST_F(UserRecordsTest, AUserIsStoredWithAllThatBelongsToHim) {
  Execute("INSERT INTO PHYSICIANSPECIALTYTYPE VALUES (3, 'Radiology', 1, 'RAD', 'Y')");
  TUserInfo user = NewUser("jones");
  // Of these 28 characters the last 24 are stored, so Llan is cut off at the front. An overlong
  // country, by contrast, is refused in a later test.
  user.City = "Llanfairpwllgwyngyllgogerych";
  user.BirthDate = 20000;
  user.Film = true;
  user.InternalFacilityID = 7;
  // A zero byte and a blank at the end show that the signature is kept as bytes: text handling
  // could stop at the one or trim the other.
  user.Signature = {std::byte{1}, std::byte{0}, std::byte{' '}};
  user.PhysicianSpecialtyInfo->PhysicianSpecialtyTypeID = 3;
  TUserFacilityInfo& facility = user.UserFacilityList.Add();
  facility.InternalFacilityID = 7;
  facility.UserID = "J-1";

  Ref<TUserInfo> added;
  ASSERT_EQ(admin.AddUser(user, added).Status, TDBResultStatus::dbrsSuccess);
  const TUserInfo stored = admin.GetUser(added->InternalUserID);
  EXPECT_EQ(stored.Username, "jones");
  EXPECT_EQ(stored.City, "fairpwllgwyngyllgogerych");
  EXPECT_EQ(stored.BirthDate, 20000);
  EXPECT_TRUE(stored.Film);
  EXPECT_FALSE(stored.CD);
  EXPECT_EQ(stored.FacilityName, "EAST");
  EXPECT_EQ(stored.RoleName, "smith");
  EXPECT_EQ(stored.Signature, user.Signature);
  EXPECT_EQ(stored.PhysicianSpecialtyInfo->PhysicianSpecialtyTypeCode, "RAD");
  ASSERT_EQ(stored.UserFacilityList.size(), 1u);
  EXPECT_EQ(stored.UserFacilityList[0].UserID, "J-1");
  EXPECT_EQ(stored.UserFacilityList[0].Zip, "123");
  EXPECT_TRUE(Opens("jones", "Secret 1"));

  StringArray issuers, facilities;
  admin.GetIssuerFacility(stored.InternalUserID, issuers, facilities);
  EXPECT_THAT(facilities, ElementsAre("EAST"));

  // Nobody else may bear the same name, and a second login name is refused by the database.
  EXPECT_EQ(admin.AddUser(user, added).Status, TDBResultStatus::dbrsCustomError);
  // With a first name the personal name is new, so the attempt gets as far as the unique login
  // name.
  user.FirstName = "Ann";
  EXPECT_EQ(admin.AddUser(user, added).Status, TDBResultStatus::dbrsKeyViolation);
}

TEST_F(UserRecordsTest, ThereIsNoUserBehindAnUnknownID) {
  // An unknown ID gives a record with ID -1, not a null reference or an exception, so callers must
  // look at the ID.
  const TUserInfo nobody = admin.GetUser(12345);
  EXPECT_EQ(nobody.InternalUserID, -1);
  EXPECT_EQ(nobody.BirthDate, kNoDate);

  TUserInfo gone = NewUser("gone");
  gone.InternalUserID = 12345;
  EXPECT_NE(Save(admin, gone), TDBResultStatus::dbrsSuccess);
}

TEST_F(UserRecordsTest, ANewPasswordOpensAnAccountThatWasLockedByAge) {
  // All passwords become 121 days old. This locks smith out but not admin, which leaves a way to
  // set a new password.
  Execute("UPDATE USERLIST SET PASSWORDTIMESTAMP = DATEADD(-121 DAY TO LOCALTIMESTAMP)");
  EXPECT_FALSE(Opens("smith", TestDatabase::kPassword));
  EXPECT_TRUE(Opens("admin", TestDatabase::kPassword));
  TUserInfo user = CoUserInfoService(LogIn("admin")).GetUser(smith_id);
  user.UserPassword = "Another 1";
  CoUserInfoService again(LogIn("admin"));
  EXPECT_EQ(Save(again, user), TDBResultStatus::dbrsSuccess);
  EXPECT_TRUE(Opens("smith", "Another 1"));
}

TEST_F(UserRecordsTest, ANewPasswordOpensAnAccountThatWasLockedByGuesses) {
  TUserInfo user = admin.GetUser(smith_id);
  // The six failures lock the account, so afterwards even the right password is refused until the
  // save below.
  for (int i = 0; i < 6; ++i) EXPECT_FALSE(Opens("smith", "Forgotten 1"));
  EXPECT_FALSE(Opens("smith", TestDatabase::kPassword));
  user.UserPassword = "Another 1";
  EXPECT_EQ(Save(admin, user), TDBResultStatus::dbrsSuccess);
  EXPECT_TRUE(Opens("smith", "Another 1"));
}

TEST_F(UserRecordsTest, APasswordChangesOnlyWhenAnotherOneIsTyped) {
  Execute("UPDATE ROLELIST SET CANEDITUSER = 'Y' WHERE ROLENAME = 'smith'");
  const int jones_id = AddUser("jones");
  CoUserInfoService jones(LogIn("jones"));
  // An editor sends back a password field that nobody typed, in smith's case 128 asterisks, and
  // the password must stay as it was. The three plus signs found in the notes later show that the
  // saves themselves took effect.
  for (CoUserInfoService* editor : {&admin, &smith, &jones}) {
    TUserInfo user = editor->GetUser(jones_id);
    user.Notes += "+";
    EXPECT_EQ(Save(*editor, user), TDBResultStatus::dbrsSuccess);
    EXPECT_TRUE(Opens("jones", TestDatabase::kPassword));
  }
  EXPECT_EQ(smith.GetUser(jones_id).UserPassword, std::string(128, '*'));

  TUserInfo user = admin.GetUser(jones_id);
  EXPECT_EQ(user.Notes, "+++");
  const std::string outdated = user.UserPassword;
  user.UserPassword = "Another 1";
  EXPECT_EQ(Save(admin, user), TDBResultStatus::dbrsSuccess);
  EXPECT_TRUE(Opens("jones", "Another 1"));
  EXPECT_FALSE(Opens("jones", TestDatabase::kPassword));
  EXPECT_EQ(Number("SELECT COUNT(*) FROM USERLIST WHERE PASSWORDFORCEEXPIRY = 'Y'"), 1);

  // A record that was read before the change, and a long password.
  user.UserPassword = outdated;
  // The stored text from before the change is recognized as such. Taken for typed input, it would
  // become the new password and shut out Another 1.
  EXPECT_EQ(Save(admin, user), TDBResultStatus::dbrsSuccess);
  EXPECT_TRUE(Opens("jones", "Another 1"));
  user.UserPassword = std::string(130, 'x');
  EXPECT_EQ(Save(admin, user), TDBResultStatus::dbrsSuccess);
  EXPECT_TRUE(Opens("jones", user.UserPassword));
  // An empty field leaves the password as it is. A new user without one is created too, but cannot
  // log in with an empty password.
  const std::string typed = std::exchange(user.UserPassword, "");
  EXPECT_EQ(Save(admin, user), TDBResultStatus::dbrsSuccess);
  EXPECT_TRUE(Opens("jones", typed));

  TUserInfo without = NewUser("without");
  without.UserPassword = "";
  Ref<TUserInfo> added;
  EXPECT_EQ(admin.AddUser(without, added).Status, TDBResultStatus::dbrsSuccess);
  EXPECT_FALSE(Opens("without", ""));
}

TEST_F(UserRecordsTest, WhoJoinsTheDirectoryLosesAPasswordThatWasRemoved) {
  const int jones_id = AddUser("jones");
  TUserInfo user = admin.GetUser(smith_id);
  user.ADUser = true;
  EXPECT_EQ(Save(admin, user), TDBResultStatus::dbrsSuccess);
  EXPECT_TRUE(Opens("smith", TestDatabase::kPassword));

  user = admin.GetUser(jones_id);
  user.ADUser = true;
  // For a directory user an emptied field removes the password, whereas for others it means no
  // change. The empty text does not become a password either.
  user.UserPassword.clear();
  EXPECT_EQ(Save(admin, user), TDBResultStatus::dbrsSuccess);
  EXPECT_FALSE(Opens("jones", TestDatabase::kPassword));
  EXPECT_FALSE(Opens("jones", ""));

  user = admin.GetUser(smith_id);
  user.UserPassword.clear();
  EXPECT_EQ(Save(admin, user), TDBResultStatus::dbrsSuccess);
  EXPECT_FALSE(Opens("smith", TestDatabase::kPassword));
  EXPECT_EQ(smith.GetUser(smith_id).Username, "smith") << "goes on with the session";

  const int miller_id = AddUser("miller");
  TUser detailed = *admin.GetDetailedUserWithUserID(miller_id);
  detailed.ADUser = true;
  detailed.UserPassword.clear();
  admin.SaveAndReturnUpdatedUser(detailed, admin_id);
  EXPECT_FALSE(Opens("miller", TestDatabase::kPassword));
}

TEST_F(UserRecordsTest, OnlyAdministratorsMakeOrChangeAdministrators) {
  Execute("UPDATE ROLELIST SET CANEDITUSER = 'Y' WHERE ROLENAME = 'smith'");
  TUserInfo boss = smith.GetUser(admin_id);
  const int admin_role = boss.InternalRoleID;
  boss.UserPassword = "Stolen 1";
  boss.InternalRoleID = smith.GetUser(smith_id).InternalRoleID;
  boss.Notes = "changed";
  // The save reports success although the new password and role are left out; the notes show that
  // the rest was written. Callers can't tell this from the status.
  EXPECT_EQ(Save(smith, boss), TDBResultStatus::dbrsSuccess);
  EXPECT_FALSE(Opens("admin", "Stolen 1"));
  EXPECT_EQ(smith.GetUser(admin_id).InternalRoleID, admin_role);
  EXPECT_EQ(smith.GetUser(admin_id).Notes, "changed");

  TUserInfo climber = smith.GetUser(smith_id);
  climber.InternalRoleID = admin_role;
  EXPECT_EQ(Save(smith, climber), TDBResultStatus::dbrsSuccess);
  EXPECT_NE(smith.GetUser(smith_id).InternalRoleID, admin_role);

  TUserInfo friend_of_his = NewUser("jones");
  friend_of_his.InternalRoleID = admin_role;
  Ref<TUserInfo> added;
  // Unlike an update, which keeps the former role, adding a user with the administrator's role
  // ends in an exception.
  EXPECT_THROW(smith.AddUser(friend_of_his, added), EZRUserinformationOperationFailureException);
}

TEST_F(UserRecordsTest, AMissingFacilityUndoesTheWholeChange) {
  TUserInfo user = admin.GetUser(smith_id);
  user.Notes = "changed";
  // Facility 7 exists and 99 does not. The result names 99, and neither the notes nor the valid
  // assignment to 7 may remain.
  user.UserFacilityList.Add().InternalFacilityID = 7;
  user.UserFacilityList.Add().InternalFacilityID = 99;
  Ref<TUserInfo> saved;
  const TDBPostResultInfo result = admin.UpdateUser(user, saved);
  EXPECT_EQ(result.ErrorCode, 4);
  EXPECT_EQ(result.IntegerReturnCode, 99);
  EXPECT_FALSE(saved);
  EXPECT_EQ(admin.GetUser(smith_id).Notes, "");
  EXPECT_TRUE(admin.GetUser(smith_id).UserFacilityList.empty());
}

TEST_F(UserRecordsTest, ATextThatIsTooLongIsNamed) {
  TUserInfo user = admin.GetUser(smith_id);
  user.Country = "United States of America";
  Ref<TUserInfo> saved;
  const std::string refusal = "Country is too long: it has 24 characters, and 16 fit";
  EXPECT_EQ(admin.UpdateUser(user, saved).ErrorMessage, refusal);
  user.Username = user.LastName = "jones";
  EXPECT_EQ(admin.AddUser(user, saved).ErrorMessage, refusal);

  TDetailedUser detailed = *admin.GetDetailedUserWithUserID(smith_id);
  detailed.Country = user.Country;
  EXPECT_THAT([&] { admin.SaveAndReturnUpdatedUser(detailed, admin_id); },
              ::testing::ThrowsMessage<std::exception>(::testing::HasSubstr(refusal)));
}

TEST_F(UserRecordsTest, AFormLeftOpenKeepsWhatAColleagueHasSaved) {
  // Counts smith's row if he is inactive and the condition holds, so 1 confirms that the
  // colleague's change is still there too.
  const auto stored = [&](const char* condition) {
    return Number(std::string("SELECT COUNT(*) FROM USERLIST WHERE STATUS = 'INACTIVE'"
                              " AND USERNAME = 'smith' AND ") +
                  condition);
  };
  CoUserInfoService colleague{LogIn("admin")};
  TUserInfo form = admin.GetUser(smith_id);
  TDetailedUser detailed = *admin.GetDetailedUserWithUserID(smith_id);
  TUserInfo blocked = colleague.GetUser(smith_id);
  blocked.Status = "INACTIVE";
  ASSERT_EQ(Save(colleague, blocked), TDBResultStatus::dbrsSuccess);

  // The form still has the old status. As it was shown that way and not edited, the save must
  // write the notes and leave INACTIVE in place.
  form.Notes = "On leave";
  ASSERT_EQ(Save(admin, form), TDBResultStatus::dbrsSuccess);
  EXPECT_EQ(stored("NOTES = 'On leave'"), 1);
  detailed.Title = "Dr";
  // The returned record replaces the old one and shows INACTIVE; without that, ACTIVE below would
  // be no edit but the value first shown.
  detailed = *admin.SaveAndReturnUpdatedUser(detailed, admin_id);
  EXPECT_EQ(stored("NOTES = 'On leave' AND TITLE = 'Dr'"), 1);

  // Once the form shows it, the user can take it back.
  detailed.Status = "ACTIVE";
  admin.SaveAndReturnUpdatedUser(detailed, admin_id);
  EXPECT_EQ(stored("TRUE"), 0);
  form = admin.GetUser(smith_id);
  form.Status = "INACTIVE";
  ASSERT_EQ(Save(admin, form), TDBResultStatus::dbrsSuccess);
  EXPECT_EQ(stored("TRUE"), 1);
}

TEST_F(UserRecordsTest, AFormLeftOpenKeepsItAlsoWhenAllUsersAreListedMeanwhile) {
  // Makes 600 users with IDs 10001 to 10600; the system table serves as a source of rows, and
  // group and role come from smith. They are listed in the session that has read the form, and
  // what the form showed must still be known afterwards.
  Execute(R"(
      INSERT INTO USERLIST (USERID, USERNAME, LASTNAME, GROUPID, ROLEID)
      SELECT FIRST 600 10000 + N, 'u' || N, N, GROUPID, ROLEID
        FROM (SELECT ROW_NUMBER() OVER () AS N FROM RDB$RELATION_FIELDS)
        JOIN USERLIST ON USERNAME = 'smith')");
  const TDetailedUser form = *admin.GetDetailedUserWithUserID(smith_id);
  UserArray users;
  GroupArray groups;
  RoleArray roles;
  admin.GetAllUserGroupRoleInfo(admin_id, users, groups, roles);

  CoUserInfoService colleague{LogIn("admin")};
  TUserInfo smith = colleague.GetUser(smith_id);
  smith.Status = "INACTIVE";
  smith.Username = "smythe";
  smith.UserFacilityList.Add().InternalFacilityID = 7;
  ASSERT_EQ(Save(colleague, smith), TDBResultStatus::dbrsSuccess);
  // Another user now has the name that the form still shows, so the save has to go by the ID and
  // must not write the old name back.
  Execute("UPDATE USERLIST SET USERNAME = 'smith' WHERE USERID = 10001");

  const Ref<TDetailedUser> saved = admin.SaveAndReturnUpdatedUser(form, admin_id);
  EXPECT_EQ(saved->Status, "INACTIVE");
  EXPECT_EQ(saved->UserName, "smythe");
  EXPECT_THAT(saved->UserFacilityList, ::testing::SizeIs(1));
}

TEST_F(UserRecordsTest, WhatACallerSendsIsSavedWhereNoFormHasShownIt) {
  CoUserInfoService colleague{LogIn("admin")};
  const auto change = [&](const char* notes) {
    TUserInfo user = colleague.GetUser(smith_id);
    user.Notes = notes;
    EXPECT_EQ(Save(colleague, user), TDBResultStatus::dbrsSuccess);
  };
  const auto notes = [&] { return colleague.GetUser(smith_id).Notes; };
  TUserInfo own = colleague.GetUser(smith_id);
  own.Notes = "own";
  // In the second round the database has "theirs" while the same "own" is sent. Saving must not
  // count as having been shown the value, or "own" would look like no edit and "theirs" would
  // stay.
  for (int i = 0; i < 2; ++i) {  // a script that has its own data
    EXPECT_EQ(Save(admin, own), TDBResultStatus::dbrsSuccess);
    EXPECT_EQ(notes(), "own");
    change("theirs");
  }
  // One record shows what a colleague has changed, and the other one takes it back.
  const TUserInfo form = admin.GetUser(smith_id);
  change("new");
  // This read shows "new" to the same session, so the older form's "theirs" is now an edit and is
  // written, unlike in the tests where the session had not seen the colleague's change.
  const TDetailedUser detailed = *admin.GetDetailedUserWithUserID(smith_id);
  EXPECT_EQ(Save(admin, form), TDBResultStatus::dbrsSuccess);
  EXPECT_EQ(notes(), "theirs");
  admin.SaveAndReturnUpdatedUser(detailed, admin_id);
  EXPECT_EQ(notes(), "new");
}

TEST_F(UserRecordsTest, ADetailedUserIsSavedWithoutLossOfWhatItLacks) {
  Execute("UPDATE USERLIST SET DEFAULTWORKLIST = 'MINE', DEA = 'D1' WHERE USERNAME = 'smith'");
  Execute("INSERT INTO USERTOFACILITYMAP VALUES (:ID, 7, 'S-1')", {{"ID", smith_id}});
  TDetailedUser user = *admin.GetDetailedUserWithUserID(smith_id);
  user.Notes = "changed";
  const Ref<TDetailedUser> saved = admin.SaveAndReturnUpdatedUser(user, admin_id);
  ASSERT_TRUE(saved);
  EXPECT_EQ(saved->Notes, "changed");
  EXPECT_TRUE(Opens("smith", TestDatabase::kPassword));
  EXPECT_EQ(Number("SELECT COUNT(*) FROM USERLIST WHERE DEFAULTWORKLIST = 'MINE' AND DEA = 'D1'"),
            1);
  EXPECT_EQ(admin.GetUser(smith_id).UserFacilityList[0].UserID, "S-1");

  // The list of all users doesn't tell their facilities. An administrator's form tells too many.
  UserArray users;
  GroupArray groups;
  RoleArray roles;
  admin.GetAllUserGroupRoleInfo(admin_id, users, groups, roles);
  for (const TUser& listed : users) {
    // These entries carry no facilities, and saving one must not remove the assignment of smith.
    if (listed.UserID == smith_id) admin.SaveAndReturnUpdatedUser(listed, admin_id);
  }
  Execute("UPDATE USERLIST SET LASTNAME = 'Root' WHERE USERID = :ID", {{"ID", admin_id}});
  const TDetailedUser root = *admin.GetDetailedUserWithUserID(admin_id);
  // An administrator's record lists the facility without an assignment. The sum of user IDs would
  // grow if saving made one, so it must equal smith's ID alone.
  EXPECT_EQ(root.UserFacilityList.size(), 1);
  admin.SaveAndReturnUpdatedUser(root, admin_id);
  EXPECT_EQ(Number("SELECT SUM(INTERNALUSERID) FROM USERTOFACILITYMAP"), smith_id);
  Execute("INSERT INTO FACILITIES (INTERNALFACILITYID, FACILITYNAME) VALUES (8, 'WEST')");
  // This makes smith an administrator and then puts him back. In between his form lists both
  // facilities, and storing that list would raise the sum from 7 to 15.
  for (const int role : {root.RoleID, user.RoleID}) {
    TDetailedUser promoted = *admin.GetDetailedUserWithUserID(smith_id);
    promoted.RoleID = role;
    admin.SaveAndReturnUpdatedUser(promoted, admin_id);
  }
  EXPECT_EQ(Number("SELECT SUM(INTERNALFACILITYID) FROM USERTOFACILITYMAP"), 7)
      << "who was an administrator for a while";

  const auto refused = [](const char* reason) {
    return ::testing::ThrowsMessage<EUserGroupRoleService>(::testing::HasSubstr(reason));
  };
  // ID 0 asks for a new user. The refusals then follow step by step: the login name is taken, then
  // the personal name, until both are changed.
  user.UserID = 0;
  EXPECT_THAT([&] { admin.SaveAndReturnUpdatedUser(user, admin_id); }, refused("Username, smith"));
  user.UserName = "jones";
  EXPECT_THAT([&] { admin.SaveAndReturnUpdatedUser(user, admin_id); }, refused("combination"));
  user.LastName = "Jones";
  user.UserPassword = "Secret 1";
  EXPECT_GT(admin.SaveAndReturnUpdatedUser(user, admin_id)->UserID, smith_id);
  EXPECT_TRUE(Opens("jones", "Secret 1"));
  user.UserPassword = "";
  // Both names of jones are taken by now, but the empty password is reported first. In the next
  // two calls it is still empty, and the second argument, which must be an administrator, is
  // reported before it, even in an administrator's session.
  EXPECT_THAT([&] { admin.SaveAndReturnUpdatedUser(user, admin_id); }, refused("Password"));
  EXPECT_THAT([&] { admin.SaveAndReturnUpdatedUser(user, smith_id); }, refused("'Admin'"));
  EXPECT_THAT([&] { smith.SaveAndReturnUpdatedUser(user, smith_id); }, refused("'Admin'"));
}

TEST_F(UserRecordsTest, AnOpenFormDoesNotBringADeletedUserBack) {
  const TDetailedUser form = *admin.GetDetailedUserWithUserID(smith_id);
  ASSERT_EQ(admin.DeleteUserInfo({smith_id}).Status, TDBResultStatus::dbrsSuccess);
  EXPECT_THAT([&] { admin.SaveAndReturnUpdatedUser(form, admin_id); },
              ::testing::ThrowsMessage<EUserGroupRoleService>("The user has been deleted."));
  EXPECT_EQ(Number("SELECT COUNT(*) FROM USERLIST WHERE USERNAME = 'smith'"), 0);
}

TEST_F(UserRecordsTest, ExamsGoOnToNameAUserWhoIsGoneByTheLastName) {
  Execute("INSERT INTO PATIENTMODULE (INTERNALPATIENTID) VALUES (7)");
  Execute("INSERT INTO PATIENTSTUDY (INTERNALSTUDYID, INTERNALPATIENTID) VALUES (1, 7)");
  Execute("INSERT INTO STUDYPLAYERLIST (INTERNALSTUDYID, PLAYERTYPE, USERID) VALUES (1, 1, :ID)",
          {{"ID", smith_id}});
  // The rename makes the last name differ from the login name, so the exam is seen to get the
  // current last name.
  TUserInfo user = admin.GetUser(smith_id);
  user.LastName = "Smythe";
  ASSERT_EQ(Save(admin, user), TDBResultStatus::dbrsSuccess);
  // The trigger adds an exam in the middle of the deletion, when the existing ones may have been
  // dealt with already. Both rows must end up with the last name and without user or group.
  Execute(  // for physicians with thousands of exams it takes seconds
      "CREATE TRIGGER MEANWHILE FOR USERLIST AFTER DELETE POSITION 9 AS BEGIN"
      " INSERT INTO STUDYPLAYERLIST (INTERNALSTUDYID, PLAYERTYPE, LASTNAME, USERID)"
      " VALUES (1, 0, OLD.LASTNAME, OLD.USERID); END");
  ASSERT_EQ(admin.DeleteUserInfo({smith_id}).Status, TDBResultStatus::dbrsSuccess);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM STUDYPLAYERLIST WHERE LASTNAME = 'Smythe'"
                   " AND USERID IS NULL AND GROUPID IS NULL"),
            2);
}

TEST_F(UserRecordsTest, DeletingUsersNeedsTheRight) {
  const int jones_id = AddUser("jones");
  EXPECT_THROW(smith.DeleteUserInfo({jones_id}), EROException);
  const int own_id = Number("SELECT USERID FROM USERLIST WHERE USERNAME = 'admin'");
  // The list has jones before the caller's own ID, which is refused, so his survival shows that a
  // list is deleted as a whole or not at all.
  EXPECT_NE(admin.DeleteUserInfo({jones_id, own_id}).ErrorMessage, "");
  EXPECT_EQ(admin.GetUser(jones_id).InternalUserID, jones_id);
  EXPECT_EQ(admin.DeleteUserInfo({jones_id}).Status, TDBResultStatus::dbrsSuccess);
  EXPECT_EQ(admin.GetUser(jones_id).InternalUserID, -1);
}

TEST_F(UserRecordsTest, TellsHowEachUserGetsReports) {
  // Film is not set here and must read as false.
  Execute("UPDATE USERLIST SET BURNCD = 'Y', AUTOFAXLIST = '555' WHERE USERNAME = 'smith'");
  const TZRReportDeliveryInfoList all = admin.GetReportDeliveryDetails();
  const auto found = std::ranges::find(all, smith_id, &TZRReportDeliveryInfo::UserID);
  ASSERT_NE(found, all.end());
  EXPECT_TRUE(found->BurnCD);
  EXPECT_FALSE(found->Film);
  EXPECT_EQ(found->AutoFaxList, "555");
}

}  // namespace
}  // namespace station
