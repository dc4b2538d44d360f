// The day of a report: from its template to the signed page that the referring physician reads.

#include "contract/clinicalrecords.h"
#include "contract/db_regeneration_service.h"
#include "contract/patient_merge_service.h"
#include "contract/reportinfo.h"
#include "contract/ris_study_info_service.h"
#include "contract/sign_report_service.h"
#include "contract/template_manager_service.h"
#include "data/dicomtypes/dicom_dates.h"
#include "foundation/dates.h"
#include "host/server_connection.h"
#include "services/reports/signing.h"
#include "tests/services/reports/report_test.h"
#include "tests/support/at_once.h"
#include "tests/support/eventually.h"

namespace station {
namespace {

using ::testing::AllOf;
using ::testing::HasSubstr;
using ::testing::Not;

TEST_F(ReportTest, IsWrittenChangedSignedAndRead) {
  AddPhysician("House", "ISREADINGPHYSICIAN");
  AddPhysician("Wilson", "ISREADINGPHYSICIAN");
  const int house = Number("SELECT USERID FROM USERLIST WHERE USERNAME = 'House'");
  AddPhysician("Cuddy", "ISREFERRINGPHYSICIAN");
  const auto reader = LogIn("House"), colleague = LogIn("Wilson"), referring = LogIn("Cuddy");

  // The practice has a template for each modality.
  CoTemplateManagerService templates(admin_);
  TTemplateInfoList list, saved, refused;
  IntArray keys;
  for (const std::string modality : {"CT", "MR"}) {
    TTemplateInfo& info = list.Add();
    info.InternalTemplateID = -1 - static_cast<int>(list.size());
    info.TemplateName = modality;
    info.DocTypeID = 1;
    info.TemplateFileUID = modality + ".rtf";
    info.FileStream = MakeTemplate(
        "Patient {PatientName}, {PatientID}\\par Exam {ExamRoom}\\par Findings:\\par {Signature}");
    info.Modalities.Add().InternalCodeID =
        Number("SELECT MODALITYID FROM MODALITIES WHERE MODALITYNAME = '" + modality + "'");
  }
  const TDBPostResultInfo posted = templates.PostTemplates(list, {}, saved, refused, keys);
  ASSERT_EQ(saved.size(), 2u) << posted.ErrorMessage;
  const auto offered =
      CoTemplateManagerService(reader).GetTemplatesForStudy(kStudy, house, true, true);
  ASSERT_EQ(offered.size(), 1u);
  EXPECT_EQ(offered[0].TemplateName, "CT");
  Execute("UPDATE PATIENTSTUDY SET SCHEDULEDMODALITY = NULL");
  const auto without_order =
      CoTemplateManagerService(reader).GetTemplatesForStudy(kStudy, house, true, true);
  ASSERT_EQ(without_order.size(), 1u) << "as its images say";
  EXPECT_EQ(without_order[0].TemplateName, "CT");
  const auto own = templates.GetPublicTemplates({}, {}, {}, true, true);
  ASSERT_EQ(own.size(), 2u);
  EXPECT_EQ(own[0].UserID, -1);
  EXPECT_EQ(own[0].FromStatusOrder, -1);

  // The reader has an exam open that a colleague merges with this one, and whose patient had
  // another ID.
  const std::string open = "1.2.3.9";
  Store(*CTImage{
      .PatientsName = "Müller^Jane", .StudyInstanceUID = open, .SeriesInstanceUID = open + ".1"}
             .Make());
  TMergeStudyOperationInfo merge;
  merge.OldStudyInstanceUID = open;
  merge.NewStudyInstanceUID = kStudy;
  CoPatientMergeService(admin_).MergeTwoStudies(merge);
  for (const char* id : {"P0", "P1"}) {
    Execute("UPDATE PATIENTMODULE SET PATIENTID = :ID", {{"ID", id}});
  }
  EXPECT_EQ(CoTemplateManagerService(reader).GetTemplatesForStudy(open, house, true, true).size(),
            1u);

  // It comes filled, and goes on as a word processor's document.
  Binary document;
  std::string mime_type;
  const TReturnError filled = CoReportRenderService(reader).GetTemplateDataWithExportType(
      open, "P0", offered[0].TemplateFileUID, "DRAFT", 16, document, mime_type);
  ASSERT_EQ(filled.ErrorCode, 0) << filled.ErrorString;
  auto report = WriteReport("1.2.3.1.8.1", "No findings");
  report->SRAttribute.FileKind = "DOCX";
  report->SetReportData(document);
  report->SeriesObjectAttribute.ContentDate = "20240201";
  Store(*report);

  // A colleague changes it, while patient and study are corrected.
  Execute("UPDATE PATIENTMODULE SET FAMILYNAME = 'Möller'");
  Execute(
      "UPDATE PATIENTSTUDY SET INSTITUTIONNAME = 'City Clinic', STUDYDESCRIPTION = 'Thorax',"
      " STUDYDATETIME = '2024-02-02 08:00'");
  report->StudyAttribute.InstitutionName = "Elsewhere";
  report->StudyAttribute.StudyDescription = "Knee";
  report->CreateRevisedVersion();
  report->SeriesObjectAttribute.InstanceCreationDate = ConvertDateTimeToDicomDA(Now() + 1);
  const std::string changed = report->SeriesObjectAttribute.SOPInstanceUID();
  Store(*report);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTMODULE WHERE FAMILYNAME = 'Möller'"), 1);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY WHERE INSTITUTIONNAME = 'City Clinic'"
                   " AND STUDYDESCRIPTION = 'Thorax' AND STUDYDATETIME = '2024-02-02 08:00'"),
            1);

  // It is about another study, too.
  Insert("PATIENTSTUDY", {{"STUDYINSTANCEUID", "1.2.3.2"},
                          {"PATIENTID", "P1"},
                          {"ISSUEROFPATIENTID", "HOSPITAL"},
                          {"STATUSORDER", 120}});
  Execute(
      "INSERT INTO STUDYGROUP (INTERNALSTUDYID, PRIMARYINTERNALSTUDYID)"
      " SELECT S.INTERNALSTUDYID, P.INTERNALSTUDYID FROM PATIENTSTUDY S"
      " CROSS JOIN PATIENTSTUDY P WHERE P.STUDYINSTANCEUID = '1.2.3.1'");

  // However often it is requested, it is signed once, by the physician whom the requests name.
  AtOnce(4, [&](int i) {
    CoSignReportService(LogIn(i % 2 ? "House" : "Wilson"))
        .ScheduleSignReportTask(kStudy, changed, "House", 0, true, true, false);
  });
  EXPECT_EQ(Number("SELECT COUNT(*) FROM SIGNQUEUE"), 1);
  Execute(
      "UPDATE SIGNQUEUE SET USERNAME = 'House', SIGNERUSERID = NULL,"
      " TIMEADDED = DATEADD(60 DAY TO TIMEADDED)");  // the clock was ahead
  AtOnce(3, [&](int) { SignWaitingReports(ServerConnection()); });
  EXPECT_EQ(Number("SELECT COUNT(*) FROM SIGNQUEUE"), 0);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM SROBJECTS WHERE VERIFIED = 'Y' AND TITLE = 'FINAL'"), 1);
  EXPECT_EQ(Number("SELECT MIN(STATUSORDER) FROM PATIENTSTUDY"), 200);
  EXPECT_FALSE(CoSRInfoService(reader).CheckIfStudyHasReportToSign(kStudy)) << "former versions";
  EXPECT_FALSE(CoRISStudyInfoService(reader)
                   .GetStudyReadingPhysicianStatusInfo(kStudy)
                   .StudyHasUnsignedReport);
  CoSignReportService(reader).ScheduleSignReportTask(kStudy, changed, "", 0, true, false, false);
  SignWaitingReports(ServerConnection());
  EXPECT_EQ(Number("SELECT COUNT(*) FROM SROBJECTS"), 3) << "it was signed before";

  // Each version has a file of its own, which others can read.
  EXPECT_EQ(Number("SELECT COUNT(DISTINCT LOCALFILEID) FROM SERIESOBJECTS WHERE SERIESINSTANCEUID ="
                   " '1.2.3.1.8'"),
            3);
  const TReportStudyInfo info = CoSRInfoService(referring).GetCurrentStudySRInfo("", "", kStudy);
  ASSERT_EQ(info.ReportInfoList.size(), 3u);
  EXPECT_EQ(info.ReportInfoList[2].SOPInstanceUID, "1.2.3.1.8.1") << "the oldest version";
  std::string signed_uid;
  for (const TReportInfoItem& item : info.ReportInfoList) {
    Binary object;
    CoReportRenderService(referring).GetDICOMObject(kStudy, "", item.SOPInstanceUID, object);
    EXPECT_THAT(Ask("dsrdump", object), HasSubstr("No findings"));
    if (item.IsSigned) signed_uid = item.SOPInstanceUID;
  }
  EXPECT_THAT(PagesOf(Render(referring, signed_uid, 17)),
              AllOf(HasSubstr("MÜLLER, JANE"), HasSubstr("P1"), HasSubstr("Findings:"),
                    HasSubstr("Electronically Signed by House"), Not(HasSubstr("ExamRoom"))));
  EXPECT_THAT(ToText(Render(referring, signed_uid, 8)), HasSubstr("Findings:"));
}

// The database comes from yesterday's backup, or from the files alone.
TEST_F(ReportTest, SignsItsStudyAlsoWhenItIsFoundByItsFile) {
  AddPhysician("House", "ISREADINGPHYSICIAN");
  Execute("DELETE FROM PATIENTSTUDY");
  const auto image = CTImage{.PatientsName = "Müller^Jane"}.Make();
  image->StudyAttribute.StudyDate = ConvertDateTimeToDicomDA(Now());  // an old one is a prior
  Store(*image);
  Store(*WriteReport("1.2.3.1.8.1", "No findings"));
  CoSignReportService(LogIn("House"))
      .ScheduleSignReportTask(kStudy, "1.2.3.1.8.1", "House", 0, true, true, false);
  SignWaitingReports(ServerConnection());
  const char* const kSigned = "SELECT COUNT(*) FROM PATIENTSTUDY WHERE STATUSORDER = 200";
  ASSERT_EQ(Number(kSigned), 1);
  for (const char* const lost : {"GENERALSERIES WHERE MODALITY = 'SR'", "PATIENTSTUDY"}) {
    Execute(std::string("DELETE FROM ") + lost);
    Execute("DELETE FROM FILEDELETEQUEUE");
    Execute("UPDATE PATIENTSTUDY SET STATUSORDER = 120");
    CoDBRegenerationService regeneration(admin_);
    StringArray volumes;
    volumes.push_back("V1");
    regeneration.RegenerateDB(true, 0, volumes);
    ASSERT_TRUE(Eventually([&] { return regeneration.CheckRegenerateComplete(); }));
    EXPECT_EQ(Number(kSigned), 1) << lost;
  }
}

}  // namespace
}  // namespace station
