// A study whose report is to be amended waits for that, then is what it was before.

#include "contract/amendment_request_service.h"
#include "contract/patient_merge_service.h"
#include "tests/services/during_change.h"
#include "tests/services/worklist/worklist_test.h"

namespace station {
namespace {

// Posts amendment requests through the service against a test database, then checks the stored
// requests and the STATUSORDER of their studies. A list that was posted comes back with its saved
// ids, and posting such an entry again with another Status reviews that request instead of making
// a new one. In these tests an open request (Status 10) puts its study at 170, and the study gets
// its former order back once nothing is left to wait for. Other tests cover grouped and merged
// studies, changes made at the same time, outdated forms, access rights and renamed users.
class AmendmentRequestTest : public WorklistTest {};

TEST_F(AmendmentRequestTest, TheStudyWaitsUntilItIsReviewed) {
  AddPatient("P1");
  AddStudy(1, "P1", {{"STATUSORDER", 180}});
  CoAmendmentRequestService service(LogIn(TestDatabase::kAdministrator));
  // The minimum covers all studies, so after the second one is added, a result of 180 shows that
  // neither of them was left behind at 170.
  const auto status = [] { return Number("SELECT MIN(STATUSORDER) FROM PATIENTSTUDY"); };
  TAmendmentRequestInfoList requests, saved;
  TAmendmentRequestInfo& request = requests.Add();
  request.RequestId = 0;  // as programs send it that leave it out
  request.Status = 10;
  request.RequestDate = 46000;
  request.SourceSOPInstanceUID = "1.5";
  // On success the return code is the new status order of the study, here 170 in place of 180, so
  // that a caller needn't read it again.
  EXPECT_EQ(
      service.PostAmendmentRequestList(Uid(1), "", "", requests, true, saved).IntegerReturnCode,
      170);
  EXPECT_EQ(status(), 170);
  TZRAmendmentRequestStudyInfo study;
  ASSERT_EQ(service.GetReportAmendmentRequestList(Uid(1), "1.5", study).size(), 1u);
  EXPECT_FALSE(study.AmendmentWithoutRequestEnabled);
  EXPECT_EQ(saved[0].RequestedByUser, TestDatabase::kAdministrator) << "who else?";

  // Another study is read together with it from now on.
  AddStudy(2, "P1", {{"STATUSORDER", 120}});
  // Both studies get study 1 as their primary one, which makes the request saved for study 1 count
  // for study 2 as well.
  for (const int each : {1, 2}) {
    Insert("STUDYGROUP", {{"INTERNALSTUDYID", each}, {"PRIMARYINTERNALSTUDYID", 1}});
  }
  // Study 2 came in at 120 after the request was saved, so both are set to waiting by hand here.
  Execute("UPDATE PATIENTSTUDY SET STATUSORDER = 170");
  service.GetReportAmendmentRequestList(Uid(2), "1.5", study);
  EXPECT_FALSE(study.AmendmentWithoutRequestEnabled) << "their report is the same";

  saved[0].Status = 20;  // refused
  // A date of zero must not wipe the stored one: 46000 is still expected below.
  saved[0].RequestDate = 0;
  requests = saved;
  // The request was made for study 1 but is refused by way of study 2. Both return to 180, the
  // order study 1 had before the request, though study 2 was added with 120.
  EXPECT_EQ(
      service.PostAmendmentRequestList(Uid(2), "", "", requests, true, saved).IntegerReturnCode,
      180);
  EXPECT_EQ(status(), 180);
  const auto of_patient =
      service.GetPatientAmendmentRequestList(Number("SELECT INTERNALPATIENTID FROM PATIENTMODULE"));
  ASSERT_EQ(of_patient.size(), 1u);
  // The test sets neither the completion nor the reviewer nor the review date itself, so they have
  // to come from the service when the status goes to 20.
  EXPECT_TRUE(of_patient[0].StudyAmendmentCompleted);
  EXPECT_EQ(of_patient[0].RequestDate, 46000);
  EXPECT_EQ(of_patient[0].ReviewedByUser, TestDatabase::kAdministrator);
  EXPECT_GT(of_patient[0].ReviewDate, 46000);

  // One that can't be saved leaves the study alone.
  requests[0].RequestId = 999;
  requests[0].Status = 10;
  requests[0].StudyAmendmentCompleted = false;
  // No request has the id 999, so the call fails with -1 in place of a status order. An open
  // request would otherwise have put the studies at 170, which is why 180 afterwards shows that
  // nothing was changed.
  EXPECT_EQ(
      service.PostAmendmentRequestList(Uid(1), "", "", requests, true, saved).IntegerReturnCode,
      -1);
  EXPECT_EQ(status(), 180);
}

// Both studies start at 200 and only study 1 has a request. After study 1 is merged into study 2,
// the result has to wait at 170, and it returns to 200 only when the last request is reviewed.
TEST_F(AmendmentRequestTest, AStudyThatTakesInAnotherOneWaitsForItsRequests) {
  AddPatient("P1");
  for (const int number : {1, 2}) AddStudy(number, "P1", {{"STATUSORDER", 200}});
  const ServiceConnection admin = LogIn(TestDatabase::kAdministrator);
  CoAmendmentRequestService service(admin);
  TAmendmentRequestInfoList requests, saved;
  TAmendmentRequestInfo& request = requests.Add();
  request.RequestId = -1;
  request.Status = 10;
  service.PostAmendmentRequestList(Uid(1), "", "", requests, true, saved);
  TMergeStudyOperationInfo merge;
  merge.OldStudyInstanceUID = Uid(1);
  merge.NewStudyInstanceUID = Uid(2);
  CoPatientMergeService(admin).MergeTwoStudies(merge);
  const auto status = [] { return Number("SELECT MIN(STATUSORDER) FROM PATIENTSTUDY"); };
  EXPECT_EQ(status(), 170);

  // A colleague still has the former study open.
  TZRAmendmentRequestStudyInfo study;
  // The UID of the merged study must still lead to the open request. That request names no source
  // report, yet it keeps "1.5" from being amended without one.
  service.GetReportAmendmentRequestList(Uid(1), "1.5", study);
  EXPECT_FALSE(study.AmendmentWithoutRequestEnabled);
  // Somebody wants to have another report of it amended, too.
  const TAmendmentRequestInfoList first = saved;
  // The first answer went to saved, so requests still has the id -1 and this makes a second
  // request.
  service.PostAmendmentRequestList(Uid(2), "", "", requests, true, saved);
  // The loop runs over copies, since each post overwrites saved. The study is still at 170 before
  // the second round, because refusing one request leaves the other one open.
  for (const TAmendmentRequestInfoList& reviewed : {first, TAmendmentRequestInfoList(saved)}) {
    EXPECT_EQ(status(), 170);
    requests = reviewed;
    requests[0].Status = 20;  // refused
    service.PostAmendmentRequestList(Uid(1), "", "", requests, true, saved);
  }
  EXPECT_EQ(status(), 200);
}

TEST_F(AmendmentRequestTest, TheStudyWaitsForARequestThatIsMadeWhileAnotherOneIsReviewed) {
  AddPatient("P1");
  AddStudy(1, "P1", {{"STATUSORDER", 200}});
  CoAmendmentRequestService service(LogIn(TestDatabase::kAdministrator));
  TAmendmentRequestInfoList requests;
  TAmendmentRequestInfo& request = requests.Add();
  request.RequestId = -1;
  request.Status = 10;
  // The list is both sent and filled with the answer, so that the next post carries the saved id
  // and reviews this request.
  service.PostAmendmentRequestList(Uid(1), "", "", requests, true, requests);
  requests[0].Status = 20;  // refused
  // The block acts as another program that adds the open request 999 while the refusal is being
  // saved. Going only by the request it was sent, the service would put the study back to 200, but
  // 170 has to stay for the new one.
  DuringChange(
      "EXECUTE BLOCK AS BEGIN"
      " INSERT INTO AMENDMENTREQUEST (AMENDREQUESTID, INTERNALSTUDYID, STATUS,"
      " STUDYAMENDMENTCOMPLETED)"
      " SELECT 999, INTERNALSTUDYID, 10, 'N' FROM PATIENTSTUDY;"
      " UPDATE PATIENTSTUDY SET STATUSORDER = 170; END",
      [&] { service.PostAmendmentRequestList(Uid(1), "", "", requests, true, requests); });
  EXPECT_EQ(Number("SELECT STATUSORDER FROM PATIENTSTUDY"), 170);
}

// Whoever wants to have something else amended still sees the first request as it was.
TEST_F(AmendmentRequestTest, AReviewStaysBesideAnOlderForm) {
  AddPatient("P1");
  AddStudy(1, "P1", {{"STATUSORDER", 180}});
  AddUser("smith");
  // The role has the same name as its user, and smith needs this right to post requests.
  Execute("UPDATE ROLELIST SET CANAMENDREPORT = 'Y' WHERE ROLENAME = 'smith'");
  CoAmendmentRequestService reviewer(LogIn(TestDatabase::kAdministrator)), smith(LogIn("smith"));
  TAmendmentRequestInfoList requests, saved;
  TAmendmentRequestInfo& request = requests.Add();
  request.RequestId = -1;
  request.Status = 10;
  request.SourceSOPInstanceUID = "1.5";
  smith.PostAmendmentRequestList(Uid(1), "", "", requests, true, requests);

  TZRAmendmentRequestStudyInfo study;
  TAmendmentRequestInfoList reviewed = reviewer.GetReportAmendmentRequestList(Uid(1), "1.5", study);
  reviewed[0].Status = 20;
  reviewed[0].Comment = "It is right";
  // The answer goes to saved, so requests stays smith's form from before the review, with Status
  // 10 and no comment.
  reviewer.PostAmendmentRequestList(Uid(1), "", "", reviewed, true, saved);

  // Both posts send that outdated form. Its text is taken over, but its status must neither reopen
  // the request nor remove the reviewer's comment, and the study stays at 180.
  for (const char* text : {"The knee", "The left knee"}) {
    requests[0].RequestData = text;
    smith.PostAmendmentRequestList(Uid(1), "", "", requests, true, saved);
  }
  reviewed = reviewer.GetReportAmendmentRequestList(Uid(1), "1.5", study);
  ASSERT_EQ(reviewed.size(), 1u);
  EXPECT_EQ(reviewed[0].Comment, "It is right");
  EXPECT_EQ(reviewed[0].RequestData, "The left knee");
  EXPECT_TRUE(reviewed[0].StudyAmendmentCompleted);
  EXPECT_EQ(Number("SELECT STATUSORDER FROM PATIENTSTUDY"), 180);
}

// Otherwise nobody could amend the report any more without yet another request, or an amendment
// that still waits for its signature would count as signed.
TEST_F(AmendmentRequestTest, WhatWasReviewedWhileANewRequestWasSavedIsClosedWithThat) {
  AddPatient("P1");
  CoAmendmentRequestService service(LogIn(TestDatabase::kAdministrator));
  const struct {
    int reviewed;  // refused or amended
    // With the new request refused as well, the study goes back to 200. After an amendment (30) it
    // stays at 170, since that one still waits for its signature.
    int study_status;
  } cases[] = {{20, 200}, {30, 170}};
  for (int number = 1; const auto& c : cases) {
    AddStudy(number, "P1", {{"STATUSORDER", 200}});
    const std::string study_uid = Uid(number++);
    TAmendmentRequestInfoList requests;
    // Each case saves two new requests in one list, the first already reviewed and the second
    // open, for instance 30 and then 10.
    for (const int status : {c.reviewed, 10}) {
      TAmendmentRequestInfo& request = requests.Add();
      request.RequestId = -1;
      request.Status = status;
      if (c.reviewed == 30) request.TargetSOPInstanceUID = "1.5." + std::to_string(status);
    }
    service.PostAmendmentRequestList(study_uid, "", "", requests, true, requests);
    const auto is_free = [&] {
      TZRAmendmentRequestStudyInfo study;
      service.GetReportAmendmentRequestList(study_uid, "1.5", study);
      return study.AmendmentWithoutRequestEnabled;
    };
    EXPECT_FALSE(is_free());
    TAmendmentRequestInfoList second;
    // Only the open request is sent, as a copy that is refused. The service has to close the other
    // one itself, as it isn't in this list.
    second.Add(requests[1]).Status = 20;
    service.PostAmendmentRequestList(study_uid, "", "", second, true, second);
    // The report is free in both cases, although the study itself still waits at 170 in the
    // second.
    EXPECT_TRUE(is_free());
    EXPECT_EQ(
        Number("SELECT STATUSORDER FROM PATIENTSTUDY WHERE STUDYINSTANCEUID = '" + study_uid + "'"),
        c.study_status);
  }
}

// Requests are numbered, and numbers can be guessed.
TEST_F(AmendmentRequestTest, ARequestStaysWithItsStudy) {
  for (const int number : {1, 2}) {
    AddPatient("P" + std::to_string(number));
    AddStudy(number, "P" + std::to_string(number), {{"STATUSORDER", 180}});
  }
  CoAmendmentRequestService service(LogIn(TestDatabase::kAdministrator));
  TAmendmentRequestInfoList requests, saved;
  requests.Add().RequestId = -1;
  ASSERT_EQ(service.PostAmendmentRequestList(Uid(1), "", "", requests, true, saved).ErrorMessage,
            "");
  requests = saved;
  requests[0].RequestData = "Something else";
  // The request belongs to study 1 but is posted for study 2. It is refused whether it names its
  // real study or claims to belong to study 2, so what the caller fills in can't decide this.
  for (const int study : {1, 2}) {
    requests[0].InternalStudyID = study;
    EXPECT_EQ(service.PostAmendmentRequestList(Uid(2), "", "", requests, true, saved).ErrorMessage,
              "The amendment request is about another study.");
  }

  AddUser("guest");
  Execute("UPDATE GROUPLIST SET ACCESSTYPE = 0 WHERE GROUPNAME = 'guest'");
  Execute("UPDATE ROLELIST SET CANAMENDREPORT = 'Y' WHERE ROLENAME = 'guest'");
  // The request names its own study again and the role allows amending, so the refusal has to come
  // from the access type of the group.
  requests[0].InternalStudyID = 1;
  EXPECT_NE(CoAmendmentRequestService(LogIn("guest"))
                .PostAmendmentRequestList(Uid(1), "", "", requests, true, saved)
                .ErrorMessage,
            "");
  // The text "Something else" was in each refused post, so an empty REQUEST in the single row
  // shows that none of them was written.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM AMENDMENTREQUEST"
                   " WHERE INTERNALSTUDYID = 1 AND REQUEST IS NULL"),
            1);
}

// Front ends know by these names whose request it is, and who may review it.
TEST_F(AmendmentRequestTest, RequestsFollowTheirUsers) {
  AddPatient("P1");
  AddStudy(1, "P1", {{"STATUSORDER", 180}});
  for (const char* name : {"smith", "jones"}) AddUser(name);
  CoAmendmentRequestService service(LogIn(TestDatabase::kAdministrator));
  TAmendmentRequestInfoList requests, saved;
  TAmendmentRequestInfo& request = requests.Add();
  request.RequestId = -1;
  request.SourceSOPInstanceUID = "1.5";
  request.RequestedByUser = "smith";
  request.ReviewedByUser = "jones";
  // The administrator posts this with false as the fifth argument, and the names in the request
  // are kept instead of being replaced by the administrator's.
  service.PostAmendmentRequestList(Uid(1), "", "", requests, false, saved);

  // The request is read anew at each call, so that renamed users show up without posting it again.
  const auto users = [&] {
    TZRAmendmentRequestStudyInfo study;
    const auto found = service.GetReportAmendmentRequestList(Uid(1), "1.5", study);
    EXPECT_EQ(found.size(), 1u);
    return found[0].RequestedByUser + " " + found[0].ReviewedByUser;
  };
  Execute("UPDATE USERLIST SET USERNAME = 'smyth' WHERE USERNAME = 'smith'");
  Execute("UPDATE USERLIST SET USERNAME = 'jonas' WHERE USERNAME = 'jones'");
  EXPECT_EQ(users(), "smyth jonas");
  // The first user is merged into the second: jonas, who reviewed the request, becomes smyth, who
  // made it, so both names are then the same.
  Execute(
      "EXECUTE BLOCK AS BEGIN"
      " EXECUTE PROCEDURE MERGEUSERS((SELECT USERID FROM USERLIST WHERE USERNAME = 'jonas'),"
      " (SELECT USERID FROM USERLIST WHERE USERNAME = 'smyth')); END");
  EXPECT_EQ(users(), "smyth smyth");
}

}  // namespace
}  // namespace station
