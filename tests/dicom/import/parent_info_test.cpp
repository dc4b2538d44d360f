#include "dicom/import/parent_info.h"

#include <gmock/gmock.h>

#include "dicom/import/import_manager.h"
#include "tests/dicom/import/import_station.h"

namespace station {
namespace {

using testing::ElementsAre;

class ParentInfoTest : public ImportStation {};

TEST_F(ParentInfoTest, StoredObjectsFollowTheDatabase) {
  const auto image = CTImage{.PatientsName = "Doe^Jane"}.Make();
  image->StudyAttribute.ReferringPhysicianName = "House^Gregory";
  image->StudyAttribute.ReadingPhysicianName = "Cuddy^Lisa";
  image->StudyAttribute.ProcedureCodeSeq.Add({"71250", "CT chest", "CPT"});
  image->PatientAttribute.PatientComments = "Pacemaker";
  image->PatientAttribute.ContrastAllergies = "IODINE\\\\severe";
  ProcessObject(*image);
  Execute("UPDATE PATIENTMODULE SET NOTES = NULL, BIRTHDATE = NULL");
  Execute("DELETE FROM PATIENTALLERGIES");
  Execute("UPDATE PATIENTMODULE SET FAMILYNAME = 'M\xC3\x9CLLER', HOMEPHONE = '(01) 23'");
  Execute("UPDATE PATIENTSTUDY SET STUDYDESCRIPTION = 'Thorax', SYMPTOM = 'Cough'");
  Execute("DELETE FROM STUDYPLAYERLIST WHERE PLAYERTYPE = 1");
  Execute("DELETE FROM STUDYTOPROCEDURECODEMAP");

  const auto object = ReadStoredDicomObject("V1", Rows("SELECT LOCALFILEID FROM SERIESOBJECTS"));
  const std::string uid = object->SeriesObjectAttribute.SOPInstanceUID();
  const auto info = ReadParentInfo(*BorrowConnection(*GetADODBPool()),
                                   object->SeriesAttribute.SeriesInstanceUID());
  ASSERT_TRUE(info);
  ApplyParentInfo(*info, *object);
  EXPECT_EQ(object->PatientAttribute.PatientsName(), "M\xC3\x9CLLER^JANE");
  EXPECT_THAT(object->PatientAttribute.PatientsTelephoneNumbers(), ElementsAre("0123"));
  EXPECT_EQ(object->PatientAttribute.PatientsBirthDate(), "19700131");
  EXPECT_EQ(object->PatientAttribute.PatientComments(), "Pacemaker");
  EXPECT_EQ(object->PatientAttribute.ContrastAllergies(), "IODINE\\\\severe");
  EXPECT_EQ(object->StudyAttribute.StudyDescription(), "Thorax");
  EXPECT_EQ(object->StudyAttribute.SuspectedDiagnosis(), "Cough");
  EXPECT_EQ(object->StudyAttribute.StudyTime(), "101500");
  EXPECT_EQ(object->StudyAttribute.ReadingPhysicianName(), "Cuddy^Lisa");
  EXPECT_EQ(object->StudyAttribute.ReferringPhysicianName(), "");
  EXPECT_THAT(object->StudyAttribute.ProcedureCodeSeq.Items(), testing::IsEmpty());
  EXPECT_EQ(object->SeriesObjectAttribute.SOPInstanceUID(), uid);
  EXPECT_EQ(object->SeriesObjectAttribute.SOPClassUID(), "1.2.840.10008.5.1.4.1.1.2");
  EXPECT_EQ(object->SeriesObjectAttribute.InstanceNumber(), 1);
}

TEST(ParentInfoCache, AsksAgainForWhatIsOldOrLeft) {
  TZRParentInfoCache cache(2);
  std::string asked;
  TDateTime changed = 100;
  const auto get = [&](const std::string& series, TDateTime last_update) {
    cache.Get(series, last_update, [&](const std::string& uid) {
      asked += uid;
      return ParentInfo{{}, changed};
    });
  };
  get("A", 100);
  get("A", 100);
  get("B", 99);
  EXPECT_EQ(asked, "AB");
  changed = 100 + 1e-9;
  get("A", changed);
  EXPECT_EQ(asked, "ABA") << "a millisecond is a change";
  get("C", 1);
  get("A", 1);
  EXPECT_EQ(asked, "ABAC") << "B was the oldest";
  get("B", 1);
  EXPECT_EQ(asked, "ABACB");

  const auto fail = [](const std::string&) -> std::optional<ParentInfo> {
    throw std::runtime_error("no database");
  };
  EXPECT_EQ(cache.Get("D", 1, fail), nullptr);
}

}  // namespace
}  // namespace station
