// Programs that record the same exams at the same moment: nothing is lost, and nothing is there
// twice.

#include <gmock/gmock.h>

#include "data/access/client_dataset.h"
#include "data/access/provider_messages.h"
#include "foundation/dates.h"
#include "tests/services/service_test.h"
#include "tests/support/at_once.h"

namespace station {
namespace {

using testing::IsEmpty;

using Row = std::vector<DbParam>;

// What one program does with the images of an exam.
class Recorder {
 public:
  // Each Recorder opens its own module, so programs that run at once share no lists with one
  // another.
  explicit Recorder(const ServiceConnection& connection)
      : module_(connection, "DBUpdateProviderService") {}

  // Adds rows to a list and returns a value of the last one, as the database has it.
  DbValue Add(const std::string& provider, const std::vector<Row>& rows,
              const std::string& wanted) {
    // The list is new on each call, so the update carries just the rows given here and a second
    // call with the same rows records them afresh.
    TZRClientDataSet list(&module_, provider);
    list.Open();  // without parameters it is empty
    for (const Row& row : rows) {
      list.Append();
      for (const auto& [column, value] : row) list.Set(column, value);
    }
    // A result other than 0 means that rows were refused. The exception carries the provider and
    // the first refusal, so a test sees what was refused and where.
    if (list.ApplyUpdates() != 0) {
      throw std::runtime_error(provider + ": " + list.Data().refusals.front().message);
    }
    // The list still stands on the row appended last, so this reads that row after the update. The
    // keys of patient and visit reach the later steps this way.
    return (*list)[wanted];
  }

 private:
  TZRCDSModule module_;
};

// The image's ID is in small letters and has no issuer.
void RecordExam(const ServiceConnection& connection, const std::string& exam) {
  Recorder program(connection);
  // The key is taken from the database and not chosen here: eight programs that send "p1" together
  // must all go on with the key of one patient.
  const DbValue patient = program.Add(
      "PatientProvider", {{{"PATIENTID", "p" + exam}, {"FAMILYNAME", "Doe"}}}, "INTERNALPATIENTID");
  const DbValue visit = program.Add("PatientVisitProvider",
                                    {{{"INTERNALPATIENTID", patient},
                                      {"VISITNUMBER", "V" + exam},
                                      {"VISITDESCRIPTION", std::string(100, 'x')}}},
                                    "INTERNALVISITID");
  const std::string study = "1.2." + exam;
  // The study names its patient by PATIENTID but its visit by the key just returned, so both must
  // be recorded before it. The -1 stands where the program has no key of its own. For exam "1" the
  // accession number has 29 characters, where DICOM allows 16, and the study must be taken all the
  // same.
  program.Add("StudyProvider",
              {{{"STUDYINSTANCEUID", study},
                {"INTERNALSTUDYID", -1},
                {"PATIENTID", "p" + exam},
                {"ACCESSIONNUMBER", exam + " is longer than DICOM allows"},
                {"INTERNALVISITID", visit}}},
              "INTERNALSTUDYID");
  // Some tests record an exam without adding a user House, so an unknown name here must not lead
  // to a refusal.
  program.Add("StudyPlayerListProvider",
              {{{"STUDYINSTANCEUID", study}, {"PLAYERTYPE", 0}, {"LASTNAME", "House"}}},
              "PLAYERTYPE");
  program.Add("SeriesProvider",
              {{{"SERIESINSTANCEUID", study + ".1"},
                {"INTERNALSERIESID", -1},
                {"STUDYINSTANCEUID", study}}},
              "SERIESNUMBER");
  program.Add("SeriesObjectsProvider",
              {{{"SOPINSTANCEUID", study + ".1.1"}, {"SERIESINSTANCEUID", study + ".1"}}},
              "OBJECTNUMBER");
  program.Add("SRObjectsProvider",
              {{{"SOPINSTANCEUID", study + ".1.1"}, {"CODEMEANING", std::string(100, 'x')}}},
              "CODEMEANING");
  // Equal rows within one list count separately: "new 1", CT, CT and CT with modifier 26 make 4
  // entries. The same list from another program must add none, so repetition within a list and
  // repetition between programs have to be told apart.
  program.Add(
      "ProcCodeProvider",
      {{{"STUDYINSTANCEUID", study}, {"PROCCODENAME", "new " + exam}, {"QUANTITY", 1}},
       {{"STUDYINSTANCEUID", study}, {"PROCCODENAME", "CT"}, {"QUANTITY", 1}},
       {{"STUDYINSTANCEUID", study}, {"PROCCODENAME", "CT"}, {"QUANTITY", 1}},
       {{"STUDYINSTANCEUID", study}, {"PROCCODENAME", "CT"}, {"QUANTITY", 1}, {"MODIFIER1", "26"}}},
      "PROCCODEID");
  // Unlike procedures, equal diagnoses collapse: "new 1", A00 and A00 make 2 entries. The time may
  // differ from program to program, yet "new 1" must become a single code.
  program.Add("DiagCodeProvider",
              {{{"STUDYINSTANCEUID", study},
                {"DIAGCODENAME", "new " + exam},
                {"DIAGMODIFIEDDATE", NowUTC()}},
               {{"STUDYINSTANCEUID", study}, {"DIAGCODENAME", "A00"}},
               {{"STUDYINSTANCEUID", study}, {"DIAGCODENAME", "A00"}}},
              "DIAGCODEID");
  program.Add("PatientAllergiesProvider",
              {{{"INTERNALPATIENTID", patient}, {"ALLERGYNAME", "Penicillin"}},
               {{"INTERNALPATIENTID", patient}, {"ALLERGYNAME", "Iodine" + std::string(100, 'x')}}},
              "ALLERGYNAME");
  // The names decide, not the key that is sent: the test below expects this row under the entries
  // for an unknown vaccine and an unknown manufacturer, although MANUFACTURERID says 1.
  program.Add("ImmunizationProvider",
              {{{"INTERNALPATIENTID", patient},
                {"SHORTDESC", "Nobody knows"},
                {"MANUFACTURERNAME", "Nobody knows"},
                {"MANUFACTURERID", 1},  // somebody else's here
                {"NOTE", "At school"}}},
              "INTERNALVACCINEID");
  // Here too the last name must win over the physician's key that comes with it.
  program.Add("LabResultProvider",
              {{{"INTERNALPATIENTID", patient},
                {"TESTNAME", "Creatinine"},
                {"RESULTVALUE", 0.9},
                {"LASTNAME", "House"},
                {"INTERNALPHYSICIANID", 1}}},  // somebody else's here
              "TESTNAME");
}

TEST_F(ServiceTest, EightProgramsRecordTheSameExamsOnceAndWhole) {
  constexpr int kPrograms = 8;
  constexpr int kExams = 4;
  // The user must exist before the exams are recorded, because the last case below joins the lab
  // results to a user with this last name.
  AddUser("House");
  std::vector<ServiceConnection> sessions;
  // The sessions are made one after another beforehand, so that the programs meet while recording
  // and not while logging in.
  for (int i = 0; i < kPrograms; ++i) sessions.push_back(LogIn("admin"));
  for (int exam = 1; exam <= kExams; ++exam) {
    // The exams follow one another, but all eight programs write the same one together, so each
    // exam is a new race for rows that don't exist yet.
    EXPECT_THAT(AtOnce(kPrograms, [&](int i) { RecordExam(sessions[i], std::to_string(exam)); }),
                IsEmpty());
  }
  // Each text is put behind "SELECT COUNT(*) FROM ", so it may bring its own joins and conditions.
  // The joins also prove that the references lead somewhere: a study without its visit would not
  // be counted. The patient is looked for with a capital P, though "p1" was sent.
  const struct {
    const char* what;
    int of_each_exam;
  } cases[] = {
      {"PATIENTMODULE WHERE PATIENTID STARTING WITH 'P' AND ISSUEROFPATIENTID = 'UNKNOWN'", 1},
      {"PATIENTVISIT", 1},
      {"PATIENTSTUDY S JOIN PATIENTMODULE P ON P.INTERNALPATIENTID = S.INTERNALPATIENTID"
       " JOIN PATIENTVISIT V ON V.INTERNALVISITID = S.INTERNALVISITID",
       1},
      {"STUDYPLAYERLIST", 1},
      {"GENERALSERIES", 1},
      {"SROBJECTS", 1},
      {"STUDYTOPROCEDURECODEMAP", 4},
      {"STUDYTODIAGNOSISMAP", 2},
      {"PROCCODES WHERE PROCCODENAME STARTING WITH 'new'", 1},
      {"DIAGCODES WHERE DIAGCODENAME STARTING WITH 'new'", 1},
      {"PATIENTALLERGIES", 2},
      {"IMMUNIZATION I JOIN VACCINES V ON V.INTERNALVACCINEID = I.INTERNALVACCINEID"
       " JOIN VACCINEMANUFACTURER M ON M.MANUFACTURERID = I.MANUFACTURERID"
       " WHERE V.SHORTDESC = 'Unknown' AND M.MANUFACTURERNAME = 'Unknown manufacturer'",
       1},
      {"PATIENTLABRESULT L JOIN USERLIST U ON U.USERID = L.INTERNALPHYSICIANID"
       " WHERE U.LASTNAME = 'House'",
       1}};
  for (const auto& [what, of_each_exam] : cases) {
    // With 4 exams this expects 16 procedure entries and 8 diagnoses, however many programs sent
    // them.
    EXPECT_EQ(Number(std::string("SELECT COUNT(*) FROM ") + what), kExams * of_each_exam) << what;
  }
}

TEST_F(ServiceTest, ASeriesIsFoundWithTheNumberOfItsObjects) {
  const ServiceConnection admin = LogIn("admin");
  RecordExam(admin, "1");
  const std::string in_file("1.2.1.1\0", 8);  // with the filler behind an odd UID
  Recorder(admin).Add("SeriesObjectsProvider",
                      {{{"SOPINSTANCEUID", "1.2.1.1.2"}, {"SERIESINSTANCEUID", in_file}}},
                      "OBJECTNUMBER");
  RemoteProviders lists(admin, "DicomDBProviderService");
  const RecordsRequest all{.ProviderName = "SeriesSearchProvider"};
  const RowSet found = lists.DirectGetDataSetsRecords({all}).front().Records;
  // One row shows that the UID with the filler led to the recorded series and made no second one.
  // The test stops here otherwise, since the next lines read the first row.
  ASSERT_EQ(found.rows.size(), 1);
  // One object comes from RecordExam and one from the call above.
  EXPECT_EQ(found.rows[0].AsInteger("NUMOBJECTS"), 2);
  // RecordExam sent -1 as the key, so a positive one must have been given on recording.
  EXPECT_GT(found.rows[0].AsInteger("INTERNALSERIESID"), 0);
}

// Each program writes all in one transaction, and not all in the same order.
TEST_F(ServiceTest, ProgramsThatRecordAnExamInOneTransactionDontBlockEachOther) {
  constexpr int kPrograms = 8;
  std::vector<ServiceConnection> sessions;
  for (int i = 0; i < kPrograms; ++i) sessions.push_back(LogIn("admin"));
  const auto record = [&](int program) {
    // The lists keep a pointer to the module, so it is declared before them and destroyed after
    // them.
    TZRCDSModule module(sessions[program], "DBUpdateProviderService");
    TZRClientDataSet patients(&module, "PatientProvider"), studies(&module, "StudyProvider"),
        series(&module, "SeriesProvider"), codes(&module, "ProcCodeProvider"),
        diagnoses(&module, "DiagCodeProvider");
    const auto add = [](TZRClientDataSet& list, const Row& row) {
      // The list is opened for its first row only. Later calls append to the same list, which
      // gathers the four codes and four diagnoses.
      if (!list.Active()) list.Open();
      list.Append();
      for (const auto& [column, value] : row) list.Set(column, value);
    };
    add(patients, {{"PATIENTID", "P1"}, {"FAMILYNAME", "Doe"}});
    add(studies, {{"STUDYINSTANCEUID", "1.2"}, {"PATIENTID", "P1"}});
    // Two neighbours share a series: programs 0 and 1 send 1.2.0, programs 6 and 7 send 1.2.3.
    // That makes 4 series from 8 programs.
    add(series,
        {{"SERIESINSTANCEUID", "1.2." + std::to_string(program / 2)}, {"STUDYINSTANCEUID", "1.2"}});
    for (int i = 0; i < 4; ++i) {
      // Odd programs send "new 0" to "new 3", even ones "new 3" to "new 0". If rows were locked in
      // the order they arrive, two programs could each hold a code that the other waits for.
      const std::string name = "new " + std::to_string(program % 2 ? i : 3 - i);
      add(codes, {{"STUDYINSTANCEUID", "1.2"}, {"PROCCODENAME", name}, {"QUANTITY", 1}});
      add(diagnoses, {{"STUDYINSTANCEUID", "1.2"}, {"DIAGCODENAME", name}});
    }
    if (program % 2) {
      // The order of the lists differs as well: here series and procedures come before the
      // diagnoses, below the diagnoses come first and the series last. Patient and study lead in
      // both, since the rest refers to them.
      module.ApplyMultipleUpdates({&patients, &studies, &series, &codes, &diagnoses});
    } else {
      module.ApplyMultipleUpdates({&patients, &studies, &diagnoses, &codes, &series});
    }
  };
  EXPECT_THAT(AtOnce(kPrograms, record), IsEmpty());
  // No program sent an internal patient key, so a positive one must have been found through
  // PATIENTID.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY WHERE INTERNALPATIENTID > 0"), 1);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM GENERALSERIES"), 4);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM STUDYTOPROCEDURECODEMAP"), 4);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM STUDYTODIAGNOSISMAP"), 4);
}

TEST_F(ServiceTest, AProgramMayRecordAStudyBeforeItsNewVisit) {
  TZRCDSModule module(LogIn("admin"), "DBUpdateProviderService");
  TZRClientDataSet patients(&module, "PatientProvider"), studies(&module, "StudyProvider"),
      visits(&module, "PatientVisitProvider");
  // The program picks the keys 7 and 8 itself to tie its new rows together. The study points to
  // visit 8 while that visit is still to come.
  const std::pair<TZRClientDataSet*, Row> rows[] = {
      {&patients, {{"PATIENTID", "P1"}, {"INTERNALPATIENTID", 7}}},
      {&studies, {{"STUDYINSTANCEUID", "1.2"}, {"PATIENTID", "P1"}, {"INTERNALVISITID", 8}}},
      {&visits, {{"INTERNALVISITID", 8}, {"INTERNALPATIENTID", 7}, {"VISITNUMBER", "V1"}}}};
  for (const auto& [list, row] : rows) {
    list->Open();
    list->Append();
    for (const auto& [column, value] : row) list->Set(column, value);
  }
  module.ApplyMultipleUpdates({&patients, &studies, &visits});
  // The visit is found by its number, so the check holds whether or not the database keeps the key
  // 8.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY S JOIN PATIENTVISIT V"
                   " ON V.INTERNALVISITID = S.INTERNALVISITID WHERE V.VISITNUMBER = 'V1'"),
            1);
}

// What one program replaces while others record it, is replaced as a whole.
TEST_F(ServiceTest, ProgramsThatReplaceTheCodesOfAnExamLeaveOneOfTheirLists) {
  constexpr int kPrograms = 8;
  std::vector<ServiceConnection> sessions;
  for (int i = 0; i < kPrograms; ++i) sessions.push_back(LogIn("admin"));
  // The exam starts with two diagnoses, "new 1" and A00, so there is a list to replace.
  RecordExam(sessions[0], "1");
  const auto replace = [&](int i) {
    TZRCDSModule module(sessions[i], "DBUpdateProviderService");
    TZRClientDataSet codes(&module, "DiagCodeProvider");
    // A program may read the first list or one that another program has just written. By the time
    // it applies its deletions, those rows may be gone already, and that must not count as a
    // failure.
    codes.Open({{"STUDYINSTANCEUID", "1.2.1"}});
    while (!codes.Eof()) codes.Delete();
    for (const char* half : {"a", "b"}) {
      codes.Append();
      codes.Set("STUDYINSTANCEUID", "1.2.1");
      // The digit marks the program: program 3 leaves "a3" and "b3".
      codes.Set("DIAGCODENAME", half + std::to_string(i));
    }
    if (codes.ApplyUpdates() != 0) {
      throw std::runtime_error(codes.Data().refusals.front().message);
    }
  };
  EXPECT_THAT(AtOnce(kPrograms, replace), IsEmpty());
  // Two entries remain, not the 16 that eight programs have sent.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM STUDYTODIAGNOSISMAP"), 2);
  // The last character is the program's number, which works while there are at most ten programs.
  // "a3" with "b3" gives 1, a mixture such as "a3" with "b5" gives 2.
  EXPECT_EQ(Number("SELECT COUNT(DISTINCT RIGHT(D.DIAGCODENAME, 1)) FROM STUDYTODIAGNOSISMAP M"
                   " JOIN DIAGCODES D ON D.DIAGCODEID = M.DIAGCODEID"),
            1);
}

// Programs don't know which diagnoses users have noted for a procedure.
TEST_F(ServiceTest, AProcedureThatAProgramRecordsAgainKeepsItsDiagnoses) {
  const ServiceConnection admin = LogIn("admin");
  RecordExam(admin, "1");  // also with the procedure CT, and with CT for its modifier 26
  // Each of the four recorded procedures gets the diagnosis A00. MAPPEDORDER marks where it
  // belongs: 2 for CT with modifier 26, 1 for the others.
  Execute(
      "INSERT INTO STUDYTOPROCDIAGNOSISMAP (STUDYTOPROCENTRYID, DIAGCODEID, MAPPEDORDER)"
      " SELECT M.ENTRYID, D.DIAGCODEID, IIF(M.MODIFIER1 = '26', 2, 1)"
      " FROM STUDYTOPROCEDURECODEMAP M CROSS JOIN DIAGCODES D WHERE D.DIAGCODENAME = 'A00'");
  TZRCDSModule module(admin, "DBUpdateProviderService");
  TZRClientDataSet codes(&module, "ProcCodeProvider");
  codes.Open({{"STUDYINSTANCEUID", "1.2.1"}});
  while (!codes.Eof()) codes.Delete();
  // The order differs from the recorded one and 50 is new, so diagnoses that were matched by
  // position would end up at the wrong procedure.
  for (const char* modifier : {"26", "", "50"}) {
    codes.Append();
    codes.Set("STUDYINSTANCEUID", "1.2.1");
    codes.Set("PROCCODENAME", "CT");
    codes.Set("QUANTITY", 1);
    codes.Set("MODIFIER1", modifier);
  }
  ASSERT_EQ(codes.ApplyUpdates(), 0);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM STUDYTOPROCEDURECODEMAP"), 3);
  // CT with 26 and the plain CT keep theirs, and the one with 50 starts without any. The diagnoses
  // of "new 1" and of the second plain CT go with their procedures.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM STUDYTOPROCDIAGNOSISMAP"), 2);
  // The mark must still fit the modifier, which shows that the two diagnoses haven't changed
  // places.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM STUDYTOPROCDIAGNOSISMAP D JOIN STUDYTOPROCEDURECODEMAP M"
                   " ON M.ENTRYID = D.STUDYTOPROCENTRYID"
                   " WHERE D.MAPPEDORDER = IIF(M.MODIFIER1 = '26', 2, 1)"),
            2);
}

// They know neither the key of the new code nor that of the new physician.
TEST_F(ServiceTest, ProgramsCorrectWhatTheyHaveRecordedByItsName) {
  AddUser("House");
  AddUser("Wilson");
  AddUser("Cuddy");
  // Two users now share the last name Wilson, James and Lisa, so the first name has to tell them
  // apart.
  Execute(
      "UPDATE USERLIST SET FIRSTNAME = DECODE(USERNAME, 'House', 'Greg', 'Wilson', 'James', "
      "'Lisa'),"
      " NAMEPREFIX = IIF(USERNAME = 'House', 'Dr.', NULL),"
      " LASTNAME = IIF(USERNAME = 'Cuddy', 'Wilson', LASTNAME)");
  const ServiceConnection admin = LogIn("admin");
  RecordExam(admin, "1");
  TZRCDSModule module(admin, "DBUpdateProviderService");
  // The order matters for the physician: the last name comes first, then Lisa, then James.
  // Whichever Wilson the last name led to, at least one of the two first names calls for a change.
  for (const auto& [provider, column, name] :
       {std::tuple("ProcCodeProvider", "PROCCODENAME", "MR"),
        std::tuple("DiagCodeProvider", "DIAGCODENAME", "B00"),
        std::tuple("ImmunizationProvider", "SHORTDESC", "MMR"),
        std::tuple("ImmunizationProvider", "MANUFACTURERNAME", "Merck"),
        std::tuple("LabResultProvider", "PROCCODENAME", "Blood"),
        std::tuple("LabResultProvider", "LASTNAME", "Wilson"),
        std::tuple("LabResultProvider", "FIRSTNAME", "Lisa"),
        std::tuple("LabResultProvider", "FIRSTNAME", "James")}) {
    TZRClientDataSet list(&module, provider);
    list.Open({{"STUDYINSTANCEUID", "1.2.1"}, {"PATIENTID", "P1"}, {"ISSUEROFPATIENTID", ""}});
    // Only the name changes; the row still holds the key that belongs to the old one, and that key
    // must not win.
    list.Set(column, name);
    EXPECT_EQ(list.ApplyUpdates(), 0) << provider;
    // Without this the check would read back the value set above and not what was recorded.
    list.Refresh();
    EXPECT_EQ(list->AsString(column), name) << provider;
  }
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTLABRESULT WHERE INTERNALPHYSICIANID > 0"
                   " AND SPECIMEN_INTERNAL_PROCCODEID > 0"),
            1);
}

TEST_F(ServiceTest, AStudyThatSeveralProgramsRequestIsRequestedOnce) {
  constexpr int kPrograms = 8;
  // The requests below refer to this service by its key 7.
  Execute("INSERT INTO SERVICELIST (SERVICEID, SERVICENAME) VALUES (7, 'Archive')");
  std::vector<ServiceConnection> sessions;
  for (int i = 0; i < kPrograms; ++i) sessions.push_back(LogIn("admin"));
  for (const char* study : {"1.1", "1.2", "1.3", "1.4"}) {
    const auto request = [&](int i) {
      TZRCDSModule module(sessions[i], "QueryServiceProviderService");
      TZRClientDataSet requests(&module, "RequestProvider");
      requests.Open({{"STUDYINSTANCEUID", study}, {"SERVICEID", 7}});
      // The row is appended whatever the list shows, because another program may record the same
      // request after this one has looked.
      requests.Append();
      requests.Set("STUDYINSTANCEUID", study);
      requests.Set("SERVICEID", 7);
      // The priority differs from program to program, so the rows aren't equal. Study and service
      // alone must decide that it is the same request.
      requests.Set("PRIORITY", i);
      if (requests.ApplyUpdates() != 0) {
        throw std::runtime_error(requests.Data().refusals.front().message);
      }
    };
    EXPECT_THAT(AtOnce(kPrograms, request), IsEmpty());
  }
  // There are 4 studies and one service, so 4 requests remain of the 32 sent.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM REQUESTLIST"), 4);
}

TEST_F(ServiceTest, ProgramsHearWhatCanNotBeRecorded) {
  const ServiceConnection admin = LogIn("admin");
  RecordExam(admin, "1");
  // Study 1.9 isn't recorded by RecordExam, so its rows fail for the reason under test. The long
  // UID has 65 characters, one too many, and the last row meets an object that is already recorded
  // without this title.
  const struct {
    const char* provider;
    Row row;
    const char* refusal;
  } cases[] = {
      {"StudyProvider", {{"STUDYINSTANCEUID", "1.9"}, {"PATIENTID", "stranger"}}, "patient isn't"},
      {"StudyProvider",
       {{"STUDYINSTANCEUID", "1.9"}, {"PATIENTID", "P1"}, {"INTERNALVISITID", 4711}},
       "visit isn't"},
      {"StudyProvider",
       {{"STUDYINSTANCEUID", std::string(65, '1')}, {"PATIENTID", "P1"}},
       "only 64 characters"},
      {"ProcCodeProvider", {{"STUDYINSTANCEUID", "1.9"}, {"PROCCODENAME", "CT"}}, "isn't recorded"},
      {"SRObjectsProvider",
       {{"SOPINSTANCEUID", "1.2.1.1.1"}, {"TITLE", "Another"}},
       "other values"}};
  for (const auto& [provider, row, refusal] : cases) {
    try {
      // The column to return doesn't matter, as Add is expected to throw first; the row's first
      // column is simply one that exists.
      Recorder(admin).Add(provider, {row}, row[0].name);
      ADD_FAILURE() << provider << " takes it";
    } catch (const std::exception& failure) {
      // Add puts the provider's name before the message, so just a part of it is compared.
      EXPECT_THAT(failure.what(), testing::HasSubstr(refusal));
    }
  }
}

}  // namespace
}  // namespace station
