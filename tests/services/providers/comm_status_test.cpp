// How programs that send and fetch studies note what becomes of them.

#include "data/access/comm_status.h"

#include <gtest/gtest.h>

#include "tests/services/service_test.h"

namespace station {
namespace {

// Each test starts with one request for study 1.2 at service 7, opened in a client dataset.
// SetCommStatus works on that dataset, and Stored reads the row back from the database, so the
// tests see what was really saved and not just what the client holds.
class CommStatusTest : public ServiceTest {
 protected:
  CommStatusTest() {
    Execute("INSERT INTO SERVICELIST (SERVICEID, SERVICENAME) VALUES (7, 'Archive')");
    // With 8 failures already noted, the second failure in a test is the tenth.
    Execute(
        "INSERT INTO REQUESTLIST (SERVICEID, STUDYINSTANCEUID, STATUS, PRIORITY, NUMFAILURES)"
        " VALUES (7, '1.2', 0, 9, 8)");
    // Opening comes last, as the dataset has to find the row inserted just before.
    EXPECT_TRUE(requests_.Open({{"STUDYINSTANCEUID", "1.2"}, {"SERVICEID", 7}}));
  }

  // STATUS, NUMFAILURES, NUMWARNINGS and PRIORITY.
  static std::string Stored() {
    std::string values;
    for (const char* column : {"STATUS", "NUMFAILURES", "NUMWARNINGS", "PRIORITY"}) {
      // The query has no WHERE, so it relies on the table holding a single request. A blank
      // follows each number, the last one too, as in "1 8 0 9 ".
      values += std::to_string(Number(std::string("SELECT ") + column + " FROM REQUESTLIST")) + " ";
    }
    return values;
  }

  // This has to stand before requests_, which takes its address.
  TZRCDSModule module_{LogIn(TestDatabase::kAdministrator), "QueryServiceProviderService"};
  TZRClientDataSet requests_{&module_, "RequestProvider"};
};

TEST_F(CommStatusTest, WhatFailsWaitsLongerAndAfterTenTimesForAUser) {
  EXPECT_EQ(GetPriority(requests_), DicomPriority::High);
  // The steps build on each other. Starting work changes only the status; each failure or warning
  // adds 1 to the priority, from 9 up to 12 and 13, and a higher number is less urgent. A warning
  // counts apart and leaves the request waiting with 0. The tenth failure gives -100, the eleventh
  // -1 again.
  const struct {
    int status;
    bool is_warning;
    const char* stored;
  } steps[] = {{kCommInProgress, false, "1 8 0 9 "},
               {kCommFailed, false, "-1 9 0 10 "},
               {kCommFailed, true, "0 9 1 11 "},
               {kCommFailed, false, "-100 10 1 12 "},
               {kCommFailed, false, "-1 11 1 13 "}};
  for (const auto& [status, is_warning, stored] : steps) {
    SetCommStatus(module_, requests_, status, is_warning);
    EXPECT_EQ(Stored(), stored);
  }
  EXPECT_EQ(GetPriority(requests_), DicomPriority::Medium);
}

TEST_F(CommStatusTest, WhatFailsStaysAsUrgentAsSomebodyHasMadeItMeanwhile) {
  for (const auto& [priority, stored] : {std::pair(2, "-1 9 0 3 "), {5, "-100 10 0 6 "}}) {
    // The change bypasses the dataset, which was opened with priority 9. The stored 2 has to
    // become 3, and not 10 from the client's older value.
    Execute("UPDATE REQUESTLIST SET PRIORITY = :PRIORITY", {{"PRIORITY", priority}});
    SetCommStatus(module_, requests_, kCommFailed, false);
    EXPECT_EQ(Stored(), stored);
  }
}

TEST_F(CommStatusTest, ARequestIsGivenUpWhenItHasFailedTooOften) {
  // The row already has 8 failures, so it has reached this limit: the status becomes -100 while
  // the count stays at 8, and the log names that number.
  requests_.Set("MAXFAILURES", 8);
  SetCommStatus(module_, requests_, kCommFailed, false, 3);
  EXPECT_EQ(Stored(), "-100 8 0 10 ");
  EXPECT_EQ(Number("SELECT NUMCOMPLETED FROM REQUESTLIST"), 3);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM COMMUNICATIONLOG WHERE DESCRIPTION CONTAINING '(8)'"), 1);
}

TEST_F(CommStatusTest, TheLogHasTheBeginningOfALongReason) {
  TZRClientDataSet log(&module_, "CommLogProvider");
  log.Open();
  log.Append();
  // The text has 307 characters, of which 255 are kept, and saving must still succeed.
  log.Set("DESCRIPTION", "Refused" + std::string(300, '!'));
  EXPECT_EQ(log.ApplyUpdates(), 0);
  EXPECT_EQ(Number("SELECT CHAR_LENGTH(DESCRIPTION) FROM COMMUNICATIONLOG"), 255);
}

TEST_F(CommStatusTest, AStudyThatWasFetchedIsFetchedAgainWhenSomebodyAsks) {
  const char* const waiting = "SELECT COUNT(*) FROM GET_REQUEST_STUDY";
  Execute("INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID, ACCESSIONNUMBER) VALUES ('1.2', 'A1')");
  for (const int fetched : {1, 2}) {
    Execute("EXECUTE PROCEDURE SET_REQUESTLIST_THREAD(7, '1.2', 1)");
    SetCommStatus(module_, requests_, kCommFinished, false, 5);
    const char* const status = "SELECT OUTPUTSTATUS FROM GET_REQUEST_STATUS(7, '1.2')";
    EXPECT_EQ(Number(status), kCommFinished);
    // A day later the finished fetch no longer counts, and the status falls back to waiting.
    Execute("UPDATE REQUESTLOG SET TIMEFINISHED = DATEADD(-1 DAY TO TIMEFINISHED)");
    EXPECT_EQ(Number(status), kCommWaits) << "nobody asks for it now";
    EXPECT_EQ(Number("SELECT COUNT(*) FROM REQUESTLOG"
                     " WHERE SERVICENAME = 'Archive' AND ACCESSIONNUMBER = 'A1'"),
              fetched)
        << "as the study is known here";
    EXPECT_EQ(Number(waiting), 0);

    // The same study and service are asked for again, which has to save without an error although
    // such a request was stored before.
    requests_.Append();
    requests_.Set("STUDYINSTANCEUID", "1.2");
    requests_.Set("SERVICEID", 7);
    requests_.Set("STATUS", kCommWaits);
    // These 24 characters exceed the 16 that DICOM permits for an accession number.
    requests_.Set("ACCESSIONNUMBER", "longer than DICOM allows");
    EXPECT_EQ(requests_.ApplyUpdates(), 0);
    EXPECT_EQ(Number(waiting), 1);
    Execute("UPDATE REQUESTLIST SET STATUS = NULL");
    // The fetch now counts as recent again, which gave kCommFinished above. With a new request
    // open, the answer must be kCommWaits instead.
    Execute("UPDATE REQUESTLOG SET TIMEFINISHED = CURRENT_TIMESTAMP");
    EXPECT_EQ(Number(status), kCommWaits) << "it comes once more";
  }
}

}  // namespace
}  // namespace station
