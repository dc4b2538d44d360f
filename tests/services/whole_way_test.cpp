// The whole way of a patient, as her practice and the clinic nearby live with it: each at its own
// station, which answers front ends by TCP and keeps copies at the other one.

#include <gmock/gmock.h>

#include <algorithm>

#include "contract/db_regeneration_service.h"
#include "contract/insured_coverage_info_service.h"
#include "contract/message_service.h"
#include "contract/object_storage_service.h"
#include "contract/patient_registration_info_service.h"
#include "contract/patient_studies_and_linked_patient_studies_service.h"
#include "contract/patient_study_series_record_service.h"
#include "contract/reportinfo.h"
#include "contract/ris_patient_order_info_service.h"
#include "contract/ris_study_info_service.h"
#include "contract/sign_report_service.h"
#include "contract/wadolibrary.h"
#include "contract/worklist.h"
#include "data/dicomtypes/dicom_dates.h"
#include "foundation/dates.h"
#include "host/config_viewer.h"
#include "tests/services/reports/report_test.h"
#include "tests/services/served_station.h"
#include "tests/support/ct_image.h"
#include "tests/support/documents.h"

namespace station {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::SizeIs;

using Lines = std::vector<std::string>;

// What people do at their screens, in the order of the day.
class WholeWayTest : public ::testing::Test {
 protected:
  WholeWayTest() {
    setenv("STATION_REGISTRY", (folder_ / "registry").c_str(), 1);
    ViewerConfiguration().TrustedClientID.SetValue("{0C9E1E5B-3B7C-4B0C-9C38-6A5E3D0D7B11}");
    for (const char* sql : kPractice) practice_.Change(sql);
    practice_.KeepCopiesAt(clinic_);
    clinic_.KeepCopiesAt(practice_);
    clinic_.Start();
    Open();
  }

  void Open() {
    practice_.Start();
    ASSERT_TRUE(practice_.Ask<CoObjectStorageService>([](auto&) { return true; }));
    admin_ = practice_.LogIn(TestDatabase::kAdministrator);
    desk_ = practice_.LogIn("Desk");
    scanner_ = practice_.LogIn("Scanner");
    reader_ = practice_.LogIn("House");
    physician_ = practice_.LogIn("Cuddy");
  }

  // What the worklist shows, a line for each study. Each station has its own statuses.
  static Lines Worklist(const ServiceConnection& screen, bool with_status = true) {
    TStudySearchRequest request;
    request.NumberOfRecords = 50;
    request.StudyQueryInfo->DateRangeValue = -1;
    Lines lines;
    for (const TStudySourceInfo& study : CoPatientAndStudyQueryService(screen)
                                             .GetStudiesForUserMatchingCriteria(request)
                                             .StudySourceInfoList) {
      lines.push_back(study.PatientID + " " + study.PatientName + ": " + study.StudyDescription +
                      ", " + std::to_string(study.NumImages) + " images" +
                      (with_status ? ", " + study.Status : ""));
    }
    std::ranges::sort(lines);
    return lines;
  }

  // Stations do some of their work by and by.
  static void Awaits(const ServiceConnection& screen, const Lines& lines, bool with_status = true) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    while (Worklist(screen, with_status) != lines && std::chrono::steady_clock::now() < end) {
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }
    EXPECT_EQ(Worklist(screen, with_status), lines);
  }

  static std::shared_ptr<TZRDicomObject> TakenToday(const CTImage& image) {
    auto object = image.Make();
    object->StudyAttribute.StudyDate = ConvertDateTimeToDicomDA(Now());
    return object;
  }

  static void Store(const ServiceConnection& screen, TZRDicomObject& object) {
    const TStoreResult result = CoObjectStorageService(screen).StoreObject(object.ToBytes(), "");
    EXPECT_EQ(result.StoreStatus, TStoreStatus::ssSuccess) << result.Message;
  }

  void WasHereLastYear() {
    const auto image = CTImage{.PatientsName = "Maier^Anna",
                               .StudyInstanceUID = "1.2.3.0",
                               .SeriesInstanceUID = "1.2.3.0.1"}
                           .Make();
    image->StudyAttribute.StudyDate = "20230201";
    image->StudyAttribute.StudyDescription = "Last year";
    Store(scanner_, *image);
    EXPECT_THAT(Worklist(reader_), ElementsAre("P1 MAIER^ANNA: Last year, 1 images, PRIOR"));
  }

  // She has married since.
  void IsRegisteredAndInsured() {
    CoPatientRegistrationInfoService registration(desk_);
    TPatientRegistrationInfo form =
        registration.GetPatientRegistrationFromIDAndIssuer("P1", "HOSPITAL");
    EXPECT_EQ(form.LastName, "MAIER");
    form.LastName = "HUBER";
    const TPatientRegistrationInfo filled = form;
    EXPECT_EQ(registration.UpdatePatientRegistration(filled, "", "", form, {}).ErrorMessage, "");
    anna_ = form.InternalPatientID;

    TInsuredCoverageInfo coverage;
    coverage.InsuranceCompanyID = 9;
    coverage.CoverageLevelID = 1;
    coverage.ActiveCoverage = "A";
    EXPECT_EQ(CoInsuredCoverageInfoService(desk_)
                  .AddInsuredCoverage(anna_, coverage, "", "", coverage)
                  .ErrorMessage,
              "");
    EXPECT_TRUE(registration.GetPatientSummaryInfo(anna_).HasInsurance);
    EXPECT_THAT(Worklist(reader_), ElementsAre("P1 HUBER^ANNA: Last year, 1 images, PRIOR"));
  }

  void IsOrderedForCTAndXRay() {
    TRISPatientOrderInfo order, ordered;
    order.InternalPatientID = anna_;
    order.FacilityID = 1;
    order.StudyTypeIDs = {11, 12};
    EXPECT_EQ(CoRISPatientOrderInfoService(desk_)
                  .PostOrders(order, ordered, 0, "", 0, -1, -1, false)
                  .ErrorMessage,
              "");
    ASSERT_THAT(ordered.StudySummaryInfoList, SizeIs(2));
    ct_ = ordered.StudySummaryInfoList[0].StudyInstanceUID;
    x_ray_ = ordered.StudySummaryInfoList[1].StudyInstanceUID;
    EXPECT_THAT(Worklist(desk_), ElementsAre("P1 HUBER^ANNA: CT Chest, 0 images, ORDERED",
                                             "P1 HUBER^ANNA: Last year, 1 images, PRIOR",
                                             "P1 HUBER^ANNA: X-ray Chest, 0 images, ORDERED"));
  }

  std::string AccessionNumber(const std::string& study) const {
    return CoRISStudyInfoService(scanner_).GetStudyInfo(study).AccessionNumber;
  }

  // The CT scanner sends its images; those of the X-ray come on a disc, under her maiden name.
  void HasHerImagesTaken() {
    for (const int number : {1, 2}) {
      const auto image = TakenToday({.PatientsName = "Huber^Anna", .InstanceNumber = number});
      image->StudyAttribute.AccessionNumber = AccessionNumber(ct_);
      Store(scanner_, *image);
    }
    const auto image = TakenToday({.PatientsName = "Maier^Anna",
                                   .StudyInstanceUID = "1.2.3.2",
                                   .SeriesInstanceUID = "1.2.3.2.1"});
    image->StudyAttribute.AccessionNumber = AccessionNumber(x_ray_);
    image->SeriesAttribute.Modality = "CR";
    image->SaveToFile(folder_ / "disc/image");
    CoDBRegenerationService import(scanner_);
    import.ImportFolder(folder_ / "disc");
    while (!import.CheckImportComplete()) {
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    EXPECT_THAT(Worklist(reader_), ElementsAre("P1 HUBER^ANNA: CT Chest, 2 images, COMPLETED",
                                               "P1 HUBER^ANNA: Last year, 1 images, PRIOR",
                                               "P1 HUBER^ANNA: X-ray Chest, 1 images, COMPLETED"));
  }

  // Her radiologist keeps how he looked at the images.
  void IsRead() {
    const auto state = MakePresentationState("1.2.3.1.7.1", {{"1.2.3.1.1.1", ""}});
    state->PatientAttribute.PatientsName = "Huber^Anna";
    state->StudyAttribute.StudyInstanceUID = ct_;
    state->SeriesAttribute.SeriesInstanceUID = "1.2.3.1.7";
    Store(reader_, *state);
    EXPECT_THAT(CoPatientStudiesAndLinkedPatientStudiesService(reader_).GetStudyPSMap(ct_),
                SizeIs(1));
  }

  // Typed, changed and signed.
  void IsReported() {
    const auto report = MakeReport("1.2.3.1.8.1", QUENNIC_REPORT_COMPREHENSIVE);
    report->PatientAttribute.PatientsName = "Huber^Anna";
    report->StudyAttribute.StudyInstanceUID = ct_;
    report->SeriesAttribute.SeriesInstanceUID = "1.2.3.1.8";
    report->SetTitle("DRAFT");
    report->SetDocumentType("DIAGNOSTIC REPORT");
    EditReport(*report, [](TSRDocumentTree* tree) { AddText(tree, "Findings", "Clear lungs"); });
    Store(reader_, *report);
    report->CreateRevisedVersion();
    EditReport(*report, [](TSRDocumentTree* tree) { AddText(tree, "Advice", "Stop smoking"); });
    Store(reader_, *report);
    EXPECT_TRUE(CoSignReportService(reader_).ScheduleSignReportTask(
        ct_, report->SeriesObjectAttribute.SOPInstanceUID(), "", 0, true, true, false));
    Awaits(reader_, {"P1 HUBER^ANNA: CT Chest, 2 images, SIGNED",
                     "P1 HUBER^ANNA: Last year, 1 images, PRIOR",
                     "P1 HUBER^ANNA: X-ray Chest, 1 images, COMPLETED"});
  }

  // The signed page as it looks at somebody's screen.
  Binary Page(const ServiceConnection& screen) {
    Binary page;
    for (const TReportInfoItem& report :
         CoSRInfoService(screen).GetCurrentStudySRInfo("", "", ct_).ReportInfoList) {
      if (!report.IsSigned) continue;
      EXPECT_TRUE(page.empty()) << "signed once";
      std::string type;
      bool may_be_kept = false;
      const TReturnError error = CoReportRenderService(screen).GetReportDataWithExportType(
          ct_, "", report.SOPInstanceUID, 17, type, page, may_be_kept);
      EXPECT_EQ(error.ErrorCode, 0) << error.ErrorString;
    }
    return page;
  }

  void ReportGoesToHerPhysician() {
    TMessageInfo letter, sent;
    letter.MessageID = -1;
    letter.Status = 2;
    letter.MessageFolderID = 3;
    letter.FromUserAddress = "House";
    letter.Subject = "Anna Huber";
    TMessageToUserInfo& recipient = letter.ToUserList.Add();
    recipient.UserID = -1;
    recipient.MessagingAddress = "Cuddy";
    TMessageAttachmentInfo& attachment = letter.AttachmentList.Add();
    attachment.FileName = "report.pdf";
    attachment.FileContent = Page(reader_);
    attachment.FileSize = static_cast<int>(attachment.FileContent.size());
    EXPECT_EQ(CoMessageService(reader_).PostMessage(letter, sent).ErrorMessage, "");

    CoMessageService inbox(physician_);
    const TMessageInfoList messages = inbox.GetNewMessagesEx(0);
    ASSERT_THAT(messages, SizeIs(1));
    const std::string page = PagesOf(inbox.GetAttachmentFilecontent(
        messages[0].MessageGUID, messages[0].AttachmentList[0].AttachmentGUID));
    EXPECT_THAT(page, AllOf(HasSubstr("Clear lungs"), HasSubstr("Stop smoking"),
                            HasSubstr("Signed by House")));
  }

  void IsBilled() {
    CoRISStudyInfoService forms(admin_);
    const TPatientStudyInfo study = forms.GetStudyInfo(ct_);
    TFeeScheduleType type;
    bool is_complete = false;
    EXPECT_EQ(forms.BillingStudyInfo(ct_, "", "", true, type, is_complete, study.StudyVersion)
                  .ErrorMessage,
              "");
    EXPECT_TRUE(forms.GetStudyInfo(ct_).PostedCharge);
  }

  // Here and in the clinic.
  void Everywhere(const Lines& lines) {
    Awaits(reader_, lines);
    Lines copies = lines;
    for (std::string& line : copies) line.resize(line.rfind(", "));
    Awaits(clinic_.LogIn(TestDatabase::kAdministrator), copies, false);
  }

  void NameIsCorrected() {
    CoPatientRegistrationInfoService registration(desk_);
    TPatientRegistrationInfo form = registration.GetPatientRegistration(anna_);
    form.LastName = "HUBNER";
    const TPatientRegistrationInfo filled = form;
    EXPECT_EQ(registration.UpdatePatientRegistration(filled, "", "", form, {}).ErrorMessage, "");
    Everywhere({"P1 HUBNER^ANNA: CT Chest, 2 images, SIGNED",
                "P1 HUBNER^ANNA: Last year, 1 images, PRIOR",
                "P1 HUBNER^ANNA: X-ray Chest, 1 images, COMPLETED"});
  }

  // Under another number, at the emergency room.
  void IsMergedWithHerDouble() {
    const auto scan = [&](int number) {
      const auto image = CTImage{.PatientID = "P7",
                                 .PatientsName = "Hubner^A",
                                 .StudyInstanceUID = "1.2.3.7",
                                 .SeriesInstanceUID = "1.2.3.7.1",
                                 .InstanceNumber = number}
                             .Make();
      image->StudyAttribute.StudyDescription = "Head";
      Store(scanner_, *image);
    };
    scan(1);
    CoPatientStudySeriesRecordService records(desk_);
    const auto twin = records.GetDetailedPatientRecordWithIssuerAndPatID("P7", "HOSPITAL", true);
    ASSERT_TRUE(twin.IsPresent());
    EXPECT_EQ(records.MergePatientRecords("", twin->InternalPatientID, anna_).ErrorMessage, "");
    scan(2);  // still knows her by the old one
    Everywhere({"P1 HUBNER^ANNA: CT Chest, 2 images, SIGNED",
                "P1 HUBNER^ANNA: Head, 2 images, PRIOR",
                "P1 HUBNER^ANNA: Last year, 1 images, PRIOR",
                "P1 HUBNER^ANNA: X-ray Chest, 1 images, COMPLETED"});
  }

  void XRayIsSomebodyElses() {
    CoPatientStudySeriesRecordService records(admin_);
    TPatientRecord berta;
    berta.PatientID = "P2";
    berta.IssuerOfPatientID = "HOSPITAL";
    berta.Name->LastName = "BERGER";
    berta.Name->FirstName = "BERTA";
    const int owner =
        records.SaveAndReturnUpdatedPatientRecord(berta, "", "", false)->InternalPatientID;
    TDetailedStudyRecord study = *records.GetDetailedStudyRecordWithStudyUID(x_ray_);
    study.InternalPatientID = owner;
    records.SaveAndReturnUpdatedStudyRecord(study, 0, "");
    Everywhere(InTheEnd());
  }
  static Lines InTheEnd() {
    return {"P1 HUBNER^ANNA: CT Chest, 2 images, SIGNED", "P1 HUBNER^ANNA: Head, 2 images, PRIOR",
            "P1 HUBNER^ANNA: Last year, 1 images, PRIOR",
            "P2 BERGER^BERTA: X-ray Chest, 1 images, COMPLETED"};
  }

  // The last image came after the backup, and is there again from its file.
  void DatabaseIsLostAndRebuilt() {
    practice_.Stop(SIGTERM);
    practice_.BackUp(folder_ / "backup.fdb");
    Open();
    Store(scanner_, *TakenToday({.InstanceNumber = 3}));
    Lines lines = InTheEnd();
    lines[0] = "P1 HUBNER^ANNA: CT Chest, 3 images, SIGNED";
    Everywhere(lines);

    practice_.Stop(SIGKILL);
    practice_.Restore(folder_ / "backup.fdb");
    Open();
    EXPECT_EQ(Worklist(reader_), InTheEnd());
    CoDBRegenerationService regeneration(admin_);
    regeneration.RegenerateDB(true, 0, StringArray({"V1"}));
    while (!regeneration.CheckRegenerateComplete()) {
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    Everywhere(lines);
    EXPECT_THAT(PagesOf(Page(physician_)), HasSubstr("Clear lungs"));
  }

  // The people, the exams and what they cost.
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

  const TempFolder folder_;
  ServedStation practice_{"PRACTICE", folder_}, clinic_{"CLINIC", folder_};
  ServiceConnection admin_, desk_, scanner_, reader_, physician_;
  int anna_ = 0;
  std::string ct_, x_ray_;  // as they were ordered
};

TEST_F(WholeWayTest, OfAPatient) {
  WasHereLastYear();
  IsRegisteredAndInsured();
  IsOrderedForCTAndXRay();
  HasHerImagesTaken();
  IsRead();
  IsReported();
  ReportGoesToHerPhysician();
  IsBilled();
  NameIsCorrected();
  IsMergedWithHerDouble();
  XRayIsSomebodyElses();
  DatabaseIsLostAndRebuilt();
}

}  // namespace
}  // namespace station
