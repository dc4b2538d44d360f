#include <gmock/gmock.h>

#include "contract/linked_patient_service.h"
#include "contract/patient_study_series_record_service.h"
#include "tests/services/worklist/worklist_test.h"

namespace station {
namespace {

using testing::HasSubstr;

class RecordLinksTest : public WorklistTest {
 protected:
  RecordLinksTest() {
    for (const int id : {1, 2, 3}) {
      AddPatient("P" + std::to_string(id), {{"INTERNALPATIENTID", id}});
    }
  }

  static TZRVersionInternalIDPair Known(int id, int version = 1) {
    TZRVersionInternalIDPair patient;
    patient.InternalID = id;
    patient.Version = version;
    return patient;
  }
  static TZRVersionInternalIDList Known(std::initializer_list<int> ids) {
    TZRVersionInternalIDList patients;
    for (const int id : ids) patients.Add(Known(id));
    return patients;
  }
  static int Links() { return Number("SELECT COUNT(*) FROM LINKEDPATIENT"); }

  CoPatientStudySeriesRecordService records_{LogIn(TestDatabase::kAdministrator)};
};

TEST_F(RecordLinksTest, PatientsAreLinkedAsTheCallerKnowsThem) {
  AddUser("READER");
  Execute("UPDATE PATIENTMODULE SET LASTUPDATEUSER = 'READER' WHERE PATIENTID = 'P3'");
  TLinkFailedInfoList failures;
  const TDBPostResultInfo changed = records_.CheckAndLinkPatients(Known({1, 2, 3}), failures);
  EXPECT_EQ(changed.ErrorCode, 24);
  EXPECT_THAT(changed.ErrorMessage,
              HasSubstr("Patient with Patient ID P3 has been updated by READER on "));
  EXPECT_EQ(records_.CheckAndMergePatientRecords("", Known(3), Known(1)).ErrorMessage,
            "Patient with Patient ID P3 has been updated.");
  EXPECT_EQ(records_.CheckAndLinkPatients(Known({1, 9}), failures).ErrorCode, 25);
  EXPECT_EQ(Links(), 0);

  EXPECT_EQ(records_.CheckAndLinkPatients(Known({1, 2}), failures).ErrorCode, 0);
  EXPECT_EQ(Links(), 2);
  failures = records_.LinkPatients({1, 1, 9, 3});
  ASSERT_EQ(failures.size(), 1);
  EXPECT_EQ(failures[0].InternalPatientID, 9);
  EXPECT_EQ(failures[0].DBPostResultInfo->ErrorMessage, "The patient has been deleted or merged.");
  EXPECT_EQ(Links(), 3) << "one for all";
  EXPECT_EQ(records_.CheckAndUnlinkPatients(Known({1, 2})).ErrorCode, 0);
  EXPECT_TRUE(records_.UnlinkPatients({3, 9}));
  EXPECT_EQ(Links(), 0);
}

// The desk registers somebody of whom two other practices have sent images.
TEST_F(RecordLinksTest, WhoeverIsLinkedToAPatientIsLinkedToAllWhoAre) {
  CoLinkedPatientService links(LogIn(TestDatabase::kAdministrator));
  const auto linked_to = [&](int id) {
    return links.GetLinkedPatientsByInternalPatientID(id).size();
  };
  records_.LinkPatients({1, 2});
  EXPECT_TRUE(records_.LinkPatients({2, 3}).empty());
  EXPECT_EQ(linked_to(1), 2);
  EXPECT_EQ(linked_to(3), 2);
  records_.UnlinkPatients({2});
  EXPECT_EQ(linked_to(1), 1);
  EXPECT_EQ(linked_to(2), 0);
  for (const int id : {4, 5}) AddPatient("P" + std::to_string(id), {{"INTERNALPATIENTID", id}});
  records_.LinkPatients({4, 5});
  records_.LinkPatients({3, 4});
  for (const int id : {1, 3, 4, 5}) EXPECT_EQ(linked_to(id), 3) << id;
}

TEST_F(RecordLinksTest, WhoeverGotALinkByAMergeLosesItUnderBothKeys) {
  CoLinkedPatientService links(LogIn(TestDatabase::kAdministrator));
  records_.LinkPatients({1, 3});
  ASSERT_EQ(records_.MergePatientRecords("", 1, 2).ErrorCode, 0);
  ASSERT_EQ(links.GetLinkedPatientsByInternalPatientID(1).size(), 1);
  links.DeleteLinks({1});
  EXPECT_EQ(links.GetLinkedPatientsByInternalPatientID(1).size(), 0);
  records_.LinkPatients({2, 3});
  records_.UnlinkPatients({1});
  EXPECT_EQ(links.GetLinkedPatientsByInternalPatientID(1).size(), 0);
}

TEST_F(RecordLinksTest, PatientsAreMergedAsTheCallerKnowsThem) {
  struct Case {
    TZRVersionInternalIDPair from, to;
    int code;
  };
  for (const auto& [from, to, code] :
       {Case{Known(9), Known(2), 29}, Case{Known(1), Known(9), 30}, Case{Known(1, 0), Known(2), 31},
        Case{Known(1), Known(2, 0), 32}, Case{Known(1), Known(2), 0},
        Case{Known(1), Known(2), 29}}) {
    EXPECT_EQ(records_.CheckAndMergePatientRecords("", from, to).ErrorCode, code);
  }
  EXPECT_EQ(records_.MergePatientRecords("", 3, 2).ErrorCode, 0);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTMODULE"), 1);
}

}  // namespace
}  // namespace station
