#include "contract/sr_identical_documents_service.h"
#include "data/storage/dicom_file_system.h"
#include "dicom/import/import_manager.h"
#include "tests/services/service_test.h"
#include "tests/support/documents.h"

namespace station {
namespace {

// The report 1.9.1 lies in study 1.2.3.1 and once more, as 1.9.2, in study 1.2.3.2.
class IdenticalDocumentsTest : public ServiceTest {
 protected:
  IdenticalDocumentsTest() {
    GlobalDICOMFileSystem().Update({{.ID = "V1", .BasePath = volume_.Path()}});
    const auto report = MakeReport("1.9.1", QUENNIC_REPORT_BASIC_TEXT);
    const auto moved = std::dynamic_pointer_cast<TZRDicomSR>(report->Clone());
    moved->MakeNewIdenticalDocumentForStudy("1.2.3.2");
    moved->SeriesObjectAttribute.SetSOPInstanceUID("1.9.2");
    ProcessObject(*report);
    ProcessObject(*moved);
  }
  ~IdenticalDocumentsTest() override { GlobalDICOMFileSystem().Update({}); }

  const TempFolder volume_;
  CoSRIdenticalDocumentsService service{FrontEnd()};
};

TEST_F(IdenticalDocumentsTest, FindsTheSameReportInAnotherStudy) {
  std::string uid, study;
  EXPECT_TRUE(service.IdenticalDocumentsExisting({"1.9.7", "1.9.2"}, uid, study));
  EXPECT_EQ(uid + " " + study, "1.9.2 1.2.3.2");
  EXPECT_FALSE(service.IdenticalDocumentsExisting({"1.9.7"}, uid, study));
  EXPECT_EQ(uid + study, "");

  EXPECT_TRUE(service.HasIdenticalInStudy("1.9.1", "1.2.3.2"));
  EXPECT_TRUE(service.HasIdenticalInStudy("1.9.2", "1.2.3.1"));
  EXPECT_FALSE(service.HasIdenticalInStudy("1.9.1", "1.2.3.1"))
      << "there is only the report itself";
  Execute(
      "INSERT INTO STUDYUIDHISTORY (INTERNALSTUDYID, STUDYINSTANCEUID)"
      " SELECT INTERNALSTUDYID, '9.9' FROM PATIENTSTUDY WHERE STUDYINSTANCEUID = '1.2.3.2'");
  EXPECT_TRUE(service.HasIdenticalInStudy("1.9.1", "9.9")) << "merged while it was open";

  EXPECT_FALSE(service.IsIdentical("1.9.1", {"1.9.7", "1.9.2"}));
  EXPECT_TRUE(service.IsIdentical("1.9.1", {"1.9.7", "1.9.1"}));
}

TEST_F(IdenticalDocumentsTest, AddsWhatIsNotKnownYet) {
  service.AddIdenticalDocuments("1.9.1", {"1.9.1", "", std::string(70, '1'), "1.9.3"});
  EXPECT_EQ(Number("SELECT COUNT(*) FROM SRIDENTICALDOCUMENTS WHERE REFSOPINSTANCEUID = '1.9.1'"),
            2);
  service.AddPredecessorDocuments("1.9.2", {"", "1.9.1"});
  EXPECT_EQ(Number("SELECT COUNT(*) FROM SRPREDECESSORDOCUMENTS"), 1);

  const std::string padded("1.9.7\0", 6);
  service.AddIdenticalDocuments(padded, {"1.9.8 "});
  EXPECT_FALSE(service.IsIdentical("1.9.7", {"1.9.6", "1.9.8"}));
  EXPECT_FALSE(service.IsIdentical("1.9.8", {padded}));
  std::string uid, study;
  EXPECT_TRUE(service.IdenticalDocumentsExisting({padded}, uid, study));
  EXPECT_EQ(uid, "1.9.7");
}

}  // namespace
}  // namespace station
