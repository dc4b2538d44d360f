// A practice sets itself up: who works where, in which rooms, and on what.

#include <gmock/gmock.h>

#include "contract/employer_info_service.h"
#include "contract/examination_settings_info_service.h"
#include "contract/facility_info_service.h"
#include "contract/insurance_company_service.h"
#include "contract/ris_facility_services.h"
#include "database/connection/pools.h"
#include "foundation/config/system_settings.h"
#include "host/config_viewer.h"
#include "services/base/rows.h"
#include "tests/services/during_change.h"
#include "tests/services/service_test.h"
#include "tests/support/at_once.h"
#include "tests/support/rows.h"
#include "tests/support/temp_folder.h"

namespace station {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::SizeIs;

constexpr auto kSuccess = TDBResultStatus::dbrsSuccess;

// Works against a real test database. The service is opened with an administrator's session, and
// letterheads are written to a temporary folder. A typical test gets a facility from Add, changes
// the struct as a form would, saves it with UpdateFacility, and then looks at the result through a
// fresh read, a colleague's session or plain SQL. Which session has read or saved what matters:
// several tests depend on a form being compared with what its own session last showed.
class FacilityTest : public ServiceTest {
 protected:
  FacilityTest() {
    // Runs after all members are made, so folder_ exists by now. Nobody creates "templates" here;
    // saving the first letterhead has to do it.
    ViewerConfiguration().System().TemplateLibraryPath.SetValue(folder_ / "templates");
  }

  // What a form offers for a room with a scanner.
  int Scanner() const {
    TRISResourceTypeInfoList types;
    TRISResourceClassInfoContainerList classes;
    TRISDeptSummaryInfoList departments;
    TRISRoomSummaryInfoContainerList rooms;
    // The call fills four lists at once, and here only the classes are of interest. The key is
    // looked up because it is given by the database and can't be written into the test.
    CoRISResourcesService(admin_).GetFacilityResources(0, types, classes, departments, rooms);
    for (const TRISResourceClassInfoContainer& type : classes) {
      for (const TRISResourceClassInfo& one : type.ClassList) {
        if (one.ResourceClassName == "CT") return one.InternalTypeMapID;
      }
    }
    // With no class CT the scanner gets type 0, and the test fails in Add or soon after it, not
    // here.
    return 0;
  }

  // With a department of two rooms and a scanner in the second one.
  TFacilityInfo Add(const std::string& name) const {
    // The second one receives what was saved, above all the new key; the first stays what was
    // sent.
    TFacilityInfo facility, stored;
    facility.FacilityName = name;
    facility.City = "Llanfairpwllgwyngyllgogery";
    facility.Imaging = true;
    facility.FeeScheduleID = -1;
    TDepartmentInfo& department = facility.DepartmentList.Add();
    department.DepartmentName = "RADIOLOGY";
    department.RoomList.Add().Room = "1";
    department.RoomList.Add().Room = "2";
    TRISResourceInfo& scanner = facility.ResourceInfoList.Add();
    scanner.ResourceName = "CT 1";
    scanner.InternalTypeMapID = Scanner();
    // Whole days before the point and the time of day after it, so this is noon on some date. The
    // date is expected to be dropped: it comes back as 0.5.
    scanner.EndTime = 40000.5;
    // Counted in ten-thousandths, so 125000 is 12.5. A conversion through whole numbers or cents
    // would show.
    scanner.ExamDuration = Currency{125000};
    // Neither the department nor the room has a key yet, so the scanner can refer to them by name
    // only. The service has to find both among the records that it adds in the same call.
    scanner.Department->DeptName = "RADIOLOGY";
    scanner.Room->RoomName = "2";
    facility.TemplateFileName = name + ".docx";
    facility.TemplateStream = ToBinary("letterhead");
    const TDBPostResultInfo result = facilities_.AddFacility(facility, stored);
    // An EXPECT and not an ASSERT, because the ASSERT macros return without a value and so don't
    // compile in a function that returns one.
    EXPECT_EQ(result.ErrorMessage, "");
    // Read again rather than returned as stored: callers get the keys of departments, rooms and
    // resources, and this session has now shown the form that they go on to change.
    return facilities_.GetFacility(stored.InternalFacilityID);
  }

  // The order of these three counts, as members are made from top to bottom: the service is built
  // from admin_, which must be there before it.
  const TempFolder folder_;
  const ServiceConnection admin_ = LogIn(TestDatabase::kAdministrator);
  // Mutable because Add is const and still calls the service, whose methods change its state.
  mutable CoFacilityInfoService facilities_{admin_};
};

TEST_F(FacilityTest, KeepsWhatIsInIt) {
  TFacilityInfo east = Add("EAST");
  // The text was too long for its column. The front is cut and the end is kept: the first two
  // letters are gone.
  EXPECT_EQ(east.City, "anfairpwllgwyngyllgogery");
  ASSERT_THAT(east.DepartmentList, SizeIs(1));
  EXPECT_THAT(east.DepartmentList[0].RoomList, SizeIs(2));
  ASSERT_THAT(east.ResourceInfoList, SizeIs(1));
  EXPECT_EQ(east.ResourceInfoList[0].Room->RoomName, "2");
  EXPECT_EQ(east.ResourceInfoList[0].EndTime, 0.5);
  EXPECT_EQ(east.ResourceInfoList[0].ExamDuration.TenThousandths, 125000);
  EXPECT_EQ(ReadWholeFile(folder_ / "templates/EAST.docx"), "letterhead");

  // Rooms are told apart in their department only, and a department that is left out goes.
  TDepartmentInfo& other = east.DepartmentList.Add();
  // A key of -1 marks a record that is still to be added. A department that has a key would be
  // looked up and changed instead.
  other.InternalDepartmentID = -1;
  other.DepartmentName = "CARDIOLOGY";
  other.RoomList.Add().Room = "1";
  east.DirectAddress = "East@direct.example";
  east.TemplateStream = {};
  // The second argument says that departments and rooms are to be saved too. The third asks for a
  // refusal when a user would be left without a facility; with false that isn't checked.
  EXPECT_EQ(facilities_.UpdateFacility(east, true, false).Status, kSuccess);
  east = facilities_.GetFacility(east.InternalFacilityID);
  ASSERT_THAT(east.DepartmentList, SizeIs(2));
  // There are three rooms now, "1" and "2" in one department and "1" in the other, and the list
  // names each number once.
  EXPECT_THAT(facilities_.GetScheduledExamRooms("EAST"), ElementsAre("1", "2"));
  EXPECT_THAT(facilities_.FindFacilitiesSummaryByDirectAddress("east@DIRECT.example"), SizeIs(1));
  // Departments come back by name, so index 0 is CARDIOLOGY. Renaming it collides with RADIOLOGY
  // at index 1.
  east.DepartmentList[0].DepartmentName = "RADIOLOGY";
  TDBPostResultInfo result = facilities_.UpdateFacility(east, true, false);
  EXPECT_EQ(result.ErrorCode, 1);
  EXPECT_EQ(result.ErrorMessage, "The Department Name must be unique");

  EXPECT_EQ(facilities_.DeleteFacilities({east.InternalFacilityID}).Status, kSuccess);
  // Nobody else uses this letterhead, so its file goes with the facility, as do the rooms of both
  // departments.
  EXPECT_FALSE(std::filesystem::exists(folder_ / "templates/EAST.docx"));
  EXPECT_EQ(Number("SELECT COUNT(*) FROM ROOMS"), 0);
  // Asking for a key that is gone is no error. It gives an empty record whose own key is -1.
  EXPECT_EQ(facilities_.GetFacility(east.InternalFacilityID).InternalFacilityID, -1);

  TFacilityInfo west = Add("WEST");
  west.DepartmentList.Add().InternalDepartmentID = -1;
  EXPECT_EQ(facilities_.UpdateFacility(west, true, false).ErrorMessage,
            "Department name is missing");
  // With its key taken away the same data counts as a new facility, so the missing name is met on
  // the way of adding as well.
  west.InternalFacilityID = -1;
  west.FacilityName = "SOUTH";
  TFacilityInfo refused;
  EXPECT_EQ(facilities_.AddFacility(west, refused).ErrorMessage, "Department name is missing");
  EXPECT_EQ(refused.InternalFacilityID, -1) << "still to be added";
  // Takes away the department without a name, which would otherwise be reported first and hide the
  // next refusal.
  west.DepartmentList.Delete(1);
  west.DepartmentList[0].RoomList[1].Room = "CT";  // after the scanner was put there
  EXPECT_THAT(facilities_.AddFacility(west, refused).ErrorMessage, HasSubstr("needs a room"));
}

// A letterhead's file has two kinds of users, facilities and the global setting. It may be deleted
// when the last of them lets go of it, whichever that is.
TEST_F(FacilityTest, LetterheadsLastAsLongAsSomebodyUsesThem) {
  // Asks the table instead of the configuration in memory, which would look right even if nothing
  // had been stored.
  const char* const global =
      "SELECT COUNT(*) FROM CONFIG WHERE ITEM = 'Global Facility Template Name'"
      " AND STRVALUE = 'EAST.docx'";
  const TFacilityInfo east = Add("EAST");
  // The arguments are the former name, the new name and the content. The file is there already
  // from Add; it is accepted because the content is the same.
  facilities_.SaveGlobalFacilityTemplate("", "EAST.docx", ToBinary("letterhead"));
  EXPECT_EQ(Number(global), 1) << "after a restart, too";
  EXPECT_EQ(ViewerConfiguration().System().GlobalFacilityTemplateName.GetValue(), "EAST.docx");
  EXPECT_EQ(facilities_.DeleteFacilities({east.InternalFacilityID}).ErrorMessage, "");
  EXPECT_TRUE(std::filesystem::exists(folder_ / "templates/EAST.docx")) << "all others print on it";

  // What can't be written changes nothing, and can be entered again.
  std::filesystem::create_directory(folder_ / "templates/folder.docx");
  // A folder has taken this name, so the file can't be written. The setting must not be changed
  // before the file is there, or it would name a letterhead that nobody can open.
  EXPECT_ANY_THROW(
      facilities_.SaveGlobalFacilityTemplate("EAST.docx", "folder.docx", ToBinary("x")));
  EXPECT_EQ(Number(global), 1);
  TFacilityInfo west, stored;
  west.FacilityName = "WEST";
  west.TemplateFileName = "folder.docx";
  west.TemplateStream = ToBinary("x");
  // Here the failure is reported in the result and not thrown. The facility must not stay behind
  // half saved: WEST is added under the same name further down, and a leftover would make that a
  // duplicate.
  EXPECT_THAT(facilities_.AddFacility(west, stored).ErrorMessage, HasSubstr("folder.docx"));
  west.TemplateFileName = "west.pdf";
  // The first bytes of a PDF, a PNG and a JPEG file. Each is refused as a letterhead with a
  // message about text documents.
  for (const char* const other : {"%PDF-1.4\n", "\x89PNG\r\n", "\xFF\xD8\xFF\xE0"}) {
    west.TemplateStream = ToBinary(other);
    EXPECT_THAT(facilities_.AddFacility(west, stored).ErrorMessage, HasSubstr("text document"));
  }
  west.TemplateStream = ToBinary("x");
  west.TemplateFileName = "west.docx";
  EXPECT_EQ(facilities_.AddFacility(west, stored).ErrorMessage, "");

  // EAST is deleted and the global setting moves on to another file, so the last use of EAST.docx
  // ends here and the file has to go.
  facilities_.SaveGlobalFacilityTemplate("EAST.docx", "other.docx", ToBinary("other"));
  EXPECT_FALSE(std::filesystem::exists(folder_ / "templates/EAST.docx"));
}

TEST_F(FacilityTest, ALetterheadNeverTakesThePlaceOfAnotherOneWithItsName) {
  // Reads the file anew at each call, so that one name serves for the checks before and after a
  // change.
  const auto text = [&] { return ReadWholeFile(folder_ / "templates/EAST.docx"); };
  TFacilityInfo east = Add("EAST"), west, stored;
  west.FacilityName = "WEST";
  west.TemplateFileName = "EAST.docx";
  west.TemplateStream = ToBinary("another letterhead");
  // Same name, other content. Writing it would change what EAST prints on without anybody there
  // knowing, so the newcomer is asked to choose another name.
  EXPECT_THAT(facilities_.AddFacility(west, stored).ErrorMessage, HasSubstr("another name"));
  EXPECT_ANY_THROW(
      facilities_.SaveGlobalFacilityTemplate("", "EAST.docx", ToBinary("another letterhead")));
  EXPECT_EQ(text(), "letterhead");

  // Those who share one get its new version together.
  west.TemplateStream = ToBinary("letterhead");
  // With identical content there is nothing to overwrite, and both facilities now use one file.
  EXPECT_EQ(facilities_.AddFacility(west, stored).ErrorMessage, "");
  east.TemplateStream = ToBinary("new letterhead");
  // EAST has this file already, so new content under the unchanged name is a new version and no
  // collision. WEST gets it too.
  EXPECT_EQ(facilities_.UpdateFacility(east, false, false).ErrorMessage, "");
  EXPECT_EQ(text(), "new letterhead");
}

TEST_F(FacilityTest, AFormOpenedBeforeTheLetterheadWasReplacedLeavesTheNewOne) {
  // Two copies of one form: the first stays as it was opened, the second is saved before it.
  TFacilityInfo older = Add("EAST");
  TFacilityInfo east = older;
  // The space in front is trimmed, for the file in the folder and for the name in the record.
  east.TemplateFileName = " new.docx";
  east.TemplateStream = ToBinary("new letterhead");
  EXPECT_EQ(facilities_.UpdateFacility(east, false, false).ErrorMessage, "");
  EXPECT_TRUE(std::filesystem::exists(folder_ / "templates/new.docx"));
  older.City = "Bangor";
  // This form still names EAST.docx, but that is what it was opened with, so it isn't taken as a
  // wish to go back. Only the city differs from what was shown, and only the city is written.
  EXPECT_EQ(facilities_.UpdateFacility(older, false, false).ErrorMessage, "");
  east = facilities_.GetFacility(east.InternalFacilityID);
  EXPECT_EQ(east.City, "Bangor");
  EXPECT_EQ(east.TemplateFileName, "new.docx");
}

TEST_F(FacilityTest, AFormLeftOpenKeepsWhatAColleagueHasSaved) {
  TFacilityInfo east, form;
  east.FacilityName = "EAST";
  east.City = "Bonn";
  ASSERT_EQ(facilities_.AddFacility(east, form).ErrorMessage, "");
  // From this read on the session knows what the form has shown: EAST in Bonn, with no letterhead
  // and no users.
  form = facilities_.GetFacility(form.InternalFacilityID);
  // A login of its own, so that what one session has been shown isn't mixed up with what the other
  // one has.
  CoFacilityInfoService colleague(LogIn(TestDatabase::kAdministrator));
  east = colleague.GetFacility(form.InternalFacilityID);
  east.FacilityName = "WEST";
  east.TemplateFileName = "first.docx";
  east.TemplateStream = ToBinary("letterhead");
  east.UserFacilityList.Add().InternalUserID = AddUser("clerk");
  ASSERT_EQ(colleague.UpdateFacility(east, false, false).ErrorMessage, "");

  for (const char* const city : {"Berlin", "Bonn"}) {  // changed, and changed back
    form.City = city;
    // The form still says EAST and has neither letterhead nor users. Writing it whole would undo
    // all that the colleague has saved. The second round sets the city back to the value first
    // read, so a comparison with the first read alone would find no change and leave Berlin. What
    // was last saved has to count.
    ASSERT_EQ(facilities_.UpdateFacility(form, true, false).ErrorMessage, "");
    const TFacilityInfo stored = colleague.GetFacility(form.InternalFacilityID);
    EXPECT_EQ(stored.City, city);
    EXPECT_EQ(stored.FacilityName, "WEST");
    EXPECT_EQ(stored.TemplateFileName, "first.docx");
    EXPECT_THAT(stored.UserFacilityList, SizeIs(1));
  }

  TFacilityInfo added;
  added.FacilityName = "NORTH";
  // One object is both what is sent and what comes back, so the service mustn't clear the result
  // before it has read the input. The form is never read again; what AddFacility returned has to
  // count as what it has shown.
  ASSERT_EQ(facilities_.AddFacility(added, added).ErrorMessage, "");
  TFacilityInfo newer = colleague.GetFacility(added.InternalFacilityID);
  newer.City = "Kiel";
  ASSERT_EQ(colleague.UpdateFacility(newer, true, false).ErrorMessage, "");
  added.Notes = "open";
  // The form's city is empty, as it was when it was added, so that is no change and Kiel stays.
  ASSERT_EQ(facilities_.UpdateFacility(added, true, false).ErrorMessage, "");
  EXPECT_EQ(colleague.GetFacility(added.InternalFacilityID).City, "Kiel");
}

TEST_F(FacilityTest, AFormLeftOpenKeepsUsersAndDepartmentsAlsoWhenItIsReadAgainWithoutThem) {
  TFacilityInfo form = Add("EAST");
  const int id = form.InternalFacilityID;
  form.City = "Bonn";
  ASSERT_EQ(facilities_.UpdateFacility(form, false, false).ErrorMessage, "");
  // The result isn't used. The call is here for its effect on the session: a read with fewer lists
  // mustn't replace what is remembered of the form that is still open.
  facilities_.GetFacilityWithOptions(id, false, false);

  CoFacilityInfoService colleague(LogIn(TestDatabase::kAdministrator));
  TFacilityInfo east = colleague.GetFacility(id);
  east.UserFacilityList.Add().InternalUserID = AddUser("clerk");
  TDepartmentInfo& department = east.DepartmentList.Add();
  department.DepartmentName = "MR";
  department.InternalDepartmentID = -1;
  ASSERT_EQ(colleague.UpdateFacility(east, true, false).ErrorMessage, "");

  form.City = "Berlin";
  // The form has neither the clerk nor MR, and it never showed them. Missing from the form means
  // deleted only for what the form once had.
  ASSERT_EQ(facilities_.UpdateFacility(form, true, false).ErrorMessage, "");
  east = colleague.GetFacility(id);
  EXPECT_EQ(east.City, "Berlin");
  EXPECT_THAT(east.UserFacilityList, SizeIs(1));
  EXPECT_THAT(east.DepartmentList, SizeIs(2));

  // Both add to the same lists. The form stays open, and doesn't learn the keys.
  form.UserFacilityList.Add().InternalUserID = AddUser("nurse");
  // Two saves of a form that grows. In the second one CT is sent again, still with -1, and must be
  // recognized as the CT of the first round; otherwise the list would hold it twice or the save
  // would fail on its name.
  for (const char* const added : {"CT", "PET"}) {
    TDepartmentInfo& own = form.DepartmentList.Add();
    own.DepartmentName = added;
    own.InternalDepartmentID = -1;
    ASSERT_EQ(facilities_.UpdateFacility(form, true, false).ErrorMessage, "");
  }
  east = colleague.GetFacility(id);
  // The clerk is the colleague's, the nurse is the form's own, and both lists have been joined.
  EXPECT_THAT(east.UserFacilityList, SizeIs(2));
  std::vector<std::string> names;
  for (const TDepartmentInfo& each : east.DepartmentList) names.push_back(each.DepartmentName);
  EXPECT_THAT(names, ::testing::UnorderedElementsAre("RADIOLOGY", "MR", "CT", "PET"));

  // One without a key and one with a key exchange their names. Their rooms stay with them.
  for (TDepartmentInfo& each : form.DepartmentList) {
    if (each.DepartmentName != "PET") continue;
    each.RoomList.Add().Room = "1";
    ASSERT_EQ(facilities_.UpdateFacility(form, true, false).ErrorMessage, "");
  }
  std::ranges::reverse(form.DepartmentList.Elements());
  // The form holds RADIOLOGY, CT and PET, as MR was never shown in it. Reversed, that is PET, CT,
  // RADIOLOGY, and the exchange makes the first, without a key, RADIOLOGY and the last, with a
  // key, PET. Matching by name alone would confuse the two, and so would matching by position.
  std::swap(form.DepartmentList[0].DepartmentName, form.DepartmentList[2].DepartmentName);
  ASSERT_EQ(facilities_.UpdateFacility(form, true, false).ErrorMessage, "");
  EXPECT_THAT(colleague.GetFacility(id).DepartmentList, SizeIs(4));
  // One room "1" came with RADIOLOGY and the other was added to PET. Both still exist, so neither
  // department was deleted and made anew without its room.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM ROOMS WHERE ROOM = '1'"), 2);

  // A department that the user has deleted and put back has its former key, and so has its room.
  const int rooms = Number("SELECT COUNT(*) FROM ROOMS");
  ASSERT_GT(rooms, 0);
  // Now the form has all four departments with their stored keys, which the next step relies on.
  form = facilities_.GetFacility(id);
  const TDepartmentList all = form.DepartmentList;
  for (const TDepartmentList& departments : {TDepartmentList(), all}) {
    form.DepartmentList = departments;
    // The first round deletes every department and the second sends them back with the keys they
    // had before. Those keys no longer belong to any record at that moment, and the save mustn't
    // drop such departments as unknown.
    ASSERT_EQ(facilities_.UpdateFacility(form, true, false).ErrorMessage, "");
    EXPECT_THAT(colleague.GetFacility(id).DepartmentList, SizeIs(departments.size()));
  }
  EXPECT_EQ(Number("SELECT COUNT(*) FROM ROOMS"), rooms);
  for (TDepartmentInfo& department : form.DepartmentList) department.Floor += "3";
  ASSERT_EQ(facilities_.UpdateFacility(form, true, false).ErrorMessage, "");
  // Shows that the departments put back can be reached by the keys in the form: if they had been
  // given others, the form's next change would miss them.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM DEPARTMENTS WHERE FLOOR LIKE '%3'"), 4);

  // Both add the same department, each with a room.
  east = colleague.GetFacility(id);
  // Adds US with one room to the given form and saves it in the given session. Neither side
  // re-reads in between, so the second save meets a department with its own new name.
  const auto add_room = [](CoFacilityInfoService& service, TFacilityInfo& facility,
                           const std::string& room) {
    TDepartmentInfo& department = facility.DepartmentList.Add();
    department.DepartmentName = "US";
    department.InternalDepartmentID = -1;
    department.RoomList.Add().Room = room;
    EXPECT_EQ(service.UpdateFacility(facility, true, false).ErrorMessage, "");
  };
  add_room(colleague, east, "8");
  add_room(facilities_, form, "9");
  // Department names are unique in a facility, so US can't be there twice. Room 9 must still
  // arrive, beside the colleague's room 8.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM ROOMS"), rooms + 2);
}

// The counterpart of the tests about open forms. Leaving out what hasn't changed is right for a
// form that was read; data that a session has never shown is to be written as it was sent.
TEST_F(FacilityTest, WhatACallerSendsIsSavedWhereNoFormHasShownIt) {
  TFacilityInfo east = Add("EAST");
  const int id = east.InternalFacilityID;
  CoFacilityInfoService colleague(LogIn(TestDatabase::kAdministrator));
  const auto update = [&](CoFacilityInfoService& service, const TFacilityInfo& facility,
                          bool departments = true) {
    // An ASSERT in a lambda ends the lambda and not the test, so later lines still run after a
    // failure here.
    ASSERT_EQ(service.UpdateFacility(facility, departments, false).ErrorMessage, "");
  };
  // A script that has its own data sends it again.
  CoFacilityInfoService script(LogIn(TestDatabase::kAdministrator));
  for (const char* const city : {"Bonn", "Berlin", "Bonn"}) {
    east.City = city;
    // The script saves Bonn, the colleague Berlin, and the script Bonn again. For the script the
    // third call equals its own first one. If that were taken as "nothing changed", Berlin would
    // stay.
    update(city == std::string("Bonn") ? script : colleague, east);
    EXPECT_EQ(Number(std::string("SELECT COUNT(*) FROM FACILITIES WHERE CITY = '") + city + "'"),
              1);
  }

  // Lists that the caller hasn't asked for, or not asked to save.
  const auto users = [&] { return colleague.GetFacility(id).UserFacilityList.size(); };
  TFacilityInfo with_user = colleague.GetFacility(id);
  with_user.UserFacilityList.Add().InternalUserID = AddUser("clerk");
  update(colleague, with_user);
  ASSERT_EQ(users(), 1u);
  // Saved just as it was read without its users, the facility ends up with none: 1 before, 0
  // after.
  update(facilities_, facilities_.GetFacilityWithOptions(id, false, false));
  EXPECT_EQ(users(), 0u);
  // Sends the older copy that still lists the clerk, to bring the user back for the next step.
  update(colleague, with_user);
  TFacilityInfo form = facilities_.GetFacility(id);
  facilities_.GetFacilityWithOptions(id, false, false);  // for a report in another window
  form.UserFacilityList.clear();
  form.DepartmentList.Add().DepartmentName = "MR";
  form.DepartmentList[form.DepartmentList.size() - 1].InternalDepartmentID = -1;
  // Departments aren't to be saved this time. The user goes, and MR has to wait.
  update(facilities_, form, false);
  EXPECT_EQ(users(), 0u);
  // The same form, now with its departments. The call before must not have noted MR as saved, or
  // it would be skipped here as unchanged.
  update(facilities_, form);
  EXPECT_THAT(colleague.GetFacility(id).DepartmentList, SizeIs(2));

  // A user who comes from another facility's form.
  form.UserFacilityList = with_user.UserFacilityList;
  // The entry names a facility other than the one being saved. The facility whose list it stands
  // in decides, so the user is added here all the same.
  form.UserFacilityList[0].InternalFacilityID = id + 1;
  update(facilities_, form);
  EXPECT_EQ(users(), 1u);
  form.UserFacilityList.clear();
  update(facilities_, form);
  EXPECT_EQ(users(), 0u);
}

TEST_F(FacilityTest, ChangesAndGoesWhereTheFolderOfLetterheadsIsNotThere) {
  TFacilityInfo east = Add("EAST");
  // The setting now points to a folder that isn't there, though the record still names the
  // letterhead saved before.
  ViewerConfiguration().System().TemplateLibraryPath.SetValue("C:\\Templates");
  east.City = "Bangor";
  // The name of the letterhead is the one already stored, so the folder isn't needed and mustn't
  // be a reason to refuse a new city.
  EXPECT_EQ(facilities_.UpdateFacility(east, false, false).ErrorMessage, "");
  east = facilities_.GetFacility(east.InternalFacilityID);
  EXPECT_EQ(east.City, "Bangor");
  EXPECT_EQ(east.TemplateFileName, "EAST.docx");
  east.TemplateFileName = "new.docx";
  // A new name does need the folder. The message names the setting, so that the user knows what to
  // correct.
  EXPECT_THAT(facilities_.UpdateFacility(east, false, false).ErrorMessage,
              HasSubstr("Template Library Path"));
  // The file can't be reached to delete it. That mustn't keep the facility from going.
  EXPECT_EQ(facilities_.DeleteFacilities({east.InternalFacilityID}).ErrorMessage, "");
}

TEST_F(FacilityTest, OneThatWasNeverNamedCanBeDeleted) {
  TFacilityInfo facility, stored;
  // Only the issuer is set. Without a name or a letterhead, deleting has neither a name to look
  // for in other records nor a file to remove.
  facility.IssuerOfPatientID = "CITY";
  ASSERT_EQ(facilities_.AddFacility(facility, stored).ErrorMessage, "");
  EXPECT_EQ(facilities_.DeleteFacilities({stored.InternalFacilityID}).ErrorMessage, "");
}

TEST_F(FacilityTest, ImagesOfStationsWithoutAFacilityGoOnToBelongToTheSameOne) {
  TFacilityInfo facility = Add("EAST");
  IZRString& institution = ViewerConfiguration().System().Institution;
  institution.SetValue("EAST");
  // The station's setting has to be in force before the rename, because the save compares the
  // facility's former name with it.
  ViewerConfiguration().ApplyUpdates();
  facility.FacilityName = "NORTH";
  EXPECT_EQ(facilities_.UpdateFacility(facility, false, false).ErrorMessage, "");
  EXPECT_EQ(institution.GetValue(), "NORTH");
  facility.FacilityName = "";
  EXPECT_EQ(facilities_.UpdateFacility(facility, false, false).ErrorMessage, "");
  // An empty name isn't passed on to the setting: it keeps the last one that could be used.
  EXPECT_EQ(institution.GetValue(), "NORTH") << "it can't be without";
}

TEST_F(FacilityTest, RoomsMoveWithWhatStandsInThem) {
  TFacilityInfo east = Add("EAST");
  const int id = east.InternalFacilityID;
  // Both are kept as first read, with their keys, for use after the department has changed.
  const TRoomList rooms = east.DepartmentList[0].RoomList;
  const TRISResourceInfoList older = east.ResourceInfoList;
  east.TemplateStream = {};

  // A study that belongs to the department by its key only; no name is stored with it.
  Execute("INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID, INTERNALDEPARTMENTID) VALUES ('1.4', :OLD)",
          {{"OLD", east.DepartmentList[0].InternalDepartmentID}});

  // The rooms of a department that goes move on to one that gets its name.
  TDepartmentInfo successor;
  successor.InternalDepartmentID = -1;
  successor.DepartmentName = "IMAGING";
  east.DepartmentList.Add(successor);
  ASSERT_EQ(facilities_.UpdateFacility(east, true, false).ErrorMessage, "");
  // IMAGING sorts before RADIOLOGY and is at index 0. Reading it again supplies its key.
  successor = facilities_.GetFacility(id).DepartmentList[0];
  successor.DepartmentName = "RADIOLOGY";
  successor.RoomList = rooms;
  east.DepartmentList = {};
  east.DepartmentList.Add(successor);
  // One save in which RADIOLOGY goes, IMAGING takes its name, and the rooms change over with their
  // keys. The order inside matters: the name must be free before it is given again, and the rooms
  // must have moved before their former department is deleted, or the scanner would go with them.
  ASSERT_EQ(facilities_.UpdateFacility(east, true, false).ErrorMessage, "");
  east = facilities_.GetFacility(id);
  ASSERT_THAT(east.DepartmentList, SizeIs(1));
  EXPECT_THAT(east.DepartmentList[0].RoomList, SizeIs(2));
  // The study's department no longer exists under its key, so its name has been written into the
  // study.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY WHERE DEPARTMENTNAME = 'RADIOLOGY'"), 1);
  // Reads anew at each call and compares by key, since the old and the new department have the
  // same name.
  const auto is_moved = [&] {
    const TRISResourceInfoList stored = facilities_.GetFacility(id).ResourceInfoList;
    return stored.size() == 1 &&
           stored[0].Department->DeptID == east.DepartmentList[0].InternalDepartmentID;
  };
  EXPECT_TRUE(is_moved());
  TRISResourceInfoList saved, refused;
  IntArray keys;
  EXPECT_EQ(CoRISResourcesService(admin_)
                .PostFacilityResources(older, {}, saved, refused, keys)
                .ErrorMessage,
            "")
      << "the list was read before the move";
  EXPECT_TRUE(is_moved());

  // Where a patient is expected, nothing goes.
  Execute("INSERT INTO PATIENTSTUDY (INTERNALSTUDYID, STUDYINSTANCEUID) VALUES (5, '1.5')");
  // One appointment for each resource, a day from now: adding 1 to a timestamp adds a day in
  // Firebird. Only EAST's scanner exists at this point.
  Execute(
      "INSERT INTO APPOINTMENTS (RESOURCEID, INTERNALSTUDYID, STARTTIME)"
      " SELECT INTERNALRESOURCEID, 5, LOCALTIMESTAMP + 1 FROM RESOURCES");
  east.DepartmentList[0].RoomList = {};
  // Taking away the rooms would take the scanner with them, and a patient is booked on it.
  EXPECT_THAT(facilities_.UpdateFacility(east, true, false).ErrorMessage,
              HasSubstr("Appointments are booked for CT 1"));
  const int closed = Add("CLOSED").InternalFacilityID;
  // Facilities are deleted one by one. CLOSED was added after the appointment was made and has
  // none, so it goes, although the call as a whole reports the scanner of the other one.
  EXPECT_THAT(facilities_.DeleteFacilities({closed, id}).ErrorMessage, HasSubstr("CT 1"));
  EXPECT_EQ(facilities_.GetFacility(closed).InternalFacilityID, -1);
  Execute("DELETE FROM APPOINTMENTS");
  Execute("INSERT INTO USERTOFACILITYMAP (INTERNALUSERID, INTERNALFACILITYID) VALUES (1, :ID)",
          {{"ID", id}});
  EXPECT_EQ(facilities_.DeleteFacilities({id}).ErrorMessage,
            "The record is in use by users who work there.");
  // The same save as the one refused above, with the appointment gone. Now the rooms go and the
  // scanner with them.
  EXPECT_EQ(facilities_.UpdateFacility(east, true, false).ErrorMessage, "");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM RESOURCES"), 0);
  east = facilities_.GetFacility(id);
  ASSERT_THAT(east.DepartmentList, SizeIs(1));
  // A department without rooms comes back with no list at all, which the struct tells apart from
  // an empty one.
  EXPECT_FALSE(east.DepartmentList[0].RoomList.IsPresent());
}

TEST_F(FacilityTest, WhatStandsInNewRoomsStaysWhenTheirFormIsSavedAgain) {
  TFacilityInfo east = Add("EAST");
  // Turns what was read into what a new form would send: no department or room has a key, and the
  // names are all that is left to recognize them by.
  for (TDepartmentInfo& department : east.DepartmentList) {
    department.InternalDepartmentID = -1;
    for (TRoomInfo& room : department.RoomList) room.InternalRoomID = 0;
  }
  ASSERT_EQ(facilities_.UpdateFacility(east, true, false).ErrorMessage, "");
  // Matched by name, the rooms are the same ones and keep the scanner. Deleted and added again,
  // they would have lost it.
  EXPECT_THAT(facilities_.GetFacility(east.InternalFacilityID).ResourceInfoList, SizeIs(1));

  // A user has mistyped their names.
  TFacilityInfo west;
  west.FacilityName = "WEST";
  ASSERT_EQ(facilities_.AddFacility(west, west).ErrorMessage, "");
  west.DepartmentList = east.DepartmentList;
  ASSERT_EQ(facilities_.UpdateFacility(west, true, false).ErrorMessage, "");
  // A cheap way to see whether rooms were replaced: a renamed room keeps its key and the sum
  // stays, while one that is deleted and added again gets a new key.
  const std::string rooms = "SELECT SUM(INTERNALROOMID) FROM ROOMS";
  const int before = Number(rooms);
  TDepartmentInfo& department = west.DepartmentList[0];
  // First RADIOLOGY becomes RADIOLOGY0, then room "1" becomes "10". The form has no keys, so
  // neither name is known to the database. Only what this form sent the time before can tell which
  // record is meant.
  for (std::string* const name : {&department.DepartmentName, &department.RoomList[0].Room}) {
    *name += "0";
    ASSERT_EQ(facilities_.UpdateFacility(west, true, false).ErrorMessage, "");
    EXPECT_EQ(Number(rooms), before);
  }
  const std::string departments = "SELECT SUM(INTERNALDEPTID) FROM DEPARTMENTS";
  const int kept = Number(departments);
  // Two changes in one save: the department is renamed and one of its rooms is gone. It must still
  // be found, though its rooms don't agree in number any more.
  department.DepartmentName += "1";
  department.RoomList.Delete(1);
  ASSERT_EQ(facilities_.UpdateFacility(west, true, false).ErrorMessage, "");
  EXPECT_EQ(Number(departments), kept);

  // Read again, also without its users, the form knows their keys: one that isn't there has been
  // deleted.
  west = facilities_.GetFacilityWithOptions(west.InternalFacilityID, false, false);
  west.DepartmentList[0] = {};
  west.DepartmentList[0].InternalDepartmentID = -1;
  west.DepartmentList[0].DepartmentName = "MR";
  ASSERT_EQ(facilities_.UpdateFacility(west, true, false).ErrorMessage, "");
  // This form had shown the key of the old department. An entry without one is therefore a new
  // department and no renamed one, and the sum changes.
  EXPECT_NE(Number(departments), kept);
}

TEST_F(FacilityTest, ANewRoomTakesTheNameOfOneThatHasMoved) {
  TFacilityInfo east = Add("EAST");
  TDepartmentInfo& other = east.DepartmentList.Add();
  other.InternalDepartmentID = -1;
  other.DepartmentName = "CARDIOLOGY";
  // The rooms are copied with their keys, which makes this a move. The "2" put in their place
  // below has no key and is a new room.
  other.RoomList = east.DepartmentList[0].RoomList;
  east.DepartmentList[0].RoomList = {};
  east.DepartmentList[0].RoomList.Add().Room = "2";
  ASSERT_EQ(facilities_.UpdateFacility(east, true, false).ErrorMessage, "");
  east = facilities_.GetFacility(east.InternalFacilityID);
  // CARDIOLOGY comes first by name and has the two rooms that moved; RADIOLOGY has the new one.
  // The scanner follows the key of its room, although its former department has a room "2" again.
  EXPECT_THAT(east.DepartmentList[0].RoomList, SizeIs(2));
  EXPECT_THAT(east.DepartmentList[1].RoomList, SizeIs(1));
  EXPECT_EQ(east.ResourceInfoList[0].Department->DeptName, "CARDIOLOGY");
}

TEST_F(FacilityTest, ARoomMovesToADepartmentThatIsNewInTheSameForm) {
  TFacilityInfo east = Add("EAST");
  TDepartmentInfo& other = east.DepartmentList.Add();
  // A negative key of the form's own, by which other records in the same save can point to this
  // department before it has a real one.
  other.InternalDepartmentID = -5;
  other.DepartmentName = "CARDIOLOGY";
  // The room stays in the first department's list in the form; its department key alone says where
  // it belongs.
  east.DepartmentList[0].RoomList[1].InternalDeptID = -5;
  for (int i = 0; i < 2; ++i) {  // the form stays open
    ASSERT_EQ(facilities_.UpdateFacility(east, true, false).ErrorMessage, "");
    // The scanner stands in the room that moved and must be found in CARDIOLOGY once. The second
    // round sends -5 again, which means the department made in the first round and not another
    // one.
    EXPECT_EQ(Number("SELECT COUNT(*) FROM DEPARTMENTS D JOIN RESOURCES R"
                     " ON R.INTERNALDEPTID = D.INTERNALDEPTID WHERE D.DEPTNAME = 'CARDIOLOGY'"),
              1);
  }
  EXPECT_EQ(Number("SELECT COUNT(*) FROM ROOMS"), 2);
}

TEST_F(FacilityTest, DepartmentsAreCopiedFromAnotherFacility) {
  const TFacilityInfo east = Add("EAST");
  TFacilityInfo west;
  west.FacilityName = "WEST";
  ASSERT_EQ(facilities_.AddFacility(west, west).ErrorMessage, "");
  // The copies carry the keys of EAST's departments and rooms. In WEST they have to count as new
  // ones, or saving would take them away from EAST.
  west.DepartmentList = east.DepartmentList;
  for (const char* const floor : {"1", "2"}) {  // the form stays open
    // In the second round the form still has EAST's keys. The new floor must reach the copy made
    // in the first round, without adding a second copy and without touching the original.
    west.DepartmentList[0].Floor = floor;
    ASSERT_EQ(facilities_.UpdateFacility(west, true, false).ErrorMessage, "");
    const TDepartmentList copies = facilities_.GetFacility(west.InternalFacilityID).DepartmentList;
    ASSERT_THAT(copies, SizeIs(1));
    EXPECT_EQ(copies[0].Floor, floor);
    EXPECT_THAT(copies[0].RoomList, SizeIs(2));
  }
  const TFacilityInfo stored = facilities_.GetFacility(east.InternalFacilityID);
  EXPECT_EQ(stored.DepartmentList[0].Floor, "");
  EXPECT_THAT(stored.DepartmentList[0].RoomList, SizeIs(2));
  EXPECT_THAT(stored.ResourceInfoList, SizeIs(1));
}

TEST_F(FacilityTest, ARoomThatMovesKeepsTheNameThatAColleagueHasGivenIt) {
  TFacilityInfo east = Add("EAST");
  TDepartmentInfo cardiology;
  cardiology.DepartmentName = "CARDIOLOGY";
  cardiology.InternalDepartmentID = -1;
  east.DepartmentList.Add(cardiology);
  ASSERT_EQ(facilities_.UpdateFacility(east, true, false).ErrorMessage, "");
  east = facilities_.GetFacility(east.InternalFacilityID);

  CoFacilityInfoService colleague(LogIn(TestDatabase::kAdministrator));
  TFacilityInfo newer = colleague.GetFacility(east.InternalFacilityID);
  // Index 1 is RADIOLOGY, since CARDIOLOGY comes before it.
  TRoomList& rooms = newer.DepartmentList[1].RoomList;
  std::swap(rooms[0].Room, rooms[1].Room);
  ASSERT_EQ(colleague.UpdateFacility(newer, true, false).ErrorMessage, "");

  // This form still shows the room as "1", while it has been called "2" since the colleague's
  // save. The form changes its place and not its name, so it has to arrive in CARDIOLOGY as "2",
  // and "1" stays behind.
  east.DepartmentList[0].RoomList.Add(east.DepartmentList[1].RoomList[0]);
  east.DepartmentList[1].RoomList.Delete(0);
  ASSERT_EQ(facilities_.UpdateFacility(east, true, false).ErrorMessage, "");
  east = facilities_.GetFacility(east.InternalFacilityID);
  EXPECT_EQ(east.DepartmentList[0].RoomList[0].Room, "2");
  EXPECT_EQ(east.DepartmentList[1].RoomList[0].Room, "1");
}

TEST_F(FacilityTest, ARoomThatIsTakenBackLeavesWhatAColleagueHasAdded) {
  TFacilityInfo form = Add("EAST");
  form.TemplateStream = {};
  TRoomList& rooms = form.DepartmentList[0].RoomList;
  rooms = {};
  ASSERT_EQ(facilities_.UpdateFacility(form, true, false).ErrorMessage, "");
  rooms.Add().Room = "mine";
  ASSERT_EQ(facilities_.UpdateFacility(form, true, false).ErrorMessage, "");

  CoFacilityInfoService colleague(LogIn(TestDatabase::kAdministrator));
  TFacilityInfo newer = colleague.GetFacility(form.InternalFacilityID);
  newer.DepartmentList[0].RoomList.Add().Room = "theirs";
  ASSERT_EQ(colleague.UpdateFacility(newer, true, false).ErrorMessage, "");

  // Room "mine" got its key in an earlier save that the form never read back. It must be
  // recognized as the form's own and deleted, while "theirs", which the form has never had, stays.
  rooms = {};
  ASSERT_EQ(facilities_.UpdateFacility(form, true, false).ErrorMessage, "");
  newer = colleague.GetFacility(form.InternalFacilityID);
  ASSERT_THAT(newer.DepartmentList[0].RoomList, SizeIs(1));
  EXPECT_EQ(newer.DepartmentList[0].RoomList[0].Room, "theirs");
}

TEST_F(FacilityTest, ManyRoomsAreSavedAtOnce) {
  TFacilityInfo clinic = Add("CLINIC");
  clinic.TemplateStream = {};
  constexpr int kRooms = 1600;  // more than the database takes in one list
  for (int i = 0; i < kRooms; ++i) {
    TRoomInfo& room = clinic.DepartmentList[0].RoomList.Add();
    // A different negative key for each room, from -1 to -1600, so that they can't be taken for
    // one another.
    room.InternalRoomID = -1 - i;
    room.Room = "R" + std::to_string(i);
  }
  ASSERT_EQ(facilities_.UpdateFacility(clinic, true, false).ErrorMessage, "");
  // Reading again brings the stored keys, so the next save has to look up more than 1600 existing
  // rooms, where the first one added them.
  clinic = facilities_.GetFacility(clinic.InternalFacilityID);
  clinic.TemplateStream = {};
  EXPECT_EQ(facilities_.UpdateFacility(clinic, true, false).ErrorMessage, "");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM ROOMS WHERE ROOM STARTING WITH 'R'"), kRooms);
}

TEST_F(FacilityTest, LeavesNobodyWithoutAFacilityAndNoFileElsewhere) {
  TFacilityInfo east = Add("EAST");
  const int ann = AddUser("ANN");
  constexpr int kLargeHouse = 1600;  // more than the database takes in one list
  // The same user each time. The list is as long as that of a large house, and repeated entries
  // mustn't be refused.
  for (int i = 0; i < kLargeHouse; ++i) east.UserFacilityList.Add().InternalUserID = ann;
  EXPECT_EQ(facilities_.UpdateFacility(east, false, true).ErrorMessage, "");
  east.UserFacilityList = {};
  // EAST is the only facility ANN has. With the last argument true the save is refused, and the
  // result names the users who would be left with none.
  const TDBPostResultInfo refused = facilities_.UpdateFacility(east, false, true);
  EXPECT_EQ(refused.ErrorCode, 27);
  EXPECT_THAT(refused.IntegerReturnArray, ElementsAre(ann));
  EXPECT_THAT(facilities_.GetAllUsersByFacilityIDs("Ann", {east.InternalFacilityID}), SizeIs(1));
  // Typed, or copied from a letter or a PDF.
  for (const char* name : {"Muñoz-Díaz", "Muñoz\u2011Díaz", "Muñoz\u2010Díaz"}) {
    Execute("UPDATE USERLIST SET LASTNAME = :NAME, FIRSTNAME = 'Ann' WHERE USERNAME = 'ANN'",
            {{"NAME", name}});
    // What is typed may lack accents and capitals, have a space where the name has a hyphen, give
    // only the start of the first name after a comma, or contain spaces that don't break. Each has
    // to find each spelling: twelve pairs in all.
    for (const char* typed : {"munoz", "MUNOZ DIAZ", "Munoz-Diaz, A", "Munoz\u00A0Diaz,\u00A0A"}) {
      EXPECT_THAT(facilities_.GetAllUsersByDisplayName(typed), SizeIs(1)) << name << typed;
    }
  }
  east.UserFacilityList.Add().InternalUserID = 4711;
  // There is no user with this key, and the result says which one it was.
  EXPECT_EQ(facilities_.UpdateFacility(east, false, false).IntegerReturnCode, 4711);

  // One leads up out of the folder, one starts at the root, and one goes into a folder below. A
  // letterhead's name must be a plain file name.
  for (const char* name : {"../outside", "/tmp/outside", "a/b"}) {
    east.TemplateFileName = name;
    east.TemplateStream = ToBinary("x");
    EXPECT_THAT(facilities_.UpdateFacility(east, false, false).ErrorMessage,
                HasSubstr("can't be the name"));
  }
  EXPECT_THAT(
      [&] { CoFacilityInfoService(LogIn("ANN")).DeleteFacilities({east.InternalFacilityID}); },
      ::testing::Throws<std::exception>());
}

TEST_F(FacilityTest, UsersWhoSeeItsPatientsCanBeChosenAlsoForANewOne) {
  const TFacilityInfo city = Add("CITY");
  Execute("UPDATE FACILITIES SET ISSUEROFPATIENTID = 'CITY'");
  const int ann = AddUser("ANN");
  const auto found = [&](int facility) {
    return facilities_.GetAllUsersByFacilityID("ann", 0, facility).size();
  };
  EXPECT_EQ(found(city.InternalFacilityID), 1);
  Execute("INSERT INTO GROUPLIST (GROUPID, GROUPNAME, ACCESSALLISSUERS) VALUES (77, 'East', 'N')");
  Execute("UPDATE USERLIST SET GROUPID = 77 WHERE USERID = :ANN", {{"ANN", ann}});
  EXPECT_EQ(found(city.InternalFacilityID), 0);
  // The group has no access to all issuers, so for CITY the user is no longer offered. A facility
  // with the key -1 isn't stored yet and has no issuer to compare with, so she is.
  EXPECT_EQ(found(-1), 1);
}

// Most calls read who the user is, and practices know thousands of offices that refer patients.
TEST_F(FacilityTest, AUserIsKnownWithoutReadingAllFacilities) {
  AddUser("smith");
  // The system table serves as a source of rows only; its content isn't used.
  Execute(
      "INSERT INTO FACILITIES (FACILITYNAME)"
      " SELECT 'Office ' || ROW_NUMBER() OVER () FROM (SELECT FIRST 500 1 AS N FROM RDB$FIELDS)");
  Execute(
      "INSERT INTO USERTOFACILITYMAP (INTERNALFACILITYID, INTERNALUSERID)"
      " SELECT F.INTERNALFACILITYID, U.USERID FROM FACILITIES F, USERLIST U"
      " WHERE F.FACILITYNAME = 'Office 7' AND U.USERNAME = 'smith'");
  const LentConnection connection = BorrowConnection(*GetADODBPool());
  EXPECT_THAT(ReadRows(*connection,
                       "SELECT A.FACILITYNAME FROM USERLIST U, GET_USERFACILITIES(U.USERID) A"
                       " WHERE U.USERNAME = 'smith'"),
              HasSubstr("Office 7"));
  // The same connection has run the query and is asked what it read. With 500 offices and more,
  // reading the whole table would go far past the limit, while looking up one by its key stays
  // well below.
  EXPECT_LT(CountReads(*connection, "FACILITIES"), 100);
}

TEST_F(FacilityTest, NewRoomsFollowTheirNewDepartment) {
  const int east = Add("EAST").InternalFacilityID;
  TRISDepartmentList departments, saved, refused;
  // ENT is new, while RADIOLOGY exists in EAST already and will be refused.
  for (const auto& [key, name] : {std::pair(-5, "ENT"), std::pair(-6, "RADIOLOGY")}) {
    TRISDepartmentInfo& department = departments.Add();
    department.InternalDepartmentID = key;
    department.DepartmentName = name;
    department.InternalFacilityID = east;
  }
  TRoomList rooms, saved_rooms, refused_rooms;
  for (const int department : {-5, -6}) {
    TRoomInfo& room = rooms.Add();
    // The number is used twice: as the room's own temporary key, and as the key of the department
    // it belongs to.
    room.InternalRoomID = department;
    room.InternalDeptID = department;
    room.InternalFacilityID = east;
    room.Room = "9";
  }
  IntArray keys, room_keys;
  CoRISFacilityInfoService places(admin_);
  const TDBPostResultInfo result = places.PostDepartmentsAndRooms(
      departments, {}, saved, refused, keys, rooms, {}, saved_rooms, refused_rooms, room_keys);
  EXPECT_EQ(result.Status, TDBResultStatus::dbrsKeyViolation);
  ASSERT_THAT(saved_rooms, SizeIs(1));
  // The room was sent with -5 and comes back with the key that ENT was given. Room "9" of -6 has
  // no department to go to and is refused with it.
  EXPECT_EQ(saved_rooms[0].InternalDeptID, saved[0].InternalDepartmentID);
  EXPECT_THAT(refused_rooms, SizeIs(1));
}

// Devices and order systems may know it days before.
TEST_F(FacilityTest, ANewDepartmentHasTheExamsThatNameIt) {
  const int east = Add("EAST").InternalFacilityID;
  // The keys 1, 2 and 4 are chosen so that each possible sum stands for one set of studies: 3
  // would be the first two, 5 the first and the last.
  for (const char* exam :
       {"1, 'EAST', 'WOMEN’S'", "2, 'ST. LEO’S', 'WOMEN’S CT'", "4, 'EAST', 'MEN'"}) {
    Execute(
        std::string("INSERT INTO PATIENTSTUDY (INTERNALSTUDYID, INSTITUTIONNAME, DEPARTMENTNAME)"
                    " VALUES (") +
        exam + ")");
  }
  TRISDepartmentList departments, saved, refused;
  TRISDepartmentInfo& department = departments.Add();
  department.InternalDepartmentID = -1;
  department.DepartmentName = "Women's";
  department.InternalFacilityID = east;
  TRoomList rooms;
  IntArray keys;
  CoRISFacilityInfoService(admin_).PostDepartmentsAndRooms(departments, {}, saved, refused, keys,
                                                           {}, {}, rooms, rooms, keys);
  ASSERT_THAT(saved, SizeIs(1));
  // Study 1 alone is joined, though its apostrophe is a typographic one and the department's a
  // straight one. Study 2 names another institution and study 4 another department.
  EXPECT_EQ(Number("SELECT SUM(INTERNALSTUDYID) FROM PATIENTSTUDY WHERE INTERNALDEPARTMENTID = " +
                   std::to_string(saved[0].InternalDepartmentID)),
            1);

  TFacilityInfo west;
  west.FacilityName = "WESTERN";
  west.DepartmentList.Add().DepartmentName = "Women's\u00A0CT";
  ASSERT_EQ(facilities_.AddFacility(west, west).ErrorMessage, "");
  const auto has_exam = [&] {
    return Number(
        "SELECT COUNT(*) FROM PATIENTSTUDY S JOIN DEPARTMENTS D"
        " ON D.INTERNALDEPTID = S.INTERNALDEPARTMENTID WHERE S.INTERNALSTUDYID = 2");
  };
  // The department's name fits study 2, but the institution doesn't yet.
  ASSERT_EQ(has_exam(), 0);
  west.FacilityName = "St.\u00A0Leo´s";  // copied from a letter, as the department's
  ASSERT_EQ(facilities_.UpdateFacility(west, true, false).ErrorMessage, "");
  EXPECT_EQ(has_exam(), 1);
  west = facilities_.GetFacility(west.InternalFacilityID);
  // The same department is sent as a new one in place of the one that was read. The study has to
  // be handed on to it and not be left without a department when the old one goes.
  west.DepartmentList[0].InternalDepartmentID = -1;
  ASSERT_EQ(facilities_.UpdateFacility(west, true, false).ErrorMessage, "");
  EXPECT_EQ(has_exam(), 1) << "another one has the name of the one that goes";
}

TEST_F(FacilityTest, ADepartmentMovesToAnotherFacilityWithItsRooms) {
  const TFacilityInfo east = Add("EAST");
  TFacilityInfo west;
  west.FacilityName = "WEST";
  ASSERT_EQ(facilities_.AddFacility(west, west).ErrorMessage, "");
  CoRISFacilityInfoService places(admin_);
  TRISDepartmentList departments = places.GetAllDepartments(east.InternalFacilityID);
  // Changing the facility alone is the whole move; no rooms are sent, and they have to follow.
  departments[0].InternalFacilityID = west.InternalFacilityID;
  TRISDepartmentList saved, refused;
  TRoomList rooms;
  IntArray keys;
  ASSERT_EQ(places
                .PostDepartmentsAndRooms(departments, {}, saved, refused, keys, {}, {}, rooms,
                                         rooms, keys)
                .ErrorMessage,
            "");
  west.City = "Bonn";  // in the form that has made it
  // This form was made before the department came and has never shown it. Its empty list mustn't
  // delete what has arrived since.
  ASSERT_EQ(facilities_.UpdateFacility(west, true, false).ErrorMessage, "");
  west = facilities_.GetFacility(west.InternalFacilityID);
  // Saved once more after a fresh read, which shows that the rooms and the scanner agree with
  // their new facility and aren't sorted out as strangers.
  ASSERT_EQ(facilities_.UpdateFacility(west, true, false).ErrorMessage, "");
  west = facilities_.GetFacility(west.InternalFacilityID);
  EXPECT_THAT(west.DepartmentList[0].RoomList, SizeIs(2));
  EXPECT_THAT(west.ResourceInfoList, SizeIs(1));
}

TEST_F(FacilityTest, RoomsLeaveADepartmentThatGoes) {
  const TFacilityInfo east = Add("EAST");
  const int former = east.DepartmentList[0].InternalDepartmentID;
  TRISDepartmentList departments, saved, refused;
  TRISDepartmentInfo& department = departments.Add();
  department.InternalDepartmentID = -1;
  department.DepartmentName = "ENT";
  department.InternalFacilityID = east.InternalFacilityID;
  TRoomList rooms, saved_rooms, refused_rooms;
  // Room "2", where the scanner stands, with its key, and so moved rather than copied. Room "1"
  // isn't sent.
  rooms.Add(east.DepartmentList[0].RoomList[1]).InternalDeptID = -1;
  IntArray keys, room_keys;
  CoRISFacilityInfoService places(admin_);
  // Each call asks for three things at once: add the new department, move a room into it, and
  // delete the former department.
  const auto post = [&] {
    return places
        .PostDepartmentsAndRooms(departments, {former}, saved, refused, keys, rooms, {},
                                 saved_rooms, refused_rooms, room_keys)
        .Status;
  };
  Execute(
      "INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID, INTERNALDEPARTMENTID)"
      " VALUES ('1.2', :DEPARTMENT)",
      {{"DEPARTMENT", former}});
  department.DepartmentName = "RADIOLOGY";
  // Here the former department still has its name when the new one is added, unlike in a
  // facility's form. Everything is left as it was, the room that should have moved included.
  EXPECT_EQ(post(), TDBResultStatus::dbrsKeyViolation) << "it still has the name";
  EXPECT_EQ(Number("SELECT COUNT(*) FROM ROOMS"), 2);
  department.DepartmentName = "ENT";
  EXPECT_EQ(post(), kSuccess);
  EXPECT_THAT(places.GetAllDepartments(east.InternalFacilityID), SizeIs(1));
  EXPECT_THAT(places.GetAllRooms(saved[0].InternalDepartmentID), SizeIs(1));
  EXPECT_EQ(Number("SELECT COUNT(*) FROM ROOMS"), 1) << "the other one goes";
  // The scanner's room had moved before the department was deleted, so the scanner is still there.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM RESOURCES"), 1);
  // The study loses its key to the department but keeps the department's name as text.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY"
                   " WHERE DEPARTMENTNAME = 'RADIOLOGY' AND INTERNALDEPARTMENTID IS NULL"),
            1);
}

TEST_F(FacilityTest, CodesInUseKeepTheirNamesAndAliasesJoin) {
  CoExaminationSettingsInfoService codes(admin_);
  TBodyPartList parts, saved, saved_parts, refused, in_use;
  TBodyPartAliasList aliases, saved_aliases, refused_aliases, undone;
  IntArray keys;
  for (const auto& [key, name] : {std::pair(-1, "FOOT X"), std::pair(-2, "PES X")}) {
    TBodyPartInfo& part = parts.Add();
    part.InternalBodyPartID = key;
    part.BodyPartName = name;
    TBodyPartAliasInfo& alias = aliases.Add();
    alias.BodyPartID = key;
    // Both aliases carry the same temporary number, which puts them into one group. The group gets
    // one real number, shared by both.
    alias.AliasID = -1;
  }
  codes.PostBodyParts(parts, {}, saved, refused, in_use, keys, aliases, {}, saved_aliases,
                      refused_aliases, undone);
  ASSERT_THAT(saved, SizeIs(2));
  ASSERT_THAT(saved_aliases, SizeIs(2));
  EXPECT_EQ(saved_aliases[0].AliasID, saved_aliases[1].AliasID);

  TBodyPartAliasList nowhere;
  // No body part has this key, neither in the database nor among those sent, so the alias has
  // nothing to belong to.
  nowhere.Add().BodyPartID = -9;
  EXPECT_NE(codes
                .PostBodyParts({}, {}, saved_parts, refused, in_use, keys, nowhere, {},
                               saved_aliases, refused_aliases, undone)
                .Status,
            kSuccess);
  EXPECT_THAT(refused_aliases, SizeIs(1));

  const int foot = saved[0].InternalBodyPartID;
  // A study type now refers to FOOT X. From here on it may be neither renamed nor deleted.
  Execute(
      "INSERT INTO STUDYTYPES (INTERNALSTUDYTYPEID, STUDYTYPECODE, BODYPARTID)"
      " VALUES (1, 'X', :ID)",
      {{"ID", foot}});
  int type = 0;
  EXPECT_EQ(codes.GetBodyPartsDependency({0, foot}, type), 1);
  EXPECT_EQ(type, 23);
  parts = saved;
  parts[0].BodyPartName = "HAND X";
  // Asks for both in one call, a new name for FOOT X and its deletion. It comes back once in the
  // list of those in use, and its old name stays.
  codes.PostBodyParts(parts, {foot}, saved, refused, in_use, keys, {}, {}, saved_aliases,
                      refused_aliases, undone);
  EXPECT_THAT(in_use, SizeIs(1));
  EXPECT_EQ(Number("SELECT COUNT(*) FROM BODYPARTS WHERE BODYPARTNAME = 'FOOT X'"), 1);
  // HEAD joins the group that FOOT X shares with PES X, so one number has to cover all three.
  codes.PostSingleAlias("FOOT X", "HEAD");
  EXPECT_EQ(Number("SELECT COUNT(DISTINCT ALIASID) FROM BODYPARTALIAS A JOIN BODYPARTS B"
                   " ON B.BODYPARTID = A.BODYPARTID WHERE BODYPARTNAME IN"
                   " ('FOOT X', 'PES X', 'HEAD')"),
            1);
  EXPECT_NE(codes.PostSingleAlias("FOOT X", "NO BODY PART").ErrorMessage, "");
}

TEST_F(FacilityTest, EachModalityHasItsRooms) {
  // Sized beforehand, so that each thread writes to its own element and the vector never grows
  // while others use it.
  std::vector<TModalityInfo> added(8);
  const auto post = [&](const TModalityList& changes, const IntArray& deletions) {
    TModalityList saved, refused, in_use;
    IntArray keys;
    EXPECT_EQ(CoExaminationSettingsInfoService(Another(admin_))
                  .PostModalities(changes, deletions, saved, refused, in_use, keys)
                  .ErrorMessage,
              "");
    return saved;
  };
  EXPECT_THAT(AtOnce(8,
                     [&](int i) {
                       TModalityList one;
                       one.Add().InternalModalityID = -1;
                       // Seven names begin with a capital; the fourth is "x3", which is expected
                       // to be stored as "X3".
                       one[0].ModalityName = (i == 3 ? "x" : "X") + std::to_string(i);
                       added[i] = post(one, {})[0];
                     }),
              IsEmpty());
  // Each room is named after the class it starts in, so that one can see later where it came from.
  Execute(
      "INSERT INTO RESOURCES (RESOURCENAME, INTERNALTYPEMAPID) SELECT C.CLASSNAME,"
      " M.INTERNALTYPEMAPID FROM RESOURCECLASS C JOIN RESOURCETYPEMAP M"
      " ON M.INTERNALCLASSID = C.INTERNALCLASSID WHERE C.CLASSNAME IN ('X0', 'X1')");

  // Rooms follow when names are exchanged, and keep their class when its modality goes.
  TModalityList exchanged;
  for (const int i : {0, 1}) {
    exchanged.Add(added[i]);
    // The first gets the name X1 and the second X0, in one save. Done one after the other without
    // a free name in between, the first step would collide.
    exchanged[i].ModalityName = added[1 - i].ModalityName;
  }
  post(exchanged, {});
  post({}, {added[0].InternalModalityID, added[2].InternalModalityID});
  const LentConnection connection(GetADODBPool()->GetConnection(), {GetADODBPool().get()});
  // Class X0 now has the room once called X1 and the other way round, so the rooms followed their
  // modality. X1 outlived its deleted modality because a room uses it, X2 had none and is gone,
  // and X3 shows a dash for no room.
  EXPECT_EQ(ReadRows(*connection,
                     "SELECT C.CLASSNAME, R.RESOURCENAME FROM RESOURCECLASS C"
                     " JOIN RESOURCETYPEMAP M ON M.INTERNALCLASSID = C.INTERNALCLASSID"
                     " LEFT JOIN RESOURCES R ON R.INTERNALTYPEMAPID = M.INTERNALTYPEMAPID"
                     " WHERE C.CLASSNAME STARTING WITH 'X' AND C.CLASSNAME < 'X4' ORDER BY 1"),
            "X0 X1; X1 X0; X3 -");
}

TEST_F(FacilityTest, InsuranceCompaniesAreFoundAndKeptWhileTheyPay) {
  CoInsuranceCompanyService companies(admin_);
  TInsuranceCompanyInfo company, stored;
  company.CompanyName = "Acme Health";
  company.ActiveStatus = true;
  // No fee schedule: -1 is accepted and read back as -1, while a key like 4711 must exist before
  // it can be used.
  company.FeeScheduleID = -1;
  ASSERT_EQ(companies.AddInsuranceCompany(company, stored).ErrorMessage, "");
  EXPECT_EQ(companies.GetInsuranceCompany(stored.CompanyID).FeeScheduleID, -1);
  // Spaces around the text and capitals don't count, and the word may stand inside the name.
  EXPECT_THAT(companies.FindInsuranceCompanies(" HEALTH "), SizeIs(1));
  EXPECT_EQ(companies.AddInsuranceCompany(company, stored).Status,
            TDBResultStatus::dbrsKeyViolation);
  company.CompanyName = "Other";
  company.FeeScheduleID = 4711;
  EXPECT_THAT(companies.AddInsuranceCompany(company, stored).ErrorMessage,
              HasSubstr("fee schedule"));
  Execute("INSERT INTO FEESCHEDULES (FEESCHEDULEID, FEESCHEDULENAME) VALUES (4711, 'All')");
  // The schedule exists but is just being deleted by somebody else. The company must not be stored
  // with a key that is about to lose its record.
  DuringChange("DELETE FROM FEESCHEDULES", [&] {
    EXPECT_THAT(companies.AddInsuranceCompany(company, stored).ErrorMessage,
                HasSubstr("fee schedule"));
  });
  stored = companies.GetInsuranceCompanyList()[0];
  stored.ActiveStatus = false;
  companies.UpdateInsuranceCompany(stored);
  // The name still fits; an inactive company is left out of the search.
  EXPECT_THAT(companies.FindInsuranceCompanies("HEALTH"), IsEmpty());
  Execute("INSERT INTO INSURANCECOVERAGE (INTERNALCOVERAGEID, INTERNALPAYERID) VALUES (1, :ID)",
          {{"ID", stored.CompanyID}});
  Execute("INSERT INTO PATIENTMODULE (PATIENTID, ISSUEROFPATIENTID) VALUES ('P1', 'EAST')");
  // The company is the payer of a coverage, and the coverage is a patient's. This chain makes the
  // company one that others depend on.
  Execute(
      "INSERT INTO PATIENTCOVERAGEMAP (INTERNALPATIENTID, INTERNALCOVERAGEID)"
      " SELECT INTERNALPATIENTID, 1 FROM PATIENTMODULE");
  int type = 0;
  EXPECT_EQ(companies.DependantsExistByInsuranceCompany({999, stored.CompanyID}, type), 1);
  EXPECT_EQ(type, 4);

  for (const char* name : {"Zürich", "Österreichische Kasse"}) {
    company.CompanyName = name;
    company.FeeScheduleID = -1;
    companies.AddInsuranceCompany(company, stored);
  }
  // By the alphabet Ö stands with O, so the list is Acme Health, Österreichische Kasse, Zürich. By
  // the plain codes of the letters Ö would come after Z, and Zürich would be at index 1. The
  // company named "Other" was refused twice and isn't there.
  EXPECT_EQ(companies.GetInsuranceCompanyList()[2].CompanyName, "Zürich");
}

TEST_F(FacilityTest, AnOlderFormOfAPayerKeepsWhatAColleagueHasChanged) {
  const ServiceConnection colleague = LogIn(TestDatabase::kAdministrator);
  CoEmployerInfoService employers(admin_), other_employers(colleague);
  TEmployerInfo employer;
  employer.EmployerName = "Acme ";
  employer.Country = "The United Kingdom";
  employer.FaxNumber = "1";
  employers.AddEmployer(employer, employer);
  // The space at the end is trimmed. The country is too long for its column and keeps its last 16
  // characters, the front being cut.
  EXPECT_EQ(employer.EmployerName + ',' + employer.Country, "Acme,e United Kingdom");
  const int id = employer.EmployerID;
  TEmployerInfo newer = other_employers.GetEmployer(id);
  newer.FaxNumber = "2";
  EXPECT_EQ(other_employers.UpdateEmployer(newer).Status, kSuccess);
  for (const char* city : {"Bonn", "Kiel"}) {
    employer.City = std::string(city);
    EXPECT_EQ(employers.UpdateEmployer(employer).Status, kSuccess);
    const TEmployerInfo stored = other_employers.GetEmployer(id);
    // The form still has fax number 1, which it was opened with, so the colleague's 2 stays
    // through both saves. Only the city is written.
    EXPECT_EQ(stored.City + stored.FaxNumber, city + std::string("2"));
  }

  CoInsuranceCompanyService companies(admin_), other_companies(colleague);
  TInsuranceCompanyInfo company;
  company.CompanyName = "Acme Health";
  company.FeeScheduleID = -1;
  companies.AddInsuranceCompany(company, company);
  // Makes the list long. A form taken from a list of some 600 companies has to be remembered as
  // shown just like one that was read alone.
  Execute(
      "INSERT INTO INSURANCECOMPANY (COMPANYNAME)"
      " SELECT 'Plan ' || ROW_NUMBER() OVER () FROM RDB$FIELDS ROWS 600");
  company = companies.GetInsuranceCompanyList()[0];
  TInsuranceCompanyInfo newer_company = other_companies.GetInsuranceCompany(company.CompanyID);
  newer_company.City = "Kiel";
  newer_company.ActiveStatus = true;
  EXPECT_EQ(other_companies.UpdateInsuranceCompany(newer_company).Status, kSuccess);
  company.State = "SH";
  // The form changes the state only. City and active status still have their old values in it and
  // must not overwrite the newer ones.
  EXPECT_EQ(companies.UpdateInsuranceCompany(company).Status, kSuccess);
  company = companies.GetInsuranceCompany(company.CompanyID);
  EXPECT_EQ(company.State + company.City, "SHKiel");
  EXPECT_TRUE(company.ActiveStatus);
}

// There may be a hundred thousand of them.
TEST_F(FacilityTest, StudiesFollowTheirRoomsAndAreLeftAloneOtherwise) {
  const TDepartmentInfo department = Add("EAST").DepartmentList[0];
  for (const char* room : {"1", "2"}) {
    Execute(
        "INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID, INSTITUTIONNAME, SCHEDULEDEXAMROOM,"
        " INTERNALDEPARTMENTID, PATLOCROOMDESC) VALUES ('1.' || :ROOM, 'EAST', :ROOM, :ID, :ROOM)",
        {{"ROOM", room}, {"ID", department.InternalDepartmentID}});
  }
  CoRISFacilityInfoService service(admin_);
  // Saves the rooms alone, without departments, and returns each study's room together with its
  // version, which shows whether the study was written to.
  const auto save = [&](const TRoomList& rooms) {
    TRISDepartmentList saved_departments, refused_departments;
    TRoomList saved, refused;
    IntArray keys;
    service.PostDepartmentsAndRooms({}, {}, saved_departments, refused_departments, keys, rooms, {},
                                    saved, refused, keys);
    return ReadRows(*BorrowConnection(*GetADODBPool()),
                    "SELECT SCHEDULEDEXAMROOM, STUDYVERSION FROM PATIENTSTUDY ORDER BY 1, 2");
  };
  TRoomList rooms = service.GetAllRooms(department.InternalDepartmentID);
  // The rooms are saved unchanged, and both studies still have version 1. Touching them without
  // need would be slow and would disturb those who work on them.
  EXPECT_EQ(save(rooms), "1 1; 2 1");
  std::swap(rooms[0].Room, rooms[1].Room);
  save(rooms);
  // Both columns name the room, and both must follow. The names are exchanged, so renaming one
  // after the other would end with the two studies in the same room.
  for (const char* room : {"SCHEDULEDEXAMROOM", "PATLOCROOMDESC"}) {
    EXPECT_EQ(
        ReadRows(*BorrowConnection(*GetADODBPool()),
                 std::string("SELECT ") + room + " FROM PATIENTSTUDY ORDER BY STUDYINSTANCEUID"),
        "2; 1")
        << room;
  }

  // Another department goes on with its room of the same name.
  Execute(
      "INSERT INTO DEPARTMENTS (INTERNALDEPTID, INTERNALFACILITYID, DEPTNAME)"
      " SELECT 99, INTERNALFACILITYID, 'OTHER' FROM FACILITIES WHERE FACILITYNAME = 'EAST'");
  Execute(
      "INSERT INTO ROOMS (INTERNALFACILITYID, INTERNALDEPTID, ROOM)"
      " SELECT INTERNALFACILITYID, 99, '1' FROM FACILITIES WHERE FACILITYNAME = 'EAST'");
  rooms = service.GetAllRooms(department.InternalDepartmentID);
  // After the exchange study 1.2 is in this room "1", which is now renamed to "9". The other
  // department's "1" is sent along unchanged.
  rooms[0].Room = "9";
  rooms.Add(service.GetAllRooms(99)[0]);
  // The scheduled room goes with the institution's name, and EAST still has a room "1" in the
  // other department, so that text stays. The patient's place goes with the department's key and
  // becomes "9".
  EXPECT_EQ(save(rooms).substr(0, 2), "1 ");
  EXPECT_EQ(Number("SELECT PATLOCROOMDESC FROM PATIENTSTUDY WHERE STUDYINSTANCEUID = '1.2'"), 9);

  // Patients move with their room, also where two rooms change places and names.
  Execute(
      "INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID, INTERNALDEPARTMENTID, PATLOCROOMDESC)"
      " VALUES ('1.3', 99, '1')");
  const auto patients = [] {
    return ReadRows(*BorrowConnection(*GetADODBPool()),
                    "SELECT IIF(INTERNALDEPARTMENTID = 99, 'other', 'own'), PATLOCROOMDESC"
                    " FROM PATIENTSTUDY ORDER BY STUDYINSTANCEUID");
  };
  rooms = service.GetAllRooms(department.InternalDepartmentID);
  ASSERT_EQ(rooms[1].Room, "9");
  // The department changes and the name stays. The patient in room "9" goes along, and the one
  // already in the other department's room "1" isn't affected.
  rooms[1].InternalDeptID = 99;
  save(rooms);
  EXPECT_EQ(patients(), "own 2; other 9; other 1");
  rooms[0].InternalDeptID = 99;
  rooms[0].Room = "1";
  // Two moves that cross: own room "2" goes to the other department as "1", and the "1" from there
  // comes here under its own name. Study 1.1 ends as "other 1" and study 1.3 as "own 1". Done step
  // by step on names, both would be caught by the second move.
  rooms[1] = service.GetAllRooms(99)[0];
  ASSERT_EQ(rooms[1].Room, "1");
  rooms[1].InternalDeptID = department.InternalDepartmentID;
  save(rooms);
  EXPECT_EQ(patients(), "other 1; other 9; own 1");
}

TEST_F(FacilityTest, RoomsExchangeTheirNamesInOneSave) {
  TFacilityInfo east = Add("EAST");
  TDepartmentInfo other;
  other.InternalDepartmentID = -1;
  other.DepartmentName = "ULTRASOUND";
  other.RoomList.Add().Room = "3";
  east.DepartmentList.Add(other);
  ASSERT_EQ(facilities_.UpdateFacility(east, true, false).ErrorMessage, "");
  east = facilities_.GetFacility(east.InternalFacilityID);
  for (const char* room : {"1", "2", "3"}) {
    Execute(
        "INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID, INSTITUTIONNAME, SCHEDULEDEXAMROOM)"
        " VALUES ('1.' || :ROOM, 'EAST', :ROOM)",
        {{"ROOM", room}});
  }
  TRoomList& rooms = east.DepartmentList[0].RoomList;
  TRoomInfo& third = east.DepartmentList[1].RoomList[0];
  // Two exchanges make a ring of three: 1 and 2 become 2 and 1, then the 2 changes with 3. In the
  // end 1 is called 3, 2 is called 1 and 3 is called 2, so no order of single renames avoids a
  // name that is still taken.
  std::swap(rooms[0].Room, rooms[1].Room);
  std::swap(rooms[0].Room, third.Room);
  // The departments exchange their names in the same save, so neither names of rooms nor of
  // departments can tell the records apart, only keys.
  std::swap(east.DepartmentList[0].DepartmentName, east.DepartmentList[1].DepartmentName);
  EXPECT_EQ(facilities_.UpdateFacility(east, true, false).ErrorMessage, "");
  EXPECT_EQ(ReadRows(*BorrowConnection(*GetADODBPool()),
                     "SELECT SCHEDULEDEXAMROOM FROM PATIENTSTUDY ORDER BY STUDYINSTANCEUID"),
            "3; 1; 2");
}

TEST_F(FacilityTest, RoomsAndResourcesComeByTheAlphabetAndHaveNames) {
  TFacilityInfo east = Add("EAST");
  TDepartmentInfo& department = east.DepartmentList[0];
  for (const char* name : {"Übergabe", "Zimmer", "aufnahme"}) department.RoomList.Add().Room = name;
  ASSERT_EQ(facilities_.UpdateFacility(east, true, false).ErrorMessage, "");
  std::vector<std::string> rooms, resources;
  for (const TRoomInfo& room :
       CoRISFacilityInfoService(admin_).GetAllRooms(department.InternalDepartmentID)) {
    rooms.push_back(room.Room);
  }
  // Umlauts stand with their plain letters and capitals don't count: by plain codes "Zimmer" would
  // come before "aufnahme", and "Übergabe" after both.
  EXPECT_THAT(rooms, ElementsAre("1", "2", "aufnahme", "Übergabe", "Zimmer"));

  TRISResourceInfoList list, saved, refused;
  for (const char* name : {"Öffner", "", "Ultraschall", "angio"}) {
    // A copy of the scanner, so that each has a valid type, department and room, and nothing but
    // the missing name can be the reason for a refusal.
    TRISResourceInfo& resource = list.Add(east.ResourceInfoList[0]);
    resource.InternalResourceID = -1;
    resource.ResourceName = name;
  }
  IntArray keys;
  CoRISResourcesService(admin_).PostFacilityResources(list, {}, saved, refused, keys);
  EXPECT_THAT(refused, SizeIs(1)) << "nobody could choose one without a name";
  for (const TRISResourceInfo& resource :
       facilities_.GetFacilityResourcesByFacilityID(east.InternalFacilityID)) {
    resources.push_back(resource.ResourceName);
  }
  EXPECT_THAT(resources, ElementsAre("angio", "CT 1", "Öffner", "Ultraschall"));
}

// Their forms show them in different orders.
TEST_F(FacilityTest, AdministratorsSaveTheSameResourcesAtOnce) {
  constexpr int kResources = 100, kRounds = 20;
  TRISResourceInfoList resources = Add("EAST").ResourceInfoList;
  for (int i = 2; i <= kResources; ++i) {
    TRISResourceInfo& other = resources.Add(resources[0]);
    // From -2 to -100, each different. With the one from Add that makes 100.
    other.InternalResourceID = -i;
    other.ResourceName = "CT " + std::to_string(i);
  }
  const auto post = [&](const TRISResourceInfoList& list) {
    TRISResourceInfoList saved, refused;
    IntArray keys;
    const TDBPostResultInfo result = CoRISResourcesService(Another(admin_))
                                         .PostFacilityResources(list, {}, saved, refused, keys);
    // Turned into an exception so that a failure in one of the threads is reported by AtOnce.
    if (result.Status != kSuccess) throw std::runtime_error(result.ErrorMessage);
    return saved;
  };
  TRISResourceInfoList stored = post(resources);
  // Sent without a facility. The save must keep the stored one, or the resources would disappear
  // from every facility's list.
  for (TRISResourceInfo& resource : stored) resource.InternalFacilityID = 0;
  EXPECT_THAT(AtOnce(6,
                     [&](int i) {
                       TRISResourceInfoList own = stored;
                       // Every other thread saves in the opposite order. Two saves that lock the
                       // same records from both ends would wait for each other, so the service has
                       // to bring them into one order or try again.
                       if (i % 2) std::ranges::reverse(own.Elements());
                       for (int round = 0; round < kRounds; ++round) post(own);
                     }),
              IsEmpty());
  // The join drops resources that have lost their facility, so 100 means that none did.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM RESOURCES JOIN FACILITIES USING (INTERNALFACILITYID)"),
            kResources)
      << "whatever the list names, they stay where they are";
  stored[0].Room->RoomID = 12345;
  EXPECT_ANY_THROW(post(stored)) << "in no room, where no list would show it";
}

TEST_F(FacilityTest, ADepartmentSavedAtTheSecondAttemptIsSaved) {
  const int facility = Add("EAST").InternalFacilityID;
  // A sequence isn't rolled back with a transaction. It goes on counting over both attempts, and
  // the conflict below comes once only.
  Execute("CREATE SEQUENCE CHANGES");
  Execute("CREATE TABLE HELD (HELD INTEGER)");
  Execute("INSERT INTO HELD VALUES (0)");
  // First the name is made free. The change after that meets somebody else.
  Execute(
      "CREATE TRIGGER MEETS_OTHERS FOR DEPARTMENTS AFTER UPDATE AS BEGIN"
      " IF (NEXT VALUE FOR CHANGES = 2) THEN BEGIN UPDATE HELD SET HELD = 1;"
      " IN AUTONOMOUS TRANSACTION DO UPDATE HELD SET HELD = 2; END END");
  TRISDepartmentList departments, saved, refused;
  TRISDepartmentInfo& department = departments.Add();
  department.InternalDepartmentID =
      Number("SELECT INTERNALDEPTID FROM DEPARTMENTS WHERE INTERNALFACILITYID = " +
             std::to_string(facility));
  department.InternalFacilityID = facility;
  department.DepartmentName = "MRI";
  TRoomList rooms;
  IntArray keys;
  EXPECT_EQ(CoRISFacilityInfoService(admin_)
                .PostDepartmentsAndRooms(departments, {}, saved, refused, keys, {}, {}, rooms,
                                         rooms, keys)
                .ErrorMessage,
            "");
  // Two changes in the attempt that fails and two in the one that succeeds make four, so the next
  // number is 5. Without a second attempt it would be 3.
  EXPECT_EQ(Number("SELECT NEXT VALUE FOR CHANGES FROM RDB$DATABASE"), 5);
  // The list is filled anew at the second attempt: the department is in it once, and not a second
  // time from the attempt that was undone.
  EXPECT_THAT(saved, SizeIs(1));
}

}  // namespace
}  // namespace station
