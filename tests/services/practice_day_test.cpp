// A day at the desk of a practice: somebody walks in, is registered, insured and examined, and what
// that costs is charged.

#include <gmock/gmock.h>

#include "contract/conflict_service.h"
#include "contract/insured_coverage_info_service.h"
#include "contract/patient_registration_info_service.h"
#include "contract/patient_study_series_record_service.h"
#include "contract/ris_patient_order_info_service.h"
#include "contract/ris_study_info_service.h"
#include "contract/system_utilization_service.h"
#include "contract/worklist_query_service.h"
#include "data/dicomtypes/dicom_dates.h"
#include "dicom/documents/audio.h"
#include "foundation/dates.h"
#include "tests/services/insure.h"
#include "tests/services/records/storing_test.h"
#include "tests/support/ct_image.h"
#include "tests/support/documents.h"

namespace station {
namespace {

using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;
using testing::UnorderedElementsAre;

using Patient = TPatientRegistrationInfo;

constexpr double kHour = 1 / 24.0;

class PracticeDayTest : public StoringTest {
 protected:
  PracticeDayTest() {
    Insert("FACILITIES",
           {{"INTERNALFACILITYID", 1}, {"FACILITYNAME", "North"}, {"FEESCHEDULEID", 1}});
    Insert("FEESCHEDULES", {{"FEESCHEDULEID", 1},
                            {"FEESCHEDULENAME", "All"},
                            {"FEESCHEDULETYPE", "PROCEDURE"},
                            {"ISACTIVE", "Y"}});
    Insert("PROCCODES", {{"PROCCODEID", 501}, {"PROCCODENAME", "71250"}, {"ISACTIVE", "Y"}});
    Insert("FEESCHEDULEDETAILS",
           {{"FEESCHEDULEID", 1}, {"PROCCODEID", 501}, {"PROCCHARGEAMOUNT", 120.0}});
    const int ct = Number("SELECT MODALITYID FROM MODALITIES WHERE MODALITYNAME = 'CT'");
    for (const int id : {11, 12, 13}) {
      Insert("STUDYTYPES", {{"INTERNALSTUDYTYPEID", id},
                            {"STUDYTYPECODE", id},
                            {"DESCRIPTION", "Exam"},
                            {"MODALITYID", ct},
                            {"DURATION", 30}});
      Insert("STUDYTYPEDETAILS", {{"INTERNALSTUDYTYPEID", id}, {"PROCCODEID", 501}});
      Insert("RESOURCES",
             {{"INTERNALRESOURCEID", id}, {"INTERNALFACILITYID", 1}, {"RESOURCENAME", id}});
    }
    Insert("INSURANCECOMPANY", {{"COMPANYID", 9}, {"COMPANYNAME", "Rock"}});
    AddUser("DESK");
    Execute(
        "UPDATE ROLELIST SET CANCREATENEWPATIENT = 'Y', CANUPDATEPATIENTINFO = 'Y',"
        " CANMERGEPATIENTS = 'Y', CANRESOLVECONFLICTS = 'Y', CANMAKENEWORDER = 'Y',"
        " CANSCHEDULESTUDIES = 'Y', CANUPDATESTUDYINFO = 'Y', CANBILLING = 'Y'"
        " WHERE ROLENAME = 'DESK'");
    desk_ = LogIn("DESK");
  }

  static Patient Person(const char* last) {
    Patient person;
    person.PatientID = "P1";
    person.IssuerOfPatientID = "CITY";
    person.LastName = last;
    person.FirstName = "Anna";
    person.BirthDate = 25000;
    person.Sex = "F";
    return person;
  }

  // What the station makes of somebody who comes.
  Patient WalkIn(const Patient& person) {
    Patient registered;
    int outcome = 0;
    CoPatientRegistrationInfoService(desk_).AutoDetectPatientConflict(person, "", "", registered, 0,
                                                                      outcome);
    EXPECT_EQ(outcome, 6);
    return registered;
  }

  static std::string Deed(const std::string& deed) {
    return "USERNAME = 'DESK' AND ACCESSTYPE = '" + deed + "'";
  }

  void Scan(const Patient& patient, const TRISStudySummaryInfo& ordered) {
    CTImage image;
    image.PatientID = "P1";
    image.PatientsName = "HUBER^ANNA";
    image.StudyInstanceUID = "1.2.99." + std::to_string(ordered.InternalStudyID);
    image.SeriesInstanceUID = image.StudyInstanceUID + ".1";
    const auto object = image.Make();
    object->PatientAttribute.IssuerOfPatientID = patient.IssuerOfPatientID;
    object->PatientAttribute.PatientsBirthDate = "";
    object->StudyAttribute.AccessionNumber = std::to_string(ordered.InternalStudyID);
    object->StudyAttribute.InstitutionName = "Scanner 2";
    object->SeriesObjectAttribute.InstanceCreationDate = ConvertDateTimeToDicomDA(Now() + 1);
    Store(*object);
  }

  ServiceConnection desk_;
};

TEST_F(PracticeDayTest, FromTheDoorToTheCharge) {
  CoPatientRegistrationInfoService registration(desk_);
  const int known = WalkIn(Person("Maier")).InternalPatientID;

  // She has married. The desk sees by her old ID who she may be, and decides it once.
  Patient found;
  EXPECT_EQ(registration.FindPatientConflict(Person("Huber"), found), 4);
  EXPECT_EQ(found.LastName, "Maier");
  const Patient married = WalkIn(Person("Huber"));
  EXPECT_NE(married.InternalPatientID, known);
  EXPECT_NE(married.PatientID, "P1");
  CoConflictService conflicts(desk_);
  ASSERT_THAT(conflicts.GetAllConflicts(), SizeIs(1));
  EXPECT_EQ(WalkIn(Person("Huber")).InternalPatientID, married.InternalPatientID);
  EXPECT_THAT(conflicts.GetAllConflicts(), SizeIs(1));

  Patient merged = married;
  TInsuredCoverageSummaryList coverages;
  ASSERT_EQ(registration
                .MergePatientRegistrations("", "", married.InternalPatientID, known, married,
                                           merged, coverages)
                .ErrorMessage,
            "");
  EXPECT_EQ(merged.InternalPatientID, known);
  EXPECT_EQ(merged.LastName, "Huber");
  EXPECT_THAT(conflicts.GetAllConflicts(), IsEmpty());
  for (const char* name : {"Huber", "Maier"}) {
    EXPECT_EQ(WalkIn(Person(name)).InternalPatientID, known) << name;
  }
  EXPECT_THAT(conflicts.GetAllConflicts(), IsEmpty());

  // She is insured and allergic; forms and lists agree on that.
  ASSERT_EQ(Insure(desk_, known), "");
  merged = registration.GetPatientRegistration(known);
  merged.PatientAllergyList.Add().AllergyName = "Iodine";
  ASSERT_EQ(registration.UpdatePatientRegistration(merged, "", "", merged, {}).ErrorMessage, "");
  const TPatientSummaryInfo summary = registration.GetPatientSummaryInfo(known);
  EXPECT_TRUE(summary.HasInsurance);
  CoRISPatientOrderInfoService orders(desk_);
  for (const auto& allergies : {summary.PatientAllergyList, orders.GetPatientAllergies(known)}) {
    ASSERT_THAT(allergies, SizeIs(1));
    EXPECT_EQ(allergies[0].AllergyName, "Iodine");
  }
  EXPECT_THAT(registration.GetAllergiesByName("Iod"), SizeIs(1));

  // Two exams find their rooms. A third one at the same time leaves neither booking nor study.
  TRISPatientOrderInfo order, ordered;
  order.InternalPatientID = known;
  order.FacilityID = 1;
  order.StudyTypeIDs = {11, 12};
  ASSERT_EQ(orders.PostOrders(order, ordered, 0, "", 0, -1, -1, false).ErrorMessage, "");
  const auto exams = ordered.StudySummaryInfoList;
  ASSERT_THAT(exams, SizeIs(2));
  const double noon = std::floor(Now()) + 1.5;
  for (int i = 0; i < 2; ++i) {
    const double start = noon + i * kHour;
    EXPECT_EQ(orders
                  .AddAppointmentFromCCDA(exams[i].StudyInstanceUID, 11 + i, start, start + kHour,
                                          0, "", false)
                  .ErrorMessage,
              "");
  }
  order.StudyTypeIDs = {13};
  EXPECT_EQ(orders.PostOrders(order, ordered, 0, "", noon + kHour / 2, -1, 13, true).ErrorCode, 14);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY"), 2);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM APPOINTMENTS"), 2);

  // She comes, which the desk notes for the first exam only.
  CoRISStudyInfoService forms(desk_);
  TPatientStudyInfo arrived = forms.GetStudyInfo(exams[0].StudyInstanceUID);
  EXPECT_EQ(arrived.AppointmentStartTime, noon);
  arrived.StatusOrder = 80;
  arrived.StudyDateTime = Now();
  const TPatientStudyInfo form = arrived;
  ASSERT_EQ(forms
                .PostStudyInfo(form, "", "", arrived, 0, false, false, false, false, false, false,
                               false, false, false, false, false)
                .ErrorMessage,
            "");
  EXPECT_THAT(forms.GetPatientVisitList(known), SizeIs(1));

  // Her physician's letter is kept with the other one, which is still to be made.
  const auto letter = MakePDF("1.2.98.1");
  letter->PatientAttribute.PatientID = merged.PatientID;
  letter->PatientAttribute.IssuerOfPatientID = merged.IssuerOfPatientID;
  letter->PatientAttribute.PatientsName = "HUBER^ANNA";
  letter->StudyAttribute.StudyInstanceUID = exams[1].StudyInstanceUID;
  Store(*letter);
  EXPECT_EQ(forms.GetStudyInfo(exams[1].StudyInstanceUID).StatusOrder, 20);

  // The images find their orders, and the studies wait to be read.
  for (const TRISStudySummaryInfo& exam : exams) Scan(merged, exam);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTMODULE"), 1);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY"), 2);
  TDetailedUser anybody;  // without a group
  anybody.UserID = 4711;
  const auto history = registration.GetPatientStudyHistoryList(anybody, known);
  ASSERT_THAT(history, SizeIs(2));
  for (const TZRPatientStudyHistoryInfo& exam : history) {
    EXPECT_EQ(exam.StatusOrder, 120);
    EXPECT_EQ(exam.NumImages, 1);
    EXPECT_FALSE(exam.IsFutureStudy);
    const TPatientStudyInfo study = forms.GetStudyInfo(exam.StudyUID);
    ASSERT_THAT(study.ProcAndStudyDetailSummaryListInfo, SizeIs(1));
    TFeeScheduleType type;
    bool is_complete = false;
    const auto charged =
        forms.BillingStudyInfo(exam.StudyUID, "", "", true, type, is_complete, study.StudyVersion);
    EXPECT_EQ(charged.ErrorMessage, "");
    EXPECT_TRUE(is_complete);
    EXPECT_TRUE(forms.GetStudyInfo(exam.StudyUID).PostedCharge);
  }
  EXPECT_EQ(registration.GetPatientRegistration(known).LastName, "Huber");

  // The audit has it all.
  const std::pair<const char*, int> deeds[] = {{"PATIENT REGISTERED", 2},
                                               {"COVERAGE ADDED", 1},
                                               {"STUDY ORDERED", 2},
                                               {"APPOINTMENT BOOKED", 2},
                                               {"CHARGE POSTED", 2}};
  for (const auto& [deed, times] : deeds) {
    EXPECT_EQ(
        Number("SELECT (SELECT COUNT(*) FROM PATIENTACCESS WHERE " + Deed(deed) +
               ") + (SELECT COUNT(*) FROM STUDYACCESS WHERE " + Deed(deed) + ") FROM RDB$DATABASE"),
        times)
        << deed;
  }
}

TEST_F(PracticeDayTest, ABookedExamIsListedOnItsDayUntilItsImagesTellWhenItWasMade) {
  const Patient patient = WalkIn(Person("Huber"));
  CoRISPatientOrderInfoService orders(desk_);
  TRISPatientOrderInfo order, ordered;
  order.InternalPatientID = patient.InternalPatientID;
  order.FacilityID = 1;
  order.StudyTypeIDs = {11, 12};
  ASSERT_EQ(orders.PostOrders(order, ordered, 0, "", 0, -1, -1, false).ErrorMessage, "");
  const auto& exam = ordered.StudySummaryInfoList[0];
  const auto& other = ordered.StudySummaryInfoList[1];
  const int first = exam.InternalStudyID, second = other.InternalStudyID;
  const double today = std::floor(Now()), tuesday = today + 5, made = EncodeDate(2024, 2, 1);
  const auto book = [&](const TRISStudySummaryInfo& study, double start) {
    EXPECT_EQ(
        orders
            .AddAppointmentFromCCDA(study.StudyInstanceUID, 11, start, start + kHour, 0, "", false)
            .ErrorMessage,
        "");
  };
  const auto on = [&](double day) {
    TStudySearchRequest request = Request();
    request.StudyQueryInfo->DateTimeStart = request.StudyQueryInfo->DateTimeEnd = day;
    return Search(request, admin_);
  };
  book(exam, tuesday + 0.4);
  book(other, tuesday + 0.5);
  EXPECT_THAT(on(tuesday), UnorderedElementsAre(first, second));
  book(exam, tuesday + 1.9);
  EXPECT_THAT(on(tuesday), ElementsAre(second));
  EXPECT_THAT(on(tuesday + 1), ElementsAre(first));
  const auto count_made = [&] {
    return CoSystemUtilizationService(admin_)
        .GetStudyStatList(today, tuesday + 2, "ALL", "ALL")
        .size();
  };
  EXPECT_EQ(count_made(), 0);

  const auto letter = MakePDF("1.2.98.1");
  letter->PatientAttribute.PatientID = patient.PatientID;
  letter->PatientAttribute.IssuerOfPatientID = patient.IssuerOfPatientID;
  letter->PatientAttribute.PatientsName = "HUBER^ANNA";
  letter->StudyAttribute.StudyInstanceUID = other.StudyInstanceUID;
  letter->StudyAttribute.StudyDate = ConvertDateTimeToDicomDA(today);
  letter->StudyAttribute.StudyTime = "093000";
  Store(*letter);
  const auto note = CreateNewAU({.StudyInstanceUID = other.StudyInstanceUID});
  note->PatientAttribute = letter->PatientAttribute;
  note->StudyAttribute = letter->StudyAttribute;
  Store(*note);
  EXPECT_THAT(on(tuesday), ElementsAre(second));
  const std::string of_first = " WHERE INTERNALSTUDYID = " + std::to_string(first);
  Execute("UPDATE PATIENTSTUDY SET STATUSORDER = 200" + of_first);
  EXPECT_THAT(on(tuesday + 1), ElementsAre(first));
  EXPECT_EQ(count_made(), 1) << "without images";
  Execute("UPDATE PATIENTSTUDY SET STATUSORDER = 70" + of_first);
  EXPECT_THAT(on(tuesday + 1), IsEmpty());
  Execute("UPDATE PATIENTSTUDY SET STUDYDATETIME = CURRENT_DATE + 1" + of_first);
  EXPECT_EQ(count_made(), 0) << "cancelled after the patient had come";
  Execute("UPDATE PATIENTSTUDY SET STUDYDATETIME = NULL, STATUSORDER = 20" + of_first);
  EXPECT_THAT(on(tuesday + 1), ElementsAre(first));

  Scan(patient, exam);
  EXPECT_THAT(on(tuesday + 1), IsEmpty());
  EXPECT_THAT(on(made), ElementsAre(first));
  // They were the other exam's.
  CoPatientStudySeriesRecordService records(admin_);
  TSeriesRecord series =
      *records.GetSeriesRecordWithSeriesUID("1.2.99." + std::to_string(first) + ".1");
  series.InternalStudyID = second;
  records.SaveAndReturnUpdatedSeriesRecord(series, 0, "");
  EXPECT_THAT(on(tuesday + 1), ElementsAre(first));
  EXPECT_THAT(on(tuesday), IsEmpty());
  EXPECT_THAT(on(made), ElementsAre(second));

  const auto measured = MakePDF("1.2.98.2");
  measured->SeriesObjectAttribute.InstanceCreatorUID = "";
  measured->PatientAttribute = letter->PatientAttribute;
  measured->StudyAttribute = letter->StudyAttribute;
  measured->StudyAttribute.StudyInstanceUID = exam.StudyInstanceUID;
  measured->SeriesAttribute.SeriesInstanceUID = "1.2.98.3";
  Store(*measured);
  EXPECT_THAT(on(today), ElementsAre(first)) << "a device has sent nothing else";
  EXPECT_EQ(count_made(), 1);
}

TEST_F(PracticeDayTest, UsersWithTheirOwnStudiesOrNoneReadNobodyElsesRecord) {
  const int patient = WalkIn(Person("Maier")).InternalPatientID;
  TInsuredCoverageInfo coverage;
  coverage.InsuranceCompanyID = 9;
  CoInsuredCoverageInfoService(desk_).AddInsuredCoverage(patient, coverage, "", "", coverage);
  Insert("PATIENTALLERGIES", {{"INTERNALPATIENTID", patient}, {"ALLERGYNAME", "Iodine"}});
  Insert("PATIENTVISIT", {{"INTERNALPATIENTID", patient}});
  Insert("PATIENTSTUDY", {{"INTERNALPATIENTID", patient}, {"ACCESSIONNUMBER", "A1"}});
  Insert("APPOINTMENTLOG",
         {{"INTERNALSTUDYID", Number("SELECT INTERNALSTUDYID FROM PATIENTSTUDY")}});

  AddUser("GUEST");
  Execute("UPDATE GROUPLIST SET ACCESSTYPE = 1 WHERE GROUPNAME = 'GUEST'");
  Execute("UPDATE ROLELIST SET CANUPDATESTUDYINFO = 'Y' WHERE ROLENAME = 'GUEST'");
  const int study = Number("SELECT INTERNALSTUDYID FROM PATIENTSTUDY");
  const auto reads = [&](const ServiceConnection& screen) {
    CoPatientRegistrationInfoService registration(screen);
    CoRISStudyInfoService forms(screen);
    Patient found;
    registration.FindPatientConflict(Person("Huber"), found);
    TPatientStudyInfo form;
    form.InternalStudyID = study;
    form.StudyVersion = 1000;
    form.StatusOrder = 80;
    const auto saved = forms.PostStudyInfo(form, "", "", form, 0, false, false, false, false, false,
                                           false, false, false, false, false, false);
    return std::vector<bool>{
        registration.GetPatientRegistration(patient).InternalPatientID > 0,
        registration.GetPatientRegistrationFromIDAndIssuer("P1", "CITY").InternalPatientID > 0,
        registration.GetPatientSummaryInfo(patient).InternalPatientID > 0,
        found.InternalPatientID > 0,
        !registration.GetPatientStudyHistoryList({}, patient).empty(),
        CoInsuredCoverageInfoService(screen)
                .GetInsuredCoverageInfoByID(coverage.InternalCoverageID)
                .InternalCoverageID > 0,
        !CoRISPatientOrderInfoService(screen).GetPatientAllergies(patient).empty(),
        !forms.GetPatientVisitList(patient).empty(),
        forms.GetMergedStudyInfo(patient, "A1", "").InternalStudyID > 0,
        !forms.GetStudyAppointmentHistory(study).empty(),
        saved.Status == TDBResultStatus::dbrsSuccess};
  };
  EXPECT_THAT(reads(desk_), Each(true));
  const ServiceConnection guest = LogIn("GUEST");
  EXPECT_THAT(reads(guest), Each(false));
  Execute("UPDATE GROUPLIST SET ACCESSTYPE = 0 WHERE GROUPNAME = 'GUEST'");
  EXPECT_THAT(reads(guest), Each(false));
}

}  // namespace
}  // namespace station
