// Programs that attach a document learn who the user is, and of the study as much as the user sees.

#include "contract/document_importer_service.h"
#include "host/server_connection.h"
#include "tests/services/worklist/worklist_test.h"

namespace station {
namespace {

// Asks the document importer service about one study over a given connection and collects the
// answers that the test compares. Ask fills a fresh Told with what the service returns. The test
// calls it once as the station itself and then once for each access type of the typist's group, so
// that the rights of the role and the sight of the study are seen to vary independently.
struct Told {
  int user_id = 0;
  std::string patient_id, patient_name, study_uid, user_name;
  bool may_create = false, may_transcribe = false, sees_study = false, may_scan = false;
};

Told Ask(const ServiceConnection& connection, int study) {
  Told told;
  std::string issuer, sex, accession_number, facility, help;
  TDateTime birth_date = 0;
  // All of these are filled by position. Issuer, sex, birth date, accession number, facility and
  // help are dropped, as no test looks at them.
  CoDocumentImporterService(connection)
      .GetExtraInfo(study, told.patient_id, issuer, told.patient_name, sex, birth_date,
                    told.study_uid, accession_number, facility, help, told.user_id, told.user_name,
                    told.may_create, told.may_transcribe, told.sees_study, told.may_scan);
  return told;
}

using DocumentImporterTest = WorklistTest;

TEST_F(DocumentImporterTest, TellsWhoTheUserIsWhateverTheUserSees) {
  AddPatient("P1", {{"FAMILYNAME", "DOE"}, {"GIVENNAME", "JANE"}});
  AddStudy(1, "P1");
  const int typist = AddUser("typist");
  Execute("UPDATE ROLELIST SET CANTRANSCRIBE = 'Y' WHERE ROLENAME = 'typist'");

  // The station's connection stands for no user, hence -1, and yet it is told the patient.
  const Told by_station = Ask(ServerConnection(), 1);
  EXPECT_EQ(by_station.user_id, -1);
  EXPECT_FALSE(by_station.may_transcribe);
  EXPECT_EQ(by_station.patient_id, "P1");

  // All studies, only the user's own, none.
  for (const int access_type : {5, 1, 0}) {
    Execute("UPDATE GROUPLIST SET ACCESSTYPE = :TYPE WHERE GROUPNAME = 'typist'",
            {{"TYPE", access_type}});
    const Told told = Ask(LogIn("typist"), 1);
    EXPECT_EQ(told.user_id, typist);
    EXPECT_EQ(told.user_name, "typist");
    EXPECT_TRUE(told.may_transcribe);
    EXPECT_FALSE(told.may_create);
    // Only 5 shows the study. With 1 it isn't the typist's own, so UID and name stay empty just as
    // with 0.
    EXPECT_EQ(told.sees_study, access_type == 5) << access_type;
    EXPECT_EQ(told.study_uid, access_type == 5 ? Uid(1) : "") << access_type;
    EXPECT_EQ(told.patient_name, access_type == 5 ? "DOE, JANE" : "") << access_type;
  }
}

}  // namespace
}  // namespace station
