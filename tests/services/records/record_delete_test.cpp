#include <gmock/gmock.h>

#include "contract/patient_study_series_record_service.h"
#include "tests/services/records/storing_test.h"
#include "tests/support/ct_image.h"
#include "tests/support/documents.h"

namespace station {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::ThrowsMessage;

class RecordDeleteTest : public StoringTest {
 protected:
  static int Count(const std::string& table) { return Number("SELECT COUNT(*) FROM " + table); }

  CoPatientStudySeriesRecordService records_{admin_};
};

TEST_F(RecordDeleteTest, WhatWaitsToBeSentStaysWithAllThatHangsOnIt) {
  AddPatient("P1", {{"INTERNALPATIENTID", 1}});
  for (const int study : {1, 2, 3}) {
    AddStudy(study, "P1", {{"ACCESSIONNUMBER", "A" + std::to_string(study)}});
    const std::string series = Uid(study) + ".1";
    Insert("GENERALSERIES", {{"SERIESINSTANCEUID", series}, {"STUDYINSTANCEUID", Uid(study)}});
    Insert("SERIESOBJECTS", {{"SOPINSTANCEUID", series + ".1"}, {"SERIESINSTANCEUID", series}});
  }
  Insert("PATIENTALERTS", {{"INTERNALPATIENTID", 1}, {"TEXT", "Pacemaker"}});
  const Columns waiting{
      {"SERVICEID", 1}, {"STUDYINSTANCEUID", Uid(1)}, {"SOPINSTANCEUID", Uid(1) + ".1.1"}};
  Insert("TRANSMITLIST", waiting);

  const std::string reason =
      "The study with Accession Number A1 is on the Transmit Log -> Pending Queue.";
  TDBPostResultInfo result = records_.DeleteStudyRecordsWithUIDs({Uid(1), Uid(2)}, "");
  EXPECT_EQ(result.Status, TDBResultStatus::dbrsCustomError);
  EXPECT_EQ(result.ErrorMessage, reason);
  EXPECT_THAT([&] { records_.DeleteStudyRecord(1, ""); },
              ThrowsMessage<std::exception>(HasSubstr(reason)));
  EXPECT_THAT([&] { records_.DeleteSeriesRecord(Uid(1) + ".1", "", ""); },
              ThrowsMessage<std::exception>(HasSubstr("There is an image on the Transmit Log")));
  EXPECT_THAT([&] { records_.DeletePatientRecord(1, ""); },
              ThrowsMessage<std::exception>(
                  HasSubstr("Patient with Patient ID=P1 has a study with Accession Number A1")));
  EXPECT_EQ(Count("PATIENTSTUDY"), 2);
  EXPECT_EQ(Count("SERIESOBJECTS"), 2);

  Insert("STORAGECOMMITOBJECTQUEUE", waiting);
  TStudyOperationValidationRequestInfo study;
  study.StudyInstanceUID = Uid(1);
  EXPECT_EQ(records_.CanDeleteStudy(study).ErrorMessage,
            "The study with Accession Number A1 is on the Transmit Log -> Pending Queue and the "
            "Transmit Log -> Storage Commitment Pending Queue.");
  Execute("DELETE FROM TRANSMITLIST");
  EXPECT_EQ(records_.CanDeleteStudy(study).ErrorMessage,
            "The study with Accession Number A1 is on the Transmit Log -> Storage Commitment "
            "Pending Queue.");
  EXPECT_EQ(records_.CanDeleteObjects({Uid(3) + ".1.1", Uid(1) + ".1.1"}).Status,
            TValidationStatus::vsUIDInUse);
  Execute("DELETE FROM STORAGECOMMITOBJECTQUEUE");
  EXPECT_EQ(records_.CanDeletePatientList({1}, 0)[0].Status, TValidationStatus::vsValid);

  records_.DeleteSeriesRecord(Uid(3) + ".1", "", "");
  EXPECT_EQ(Number("SELECT NUMOBJECTS FROM STUDYDETAILCOUNT WHERE INTERNALSTUDYID = 3"), 0);
  records_.DeletePatientRecord(1, "");
  for (const char* table : {"PATIENTMODULE", "PATIENTSTUDY", "SERIESOBJECTS", "PATIENTALERTS"}) {
    EXPECT_EQ(Count(table), 0) << table;
  }
}

TEST_F(RecordDeleteTest, DocumentsOfThePatientGoOnInHisLatestOtherStudy) {
  CTImage image;
  image.StudyInstanceUID = "1.2.3.2";
  image.SeriesInstanceUID = "1.2.3.2.1";
  Store(*image.Make());
  for (const char* uid : {"1.2.3.1.9.1", "1.2.3.1.9.2"}) {
    const auto report = MakeReport(uid, QUENNIC_REPORT_BASIC_TEXT);
    report->SetIsPatientLevelDocument(true);
    Store(*report);
  }
  EXPECT_EQ(records_.DeleteStudyRecordWithUID("1.2.3.1", "").ErrorMessage, "");
  EXPECT_EQ(Count("PATIENTSTUDY"), 1);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM SROBJECTS R"
                   " JOIN SERIESOBJECTS O ON O.SOPINSTANCEUID = R.SOPINSTANCEUID"
                   " JOIN GENERALSERIES G ON G.SERIESINSTANCEUID = O.SERIESINSTANCEUID"
                   " WHERE G.STUDYINSTANCEUID = '1.2.3.2' AND O.OBJECTNUMBER IN (1, 2)"
                   " AND R.ISPATIENTLEVELDOCUMENT = 'Y' AND O.FILEEXISTS = 'Y'"),
            2);
  EXPECT_EQ(Count("GENERALSERIES"), 2);
}

}  // namespace
}  // namespace station
