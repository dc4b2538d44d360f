// What users are told when they begin to dictate.

#include <gmock/gmock.h>

#include "contract/clinicalrecords.h"
#include "contract/document_importer_service.h"
#include "contract/object_storage_service.h"
#include "contract/patient_merge_service.h"
#include "contract/patient_study_series_record_service.h"
#include "host/server_connection.h"
#include "tests/services/worklist/worklist_test.h"

namespace station {
namespace {

class DictationStartTest : public WorklistTest {
 protected:
  DictationStartTest() {
    Execute("UPDATE USERLIST SET LASTNAME = 'Reed', FIRSTNAME = 'Rita' WHERE USERNAME = 'reader'");
    Execute(
        "UPDATE ROLELIST SET ISREADINGPHYSICIAN = 'Y', CANDICTATE = 'Y' WHERE ROLENAME = 'reader'");
    AddPatient("P1");
    AddStudy(1, "P1", {{"STATUSORDER", 120}, {"PRIORITY", 20}});
  }

  TDictStudyInfo Begin(int study, const std::string& object = {}) {
    TDictStudyInfo info;
    EXPECT_TRUE(CoPatientStudySeriesRecordService(session_).GetInitDictateStudyInfo(study, object,
                                                                                    "", info));
    return info;
  }

  const int reader_ = AddUser("reader");
  const ServiceConnection session_ = LogIn("reader");
};

TEST_F(DictationStartTest, SettingsHaveTheirDefaults) {
  Execute("DELETE FROM CONFIG");
  TDictStudyInfo info = Begin(-1);
  EXPECT_EQ(info.FormResizeResolutionThreshold, 2073600);
  EXPECT_EQ(info.TestCacheConnectionInterval, 3600);
  EXPECT_FALSE(info.AutoPlayBack);
  EXPECT_TRUE(info.DisplayInvalidRISAppt);
  EXPECT_EQ(info.UserFullName, "Reed^Rita");
  EXPECT_TRUE(info.IsRadiologist);
  EXPECT_EQ(info.PrimaryStudyID, -1);

  EXPECT_EQ(Number("SELECT COUNT(*) FROM CONFIG WHERE BOOLVALUE = 'Y'"), 1);
  Execute("UPDATE CONFIG SET BOOLVALUE = 'N'");
  Insert("CONFIG",
         {{"USERNAME", "reader"}, {"ITEM", "Auto Playback Dictation"}, {"BOOLVALUE", "Y"}});
  info = Begin(-1);
  EXPECT_FALSE(info.DisplayInvalidRISAppt);
  EXPECT_TRUE(info.AutoPlayBack);
}

TEST_F(DictationStartTest, AGroupIsDescribedByItsPrimaryStudy) {
  AddStudy(2, "P1", {{"STATUSORDER", 180}, {"ACCESSIONNUMBER", "A2"}});
  for (const int study : {1, 2}) {
    Insert("STUDYGROUP", {{"INTERNALSTUDYID", study}, {"PRIMARYINTERNALSTUDYID", 2}});
  }
  Insert("GENERALSERIES", {{"SERIESINSTANCEUID", "1.3"}, {"STUDYINSTANCEUID", Uid(1)}});
  Insert("SERIESOBJECTS", {{"SOPINSTANCEUID", "1.4"}, {"SERIESINSTANCEUID", "1.3"}});
  Insert("GENERALSERIES", {{"SERIESINSTANCEUID", "2.3"},
                           {"STUDYINSTANCEUID", Uid(2)},
                           {"MODALITY", "AU"},
                           {"SERIESDESCRIPTION", "VOICE NOTE 1"}});
  Insert("SERIESOBJECTS", {{"SOPINSTANCEUID", "2.4"}, {"SERIESINSTANCEUID", "2.3"}});
  TDictStudyInfo info = Begin(-1, "1.4");
  EXPECT_EQ(info.PrimaryStudyID, 2);
  EXPECT_EQ(info.StudyInstanceUID, Uid(2));
  EXPECT_EQ(info.AccessionNumber, "A2");
  EXPECT_GT(info.DateRead, 40000);
  EXPECT_TRUE(info.HasVoiceNote);
  EXPECT_FALSE(info.HasDictation);
  Execute("UPDATE GENERALSERIES SET SERIESDESCRIPTION = NULL");
  EXPECT_TRUE(Begin(1).HasDictation);
  EXPECT_TRUE(CoObjectStorageService(LogIn("admin")).DeleteObject("2.4", ""));
  EXPECT_FALSE(Begin(1).HasDictation) << "its series is left";
  EXPECT_EQ(Begin(1, "unknown").StudyInstanceUID, "");
}

// Viewers opened before know the key and the UID that it had.
TEST_F(DictationStartTest, AnExamThatWasMergedWhileItWasOpenIsReadOn) {
  AddStudy(2, "P1", {{"STATUSORDER", 120}, {"ACCESSIONNUMBER", "A2"}});
  AddStudy(3, "P1", {{"STATUSORDER", 120}, {"ACCESSIONNUMBER", "A3"}});
  Insert("GENERALSERIES", {{"SERIESINSTANCEUID", "1.3"}, {"STUDYINSTANCEUID", Uid(1)}});
  for (const int study : {1, 2}) {
    TMergeStudyOperationInfo merge;
    merge.OldStudyInstanceUID = Uid(study);
    merge.NewStudyInstanceUID = Uid(study + 1);
    CoPatientMergeService(ServerConnection()).MergeTwoStudies(merge);
    const TDictStudyInfo info = Begin(1);
    EXPECT_TRUE(info.CanDictate);
    EXPECT_EQ(info.AccessionNumber, "A" + std::to_string(study + 1));
    EXPECT_TRUE(CoPatientAndStudyQueryService(session_).IsStudyValidToShow(1));
    EXPECT_TRUE(CoObjectStorageService(session_).FindStudy(Uid(1)));
    EXPECT_EQ(CoSeriesRecordsService(session_).FindChildSeriesForStudy(Uid(1)).size(), 1);
  }
  std::string patient, text;
  TDateTime date;
  int user;
  bool flag;
  CoDocumentImporterService(session_).GetExtraInfo(1, patient, text, text, text, date, text, text,
                                                   text, text, user, text, flag, flag, flag, flag);
  EXPECT_EQ(patient, "P1");
  Execute("UPDATE PATIENTMODULE SET PATIENTID = 'N1'");
  EXPECT_EQ(CoSeriesRecordsService(session_).FindChildSeriesForPatient("P1", "CITY").size(), 1);
}

TEST_F(DictationStartTest, OnlyAnOpenFindingCanBecomeCritical) {
  const int colleague = AddUser("colleague");
  EXPECT_TRUE(Begin(1).CanMarkCriticalStudy);
  EXPECT_EQ(Begin(1).DateRead, 0) << "nobody has read it";
  EXPECT_TRUE(Begin(1).CanDictate);
  EXPECT_FALSE(Begin(1).CanPlayVoiceNote);

  Execute("UPDATE PATIENTSTUDY SET PRIORITY = -10");
  EXPECT_FALSE(Begin(1).CanMarkCriticalStudy);
  Execute("UPDATE PATIENTSTUDY SET PRIORITY = 20, STATUSORDER = 200");
  EXPECT_FALSE(Begin(1).CanMarkCriticalStudy);
  EXPECT_TRUE(Begin(1).IsReadOnly);
  EXPECT_TRUE(Begin(1).CanAmend);
  Execute("UPDATE PATIENTSTUDY SET STATUSORDER = 180");
  EXPECT_FALSE(Begin(1).CanAmend);

  // The one who reads the study has it open.
  Insert("STUDYPLAYERLIST", {{"INTERNALSTUDYID", 1}, {"PLAYERTYPE", 0}, {"USERID", colleague}});
  EXPECT_TRUE(Begin(1).CanMarkCriticalStudy);
  Insert("STUDYTRACKERLISTQUEUE", {{"INTERNALSTUDYID", 1},
                                   {"USERID", colleague},
                                   {"REASONFORACCESS", 0},
                                   {"OPERATIONSTR", "INSERT"}});
  EXPECT_FALSE(Begin(1).CanMarkCriticalStudy);
  Insert("STUDYTRACKERLIST", {{"INTERNALSTUDYID", 1}, {"USERID", reader_}, {"REASONFORACCESS", 3}});
  EXPECT_TRUE(Begin(1).CanMarkCriticalStudy);
  Insert("STUDYTRACKERLIST",
         {{"INTERNALSTUDYID", 1}, {"USERID", colleague}, {"REASONFORACCESS", 0}});
  EXPECT_FALSE(Begin(1).CanMarkCriticalStudy);
  Execute("UPDATE STUDYPLAYERLIST SET USERID = :ID", {{"ID", reader_}});
  EXPECT_TRUE(Begin(1).IsAssignedReadingPhysician);
  EXPECT_TRUE(Begin(1).CanMarkCriticalStudy);
}

TEST_F(DictationStartTest, AnInvisibleStudyStaysEmpty) {
  Insert("STUDYPLAYERLIST", {{"INTERNALSTUDYID", 1}, {"PLAYERTYPE", 0}, {"USERID", reader_}});
  Execute("UPDATE GROUPLIST SET ACCESSTYPE = 1, STATUSEND = 110 WHERE GROUPNAME = 'reader'");
  EXPECT_FALSE(Begin(1).CanDictate);
  Insert("STUDYTRACKERLIST", {{"INTERNALSTUDYID", 1}, {"USERID", reader_}, {"REASONFORACCESS", 0}});
  EXPECT_TRUE(Begin(1).CanDictate) << "others changed its status while it was open";
  Execute("UPDATE GROUPLIST SET ACCESSTYPE = 0 WHERE GROUPNAME = 'reader'");
  const TDictStudyInfo info = Begin(1);
  EXPECT_EQ(info.StudyInstanceUID, "");
  EXPECT_FALSE(info.CanDictate);
  EXPECT_TRUE(info.IsRadiologist);
}

}  // namespace
}  // namespace station
