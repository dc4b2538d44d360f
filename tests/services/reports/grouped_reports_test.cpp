// Drafts of exams that are read together lie in several of them.

#include <memory>

#include "contract/amendment_request_service.h"
#include "contract/clinicalrecords.h"
#include "contract/object_storage_service.h"
#include "contract/patient_merge_service.h"
#include "contract/patient_registration_info_service.h"
#include "contract/patient_study_series_record_service.h"
#include "contract/patient_study_tracker_service.h"
#include "contract/report_info_service.h"
#include "contract/reportinfo.h"
#include "contract/sign_report_service.h"
#include "contract/study_group_service.h"
#include "foundation/config/config_main.h"
#include "foundation/config/dicom_settings.h"
#include "host/server_connection.h"
#include "services/reports/signing.h"
#include "tests/services/during_change.h"
#include "tests/services/reports/report_test.h"
#include "tests/support/rows.h"

namespace station {
namespace {

// Checks that drafts, signed reports and dictations are seen from the right exams while these are
// grouped, parted, merged, moved, cancelled or deleted. Tests store objects, join exams with
// Group, sign with Sign, and read back the lists of the services or count rows. A group has a
// primary exam, and a draft of another member is shown there as a copy with its own UID, so tests
// ask Waiting or a report list for the UID to go on with. Signing needs two steps, scheduling and
// the station's run, which meet in the database.
class GroupedReportsTest : public ReportTest {
 protected:
  GroupedReportsTest() {
    for (const std::string study : {kFirst, kThird}) {
      Store(*CTImage{.PatientsName = "Müller^Jane",
                     .StudyInstanceUID = study,
                     .SeriesInstanceUID = study + ".1"}
                 .Make());
    }
  }

  // Makes first the primary exam and joins other to it. A second call with the same first adds one
  // more exam, unless anew is set: then the group consists of the two named ones, and
  // Group(kFirst, kThird, true) leaves out a kStudy that was in it before.
  void Group(const std::string& first, const std::string& other, bool anew = false) {
    // This resets every exam in the database, not just the two that are grouped. A status that a
    // test depends on has to be set after the call.
    Execute("UPDATE PATIENTSTUDY SET STATUSORDER = 120");
    TStudyGroupRecords studies;
    for (const std::string& study : {first, other}) {
      TStudyGroupRecord& record = studies.Add();
      record.StudyInstanceUID = study;
      record.StudyVersion = 1000;
      record.PrimaryStudy = study == first;
    }
    EXPECT_EQ(CoStudyGroupService(admin_).SetStudyGroupRecords(studies, "", "", anew).ErrorMessage,
              "");
  }
  // WriteReport makes a report of kStudy, so study and series are replaced before it is stored,
  // which is left to the caller. The UID of the report is that of the series with ".1" added:
  // series 1.2.3.2.8 holds report 1.2.3.2.8.1.
  std::shared_ptr<TZRDicomSR> WriteReportIn(const std::string& study, const std::string& series,
                                            const std::string& text) {
    auto report = WriteReport(series + ".1", text);
    report->StudyAttribute.StudyInstanceUID = study;
    report->SeriesAttribute.SeriesInstanceUID = series;
    return report;
  }
  // Writes the rows of a sound directly, with no file behind them and without the storage service.
  // Series and object always have the same UIDs, so a test can have one such dictation at a time.
  void AddDictation(const std::string& study) {
    Insert("GENERALSERIES",
           {{"SERIESINSTANCEUID", "2.1"}, {"STUDYINSTANCEUID", study}, {"MODALITY", "AU"}});
    Insert("SERIESOBJECTS", {{"SOPINSTANCEUID", "2.1.1"},
                             {"SERIESINSTANCEUID", "2.1"},
                             {"SOPCLASSUID", "1.2.840.10008.5.1.4.1.1.9.4.1"}});
  }
  // Starts from an image and becomes a sound by its modality. It is not stored here, because it
  // matters to the tests whether it arrives before or after the exams are grouped. It belongs to
  // kStudy, and its series is the one that the tests look up to see where it lies.
  static std::shared_ptr<TZRDicomObject> MakeSound() {
    const auto sound = CTImage{.PatientsName = "Müller^Jane",
                               .StudyInstanceUID = kStudy,
                               .SeriesInstanceUID = "1.2.3.1.6"}
                           .Make();
    sound->SeriesAttribute.Modality = "AU";
    return sound;
  }
  // The list to sign also contains signed reports, which are left out here. Tests that want to
  // amend a signed one therefore read GetReportsToSignList themselves. Asked for the primary exam
  // of a group, this gives the UID of the copy and not that of the draft in the other exam.
  StringArray Waiting(const std::string& study) {
    StringArray uids;
    for (const TSignReportInfo& report : signing_.GetReportsToSignList(study)) {
      if (!report.IsVerified) uids.push_back(report.SOPInstanceUID);
    }
    return uids;
  }
  // Schedules the signature and has the station work off what waits, so that the outcome can be
  // read from the database afterwards. Several UIDs are joined with "/". Only the scheduling is
  // checked here: it also succeeds for a draft that is already done, so callers have to count what
  // was really signed.
  void Sign(const std::string& study, const std::string& uids) {
    EXPECT_TRUE(signing_.ScheduleSignReportTask(study, uids, "", 0, true, true, false));
    SignWaitingReports(ServerConnection());
  }
  // Someone goes on with the draft that waits in the study.
  std::string Change(const std::string& study) { return Change(study, Waiting(study).at(0)); }
  // Reads the stored file, makes a revised version with a UID of its own and stores that next to
  // the former one. The new UID is returned. Later queries find the new text by the word
  // "fracture". The cast throws if the object isn't a structured report, so this can't be used for
  // a PDF.
  std::string Change(const std::string& study, const std::string& uid) {
    Binary file;
    CoReportRenderService(admin_).GetDICOMObject(study, "", uid, file);
    const auto object = ReadDicomObject(std::span(file));
    auto& report = dynamic_cast<TZRDicomSR&>(*object);
    report.CreateRevisedVersion();
    EditReport(report, [](TSRDocumentTree* tree) { AddText(tree, "Findings", "A fracture"); });
    Store(report);
    return report.SeriesObjectAttribute.SOPInstanceUID();
  }
  // The first study has no report, and each of the two others its own.
  void GroupOthersWithTheirReports() {
    // The report is stored before its exam joins the group, so each of the two comes with a report
    // that was never shared. That of kThird is 1.2.3.3.8.1.
    for (const std::string study : {kStudy, kThird}) {
      const auto draft = WriteReport(study + ".8.1", "No findings");
      draft->StudyAttribute.StudyInstanceUID = study;
      draft->SeriesAttribute.SeriesInstanceUID = study + ".8";
      Store(*draft);
      Group(kFirst, study);
    }
  }
  // Each exam has to list its own report under its original UID and nothing else: a copy that was
  // left over from the group would be a second entry. A failing ASSERT_EQ leaves this method, not
  // the test, and keeps shown[0] from being read in an empty list.
  void ExpectOthersWithTheirReports() {
    for (const std::string study : {kStudy, kThird}) {
      const auto shown =
          CoSRInfoService(admin_).GetCurrentStudySRInfo("", "", study).ReportInfoList;
      ASSERT_EQ(shown.size(), 1);
      EXPECT_EQ(shown[0].SOPInstanceUID, study + ".8.1");
    }
  }
  // The condition becomes part of the SQL as it stands and may call functions of the database.
  // Without one, every row counts, including copies and former versions.
  static int Reports(const std::string& condition = "1 = 1") {
    return Number("SELECT COUNT(*) FROM SROBJECTS WHERE " + condition);
  }

  // An exam gets 200 once its report is signed. All exams are counted, so 2 after signing in a
  // group of two means that both are done, and 0 that both have to be read again.
  static int ExamsRead() {
    return Number("SELECT COUNT(*) FROM PATIENTSTUDY WHERE STATUSORDER = 200");
  }

  // This is always the original in kStudy, and its copies have other UIDs. It is a std::string so
  // that tests can derive further UIDs from it, such as kDraft + "1".
  static inline const std::string kDraft = "1.2.3.1.8.1";
  // It is the first one by its place in groups such as Group(kFirst, kStudy), not by its UID,
  // which sorts after 1.2.3.1.
  static constexpr const char* kFirst = "1.2.3.2";
  static constexpr const char* kThird = "1.2.3.3";
  CoSignReportService signing_{admin_};
};

// Signing the copy in kFirst takes the original off the list of kStudy, although the original
// itself remains unsigned. It waits again when the group is dissolved, and after another grouping
// it can be deleted without taking the signed report along.
TEST_F(GroupedReportsTest, ADraftIsDoneOnceItsCopyIsSigned) {
  Store(*WriteReport(kDraft, "No findings"));
  Group(kFirst, kStudy);
  ASSERT_EQ(Waiting(kFirst).size(), 1);
  Sign(kFirst, Waiting(kFirst)[0]);
  EXPECT_TRUE(Waiting(kStudy).empty());
  EXPECT_FALSE(CoSRInfoService(admin_).CheckIfStudyHasReportToSign(kStudy));
  Sign(kStudy, kDraft);  // as a front end asks that has read the list before
  // The second request was accepted, but no second signed report may come of it.
  EXPECT_EQ(Reports("VERIFIED = 'Y'"), 1);

  CoStudyGroupService(admin_).DeleteStudyGroup(kFirst);
  EXPECT_EQ(Waiting(kStudy), StringArray{kDraft}) << "it is all that the study has";
  Group(kFirst, kStudy);
  EXPECT_TRUE(CoSRInfoService(admin_).DeleteSRObject(kDraft, ""));
  EXPECT_EQ(Reports("VERIFIED = 'Y'"), 1) << "the signed one is no copy of the draft";
}

// As residents write them at night, before somebody reads the exams together.
TEST_F(GroupedReportsTest, ASignedPreliminaryReportStaysInSight) {
  const auto report = WriteReport(kDraft, "No findings");
  report->SetDocumentType("DIAGNOSTIC PRELIMINARY");
  Store(*report);
  Sign(kStudy, kDraft);
  Group(kFirst, kStudy);
  Group(kFirst, kThird);
  const auto count_signed = [this](const char* study) {
    const auto reports = CoSRInfoService(admin_).GetCurrentStudySRInfo("", "", study);
    // A pointer to a member can serve as the condition, since the algorithms in std::ranges call
    // it through std::invoke.
    return std::ranges::count_if(reports.ReportInfoList, &TReportInfoItem::IsSigned);
  };
  EXPECT_EQ(count_signed(kFirst), 1);
  CoStudyGroupService(admin_).DeleteStudyGroup(kFirst);
  EXPECT_EQ(count_signed(kFirst), 0) << "it is about another exam";
  EXPECT_EQ(count_signed(kStudy), 1);
  EXPECT_EQ(count_signed(kThird), 0);
}

// Whoever groups the exams.
TEST_F(GroupedReportsTest, TheCopyOfADraftBelongsToItsWriter) {
  AddPhysician("House", "ISREADINGPHYSICIAN");
  Execute("UPDATE ROLELIST SET CANTRANSCRIBE = 'N' WHERE ROLENAME = 'House'");
  StoreObject(*WriteReport(kDraft, "No findings"), {.save_user = "House"});
  Group(kFirst, kStudy);
  EXPECT_TRUE(CoSignReportService(LogIn("House"))
                  .ScheduleSignReportTask(kFirst, Waiting(kFirst).at(0), "", 0, true, true, false));
}

// An open request keeps the exam at 170 even when a second report is signed in it. Once the
// request has status 30 and names that second report as its target, the exam is done and goes to
// 200, although its status had been set to 180 in between.
TEST_F(GroupedReportsTest, AnExamWaitsForItsAmendmentWhileAnotherReportIsSigned) {
  Store(*WriteReport(kDraft, "No findings"));
  Sign(kStudy, kDraft);
  // Signing makes a new object that names the draft as its predecessor. Following this reference
  // backwards leads from the UID of a draft to that of the signed report.
  const auto signed_version_of = [](const std::string& draft) {
    return ReadRows(*BorrowConnection(*GetADODBPool()),
                    "SELECT REFSOPINSTANCEUID FROM SRPREDECESSORDOCUMENTS"
                    " WHERE PREDSOPINSTANCEUID = '" +
                        draft + "'");
  };
  TAmendmentRequestInfoList requests, saved;
  TAmendmentRequestInfo& request = requests.Add();
  // With -1 the request is a new one. The service hands back the stored request in the last
  // argument, and a later change has to start from that, or it would be another new request.
  request.RequestId = -1;
  request.Status = 10;
  request.SourceSOPInstanceUID = signed_version_of(kDraft);
  CoAmendmentRequestService service(admin_);
  service.PostAmendmentRequestList(kStudy, "", "", requests, true, saved);
  const std::string other = "1.2.3.1.8.2";
  Store(*WriteReport(other, "A fracture"));
  Sign(kStudy, other);
  const auto status = [] {
    return Number("SELECT STATUSORDER FROM PATIENTSTUDY WHERE STUDYINSTANCEUID = '1.2.3.1'");
  };
  EXPECT_EQ(status(), 170);

  // It turns out to be the amendment, when somebody has begun to dictate another one.
  CoStudyGroupService(admin_).SetStudyListStatusOrder({kStudy}, 180, "", "", true);
  requests = saved;
  requests[0].Status = 30;
  requests[0].TargetSOPInstanceUID = signed_version_of(other);
  service.PostAmendmentRequestList(kStudy, "", "", requests, true, saved);
  EXPECT_EQ(status(), 200);
  // COUNT skips nulls, so this is the number of worklist rows that have a time of an addendum.
  EXPECT_EQ(Number("SELECT COUNT(DATETIMEADDENDUM) FROM WORKLISTDISPLAY"), 1);
}

// Front ends that sign by themselves store it for one of them.
TEST_F(GroupedReportsTest, AnAddendumIsOneOfAllExams) {
  Group(kFirst, kStudy);
  Group(kFirst, kThird);
  CoStudyGroupService groups(admin_);
  // Does what such a front end does: it completes and verifies the report, stores the bytes and
  // sets the status by itself, without a scheduled task. In DICOM a document can only be verified
  // when it is complete, so the two calls can't be swapped.
  const auto sign = [&](const std::string& uid, const std::string& study) {
    const auto report = WriteReport(uid, "No findings");
    report->StudyAttribute.StudyInstanceUID = study;
    report->SeriesAttribute.SeriesInstanceUID = uid + ".1";
    report->SRAttribute.CompleteDocument();
    report->SRAttribute.VerifyDocument({.ObserverName = "House", .Organization = "Clinic"});
    EXPECT_EQ(CoObjectStorageService(admin_).StoreObject(report->ToBytes(), "").Message, "");
    groups.SetStudyListStatusOrder({study}, 200, "", "", true);
  };
  sign(kDraft, kStudy);
  TAmendmentRequestInfoList requests, saved;
  requests.Add().RequestId = -1;
  requests[0].SourceSOPInstanceUID = kDraft;
  CoAmendmentRequestService service(admin_);
  // The first round posts a new request with status 10. The second takes the stored one over from
  // saved and refuses it, so there is one request in the end and not two.
  for (const int status : {10, 20}) {  // refused
    requests[0].Status = status;
    service.PostAmendmentRequestList(kStudy, "", "", requests, true, saved);
    requests = saved;
  }
  EXPECT_EQ(Number("SELECT COUNT(DATETIMEADDENDUM) FROM WORKLISTDISPLAY"), 0);
  groups.SetStudyListStatusOrder({kFirst}, 170, "", "", true);
  sign("1.2.3.1.8.2", kFirst);
  EXPECT_EQ(Number("SELECT COUNT(DATETIMEADDENDUM) FROM WORKLISTDISPLAY"), 3);
}

// A colleague has opened it from the other exam, and asked for an amendment there.
TEST_F(GroupedReportsTest, WhatIsToBeAmendedStaysWithItsReportWhenTheGroupIsDissolved) {
  Store(*WriteReport(kDraft, "No findings"));
  Group(kStudy, kFirst);
  Sign(kStudy, kDraft);
  TAmendmentRequestInfoList requests, saved;
  TAmendmentRequestInfo& request = requests.Add();
  request.RequestId = -1;
  request.Status = 10;
  // ReadRows joins several rows with "; ", so this is a usable UID only while there is exactly one
  // verified report.
  request.SourceSOPInstanceUID =
      ReadRows(*BorrowConnection(*GetADODBPool()),
               "SELECT SOPINSTANCEUID FROM SROBJECTS WHERE VERIFIED = 'Y'");
  CoAmendmentRequestService service(admin_);
  service.PostAmendmentRequestList(kFirst, "", "", requests, true, saved);
  CoStudyGroupService(admin_).DeleteStudyGroup(kStudy);
  const auto status = [] {
    return Number("SELECT STATUSORDER FROM PATIENTSTUDY WHERE STUDYINSTANCEUID = '1.2.3.1'");
  };
  EXPECT_EQ(status(), 170);

  TZRAmendmentRequestStudyInfo study;
  requests = service.GetReportAmendmentRequestList(kStudy, saved[0].SourceSOPInstanceUID, study);
  ASSERT_EQ(requests.size(), 1u);
  // While a request is open, the report can't be amended without one.
  EXPECT_FALSE(study.AmendmentWithoutRequestEnabled);
  // Meanwhile it is read together with another one whose report is right.
  const auto other = WriteReport("1.2.3.2.8.1", "No findings");
  other->StudyAttribute.StudyInstanceUID = kFirst;
  other->SeriesAttribute.SeriesInstanceUID = "1.2.3.2.8";
  Store(*other);
  // Report and exam are marked as finished directly, which gives kFirst a signed report without a
  // run of the station.
  Execute("UPDATE SROBJECTS SET VERIFIED = 'Y' WHERE SOPINSTANCEUID = '1.2.3.2.8.1'");
  Execute("UPDATE PATIENTSTUDY SET STATUSORDER = 200 WHERE STUDYINSTANCEUID = '1.2.3.2'");
  // The condition leaves kStudy and kFirst, in this order. "170; 200" thus means that kStudy waits
  // for its amendment and kFirst is done.
  const auto statuses = [] {
    return ReadRows(*BorrowConnection(*GetADODBPool()),
                    "SELECT STATUSORDER FROM PATIENTSTUDY WHERE STUDYINSTANCEUID < '1.2.3.3'"
                    " ORDER BY STUDYINSTANCEUID");
  };
  // The records are filled in here because Group would set every exam to 120 and wipe out the 170
  // and 200 that are compared below.
  TStudyGroupRecords both;
  for (const char* each : {kStudy, kFirst}) {
    TStudyGroupRecord& record = both.Add();
    record.StudyInstanceUID = each;
    record.StudyVersion = 1000;
  }
  CoStudyGroupService(admin_).SetStudyGroupRecords(both, "", "", false);
  // Together, both wait for the amendment of the one report. Parted, kFirst gets its 200 back,
  // since its own report is right.
  EXPECT_EQ(statuses(), "170; 170");
  CoStudyGroupService(admin_).DeleteStudyGroup(kStudy);
  EXPECT_EQ(statuses(), "170; 200");

  requests[0].Status = 20;  // refused
  const auto result = service.PostAmendmentRequestList(kStudy, "", "", requests, true, saved);
  EXPECT_EQ(result.ErrorMessage, "");
  // Nothing else is open for the report, so refusing the request ends the waiting.
  EXPECT_EQ(status(), 200);
}

// Its reader had asked for the signature before somebody grouped the exams.
TEST_F(GroupedReportsTest, ADraftThatIsSignedInAnotherExamIsDoneInTheFirstOne) {
  Store(*WriteReport(kDraft, "No findings"));
  Group(kFirst, kStudy);
  Sign(kStudy, kDraft);
  EXPECT_TRUE(Waiting(kFirst).empty());
  EXPECT_TRUE(Waiting(kStudy).empty());
  CoSRInfoService service(admin_);
  const TReportStudyInfo shown = service.GetCurrentStudySRInfo("", "", kStudy);
  const auto is_signed = [](const TReportInfoItem& report) { return report.IsSigned; };
  ASSERT_EQ(std::ranges::count_if(shown.ReportInfoList, is_signed), 1);
  std::string uid = std::ranges::find_if(shown.ReportInfoList, is_signed)->SOPInstanceUID;
  EXPECT_EQ(ExamsRead(), 2);
  // The last argument receives the new UID. Passing a temporary string as the former one keeps
  // input and output from being the same variable. The call names kThird, so the report moves
  // there and the two grouped exams lose it.
  EXPECT_EQ(service.UpdateReportTypeAndTitle(kThird, std::string(uid), 1, "FINAL", uid).ErrorCode,
            0);
  EXPECT_EQ(ExamsRead(), 1) << "it belongs to the third one alone";
  EXPECT_EQ(Reports("VERIFIED = 'Y'"), 1);
}

// The second exam has a copy of the signed report, since its reader has signed the draft there.
TEST_F(GroupedReportsTest, AnAmendedReportReplacesItsCopies) {
  Store(*WriteReport(kDraft, "No findings"));
  Group(kFirst, kStudy);
  Sign(kStudy, kDraft);
  for (const char* amended_in : {kFirst, kStudy}) {
    Sign(amended_in,
         Change(amended_in, signing_.GetReportsToSignList(amended_in)[0].SOPInstanceUID));
    CoStudyGroupService(admin_).DeleteStudyGroup(kFirst);
    // Former versions keep their rows and are still verified, and from the second round on they
    // contain the word as well. The two NOT conditions leave them out, so that 2 means one current
    // report for each exam.
    EXPECT_EQ(Number("SELECT COUNT(*) FROM SROBJECTS"
                     " WHERE VERIFIED = 'Y' AND REPORTCONTENT CONTAINING 'fracture'"
                     " AND NOT HAS_SIGNED_VERSION(SOPINSTANCEUID)"
                     " AND NOT GOES_ON_AS_COPY(SOPINSTANCEUID)"),
              2)
        << amended_in;
    Group(kFirst, kStudy);
  }

  // The second exam was amended alone. Together, they have the first one's report.
  CoStudyGroupService(admin_).DeleteStudyGroup(kFirst);
  // Remembered before kStudy gets its own amendment. After the grouping, kFirst has to show this
  // very report, and looking up its current version has to lead back to itself.
  const std::string shown = signing_.GetReportsToSignList(kFirst)[0].SOPInstanceUID;
  Sign(kStudy, Change(kStudy, signing_.GetReportsToSignList(kStudy)[0].SOPInstanceUID));
  Group(kFirst, kStudy);
  EXPECT_EQ(signing_.GetReportsToSignList(kFirst)[0].SOPInstanceUID, shown);
  EXPECT_EQ(Reports("SOPINSTANCEUID = '" + shown + "' AND VERSION_THAT_HOLDS('" + shown +
                    "') = SOPINSTANCEUID"),
            1)
      << "it is faxed";
}

// Front ends that sign by themselves store it for one of them.
TEST_F(GroupedReportsTest, AnAmendmentThatIsStoredAsSignedReachesAllExams) {
  Group(kFirst, kStudy);
  Group(kFirst, kThird);
  const auto sign = [this](TZRDicomSR& report) {
    report.SRAttribute.CompleteDocument();
    report.SRAttribute.VerifyDocument({.ObserverName = "House", .Organization = "Clinic"});
    EXPECT_EQ(CoObjectStorageService(admin_).StoreObject(report.ToBytes(), "").Message, "");
  };
  sign(*WriteReport(kDraft, "No findings"));
  // The text has to be a new one for each call, because it is what the rows are counted by: 3
  // means one for each exam. Of these, exactly one may be the current version of kDraft.
  const auto amend = [&](const std::string& study, const std::string& uid, const char* text) {
    Binary file;
    CoReportRenderService(admin_).GetDICOMObject(study, "", uid, file);
    const auto object = ReadDicomObject(std::span(file));
    auto& report = dynamic_cast<TZRDicomSR&>(*object);
    report.CreateRevisedVersion();
    EditReport(report, [&](TSRDocumentTree* tree) { AddText(tree, "Findings", text); });
    sign(report);
    const std::string is_amended = "REPORTCONTENT CONTAINING '" + std::string(text) + "'";
    EXPECT_EQ(Reports(is_amended), 3);
    EXPECT_EQ(Reports(is_amended + " AND SOPINSTANCEUID = VERSION_THAT_HOLDS('" + kDraft + "')"), 1)
        << "it is faxed instead of the former one";
  };
  for (const char* amended_in : {kThird, kFirst}) {
    amend(amended_in, signing_.GetReportsToSignList(amended_in)[0].SOPInstanceUID, amended_in);
  }

  // A new title makes another version, which the other exams don't get.
  const auto latest = [this] { return signing_.GetReportsToSignList(kFirst)[0].SOPInstanceUID; };
  Sign(kFirst, Change(kFirst, latest()));
  std::string uid = latest();
  // From here on kFirst has a version that the others lack. An amendment that starts from it must
  // still reach all of them, and after they are parted each exam has one report and not the former
  // one beside it.
  CoSRInfoService(admin_).UpdateReportTypeAndTitle(kFirst, std::string(uid), 1, "CT", uid);
  amend(kFirst, uid, "Two fractures");
  CoStudyGroupService(admin_).DeleteStudyGroup(kFirst);
  for (const std::string study : {kStudy, kFirst, kThird}) {
    EXPECT_EQ(signing_.GetReportsToSignList(study).size(), 1) << study;
  }
}

// Two series are deleted from kFirst. The one with images, 1.2.3.2.1, has no effect on the status.
// With the one that holds the signed report, both exams lose what made them read, and the count
// drops from 2 to 0.
TEST_F(GroupedReportsTest, WithoutTheSeriesOfTheSignedReportTheyHaveToBeReadAgain) {
  Store(*WriteReport(kDraft, "No findings"));
  Group(kFirst, kStudy);
  Sign(kFirst, Waiting(kFirst).at(0));
  EXPECT_EQ(ExamsRead(), 2);
  CoPatientStudySeriesRecordService records(admin_);
  records.DeleteSeriesRecord(std::string(kFirst) + ".1", "", "");
  EXPECT_EQ(ExamsRead(), 2) << "those were its images";
  const TReportStudyInfo reports = CoSRInfoService(admin_).GetCurrentStudySRInfo("", "", kFirst);
  // This takes the first entry of the list to be the signed report.
  records.DeleteSeriesRecord(reports.ReportInfoList[0].SeriesInstanceUID, "", "");
  EXPECT_EQ(ExamsRead(), 0);
}

// Signed where the draft was written, a report also lies in an exam that doesn't show it.
TEST_F(GroupedReportsTest, ASignedReportTakesItsCopyAlongWhenItsSeriesGoes) {
  Store(*WriteReport(kDraft, "No findings"));
  Group(kFirst, kStudy);
  // Makes sure in each round that two signed reports exist, then gives the series of the one that
  // kFirst lists. It is empty if none is listed as signed.
  const auto series_of_signed = [this] {
    EXPECT_EQ(Reports("VERIFIED = 'Y'"), 2);
    std::string series;
    for (const auto& report :
         CoSRInfoService(admin_).GetCurrentStudySRInfo("", "", kFirst).ReportInfoList) {
      if (report.IsSigned) series = report.SeriesInstanceUID;
    }
    return series;
  };
  CoPatientStudySeriesRecordService records(admin_);
  Sign(kStudy, kDraft);
  EXPECT_EQ(ExamsRead(), 2);
  records.DeleteSeriesRecord(series_of_signed(), "", "");
  EXPECT_EQ(ExamsRead(), 0);

  // The draft is still there. Since the signed report and its copy are gone, it can be signed
  // again, and two new ones come of it.
  Sign(kStudy, kDraft);
  EXPECT_TRUE(CoObjectStorageService(admin_).DeleteObject(
      ReadRows(*BorrowConnection(*GetADODBPool()),
               "SELECT SOPINSTANCEUID FROM SERIESOBJECTS WHERE SERIESINSTANCEUID = '" +
                   series_of_signed() + "'"),
      ""));
  EXPECT_EQ(ExamsRead(), 0);

  Sign(kStudy, kDraft);
  TSeriesRecord series = *records.GetSeriesRecordWithSeriesUID(series_of_signed());
  // A series is moved by saving its record with the internal number of another study.
  series.InternalStudyID = records.GetDetailedStudyRecordWithStudyUID(kThird)->InternalStudyID;
  records.SaveAndReturnUpdatedSeriesRecord(series, 0, "");
  // Just kThird, to which the report has gone, counts as read now, while kFirst and kStudy have to
  // be read again.
  EXPECT_EQ(ExamsRead(), 1);
  EXPECT_EQ(Number("SELECT STATUSORDER FROM PATIENTSTUDY WHERE STUDYINSTANCEUID = '1.2.3.3'"), 200);
  EXPECT_EQ(Reports("VERIFIED = 'Y'"), 1) << "the one that was moved";
}

// Lists show what lies in the first exam of a group.
TEST_F(GroupedReportsTest, StayInSightWhenTheirSeriesIsMovedWithinTheGroup) {
  const auto draft = WriteReport(kDraft, "No findings");
  Store(*draft);
  Group(kFirst, kThird);
  CoPatientStudySeriesRecordService records(admin_);
  // Saves the same form twice, like a window that is still open after the first save. The second
  // save still names the study that was asked for, and the result has to be the same. The study in
  // which the series lies afterwards is returned.
  const auto move = [&](const std::string& series, const std::string& study) {
    TSeriesRecord form = *records.GetSeriesRecordWithSeriesUID(series);
    form.InternalStudyID = records.GetDetailedStudyRecordWithStudyUID(study)->InternalStudyID;
    records.SaveAndReturnUpdatedSeriesRecord(form, 0, "");
    return records.SaveAndReturnUpdatedSeriesRecord(form, 0, "")->StudyInstanceUID;  // still open
  };
  const std::string series = draft->SeriesAttribute.SeriesInstanceUID();
  EXPECT_EQ(move(series, kThird), kFirst) << "from outside";
  EXPECT_EQ(move(series, kThird), kFirst);
  Sign(kFirst, Waiting(kFirst).at(0));
  std::string series_of_signed;
  for (const auto& report :
       CoSRInfoService(admin_).GetCurrentStudySRInfo("", "", kThird).ReportInfoList) {
    if (report.IsSigned) series_of_signed = report.SeriesInstanceUID;
  }
  EXPECT_EQ(move(series_of_signed, kThird), kFirst);
  EXPECT_EQ(move(series_of_signed, kStudy), kStudy);
  EXPECT_EQ(move(std::string(kFirst) + ".1", kThird), kThird) << "its images";
}

// Before the merge, kFirst has copies of two drafts, one of them changed, and kStudy has both
// originals. In one exam, these must come down to two entries, and the changed version has to be
// one of them.
TEST_F(GroupedReportsTest, ADraftWaitsOnceAfterItsStudiesWereMerged) {
  const std::string other = "1.2.3.1.8.2";
  Store(*WriteReport(kDraft, "No findings"));
  Store(*WriteReport(other, "Nothing else"));
  Group(kFirst, kStudy);
  const std::string changed = Change(kFirst);
  TMergeStudyOperationInfo merge;
  merge.OldStudyInstanceUID = kStudy;
  merge.NewStudyInstanceUID = kFirst;
  CoPatientMergeService(admin_).MergeTwoStudies(merge);
  const StringArray waiting = Waiting(kFirst);
  ASSERT_EQ(waiting.size(), 2);
  EXPECT_GE(waiting.IndexOf(changed), 0);
  EXPECT_EQ(Waiting(kStudy), waiting) << "for somebody who has the former study open";
  Sign(kStudy, waiting[0] + "/" + waiting[1]);
  // The originals are still stored under their former UIDs. Asking for them once more must add
  // nothing, so there are two signed reports and not four.
  Sign(kFirst, kDraft + "/" + other);
  EXPECT_TRUE(Waiting(kFirst).empty());
  EXPECT_EQ(Reports("VERIFIED = 'Y'"), 2);
}

// The signature is asked for under kStudy while that study is being merged into kFirst. The
// station has to find the draft in spite of it and sign it exactly once.
TEST_F(GroupedReportsTest, AReportIsSignedWhoseStudyIsMergedMeanwhile) {
  Store(*WriteReport(kDraft, "No findings"));
  DuringChange(
      "EXECUTE PROCEDURE MERGESTUDIES('" + std::string(kStudy) + "', '" + kFirst + "', 'ADMIN')",
      [&] {
        EXPECT_TRUE(signing_.ScheduleSignReportTask(kStudy, kDraft, "", 0, true, true, false));
      });
  SignWaitingReports(ServerConnection());
  EXPECT_EQ(Reports("VERIFIED = 'Y'"), 1);
}

// A new title gives the copy in kFirst a new UID after the signature of the original was scheduled
// and before the station gets to it. Neither exam may have anything left to sign, and kFirst must
// have one signed report, not one for each title.
TEST_F(GroupedReportsTest, ADraftIsSignedOnceWhoseCopyIsFiledAnewMeanwhile) {
  Store(*WriteReport(kDraft, "No findings"));
  Group(kFirst, kStudy);
  EXPECT_TRUE(signing_.ScheduleSignReportTask(kStudy, kDraft, "", 0, true, true, false));
  std::string uid;
  CoSRInfoService(admin_).UpdateReportTypeAndTitle(kFirst, Waiting(kFirst).at(0), 1, "CHEST", uid);
  SignWaitingReports(ServerConnection());
  for (const char* study : {kFirst, kStudy}) EXPECT_TRUE(Waiting(study).empty()) << study;
  EXPECT_EQ(Reports("VERIFIED = 'Y' AND STUDY_OF_OBJECT(SOPINSTANCEUID) = (SELECT INTERNALSTUDYID"
                    " FROM PATIENTSTUDY WHERE STUDYINSTANCEUID = '1.2.3.2')"),
            1);
}

// After the merge both signed copies lie in kFirst. The list may show just one of them, the
// tracker and the worklist have to arrive at the same number as the list, and a new title must not
// bring the other copy back.
TEST_F(GroupedReportsTest, ASignedReportIsListedOnceAfterItsStudiesWereMerged) {
  Store(*WriteReport(kDraft, "No findings"));
  Group(kFirst, kStudy);
  Sign(kStudy, kDraft);
  EXPECT_EQ(Reports("VERIFIED = 'Y'"), 2);
  CoAmendmentRequestService amendments(admin_);
  // The smaller and the greater UID stand for the two copies, so each of them gets a request of
  // its own. Both requests have to be found through the one that is listed in the end.
  for (const std::string copy : {"MIN", "MAX"}) {
    TAmendmentRequestInfoList requests, saved;
    requests.Add().RequestId = -1;
    requests[0].Status = 10;
    requests[0].SourceSOPInstanceUID =
        ReadRows(*BorrowConnection(*GetADODBPool()),
                 "SELECT " + copy + "(SOPINSTANCEUID) FROM SROBJECTS WHERE VERIFIED = 'Y'");
    amendments.PostAmendmentRequestList(kFirst, "", "", requests, true, saved);
  }
  TMergeStudyOperationInfo merge;
  merge.OldStudyInstanceUID = kStudy;
  merge.NewStudyInstanceUID = kFirst;
  CoPatientMergeService(admin_).MergeTwoStudies(merge);
  CoSRInfoService service(admin_);
  const auto listed = [&] {
    StringArray uids;
    for (const auto& report : service.GetCurrentStudySRInfo("", "", kFirst).ReportInfoList) {
      if (report.IsSigned) uids.push_back(report.SOPInstanceUID);
    }
    return uids;
  };
  ASSERT_EQ(listed().size(), 1);
  const int first =
      Number("SELECT INTERNALSTUDYID FROM PATIENTSTUDY WHERE STUDYINSTANCEUID = '1.2.3.2'");
  // The number isn't fixed here, because unsigned entries count as well. What matters is that the
  // three sources agree.
  const auto all_listed = service.GetCurrentStudySRInfo("", "", kFirst).ReportInfoList.size();
  EXPECT_EQ(CoPatientStudyTrackerService(admin_).GetNumOfReportsAndDocuments(-1, first),
            all_listed);
  EXPECT_EQ(Number("SELECT PRIMESTUDYNUMDIAGSR FROM GET_NUMDIAGSR(" + std::to_string(first) + ")"),
            all_listed)
      << "in worklists";
  TZRAmendmentRequestStudyInfo study;
  EXPECT_EQ(amendments.GetReportAmendmentRequestList(kFirst, listed()[0], study).size(), 2)
      << "whichever copy users had before them";
  std::string uid;
  service.UpdateReportTypeAndTitle(kFirst, listed().at(0), 1, "CORRECTED", uid);
  EXPECT_EQ(listed(), StringArray{uid});
}

// Each of two drafts, a PDF and a structured report, is renamed twice in kFirst, which leaves
// versions with former titles behind. When kFirst is merged into kStudy, where the originals lie,
// just the latest version of each may be listed, in any order.
TEST_F(GroupedReportsTest, ARenamedReportIsListedOnceAfterItsStudiesWereMerged) {
  CoSRInfoService service(admin_);
  const auto pdf = MakePDF(kDraft + "1");
  pdf->SetDocumentType("DIAGNOSTIC REPORT");
  pdf->SetTitle("PRELIMINARY");
  Store(*pdf);
  Store(*WriteReport(kDraft, "No findings"));
  Group(kFirst, kStudy);
  StringArray renamed;
  for (const std::string& draft : Waiting(kFirst)) {
    std::string uid = draft;
    for (const char* title : {"CHEST", "THORAX"}) {
      // Starts from the UID that the previous title has produced, so the second title replaces the
      // first and doesn't make a branch of the original.
      service.UpdateReportTypeAndTitle(kFirst, std::string(uid), 1, title, uid);
    }
    renamed.push_back(uid);
  }
  TMergeStudyOperationInfo merge;
  merge.OldStudyInstanceUID = kFirst;
  merge.NewStudyInstanceUID = kStudy;
  CoPatientMergeService(admin_).MergeTwoStudies(merge);
  StringArray listed;
  for (const auto& report : service.GetCurrentStudySRInfo("", "", kStudy).ReportInfoList) {
    listed.push_back(report.SOPInstanceUID);
  }
  EXPECT_THAT(listed, testing::UnorderedElementsAreArray(renamed));
}

// Lists show what lies in the first study of a group.
TEST_F(GroupedReportsTest, AMergeHidesNoReport) {
  Store(*WriteReport("1.2.3.1.8.0", "Lost"));
  // Points the row to a file that isn't there. The report can't be copied to kFirst then, but it
  // must still be listed as waiting.
  Execute("UPDATE SERIESOBJECTS SET LOCALFILEID = 'LOST.DCM' WHERE SOPINSTANCEUID = '1.2.3.1.8.0'");
  Store(*WriteReport(kDraft, "No findings"));
  Store(*WriteReport("1.2.3.1.8.2", "A fracture"));
  Sign(kStudy, kDraft);
  Group(kFirst, kThird);
  TMergeStudyOperationInfo merge;
  merge.OldStudyInstanceUID = kStudy;
  merge.NewStudyInstanceUID = kThird;
  CoPatientMergeService(admin_).MergeTwoStudies(merge);
  const TReportStudyInfo shown = CoSRInfoService(admin_).GetCurrentStudySRInfo("", "", kThird);
  const auto is_signed = [](const TReportInfoItem& report) { return report.IsSigned; };
  EXPECT_EQ(std::ranges::count_if(shown.ReportInfoList, is_signed), 1);
  EXPECT_EQ(CoSRInfoService(admin_).GetCurrentStudySRInfo("", "", kStudy).ReportInfoList.size(),
            shown.ReportInfoList.size())
      << "for somebody who has the former study open";
  TReportInfo header;
  EXPECT_TRUE(CoReportInfoService(admin_).GetHeaderInfo(kStudy, header));
  EXPECT_EQ(Waiting(kThird).size(), 2) << "one of them is lost";
  EXPECT_EQ(Number("SELECT COUNT(*) FROM SROBJECTS WHERE STUDY_OF_OBJECT(SOPINSTANCEUID) ="
                   " (SELECT INTERNALSTUDYID FROM PATIENTSTUDY WHERE STUDYINSTANCEUID = '" +
                   std::string(kFirst) + "')"),
            2)
      << "the others are copied";
}

// Registered twice, with the exam under the same number.
TEST_F(GroupedReportsTest, AMergeOfPatientsHidesNothingThatWasSaid) {
  Store(*WriteReport(kDraft, "No findings"));
  Sign(kStudy, kDraft);
  // The images of kStudy stand in for a dictation, since the modality is what the check below goes
  // by.
  Execute("UPDATE GENERALSERIES SET MODALITY = 'AU' WHERE SERIESINSTANCEUID = '1.2.3.1.1'");
  Execute("INSERT INTO PATIENTMODULE (PATIENTID, ISSUEROFPATIENTID) VALUES ('P2', 'HOSPITAL')");
  Execute(
      "UPDATE PATIENTSTUDY SET INTERNALPATIENTID ="
      " (SELECT INTERNALPATIENTID FROM PATIENTMODULE WHERE PATIENTID = 'P2')"
      " WHERE STUDYINSTANCEUID = '1.2.3.1'");
  // Gives the number to kStudy and kThird and leaves out kFirst.
  Execute("UPDATE PATIENTSTUDY SET ACCESSIONNUMBER = 'A1' WHERE STUDYINSTANCEUID <> '1.2.3.2'");
  Group(kFirst, kThird);
  const auto patient = [](const std::string& id) {
    return Number("SELECT INTERNALPATIENTID FROM PATIENTMODULE WHERE PATIENTID = '" + id + "'");
  };
  CoPatientRegistrationInfoService desk(admin_);
  TPatientRegistrationInfo merged;
  TInsuredCoverageSummaryList coverages;
  desk.MergePatientRegistrations("", "", patient("P2"), patient("P1"),
                                 desk.GetPatientRegistration(patient("P1")), merged, coverages);
  const TReportStudyInfo shown = CoSRInfoService(admin_).GetCurrentStudySRInfo("", "", kFirst);
  EXPECT_EQ(std::ranges::count_if(shown.ReportInfoList, &TReportInfoItem::IsSigned), 1);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM GENERALSERIES WHERE MODALITY = 'AU'"
                   " AND STUDYINSTANCEUID = '1.2.3.2'"),
            1)
      << "the dictation, which is played with the first exam, too";
}

// There are two groups: kFirst with kStudy, and the fourth exam with kThird. When kFirst is merged
// into kThird, its dictation must not remain with kThird but go to the fourth exam, the primary
// one there.
TEST_F(GroupedReportsTest, ADictationStaysInSightWhenItsGroupJoinsAnother) {
  const std::string fourth = "1.2.3.4";
  Store(*CTImage{
      .PatientsName = "Müller^Jane", .StudyInstanceUID = fourth, .SeriesInstanceUID = fourth + ".1"}
             .Make());
  Group(kFirst, kStudy);
  Group(fourth, kThird);
  Execute("UPDATE GENERALSERIES SET MODALITY = 'AU' WHERE SERIESINSTANCEUID = '1.2.3.2.1'");
  TMergeStudyOperationInfo merge;
  merge.OldStudyInstanceUID = std::string(kFirst);
  merge.NewStudyInstanceUID = std::string(kThird);
  CoPatientMergeService(admin_).MergeTwoStudies(merge);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM GENERALSERIES WHERE MODALITY = 'AU'"
                   " AND STUDYINSTANCEUID = '1.2.3.4'"),
            1);
  // Puts two numbers into one: ten for each group and one for each member. 13 is a single group of
  // three, namely the fourth exam, kThird and kStudy, which has come along.
  EXPECT_EQ(Number("SELECT COUNT(DISTINCT PRIMARYINTERNALSTUDYID) * 10 + COUNT(*) FROM STUDYGROUP"),
            13)
      << "the others are read together";
}

// Now the dictation lies in an exam without a group, and a member of a group is merged into that
// exam. kStudy takes the place of kThird beside kFirst, so the dictation has to move to kFirst.
TEST_F(GroupedReportsTest, ADictationStaysInSightWhenOneOfAGroupJoinsItsExam) {
  Execute("UPDATE GENERALSERIES SET MODALITY = 'AU' WHERE SERIESINSTANCEUID = '1.2.3.1.1'");
  Group(kFirst, kThird);
  TMergeStudyOperationInfo merge;
  merge.OldStudyInstanceUID = kThird;
  merge.NewStudyInstanceUID = kStudy;
  CoPatientMergeService(admin_).MergeTwoStudies(merge);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM GENERALSERIES WHERE MODALITY = 'AU'"
                   " AND STUDYINSTANCEUID = '1.2.3.2'"),
            1);
}

// The group exists before anything is stored. A draft, a report that was signed elsewhere and a
// sound arrive for kStudy through the storage service, and each has to be seen from kFirst at
// once, without another grouping.
TEST_F(GroupedReportsTest, ShowWhatIsWrittenAndDictatedOfAnExamThatWasJustGrouped) {
  Group(kFirst, kStudy);
  CoObjectStorageService storage(admin_);
  const auto draft = WriteReport(kDraft, "No findings");
  EXPECT_EQ(storage.StoreObject(draft->ToBytes(), "").Message, "");
  EXPECT_EQ(Waiting(kFirst).size(), 1);
  Sign(kStudy, kDraft);
  EXPECT_EQ(Waiting(kFirst).size(), 0);
  const auto reports = CoSRInfoService(admin_).GetCurrentStudySRInfo("", "", kFirst).ReportInfoList;
  EXPECT_EQ(std::ranges::count_if(reports, &TReportInfoItem::IsSigned), 1);
  // Some front ends sign by themselves.
  const auto report = WriteReport(kDraft + "1", "A fracture");
  report->SRAttribute.CompleteDocument();
  report->SRAttribute.VerifyDocument({.ObserverName = "House", .Organization = "Clinic"});
  EXPECT_EQ(storage.StoreObject(report->ToBytes(), "").Message, "");
  const auto all = CoSRInfoService(admin_).GetCurrentStudySRInfo("", "", kFirst).ReportInfoList;
  EXPECT_EQ(std::ranges::count_if(all, &TReportInfoItem::IsSigned), 2);

  const auto sound = MakeSound();
  EXPECT_EQ(storage.StoreObject(sound->ToBytes(), "").Message, "");
  const auto place = [] {
    return ReadRows(*BorrowConnection(*GetADODBPool()),
                    "SELECT STUDYINSTANCEUID FROM GENERALSERIES"
                    " WHERE SERIESINSTANCEUID = '1.2.3.1.6'");
  };
  EXPECT_EQ(place(), kFirst);
  // With a third exam, a group of two is left after kFirst is deleted, and the sound has to go to
  // its new primary exam.
  Group(kFirst, kThird);
  CoPatientStudySeriesRecordService records(admin_);
  records.DeleteStudyRecord(records.GetDetailedStudyRecordWithStudyUID(kFirst)->InternalStudyID,
                            "");
  EXPECT_EQ(place(), kStudy) << "the first one by now";
}

// Otherwise it would be played for another exam, maybe another patient's, and not for the one that
// it is about.
TEST_F(GroupedReportsTest, ADictationFollowsItsExamOutOfTheGroup) {
  Store(*CTImage{.PatientID = "P2",
                 .PatientsName = "Berger^Berta",
                 .StudyInstanceUID = "1.2.3.4",
                 .SeriesInstanceUID = "1.2.3.4.1"}
             .Make());
  const auto sound = MakeSound();
  const auto place = [] {
    return ReadRows(*BorrowConnection(*GetADODBPool()),
                    "SELECT STUDYINSTANCEUID FROM GENERALSERIES"
                    " WHERE SERIESINSTANCEUID = '1.2.3.1.6'");
  };
  CoPatientStudySeriesRecordService records(admin_);
  enum class Way { Parted, LeftOut, GivenAway };
  // GivenAway has to be the last one, because it leaves kStudy with patient P2, and another round
  // would start from there.
  for (const Way way : {Way::Parted, Way::LeftOut, Way::GivenAway}) {
    Group(kFirst, kStudy);
    Group(kFirst, kThird);
    CoObjectStorageService(admin_).StoreObject(sound->ToBytes(), "");
    EXPECT_EQ(place(), kFirst);
    if (way == Way::LeftOut) {
      Group(kFirst, kThird, /*anew=*/true);
    } else if (way == Way::GivenAway) {
      TStudyRecord study = *records.GetDetailedStudyRecordWithStudyUID(kStudy);
      study.InternalPatientID =
          records.GetDetailedStudyRecordWithStudyUID("1.2.3.4")->InternalPatientID;
      records.SaveAndReturnUpdatedStudyRecord(study, 0, "");
    } else {
      CoStudyGroupService(admin_).DeleteStudyGroup(kFirst);
    }
    EXPECT_EQ(place(), kStudy) << static_cast<int>(way);
    // The same object is stored again in the next round, which has to start without the series of
    // this one.
    Execute("DELETE FROM GENERALSERIES WHERE SERIESINSTANCEUID = '1.2.3.1.6'");
  }

  // Another station, where both were grouped, too, has parted them first.
  sound->StudyAttribute.StudyInstanceUID = kFirst;
  Store(*sound);
  Group(kFirst, kThird);
  // Stands for the news from the other station that the series belongs to kThird. Here the group
  // still exists, so the series has to stay in kFirst for now, but the news must be remembered: it
  // decides where the series goes once they are parted.
  Execute(
      "EXECUTE BLOCK AS BEGIN EXECUTE PROCEDURE FOLLOW_SERIES('1.2.3.1.6', '1.2.3.3', FALSE,"
      " CURRENT_TIMESTAMP); END");
  EXPECT_EQ(place(), kFirst);
  CoStudyGroupService(admin_).DeleteStudyGroup(kFirst);
  EXPECT_EQ(place(), kThird);
}

// A note to colleagues may be older than the group.
TEST_F(GroupedReportsTest, SoundIsPlayedWithAllExamsOfItsGroupAndNoOthers) {
  const auto note = MakeSound();
  note->SeriesAttribute.SeriesDescription = "VOICE NOTE 1";
  Store(*note);
  Group(kFirst, kStudy);
  CoPatientStudySeriesRecordService records(admin_);
  const int first = records.GetDetailedStudyRecordWithStudyUID(kFirst)->InternalStudyID;
  // The number of the first exam is passed along in each call, even after the group is gone, just
  // as a worklist does that was loaded earlier. The answer must go by the present state and not by
  // that number.
  const auto is_played_with = [&](const std::string& study) {
    const auto shown = CoObjectStorageService(admin_).GetStudyDescription(study, "", first);
    return std::ranges::count(shown.SeriesList, "1.2.3.1.6", &TSeriesDescriptor::SeriesInstanceUID);
  };
  EXPECT_EQ(is_played_with(kFirst), 1);
  EXPECT_EQ(is_played_with(kStudy), 1);
  TDictStudyInfo start;
  records.GetInitDictateStudyInfo(first, "", "", start);
  EXPECT_TRUE(start.HasVoiceNote);

  // Older worklists still show the exams as a group.
  CoStudyGroupService(admin_).DeleteStudyGroup(kFirst);
  EXPECT_EQ(is_played_with(kFirst), 0);
  EXPECT_EQ(is_played_with(kStudy), 1);
}

// A sound is made for kStudy, and a user files it under kThird. Dissolving the group must not undo
// this, whether the sound was stored before there was a group or while kStudy was in one.
TEST_F(GroupedReportsTest, ADictationStaysWithTheExamToWhichAUserHasMovedIt) {
  const auto sound = MakeSound();
  CoPatientStudySeriesRecordService records(admin_);
  for (const bool is_recorded_in_group : {false, true}) {
    if (is_recorded_in_group) Group(kFirst, kStudy);
    CoObjectStorageService(admin_).StoreObject(sound->ToBytes(), "");
    Group(kFirst, kThird);
    TSeriesRecord form = *records.GetSeriesRecordWithSeriesUID("1.2.3.1.6");
    form.InternalStudyID = records.GetDetailedStudyRecordWithStudyUID(kThird)->InternalStudyID;
    records.SaveAndReturnUpdatedSeriesRecord(form, 0, "");
    CoStudyGroupService(admin_).DeleteStudyGroup(kFirst);
    EXPECT_EQ(ReadRows(*BorrowConnection(*GetADODBPool()),
                       "SELECT STUDYINSTANCEUID FROM GENERALSERIES"
                       " WHERE SERIESINSTANCEUID = '1.2.3.1.6'"),
              kThird)
        << is_recorded_in_group;
    Execute("DELETE FROM GENERALSERIES WHERE SERIESINSTANCEUID = '1.2.3.1.6'");
  }
}

// No report explains why these exams are at 180, as there is just a measurement. Parting them must
// not take this for a missing report and send them back.
TEST_F(GroupedReportsTest, ExamsThatWereReadElsewhereStayReadWhenTheyAreSeparated) {
  StoreMeasurement();
  Group(kFirst, kStudy);
  // Has to come after Group, which has just set them to 120.
  Execute("UPDATE PATIENTSTUDY SET STATUSORDER = 180");
  CoStudyGroupService(admin_).DeleteStudyGroup(kFirst);
  EXPECT_EQ(Number("SELECT MIN(STATUSORDER) FROM PATIENTSTUDY"), 180);
}

// The sound belongs to kStudy, then to the exam that kStudy is merged into, and so on: first the
// fourth one, then kThird. While that exam is in a group, the sound lies in the primary one, and
// when the group is dissolved it returns to the exam that has taken over the former one.
TEST_F(GroupedReportsTest, ADictationFollowsAMergedExam) {
  const std::string fourth = "1.2.3.4";
  Store(*CTImage{
      .PatientsName = "Müller^Jane", .StudyInstanceUID = fourth, .SeriesInstanceUID = fourth + ".1"}
             .Make());
  const auto place = [] {
    return ReadRows(*BorrowConnection(*GetADODBPool()),
                    "SELECT STUDYINSTANCEUID FROM GENERALSERIES"
                    " WHERE SERIESINSTANCEUID = '1.2.3.1.6'");
  };
  const auto merge = [&](const std::string& from, const std::string& to) {
    TMergeStudyOperationInfo studies;
    studies.OldStudyInstanceUID = from;
    studies.NewStudyInstanceUID = to;
    CoPatientMergeService(admin_).MergeTwoStudies(studies);
  };
  const auto sound = MakeSound();
  Group(kFirst, kStudy);
  CoObjectStorageService(admin_).StoreObject(sound->ToBytes(), "");
  Group(kThird, fourth);
  merge(kStudy, fourth);
  EXPECT_EQ(place(), kThird) << "the first one of the other group";
  CoStudyGroupService(admin_).DeleteStudyGroup(kThird);
  EXPECT_EQ(place(), fourth);

  Group(kFirst, kThird);
  merge(fourth, kThird);
  EXPECT_EQ(place(), kFirst);
  CoStudyGroupService(admin_).DeleteStudyGroup(kFirst);
  EXPECT_EQ(place(), kThird);
}

// StoreObjectWithOption is another way in than StoreObject, and a draft that comes this way has to
// be copied to the primary exam just the same.
TEST_F(GroupedReportsTest, ShowWhatADeviceReportsOfOneExam) {
  Group(kFirst, kStudy);
  CoObjectStorageService(admin_).StoreObjectWithOption(
      WriteReport(kDraft, "No findings")->ToBytes(), "", true, false, "DICTATION", "", "");
  EXPECT_EQ(Waiting(kFirst).size(), 1);
}

// The draft is changed in kFirst, then kFirst and kStudy are parted and both join kThird, which
// has seen neither version. One draft may wait there, and it has to be the changed one, although
// the unchanged original comes along with kStudy.
TEST_F(GroupedReportsTest, WhatWasChangedInOneStudyReachesTheNextGroup) {
  Store(*WriteReport(kDraft, "No findings"));
  Group(kFirst, kStudy);
  Change(kFirst);
  CoStudyGroupService(admin_).DeleteStudyGroup(kFirst);
  Group(kThird, kStudy);
  Group(kThird, kFirst);
  ASSERT_EQ(Waiting(kThird).size(), 1);
  EXPECT_EQ(Reports("REPORTCONTENT CONTAINING 'fracture' AND SOPINSTANCEUID = '" +
                    Waiting(kThird)[0] + "'"),
            1);
  // The copies of a draft know it, not each other.
  CoSRInfoService(admin_).DeleteSRObject(Waiting(kThird)[0], "");
  EXPECT_EQ(Reports("REPORTCONTENT CONTAINING 'fracture'"), 0);
  // Deleting the changed version takes its copies with it, but three rows without the change are
  // left. DeleteReport goes further and removes these as well.
  EXPECT_EQ(Reports(), 3);
  CoSRInfoService(admin_).DeleteReport(Waiting(kThird).at(0));
  EXPECT_EQ(Reports(), 0);
  EXPECT_GT(Number("SELECT COUNT(*) FROM STUDYACCESS"
                   " WHERE ACCESSTYPE = 'DELETE OBJECT' AND USERNAME = 'admin'"),
            0);
}

// Two versions that start from the same draft wait side by side, as neither replaces the other.
// Deleting one must not touch the other or bring back the draft. Signing a third version doesn't
// finish the one that was kept, so two reports are signed in the end.
TEST_F(GroupedReportsTest, WhatTwoColleaguesMadeOfOneDraftStays) {
  Store(*WriteReport(kDraft, "No findings"));
  Group(kFirst, kStudy);
  const std::string draft = Waiting(kFirst).at(0);
  const std::string deleted = Change(kFirst, draft), kept = Change(kFirst, draft);
  EXPECT_EQ(Waiting(kFirst).size(), 2);
  EXPECT_TRUE(CoSRInfoService(admin_).DeleteSRObject(deleted, ""));
  EXPECT_EQ(Waiting(kFirst), StringArray{kept});
  const std::string signed_first = Change(kFirst, draft);
  Sign(kFirst, signed_first);
  Sign(kFirst, kept);
  EXPECT_EQ(Reports("VERIFIED = 'Y'"), 2);
}

// Lists show what lies in the first exam of a group.
TEST_F(GroupedReportsTest, StayInSightWhenTheFirstExamGoes) {
  const auto draft = WriteReport(kDraft, "No findings");
  draft->StudyAttribute.StudyInstanceUID = kThird;
  Store(*draft);
  Group(kFirst, kStudy);
  Group(kFirst, kThird);
  const auto shown = [&] {
    return CoSRInfoService(admin_).GetCurrentStudySRInfo("", "", kStudy).ReportInfoList.size();
  };
  EXPECT_EQ(shown(), 1);
  CoPatientStudySeriesRecordService records(admin_);
  records.DeleteStudyRecord(records.GetDetailedStudyRecordWithStudyUID(kFirst)->InternalStudyID,
                            "");
  EXPECT_EQ(shown(), 1);
}

// The exam that is cancelled has a report and a dictation but no images. If it was an order for
// what was made as kStudy, both series go over to kStudy, which stays read. Otherwise they remain
// with kFirst, and no exam counts as read.
TEST_F(GroupedReportsTest, StayWithTheExamThatWasMadeWhenTheFirstOneIsCancelled) {
  // Without its images, kFirst looks like an order for which nothing was made.
  Execute("DELETE FROM GENERALSERIES WHERE STUDYINSTANCEUID = :ORDERED", {{"ORDERED", kFirst}});
  Store(*WriteReportIn(kFirst, "1.2.3.2.8", "No findings"));
  AddDictation(kFirst);
  // The order of the rounds matters: with false, report and dictation stay in kFirst, and the next
  // round can start from there. With true they are moved away.
  for (const bool was_ordered : {false, true}) {  // else it was made elsewhere, and has its own
    Group(kFirst, kStudy);
    Execute("UPDATE STUDYGROUP SET WASPLANNED = :PLANNED", {{"PLANNED", was_ordered ? "Y" : "N"}});
    Sign(kFirst, "1.2.3.2.8.1");
    Execute("UPDATE PATIENTSTUDY SET STATUSORDER = 200 WHERE STUDYINSTANCEUID <> :THIRD",
            {{"THIRD", kThird}});
    constexpr int kCancelled = 70;
    CoStudyGroupService(admin_).SetStudyListStatusOrder({kFirst}, kCancelled, "", "", true);
    EXPECT_EQ(ReadRows(*BorrowConnection(*GetADODBPool()),
                       "SELECT DISTINCT STUDYINSTANCEUID FROM GENERALSERIES"
                       " WHERE MODALITY IN ('AU', 'SR')"),
              was_ordered ? kStudy : kFirst);
    EXPECT_EQ(ExamsRead(), was_ordered ? 1 : 0);
  }
  const auto shown = CoSRInfoService(admin_).GetCurrentStudySRInfo("", "", kStudy).ReportInfoList;
  ASSERT_GT(shown.size(), 0);
  Binary file;
  CoReportRenderService(admin_).GetDICOMObject(kStudy, "", shown[0].SOPInstanceUID, file);
  // The file itself has to name the new exam, not just the row in the database.
  EXPECT_EQ(ReadDicomObject(std::span(file))->StudyAttribute.StudyInstanceUID(), kStudy);
}

// An order that looks empty goes, but somebody has dictated the images of the other one there.
TEST_F(GroupedReportsTest, StayWithTheExamThatWasMadeWhenTheFirstOneIsDeleted) {
  Execute("DELETE FROM GENERALSERIES WHERE STUDYINSTANCEUID = :ORDERED", {{"ORDERED", kFirst}});
  Store(*WriteReportIn(kFirst, "1.2.3.2.8", "No findings"));
  AddDictation(kFirst);
  Group(kFirst, kStudy);
  Execute("UPDATE STUDYGROUP SET WASPLANNED = 'Y'");
  CoPatientStudySeriesRecordService records(admin_);
  records.DeleteStudyRecord(records.GetDetailedStudyRecordWithStudyUID(kFirst)->InternalStudyID,
                            "");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM GENERALSERIES WHERE MODALITY IN ('AU', 'SR')"), 2);
}

// The report of another system lay in both.
TEST_F(GroupedReportsTest, LeaveAnExamThatIsStillToBeMadeOnceItIsSeparated) {
  constexpr int kScheduled = 30;
  Execute("DELETE FROM GENERALSERIES WHERE STUDYINSTANCEUID = :ORDERED", {{"ORDERED", kStudy}});
  Execute("UPDATE PATIENTSTUDY SET STATUSORDER = 30 WHERE STUDYINSTANCEUID = :ORDERED",
          {{"ORDERED", kStudy}});
  Group(kFirst, kStudy);
  Execute("UPDATE STUDYGROUP SET WASPLANNED = 'Y'");
  const auto report = WriteReportIn(kFirst, "1.2.3.2.8", "No findings");
  // (0040,A493) is the Verification Flag of DICOM. It is set in the data directly, so the report
  // arrives as signed by someone else.
  report->DicomInfo().SetTagStr({0x0040, 0xA493}, "VERIFIED");
  CoObjectStorageService(admin_).StoreObjectWithOption(report->ToBytes(), "", true, false,
                                                       "DICTATION", "", "");
  EXPECT_EQ(Reports("VERIFIED = 'Y'"), 2);
  CoStudyGroupService(admin_).SetStudyListStatusOrder({kFirst}, 200, "", "", true);
  CoStudyGroupService(admin_).DeleteStudyGroup(kFirst);
  EXPECT_EQ(Reports("VERIFIED = 'Y'"), 1);
  EXPECT_EQ(Number("SELECT MIN(STATUSORDER) FROM PATIENTSTUDY"), kScheduled);
}

// A user has grouped one exam too many, or it turns out to be another patient's.
TEST_F(GroupedReportsTest, StayWithThoseThatAreReadTogetherWhenOneOfThemLeaves) {
  Execute("DELETE FROM GENERALSERIES WHERE STUDYINSTANCEUID = :ORDERED", {{"ORDERED", kFirst}});
  for (const std::string study : {kStudy, kThird}) Group(kFirst, study);
  Execute("UPDATE STUDYGROUP SET WASPLANNED = 'Y'");
  Store(*WriteReportIn(kFirst, "1.2.3.2.8", "No findings"));
  Sign(kFirst, "1.2.3.2.8.1");
  Execute(
      "EXECUTE PROCEDURE SPLIT_STUDYGROUP("
      "(SELECT INTERNALSTUDYID FROM PATIENTSTUDY WHERE STUDYINSTANCEUID = :UID))",
      {{"UID", kStudy}});
  const auto shown = [&](const char* study) {
    return CoSRInfoService(admin_).GetCurrentStudySRInfo("", "", study).ReportInfoList.size();
  };
  EXPECT_GT(shown(kThird), 0);
  EXPECT_EQ(shown(kStudy), 0);
}

// Lists show what lies in the first exam of those that stay.
TEST_F(GroupedReportsTest, StayInSightOfAllOthersWhenTheFirstExamIsCancelled) {
  Execute("DELETE FROM GENERALSERIES WHERE STUDYINSTANCEUID = :ORDERED", {{"ORDERED", kFirst}});
  Store(*WriteReportIn(kThird, "1.2.3.3.8", "Measured by the device"));
  const auto report = WriteReportIn(kFirst, "1.2.3.2.8", "No findings");
  for (const std::string modality : {"SR", "AU"}) {
    for (const std::string study : {kStudy, kThird}) Group(kFirst, study);
    Execute("UPDATE STUDYGROUP SET WASPLANNED = 'Y'");
    if (modality == "SR") {
      Store(*report);
      Sign(kFirst, "1.2.3.2.8.1");
    } else {
      // Removes the reports of the first round and everything in kStudy, so the dictation is the
      // only thing that kFirst has to pass on.
      Execute("DELETE FROM GENERALSERIES WHERE STUDYINSTANCEUID = :STUDY OR MODALITY = 'SR'",
              {{"STUDY", kStudy}});
      AddDictation(kFirst);
    }
    constexpr int kCancelled = 70;
    CoStudyGroupService(admin_).SetStudyListStatusOrder({kFirst}, kCancelled, "", "", true);
    // The join finds the rows of the group whose primary exam holds the series. Two rows mean that
    // both exams are still together and that the series lies in the right one.
    EXPECT_EQ(Number("SELECT COUNT(*) FROM STUDYGROUP S JOIN GENERALSERIES G"
                     " ON G.INTERNALSTUDYID = S.PRIMARYINTERNALSTUDYID"
                     " WHERE G.SERIESINSTANCEUID IN ('1.2.3.2.8', '2.1')"),
              2)
        << modality;
  }
}

// The two others were held together by kFirst, and each has brought a report of its own. Without
// kFirst neither report may be shown for the other exam, so each has to list just its own again.
TEST_F(GroupedReportsTest, GoByThemselvesWhenTheFirstExamGoesAndBothOthersHaveOne) {
  GroupOthersWithTheirReports();
  CoPatientStudySeriesRecordService records(admin_);
  records.DeleteStudyRecord(records.GetDetailedStudyRecordWithStudyUID(kFirst)->InternalStudyID,
                            "");
  ExpectOthersWithTheirReports();
}

// The row is deleted directly, with SYSTEM as the one who deletes, and the outcome has to be the
// same as after a user's deletion. A variable in USER_TRANSACTION lasts as long as its
// transaction, so it is set in the same block as the DELETE.
TEST_F(GroupedReportsTest, StayInSightWhenTheStationMakesRoomByTheFirstExam) {
  GroupOthersWithTheirReports();
  Execute(
      "EXECUTE BLOCK AS BEGIN RDB$SET_CONTEXT('USER_TRANSACTION', 'DELETINGUSER', 'SYSTEM');"
      " DELETE FROM PATIENTSTUDY WHERE STUDYINSTANCEUID = '1.2.3.2'; END");
  ExpectOthersWithTheirReports();
}

// Unlike reports that exams bring with them, this one arrives while the three are grouped, so the
// others have it in common. Without kFirst they remain a group of two that shows it once.
TEST_F(GroupedReportsTest, OthersStayTogetherWithTheReportThatTheyShare) {
  for (const std::string study : {kStudy, kThird}) Group(kFirst, study);
  const auto report = WriteReport(kDraft, "No findings");
  report->DicomInfo().SetTagStr({0x0040, 0xA493}, "VERIFIED");
  CoObjectStorageService(admin_).StoreObjectWithOption(report->ToBytes(), "", true, false,
                                                       "DICTATION", "", "");
  CoPatientStudySeriesRecordService records(admin_);
  records.DeleteStudyRecord(records.GetDetailedStudyRecordWithStudyUID(kFirst)->InternalStudyID,
                            "");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM STUDYGROUP"), 2);
  EXPECT_EQ(CoSRInfoService(admin_).GetCurrentStudySRInfo("", "", kThird).ReportInfoList.size(), 1);
}

// Devices have titles of their own.
TEST_F(GroupedReportsTest, ADraftIsDoneInAllExamsThoughTheStationWasStoppedWhenItHadSignedOne) {
  Store(*WriteReport(kDraft, "No findings"));
  Group(kFirst, kStudy);
  EXPECT_TRUE(signing_.ScheduleSignReportTask(kStudy, kDraft, "", 0, true, true, false));
  const LentConnection connection = BorrowConnection(*GetADODBPool());
  struct : DbClient {
  } client;
  client.SetConnection(connection.get());
  SignReport(client, kDraft, "admin", false);
  // The client gives up the borrowed connection before the station's run begins.
  client.SetConnection(nullptr);
  SignWaitingReports(ServerConnection());
  EXPECT_TRUE(Waiting(kFirst).empty());
  EXPECT_EQ(Reports("VERIFIED = 'Y'"), 2);
}

// Two PDFs in kStudy differ in title. The group then changes its primary exam from kFirst to
// kThird, and kFirst joins with the copies that it got before. These must not count as drafts of
// their own, so two wait and not four.
TEST_F(GroupedReportsTest, APdfDraftIsCopiedOnce) {
  for (const std::string title : {"PRELIMINARY", "Bone density"}) {
    // The length of the title makes the UIDs differ: 11 for the first and 12 for the second.
    const auto pdf = MakePDF(kStudy + (".8." + std::to_string(title.size())));
    pdf->SetDocumentType("DIAGNOSTIC REPORT");
    pdf->SetTitle(title);
    Store(*pdf);
  }
  Group(kFirst, kStudy);
  Group(kThird, kStudy);
  Group(kThird, kFirst);
  EXPECT_EQ(Waiting(kThird).size(), 2);
}

// Filed as a letter, the document is no report any more, so neither exam is read, and the copy in
// kStudy goes. The one verified row that is left is the letter.
TEST_F(GroupedReportsTest, HaveToBeReadAgainOnceTheSignedReportIsALetter) {
  Store(*WriteReport(kDraft, "No findings"));
  Group(kFirst, kStudy);
  Sign(kStudy, kDraft);  // and its copy with it
  EXPECT_EQ(ExamsRead(), 2);
  CoSRInfoService service(admin_);
  // The list is fetched once, before the first round, so filing a report inside the loop doesn't
  // change what is gone through.
  for (const auto& report : service.GetCurrentStudySRInfo("", "", kFirst).ReportInfoList) {
    std::string uid;
    if (report.IsSigned) {
      service.UpdateReportTypeAndTitle(kFirst, report.SOPInstanceUID, 2, "LETTER", uid);
    }
  }
  EXPECT_EQ(ExamsRead(), 0);
  EXPECT_EQ(Reports("VERIFIED = 'Y'"), 1);
}

// The copies in the other exams still have its former title.
TEST_F(GroupedReportsTest, HaveToBeReadAgainOnceTheSignedReportGoesUnderAnotherTitle) {
  CoSRInfoService service(admin_);
  // Each lambda has its own type, and std::function lets them share an array. They hold references
  // to the service above, so they must not outlive it.
  const std::function<void(const TReportInfoItem&)> ways[] = {
      [&](const auto& report) { service.DeleteSRObject(report.SOPInstanceUID, ""); },
      [&](const auto& report) {
        std::string uid;
        service.UpdateReportTypeAndTitle(kFirst, report.SOPInstanceUID, 2, "LETTER", uid);
      },
      [&](const auto& report) {
        CoPatientStudySeriesRecordService(admin_).DeleteSeriesRecord(report.SeriesInstanceUID, "",
                                                                     "");
      }};
  for (int way = 0; way < 3; ++way) {
    // A UID of its own for each round, ending in 0, 1 or 2, since earlier drafts are still stored.
    const std::string draft = kDraft + std::to_string(way);
    Store(*WriteReport(draft, "No findings"));
    Group(kFirst, kStudy);
    Sign(kStudy, draft);
    EXPECT_EQ(ExamsRead(), 2);
    for (const char* title : {"CHEST", "THORAX"}) {
      for (const auto& report : service.GetCurrentStudySRInfo("", "", kFirst).ReportInfoList) {
        std::string uid;
        // The second way leaves a signed letter behind, which the third round would otherwise turn
        // into a report again.
        if (report.IsSigned && report.ReportTitle != "LETTER") {
          service.UpdateReportTypeAndTitle(kFirst, report.SOPInstanceUID, 1, title, uid);
        }
      }
    }
    EXPECT_EQ(ExamsRead(), 2);
    for (const auto& report : service.GetCurrentStudySRInfo("", "", kFirst).ReportInfoList) {
      if (report.ReportTitle == "THORAX") ways[way](report);
    }
    EXPECT_EQ(ExamsRead(), 0) << way;
  }
}

// The new title is given in kFirst. Then kStudy becomes the primary exam, so the lists go by the
// other side of the pair. Deleting the report that is shown there must still find its counterpart
// and leave no signed one.
TEST_F(GroupedReportsTest, ARenamedReportGoesWithItsFormerCopyWhicheverExamIsTheFirst) {
  Store(*WriteReport(kDraft, "No findings"));
  Group(kFirst, kStudy);
  Sign(kStudy, kDraft);
  CoSRInfoService service(admin_);
  // Gives the first signed report that is listed for the study, or an empty string if there is
  // none.
  const auto signed_report = [&](const std::string& study) {
    for (const auto& report : service.GetCurrentStudySRInfo("", "", study).ReportInfoList) {
      if (report.IsSigned) return report.SOPInstanceUID;
    }
    return std::string();
  };
  std::string uid;
  service.UpdateReportTypeAndTitle(kFirst, signed_report(kFirst), 1, "CHEST", uid);
  CoStudyGroupService(admin_).DeleteStudyGroup(kFirst);
  Group(kStudy, kFirst);
  EXPECT_TRUE(service.DeleteSRObject(signed_report(kStudy), ""));
  EXPECT_EQ(Reports("VERIFIED = 'Y'"), 0);
}

// With anew set, kStudy leaves kFirst for a group with kThird. From then on the reports are
// independent: kFirst can delete its own, and that of kStudy is still listed.
TEST_F(GroupedReportsTest, AnExamThatHasJoinedAnotherGroupKeepsItsReport) {
  Store(*WriteReport(kDraft, "No findings"));
  Group(kFirst, kStudy);
  // Marks the draft and its copy as signed directly, so that each exam has a signed report without
  // a run of the station.
  Execute("UPDATE SROBJECTS SET VERIFIED = 'Y'");
  Group(kStudy, kThird, /*anew=*/true);
  CoSRInfoService service(admin_);
  const auto listed = [&](const std::string& study) {
    return service.GetCurrentStudySRInfo("", "", study).ReportInfoList;
  };
  ASSERT_EQ(listed(kFirst).size(), 1);
  EXPECT_TRUE(service.DeleteSRObject(listed(kFirst)[0].SOPInstanceUID, ""));
  EXPECT_TRUE(listed(kFirst).empty());
  EXPECT_EQ(listed(kStudy).size(), 1);
}

// Filing the signed PDF under another title makes it a draft once more. It has to wait in kFirst
// as a single entry, and both exams have to be unread, including the one that was not named in the
// call.
TEST_F(GroupedReportsTest, HaveToBeReadAgainOnceTheSignedPdfReportIsADraft) {
  const auto pdf = MakePDF(kDraft);
  pdf->SetDocumentType("DIAGNOSTIC REPORT");
  pdf->SetTitle("PRELIMINARY");
  Store(*pdf);
  Group(kFirst, kStudy);
  Sign(kStudy, kDraft);
  EXPECT_EQ(ExamsRead(), 2);
  CoSRInfoService service(admin_);
  for (const auto& report : service.GetCurrentStudySRInfo("", "", kFirst).ReportInfoList) {
    std::string uid;
    if (report.IsSigned) {
      service.UpdateReportTypeAndTitle(kFirst, report.SOPInstanceUID, 1, "CHEST", uid);
    }
  }
  EXPECT_EQ(ExamsRead(), 0);
  EXPECT_EQ(Waiting(kFirst).size(), 1);
}

// Front ends name the exam that is open.
TEST_F(GroupedReportsTest, AReportStaysInSightForWhicheverExamItIsFiled) {
  Store(*WriteReport(kDraft, "No findings"));
  Group(kFirst, kStudy);
  CoSRInfoService service(admin_);
  // Returns the UID that the list shows, which is the one users would go on with. The UID from the
  // call is the fallback, so that an empty list fails the expectation without being read.
  const auto file = [&](const std::string& uid, int type, const std::string& title) {
    std::string filed;
    EXPECT_EQ(service.UpdateReportTypeAndTitle(kStudy, uid, type, title, filed).ErrorCode, 0);
    StringArray listed;
    for (const auto& report : service.GetCurrentStudySRInfo("", "", kStudy).ReportInfoList) {
      if (report.ReportTitle == title) listed.push_back(report.SOPInstanceUID);
    }
    EXPECT_EQ(listed.size(), 1) << title;
    return listed.empty() ? filed : listed[0];
  };
  std::string uid = file(Waiting(kFirst).at(0), 1, "CHANGED");
  Sign(kFirst, uid);
  // The smallest status of the two grouped exams is 200, so both are read.
  EXPECT_EQ(Number("SELECT MIN(STATUSORDER) FROM PATIENTSTUDY WHERE STUDYINSTANCEUID <> '1.2.3.3'"),
            200);
  Store(*WriteReport(kDraft + "1", "Thank you"));
  // Makes it a letter directly in the database. The calls below then file it as a letter and turn
  // it back into a report.
  Execute("UPDATE SROBJECTS SET DOCTYPEID = 2 WHERE SOPINSTANCEUID = '" + kDraft + "1'");
  uid = file(kDraft + "1", 2, "LETTER");
  file(uid, 1, "REPORT");
  Store(*WriteReport(kDraft + "2", "Nothing else"));  // by somebody who had the exam open before
  file(kDraft + "2", 90000, "EARLY");
}

// The letter arrives from another station while the exams are grouped. If it was copied within the
// group, the list must not show both it and its copy.
TEST_F(GroupedReportsTest, ALetterFromElsewhereIsListedOnce) {
  Configuration().Dicom().PromiscuousReceive.SetValue(true);
  Group(kFirst, kStudy);
  const auto letter = MakePDF(kDraft);
  letter->SetDocumentType("PRIOR REPORT");
  letter->SetTitle("Thank you");
  CoObjectStorageService(ServerConnection())
      .ReplicateObjectWithPriority(letter->ToBytes(), "", 0, "OTHER", "TOLVANE");
  EXPECT_EQ(CoSRInfoService(admin_).GetCurrentStudySRInfo("", "", kFirst).ReportInfoList.size(), 1);
}

// The notice is about kStudy. For kThird, which isn't in the group, it has to appear among the
// prior documents, and for kFirst among the current ones, once in each list.
TEST_F(GroupedReportsTest, ANoticeFromElsewhereIsSeenFromOtherExams) {
  Configuration().Dicom().PromiscuousReceive.SetValue(true);
  Execute("INSERT INTO DOCUMENTTYPE (DOCTYPEID, DOCTYPENAME) VALUES (91008, 'NOTICE')");
  Group(kFirst, kStudy);
  const auto notice = MakePDF(kDraft);
  notice->SetDocumentType("NOTICE");
  notice->SetTitle("Pacemaker");
  CoObjectStorageService(ServerConnection())
      .ReplicateObjectWithPriority(notice->ToBytes(), "", 0, "OTHER", "TOLVANE");
  CoSRInfoService service(admin_);
  EXPECT_EQ(service.GetPriorSRList("P1", "HOSPITAL", kThird, 0).size(), 1);
  EXPECT_EQ(service.GetCurrentStudySRInfo("", "", kFirst).ReportInfoList.size(), 1);
}

// Somebody had grouped the wrong ones, or given the exam to the wrong patient.
TEST_F(GroupedReportsTest, ADraftIsOnlyAboutItsExamOnceTheyAreSeparated) {
  Store(*WriteReport(kDraft, "No findings"));
  for (const char* leaving : {kFirst, kStudy}) {
    Group(kFirst, kStudy);
    EXPECT_EQ(Waiting(kFirst).size(), 1);
    Execute(
        "EXECUTE PROCEDURE SPLIT_STUDYGROUP((SELECT INTERNALSTUDYID FROM PATIENTSTUDY"
        " WHERE STUDYINSTANCEUID = :LEAVING))",
        {{"LEAVING", leaving}});
    EXPECT_EQ(Waiting(kFirst), StringArray()) << leaving;
    EXPECT_EQ(Waiting(kStudy), StringArray{kDraft});
    EXPECT_EQ(Number("SELECT COUNT(*) FROM GENERALSERIES WHERE MODALITY = 'SR'"), 1);
  }
  for (const char* place : {kStudy, kFirst}) {
    Group(kFirst, kStudy);
    const std::string changed = Change(place);
    CoStudyGroupService(admin_).DeleteStudyGroup(kFirst);
    EXPECT_EQ(Waiting(place), StringArray{changed});
    // Here place is one of the two constants themselves, so comparing pointers is enough. The
    // result counts as 1 or 0: something waits in kFirst only if the change was made there.
    EXPECT_EQ(Waiting(kFirst).size(), place == kFirst)
        << "what somebody has made of it there stays";
  }
}

// Another station may know the study as that of the patient who had it before.
TEST_F(GroupedReportsTest, ADraftFromElsewhereStaysWithThePatient) {
  Configuration().Dicom().PromiscuousReceive.SetValue(true);
  Store(*CTImage{.PatientID = "P2",
                 .PatientsName = "Berger^Berta",
                 .StudyInstanceUID = "1.2.3.4",
                 .SeriesInstanceUID = "1.2.3.4.1"}
             .Make());
  CoPatientStudySeriesRecordService records(admin_);
  TStudyRecord study = *records.GetDetailedStudyRecordWithStudyUID(kStudy);
  study.InternalPatientID =
      records.GetDetailedStudyRecordWithStudyUID("1.2.3.4")->InternalPatientID;
  records.SaveAndReturnUpdatedStudyRecord(study, 0, "");
  Group("1.2.3.4", kStudy);
  CoObjectStorageService(ServerConnection())
      .ReplicateObjectWithPriority(WriteReport(kDraft, "No findings")->ToBytes(), "", 0, "OTHER",
                                   "TOLVANE");
  EXPECT_EQ(Waiting("1.2.3.4").size(), 1);
  // The three exams at the start and the one added here make four. A fifth would mean that the
  // report had brought along a study of its own for the former patient.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY"), 4);
}

}  // namespace
}  // namespace station
