/*
 * Prepares two linked places with users and reference data, and gives tests a way to wait until a
 * screen shows what they expect. The constructor fills the practice's database, links the places
 * and starts them; Open logs the users in, each connection standing for one person at one station.
 * Helpers take such a connection, turn the answers of its station into plain text, and Awaits
 * polls that text until it matches. Close followed by Open restarts the practice while the clinic
 * keeps running.
 */
#pragma once

#include <gmock/gmock.h>

#include <algorithm>
#include <chrono>
#include <map>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "contract/object_storage_service.h"
#include "contract/worklist.h"
#include "tests/services/served_station.h"
#include "tests/support/temp_folder.h"

namespace station {

// A practice and the clinic nearby, which keep copies of each other's images. The practice has a
// station at its desk and one in the reading room, on one database; only a server allows that, and
// without one all sit at the same station.
class PracticeTest : public ::testing::Test {
 protected:
  // The reference rows and both links are in place before any station starts. The clinic is
  // started here and not in Open, so reopening the practice doesn't start it a second time.
  PracticeTest() {
    for (const char* sql : kPractice) practice_.Change(sql);
    practice_.KeepCopiesAt(clinic_);
    clinic_.KeepCopiesAt(practice_);
    if (std::getenv("STATION_TEST_SERVER")) second_ = std::make_unique<ServedStation>(practice_);
    clinic_.Start();
    Open();
  }

  // Callable again after Close: it replaces all seven connections, including the clinic's. A
  // failed assertion leaves this method at once, before any of the logins below it.
  void Open() {
    // Without a second station this refers to the practice itself, so the loop below asks the same
    // station twice and all six of the practice's users log in there.
    ServedStation& reading_room = second_ ? *second_ : practice_;
    practice_.Start();
    if (second_) second_->Start();
    for (ServedStation* station : {&practice_, &reading_room, &clinic_}) {
      ASSERT_TRUE(station->Ask<CoObjectStorageService>([](auto&) { return true; }));
    }
    admin_ = practice_.LogIn(TestDatabase::kAdministrator);
    desk_ = practice_.LogIn("Desk");
    physician_ = practice_.LogIn("Cuddy");
    scanner_ = reading_room.LogIn("Scanner");
    reader_ = reading_room.LogIn("House");
    typist_ = reading_room.LogIn("Typist");
    colleague_ = clinic_.LogIn(TestDatabase::kAdministrator);
  }
  // Stops in the reverse of the order in which Open starts, passing the same signal to both. The
  // connections of the practice's users are not renewed until Open runs again.
  void Close(int signal) {
    if (second_) second_->Stop(signal);
    practice_.Stop(signal);
  }

  // What people see of a study in their lists. Each station has its own statuses.
  struct Study {
    // Patient ID and name, joined by a space.
    std::string Patient;
    std::string Content;  // how many objects, and their modalities
    std::string Status;
  };
  using Studies = std::map<std::string, Study>;  // by what they are called

  // The map is sorted by study name, so the order in which a station lists its studies doesn't
  // matter when lines are compared. A study "Chest" of "7 Adams" with "2 CT" and status "New"
  // becomes "Chest of 7 Adams: 2 CT, New", or ends after "CT" without the status.
  static std::vector<std::string> Lines(const Studies& studies, bool with_status) {
    std::vector<std::string> lines;
    for (const auto& [name, study] : studies) {
      lines.push_back(name + " of " + study.Patient + ": " + study.Content +
                      (with_status ? ", " + study.Status : ""));
    }
    return lines;
  }

  // Worklist and CanAllBeOpened share this query, so both judge the same selection of studies. The
  // list is returned by value and outlives the temporary answer it comes from.
  static auto FindStudies(const ServiceConnection& screen) {
    TStudySearchRequest request;
    request.NumberOfRecords = 50;
    request.StudyQueryInfo->DateRangeValue = -1;
    return CoPatientAndStudyQueryService(screen)
        .GetStudiesForUserMatchingCriteria(request)
        .StudySourceInfoList;
  }

  // Studies are keyed by description, so a test needs a different one for each study. A repeated
  // description fails the test and the first entry stays; as Awaits calls this in its loop, even a
  // passing duplicate counts as a failure.
  static Studies Worklist(const ServiceConnection& screen) {
    Studies studies;
    for (const TStudySourceInfo& study : FindStudies(screen)) {
      // Three objects with modalities "CT" read "3 CT"; a count of zero reads "nothing", whatever
      // the modalities say.
      const std::string content = study.NumObjects > 0
                                      ? std::to_string(study.NumObjects) + " " + study.Modalities
                                      : "nothing";
      const Study shown{study.PatientID + " " + study.PatientName, content, study.Status};
      EXPECT_TRUE(studies.emplace(study.StudyDescription, shown).second)
          << study.StudyDescription << " is there twice";
    }
    return studies;
  }

  // Takes the study's instance UID, not the description that keys Studies, and flattens series and
  // their ranges into one list in the order given.
  static std::vector<TEnhancedSeriesObjectDescriptor> ObjectsOf(const ServiceConnection& screen,
                                                                const std::string& study) {
    std::vector<TEnhancedSeriesObjectDescriptor> objects;
    const TStudyDescriptor content =
        CoObjectStorageService(screen).GetStudyDescription(study, "", 0);
    for (const TSeriesDescriptor& series : content.SeriesList) {
      for (const TSubSeriesDescriptor& range : series.SubSeriesList) {
        for (const TEnhancedSeriesObjectDescriptor& object : range.SeriesObjectList) {
          objects.push_back(object);
        }
      }
    }
    return objects;
  }

  // Lists count an object as soon as it is known, a moment before it can be opened.
  static bool CanAllBeOpened(const ServiceConnection& screen) {
    // True for an empty list and for studies without objects, so it says nothing about whether the
    // expected images have arrived. Awaits therefore compares the lines as well.
    return std::ranges::all_of(FindStudies(screen), [&](const TStudySourceInfo& study) {
      return std::ranges::all_of(ObjectsOf(screen, study.StudyInstanceUID),
                                 &TEnhancedSeriesObjectDescriptor::FileExists);
    });
  }

  // Stations do some of their work by and by.
  static void Awaits(const ServiceConnection& screen, const Studies& studies, bool with_status) {
    // A steady clock keeps the limit of one minute unaffected by changes to the system time. The
    // limit is checked between rounds, so a slow round can run past it.
    const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
    const std::vector<std::string> expected = Lines(studies, with_status);
    // Objects are looked up only once the lines match, which spares a request per study in the
    // rounds before that.
    while ((Lines(Worklist(screen), with_status) != expected || !CanAllBeOpened(screen)) &&
           std::chrono::steady_clock::now() < end) {
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }
    // Asks afresh after the loop, so that a timeout reports the differing lines and not merely
    // that time ran out.
    EXPECT_EQ(Lines(Worklist(screen), with_status), expected);
    EXPECT_TRUE(CanAllBeOpened(screen));
  }

  // Run in this order, since later rows use the numbers of earlier ones: group 50, fee schedule 1,
  // procedure 501, study types 11 and 12. The five users copy status and password from 'admin' and
  // differ in name and role; a role name absent from ROLELIST would silently drop its user. TRIM
  // is needed because the UNION pads the names to the longest, so 'Desk' would otherwise carry
  // three spaces to match 'Scanner'. The last two statements overwrite a setting that already
  // exists instead of adding a second one.
  static constexpr const char* kPractice[] = {
      "INSERT INTO GROUPLIST (GROUPID, GROUPNAME, ACCESSTYPE, STATUSSTART, STATUSEND)"
      " VALUES (50, 'All', 5, 0, 999)",
      "INSERT INTO USERLIST (USERNAME, LASTNAME, GROUPID, ROLEID, STATUS, USERPASSWORD,"
      " ACCOUNTNOTE, PASSWORDTIMESTAMP)"
      " SELECT TRIM(N.NAME), TRIM(N.NAME), 50, R.ROLEID, U.STATUS, U.USERPASSWORD, U.ACCOUNTNOTE,"
      " U.PASSWORDTIMESTAMP FROM USERLIST U CROSS JOIN"
      " (SELECT 'Desk' NAME, 'RECEPTIONIST' WORK FROM RDB$DATABASE"
      " UNION SELECT 'Scanner', 'TECHNOLOGIST' FROM RDB$DATABASE"
      " UNION SELECT 'House', 'INTERPRETING MD' FROM RDB$DATABASE"
      " UNION SELECT 'Typist', 'TRANSCRIPTIONIST' FROM RDB$DATABASE"
      " UNION SELECT 'Cuddy', 'REFERRING MD' FROM RDB$DATABASE) N"
      " JOIN ROLELIST R ON R.ROLENAME = N.WORK WHERE U.USERNAME = 'admin'",
      "INSERT INTO FEESCHEDULES (FEESCHEDULEID, FEESCHEDULENAME, FEESCHEDULETYPE, ISACTIVE)"
      " VALUES (1, 'All', 'PROCEDURE', 'Y')",
      "INSERT INTO FACILITIES (INTERNALFACILITYID, FACILITYNAME, FEESCHEDULEID)"
      " VALUES (1, 'North', 1)",
      "INSERT INTO PROCCODES (PROCCODEID, PROCCODENAME, ISACTIVE) VALUES (501, '71250', 'Y')",
      "INSERT INTO FEESCHEDULEDETAILS (FEESCHEDULEID, PROCCODEID, PROCCHARGEAMOUNT)"
      " VALUES (1, 501, 120)",
      "INSERT INTO STUDYTYPES (INTERNALSTUDYTYPEID, STUDYTYPECODE, DESCRIPTION, MODALITYID,"
      " DURATION) SELECT 11, 'CT', 'CT Chest', MODALITYID, 30 FROM MODALITIES"
      " WHERE MODALITYNAME = 'CT'",
      "INSERT INTO STUDYTYPES (INTERNALSTUDYTYPEID, STUDYTYPECODE, DESCRIPTION, MODALITYID,"
      " DURATION) SELECT 12, 'CR', 'X-ray Chest', MODALITYID, 30 FROM MODALITIES"
      " WHERE MODALITYNAME = 'CR'",
      "INSERT INTO STUDYTYPEDETAILS (INTERNALSTUDYTYPEID, PROCCODEID) VALUES (11, 501)",
      "INSERT INTO STUDYTYPEDETAILS (INTERNALSTUDYTYPEID, PROCCODEID) VALUES (12, 501)",
      "INSERT INTO INSURANCECOMPANY (COMPANYID, COMPANYNAME) VALUES (9, 'Rock')",
      "UPDATE OR INSERT INTO CONFIG (USERNAME, ITEM, INTVALUE) VALUES ('SYSTEM',"
      " 'Sign Report Process Interval (s)', 1) MATCHING (USERNAME, ITEM)",
      "UPDATE OR INSERT INTO CONFIG (USERNAME, ITEM, INTVALUE) VALUES ('SYSTEM',"
      " 'Sign Report Delay Interval (min)', 0) MATCHING (USERNAME, ITEM)"};

  // Declared first because both stations take it when they are built. Members are destroyed in
  // reverse, so connections go before stations, and the folder goes last.
  const TempFolder folder_;
  ServedStation practice_{"PRACTICE", folder_}, clinic_{"CLINIC", folder_};
  // Null unless STATION_TEST_SERVER is set, so check it before use.
  std::unique_ptr<ServedStation> second_;
  ServiceConnection admin_, desk_, scanner_, reader_, typist_, physician_, colleague_;
};

}  // namespace station
