#include <gmock/gmock.h>

#include <chrono>
#include <thread>

#include "contract/insurance_company_service.h"
#include "contract/insured_coverage_info_service.h"
#include "contract/patient_merge_service.h"
#include "contract/patient_registration_info_service.h"
#include "contract/patient_study_series_record_service.h"
#include "contract/report_info_service.h"
#include "contract/ris_fee_schedule_service.h"
#include "contract/ris_study_info_service.h"
#include "contract/system_utilization_service.h"
#include "database/connection/db_statement.h"
#include "database/connection/pools.h"
#include "foundation/config/system_settings.h"
#include "foundation/dates.h"
#include "host/config_viewer.h"
#include "tests/services/during_change.h"
#include "tests/services/insure.h"
#include "tests/services/worklist/worklist_test.h"

namespace station {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// A patient with an exam at a facility, and what it costs there or with the patient's insurer.
class ChargesTest : public WorklistTest {
 protected:
  ChargesTest() {
    AddPatient("P1", {{"INTERNALPATIENTID", 7}});
    Insert(
        "PROCCODES",
        {{"PROCCODEID", 501}, {"PROCCODENAME", "71250"}, {"ISACTIVE", "Y"}, {"ISBILLABLE", "Y"}});
    Insert("FACILITIES", {{"FACILITYNAME", "North"}});
    AddStudy(1, "P1", {{"INSTITUTIONNAME", "North"}, {"STATUSORDER", 200}});
    Insert("STUDYTOPROCEDURECODEMAP", {{"INTERNALSTUDYID", 1},
                                       {"PROCCODEID", 501},
                                       {"MODIFIER1", "26"},
                                       {"MODIFIER2", "TC"},
                                       {"COMBINEDMODIFIER", "26TC"}});
    for (const auto& [id, name] :
         {std::pair{901, "Facility"}, {902, "Self-pay"}, {903, "Insurer"}, {904, "Default"}}) {
      Insert("FEESCHEDULES", {{"FEESCHEDULEID", id},
                              {"FEESCHEDULENAME", name},
                              {"FEESCHEDULETYPE", "PROCEDURE"},
                              {"ISACTIVE", "Y"}});
    }
    Insert("FINANCIALTYPE", {{"FINANCIALTYPEID", 5}, {"FINANCIALTYPENAME", "PRIVATE"}});
    Insert("INSURANCECOMPANY", {{"COMPANYID", 9}, {"COMPANYNAME", "Rock"}, {"FINANCIALTYPEID", 5}});
  }

  TDBPostResultInfo Charge(bool verify = true) {
    TFeeScheduleType type;
    bool is_complete;
    const int version = Number("SELECT STUDYVERSION FROM PATIENTSTUDY WHERE INTERNALSTUDYID = 1");
    return forms_.BillingStudyInfo(Uid(1), "", "", verify, type, is_complete, version);
  }

  const ServiceConnection admin_ = LogIn(TestDatabase::kAdministrator);
  CoRISStudyInfoService forms_{admin_};
  CoInsuredCoverageInfoService coverages_{admin_};
};

TEST_F(ChargesTest, TheFacilityThenTheInsurerThenTheStationSetThePrice) {
  // The schedule that is asked is named in the refusal, as none has a charge.
  EXPECT_EQ(Charge().ErrorCode, 9);
  ViewerConfiguration().System().DefaultFeeSchedule.SetValue("Default");
  EXPECT_EQ(Charge().ErrorMessage, "71250-26\\TC\tDefault");
  TRISFeeScheduleInfoList schedules, saved;
  TRISFeeScheduleDetailInfoList charges;
  IntArray keys;
  CoRISFeeScheduleService prices(admin_);
  prices.GetProcedureFeeSchedulesAndDetails(schedules, charges);
  for (TRISFeeScheduleInfo& schedule : schedules) schedule.FeeScheduleName += " 2027";
  prices.PostFeeSchedulesAndDetails(schedules, {}, {}, {}, saved, saved, keys, charges, charges,
                                    keys);
  EXPECT_EQ(Charge().ErrorMessage, "71250-26\\TC\tDefault 2027");
  Execute("UPDATE INSURANCECOMPANY SET FEESCHEDULEID = 903");
  ASSERT_EQ(Insure(admin_, 7), "");
  EXPECT_THAT(Charge().ErrorMessage, HasSubstr("Insurer"));
  Execute("UPDATE FACILITIES SET FEESCHEDULEID = 901, SELFPAYFEESCHEDULEID = 902");
  EXPECT_THAT(Charge().ErrorMessage, HasSubstr("Facility"));
  Execute("UPDATE PATIENTMODULE SET FINANCIALTYPEID = 2");
  EXPECT_THAT(Charge().ErrorMessage, HasSubstr("Self-pay"));
  Execute("UPDATE PATIENTMODULE SET FINANCIALTYPEID = NULL");

  const std::pair<const char*, int> cases[] = {
      {"UPDATE FEESCHEDULES SET ENDDATE = CURRENT_DATE", 10},
      {"UPDATE FEESCHEDULES SET ENDDATE = CURRENT_DATE + TIME '23:59'", 10},
      {"UPDATE FEESCHEDULES SET ENDDATE = NULL", 7},
      {"INSERT INTO FEESCHEDULEDETAILS (FEESCHEDULEID, PROCCODEID, MODIFIER1, PROCCHARGEAMOUNT)"
       " VALUES (901, 501, '26', 12.5)",
       7},
      {"INSERT INTO FEESCHEDULEDETAILS (FEESCHEDULEID, PROCCODEID, MODIFIER1, MODIFIER2,"
       " PROCCHARGEAMOUNT) VALUES (901, 501, 'tc', '26', 0)",
       7},
      {"UPDATE FEESCHEDULEDETAILS SET PROCCHARGEAMOUNT = 12.5", 0},
      {"INSERT INTO FEESCHEDULEDETAILS (FEESCHEDULEID, PROCCODEID, MODIFIER1, MODIFIER2,"
       " PROCCHARGEAMOUNT) VALUES (901, 501, '26', 'TC', 0)",
       7},
      {"UPDATE PROCCODES SET ISACTIVE = 'N'", 23}};
  for (const auto& [change, code] : cases) {
    Execute(change);
    EXPECT_EQ(Charge().ErrorCode, code) << change;
  }
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY WHERE POSTEDCHARGE = 'Y'"
                   " AND HL7BILLED = 'Y'"),
            1);

  // Another system writes the invoice, and is told once.
  ViewerConfiguration().System().CompleteChargePostingWithoutHL7.SetValue(false);
  EXPECT_EQ(Charge(false).ErrorCode, 0);
  const int taken = Number("SELECT MAX(ENTRYID) FROM MIRTH_HL7_QUEUE");
  EXPECT_EQ(Charge(false).ErrorCode, 0);
  const char* const entries =
      "SELECT COUNT(*) FROM MIRTH_HL7_QUEUE WHERE STUDYINSTANCEUID = '1.2.1'";
  EXPECT_EQ(Number(entries), 1);
  Execute("DELETE FROM MIRTH_HL7_QUEUE WHERE ENTRYID = " + std::to_string(taken));
  EXPECT_EQ(Number(entries), 1) << "changed while the other system took it in";
  ASSERT_EQ(Insure(admin_, 7), "");
  EXPECT_EQ(Charge(false).ErrorCode, 0);
  ASSERT_EQ(Insure(admin_, 7), "");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM MIRTH_HL7_QUEUE A JOIN MIRTH_HL7_QUEUE C"
                   " ON C.ENTRYID > A.ENTRYID WHERE A.EVENT = 'ACCOUNT ADDED'"
                   " AND C.EVENT = 'CHARGE'"),
            1)
      << "nobody is charged who has no account yet";
  EXPECT_EQ(Number("SELECT COUNT(*) FROM STUDYACCESS WHERE ACCESSTYPE = 'CHARGE POSTED'"), 1);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM STUDYACCESS WHERE ACCESSTYPE = 'CHARGE RE-POSTED'"), 3);
}

TEST_F(ChargesTest, AnExamThatNobodyOrderedIsWhatItsImagesAre) {
  Execute("UPDATE FACILITIES SET FEESCHEDULEID = 901");
  Execute("UPDATE FEESCHEDULES SET FEESCHEDULETYPE = 'MODALITY'");
  Execute(
      "INSERT INTO FEESCHEDULEDETAILS (FEESCHEDULEID, MODALITYID, MODALITYCHARGEAMOUNT)"
      " SELECT 901, MODALITYID, 400 FROM MODALITIES WHERE MODALITYNAME = 'MR'");
  EXPECT_EQ(Charge().ErrorCode, 7);
  Insert("GENERALSERIES",
         {{"SERIESINSTANCEUID", "1.1"}, {"STUDYINSTANCEUID", Uid(1)}, {"MODALITY", "MR"}});
  EXPECT_EQ(Charge().ErrorMessage, "");
  Execute("UPDATE PATIENTSTUDY SET STUDYDATETIME = '2024-05-06 07:08'");
  const TDateTime day = EncodeDate(2024, 5, 6);
  const auto studies = CoSystemUtilizationService(admin_).GetStudyStatList(day, day, "MR", "North");
  ASSERT_EQ(studies.size(), 1);
  EXPECT_EQ(studies[0].StudyCount, 1);
}

TEST_F(ChargesTest, WhoeverGetsAStudyHasNotBeenChargedForIt) {
  ViewerConfiguration().System().CompleteChargePostingWithoutHL7.SetValue(false);
  AddPatient("P8", {{"INTERNALPATIENTID", 8}});
  AddStudy(2, "P8");
  const char* const charged =
      "SELECT COUNT(*) FROM PATIENTSTUDY S JOIN MIRTH_HL7_QUEUE Q"
      " ON Q.STUDYINSTANCEUID = S.STUDYINSTANCEUID WHERE S.POSTEDCHARGE = 'Y'";
  CoPatientStudySeriesRecordService records(admin_);
  const auto save = [&](int patient) {
    TStudyRecord study = *records.GetDetailedStudyRecordWithStudyUID(Uid(1));
    study.InternalPatientID = patient;
    ASSERT_TRUE(records.SaveAndReturnUpdatedStudyRecord(study, 1, ""));
  };
  ASSERT_EQ(Charge(false).ErrorCode, 0);
  save(7);
  EXPECT_EQ(Number(charged), 1) << "it stays";
  save(8);
  EXPECT_EQ(Number(charged), 0);
  save(7);
  ASSERT_EQ(Charge(false).ErrorCode, 0);
  TMergeStudyOperationInfo merge;
  merge.OldStudyInstanceUID = Uid(1);
  merge.NewStudyInstanceUID = Uid(2);
  CoPatientMergeService(admin_).MergeTwoStudies(merge);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY WHERE POSTEDCHARGE IS NULL"), 1);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM STUDYACCESS WHERE ACCESSTYPE = 'CHARGE WITHDRAWN'"), 2);
}

TEST_F(ChargesTest, WhatOnlyOneOfTwoMergedExamsBringsIsStillToBeCharged) {
  Insert("PROCCODES", {{"PROCCODEID", 502}, {"PROCCODENAME", "74176"}, {"ISACTIVE", "Y"}});
  Insert("PROCCODES", {{"PROCCODEID", 503}, {"PROCCODENAME", "Of a device"}});
  const struct {
    int code, other_code;  // of the exam that was charged, and of the one that wasn't
    bool is_kept;          // the one that was charged
    int charged;
  } cases[] = {{501, 501, true, 1},  {501, 501, false, 1}, {501, 502, true, 0},
               {501, 502, false, 0}, {501, 503, true, 1},  {501, 503, false, 1}};
  int study = 10;
  for (const auto& [code, other_code, is_kept, charged] : cases) {
    AddStudy(++study, "P1", {{"POSTEDCHARGE", "Y"}});
    Insert("STUDYTOPROCEDURECODEMAP", {{"INTERNALSTUDYID", study}, {"PROCCODEID", code}});
    AddStudy(++study, "P1");
    Insert("STUDYTOPROCEDURECODEMAP",
           {{"INTERNALSTUDYID", study}, {"PROCCODEID", other_code}, {"ORDERID", 2}});
    TMergeStudyOperationInfo merge;
    merge.OldStudyInstanceUID = Uid(is_kept ? study : study - 1);
    merge.NewStudyInstanceUID = Uid(is_kept ? study - 1 : study);
    CoPatientMergeService(admin_).MergeTwoStudies(merge);
    EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY WHERE POSTEDCHARGE = 'Y'"), charged)
        << other_code << (is_kept ? " is added" : " gets the other one");
    EXPECT_EQ(Number("SELECT COUNT(*) FROM STUDYTOPROCEDURECODEMAP WHERE INTERNALSTUDYID = " +
                     std::to_string(is_kept ? study - 1 : study)),
              code == other_code ? 1 : 2);
    Execute("UPDATE PATIENTSTUDY SET POSTEDCHARGE = NULL");
  }
}

TEST_F(ChargesTest, WhatIsAddedToAChargedExamIsStillToBeCharged) {
  Insert("PROCCODES", {{"PROCCODEID", 502}, {"PROCCODENAME", "74176"}, {"ISACTIVE", "Y"}});
  TPatientStudyInfo study = forms_.GetStudyInfo(Uid(1)), saved;
  const auto save = [&] {
    const TPatientStudyInfo form = study;
    EXPECT_EQ(forms_
                  .PostStudyInfo(form, "", "", saved, 0, false, false, false, true, false, false,
                                 false, false, false, false, false)
                  .ErrorMessage,
              "");
    return saved.PostedCharge;
  };
  ASSERT_EQ(Charge(false).ErrorCode, 0);
  study.Comments = "Patient moved";
  EXPECT_TRUE(save());
  study.ProcAndStudyDetailSummaryListInfo.Add().InternalProcCodeID = 502;
  EXPECT_FALSE(save());
  ASSERT_EQ(Charge(false).ErrorCode, 0);
  study.ProcAndStudyDetailSummaryListInfo[1].StudyQuantity = 2;
  EXPECT_FALSE(save());
  ASSERT_EQ(Charge(false).ErrorCode, 0);
  study.Comments = "";
  EXPECT_TRUE(save()) << "its own form isn't refused, either";

  // A billing system learns of exams with procedures only.
  ViewerConfiguration().System().CompleteChargePostingWithoutHL7.SetValue(false);
  const auto procedures = study.ProcAndStudyDetailSummaryListInfo;
  study.ProcAndStudyDetailSummaryListInfo = {};
  save();
  ASSERT_EQ(Charge(false).ErrorCode, 0);
  study.ProcAndStudyDetailSummaryListInfo = procedures;
  EXPECT_FALSE(save());
}

TEST_F(ChargesTest, ACoverageIsSavedWhileSomebodyElseSavesThePatientsForm) {
  Insert("FINANCIALTYPE", {{"FINANCIALTYPEID", 6}, {"FINANCIALTYPENAME", "PUBLIC"}});
  Insert("INSURANCECOMPANY", {{"COMPANYID", 8}, {"COMPANYNAME", "Roll"}, {"FINANCIALTYPEID", 6}});
  TInsuredCoverageInfo coverage, out;
  coverage.InsuranceCompanyID = 9;
  coverage.ActiveCoverage = "A";
  ASSERT_EQ(coverages_.AddInsuredCoverage(7, coverage, "", "", coverage).ErrorMessage, "");
  coverage.InsuranceCompanyID = 8;

  const LentConnection form = BorrowConnection(*GetADODBPool());
  form->BeginTrans();
  DbStatement(*form, "UPDATE PATIENTMODULE SET NOTES = 'deaf'").Execute();
  TDBPostResultInfo result;
  std::jthread saving(
      [&] { result = coverages_.UpdateInsuredCoverage(7, coverage, 0, "", "", out); });
  std::this_thread::sleep_for(std::chrono::milliseconds(300));  // sooner, it only meets less
  DbStatement(*form, "UPDATE INSURANCECOVERAGE SET COVERAGELEVELID = 1").Execute();
  form->CommitTrans();
  saving.join();
  EXPECT_EQ(result.ErrorMessage, "");
  EXPECT_EQ(Number("SELECT FINANCIALTYPEID FROM PATIENTMODULE"), 6);
}

TEST_F(ChargesTest, AnInsurerStaysWhileSomebodyEntersACoverage) {
  CoInsuranceCompanyService companies(admin_);
  TDBPostResultInfo result;
  DuringChange(
      "EXECUTE BLOCK AS BEGIN"
      " UPDATE INSURANCECOMPANY SET COMPANYNAME = COMPANYNAME;"
      " INSERT INTO INSURANCECOVERAGE (INTERNALCOVERAGEID, INTERNALPAYERID) VALUES (1, 9);"
      " INSERT INTO PATIENTCOVERAGEMAP (INTERNALPATIENTID, INTERNALCOVERAGEID) VALUES (7, 1); END",
      [&] { result = companies.DeleteInsuranceCompany(9); });
  EXPECT_EQ(result.ErrorCode, 4);

  TInsuredCoverageInfo coverage;
  coverage.InsuranceCompanyID = 9;
  DuringChange("DELETE FROM INSURANCECOMPANY",
               [&] { result = coverages_.AddInsuredCoverage(7, coverage, "", "", coverage); });
  EXPECT_EQ(result.ErrorMessage, "There is no such insurance company.");
}

TEST_F(ChargesTest, AnInsurerWhomNoPatientHasAnyMoreCanBeDeleted) {
  TInsuredCoverageInfo coverage;
  coverage.InsuranceCompanyID = 9;
  ASSERT_EQ(coverages_.AddInsuredCoverage(7, coverage, "", "", coverage).ErrorMessage, "");
  CoInsuranceCompanyService companies(admin_);
  TInsuranceCompanyInfo nameless = companies.GetInsuranceCompany(9);
  nameless.CompanyName = " ";
  EXPECT_EQ(companies.UpdateInsuranceCompany(nameless).ErrorMessage,
            "An insurance company needs a name.");
  EXPECT_EQ(companies.DeleteInsuranceCompany(9).ErrorCode, 4);
  coverages_.RemoveInsuredCoverage(7, coverage.InternalCoverageID);
  EXPECT_EQ(companies.DeleteInsuranceCompany(9).ErrorMessage, "");
}

TEST_F(ChargesTest, PatientsAreChargedByTheInsurerOfTheirFirstLevel) {
  Insert("FINANCIALTYPE", {{"FINANCIALTYPEID", 6}, {"FINANCIALTYPENAME", "PUBLIC"}});
  Insert("INSURANCECOMPANY", {{"COMPANYID", 8}, {"COMPANYNAME", "Roll"}, {"FINANCIALTYPEID", 6}});
  TInsuredCoverageInfo primary, other, out;
  primary.InsuranceCompanyID = 9;
  primary.CoverageLevelID = 1;
  other.InsuranceCompanyID = 8;
  other.CoverageLevelID = 0;  // none
  primary.ActiveCoverage = other.ActiveCoverage = "A";
  primary.CoPayAmount = 20.5;
  other.CoPayAmountPercent = 15;
  ASSERT_EQ(coverages_.AddInsuredCoverage(7, other, "", "", out).ErrorMessage, "");
  ASSERT_EQ(coverages_.AddInsuredCoverage(7, primary, "", "", out).ErrorMessage, "");
  EXPECT_EQ(Number("SELECT FINANCIALTYPEID FROM PATIENTMODULE"), 5);
  const TStudySearchResponse found =
      CoPatientAndStudyQueryService(admin_).GetStudiesForUserMatchingCriteria(Request());
  EXPECT_EQ(found.StudySourceInfoList[0].InsuranceCopays, "20.5\\15%");
  Execute("UPDATE INSURANCECOMPANY SET FEESCHEDULEID = IIF(COMPANYID = 9, 903, 904)");
  EXPECT_THAT(Charge().ErrorMessage, HasSubstr("Insurer"));
}

TEST_F(ChargesTest, ThePatientsTypeFollowsWhoeverPaysFirstUntilAUserChoosesAnother) {
  ViewerConfiguration().System().CompleteChargePostingWithoutHL7.SetValue(false);
  Insert("FINANCIALTYPE", {{"FINANCIALTYPEID", 6}, {"FINANCIALTYPENAME", "PUBLIC"}});
  Insert("INSURANCECOMPANY", {{"COMPANYID", 8}, {"COMPANYNAME", "Roll"}, {"FINANCIALTYPEID", 6}});
  CoPatientRegistrationInfoService registration(admin_);
  TPatientRegistrationInfo patient;
  TInsuredCoverageSummaryList levels;
  TFinancialTypeInfoArray types;
  const auto put_first = [&](int company) {
    registration.GetPatientRegAndInsuredCoverageSummary(7, "", {}, patient, levels, types);
    for (TInsuredCoverageSummaryInfo& level : levels) {
      const bool is_first = level.InsurancePayerName == (company == 8 ? "Roll" : "Rock");
      level.CoverageLevelID = is_first ? 1 : 2;
      level.CoverageLevel = is_first ? "PRIMARY" : "SECONDARY";
    }
    Execute("DELETE FROM MIRTH_HL7_QUEUE");
    EXPECT_EQ(registration.UpdatePatientRegistration(patient, "", "", patient, levels).ErrorMessage,
              "");
    EXPECT_EQ(Number("SELECT COUNT(*) FROM MIRTH_HL7_QUEUE"), 1);
    EXPECT_EQ(patient.FinancialTypeID, Number("SELECT FINANCIALTYPEID FROM PATIENTMODULE"));
    return patient.FinancialTypeID;
  };
  TInsuredCoverageInfo coverage, out;
  coverage.ActiveCoverage = "A";
  for (const int company : {8, 9}) {
    coverage.InsuranceCompanyID = company;
    ++coverage.CoverageLevelID;
    ASSERT_EQ(coverages_.AddInsuredCoverage(7, coverage, "", "", out).ErrorMessage, "");
  }
  EXPECT_EQ(put_first(9), 5);
  EXPECT_EQ(put_first(8), 6);
  Execute("UPDATE PATIENTMODULE SET FINANCIALTYPEID = 2");
  EXPECT_EQ(put_first(9), 2) << "who pays alone";
  coverage = coverages_.GetInsuredCoverageInfoByID(out.InternalCoverageID);
  coverage.HomePhoneNumber = "555";
  ASSERT_EQ(coverages_.UpdateInsuredCoverage(7, coverage, 0, "", "", out).ErrorMessage, "");
  EXPECT_EQ(Number("SELECT FINANCIALTYPEID FROM PATIENTMODULE"), 2);
  for (const auto& [last_day, type] : {std::pair{40'000, 2}, {0, 5}}) {
    coverage.EffectiveTo = last_day;
    ASSERT_EQ(coverages_.UpdateInsuredCoverage(7, coverage, 0, "", "", out).ErrorMessage, "");
    EXPECT_EQ(Number("SELECT FINANCIALTYPEID FROM PATIENTMODULE"), type) << last_day;
  }

  Execute("DELETE FROM MIRTH_HL7_QUEUE");
  coverages_.RemoveInsuredCoverage(7, out.InternalCoverageID);
  EXPECT_EQ(Number("SELECT FINANCIALTYPEID FROM PATIENTMODULE"), 6);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM MIRTH_HL7_QUEUE"), 1);

  // The other registration says that the patient pays alone, but no insurer there says otherwise.
  for (const int other : {8, 10}) {
    AddPatient("P" + std::to_string(other), {{"INTERNALPATIENTID", other}, {"FINANCIALTYPEID", 2}});
    const int insured = other == 8 ? 7 : 8;
    Execute("DELETE FROM MIRTH_HL7_QUEUE");
    if (other == 8) {
      CoPatientStudySeriesRecordService(admin_).MergePatientRecords("", insured, other);
    } else {
      patient = registration.GetPatientRegistration(other);
      EXPECT_EQ(
          registration.MergePatientRegistrations("", "", insured, other, patient, patient, levels)
              .ErrorMessage,
          "");
    }
    EXPECT_EQ(Number("SELECT FINANCIALTYPEID FROM PATIENTMODULE"), 6) << other;
    EXPECT_EQ(Number("SELECT INTERNALPATIENTID FROM MIRTH_HL7_QUEUE"), other);
  }

  CoInsuranceCompanyService companies(admin_);
  TInsuranceCompanyInfo company = companies.GetInsuranceCompany(8);
  for (const auto& [type, chosen, expected] : {std::tuple{5, 6, 5}, {6, 2, 2}}) {
    Execute("UPDATE PATIENTMODULE SET FINANCIALTYPEID = " + std::to_string(chosen));
    company.RISFinancialTypeInfo->FinancialTypeID = type;
    EXPECT_EQ(companies.UpdateInsuranceCompany(company).ErrorMessage, "");
    EXPECT_EQ(Number("SELECT FINANCIALTYPEID FROM PATIENTMODULE"), expected);
  }
}

TEST_F(ChargesTest, WhoWasMergedWithSomebodyInsuredByMistakeLosesThatTypeWithTheInsurance) {
  AddPatient("P8", {{"INTERNALPATIENTID", 8}, {"FINANCIALTYPEID", 2}});
  ASSERT_EQ(Insure(admin_, 7), "");
  CoPatientStudySeriesRecordService records(admin_);
  records.MergePatientRecords("", 7, 8);
  EXPECT_EQ(Number("SELECT FINANCIALTYPEID FROM PATIENTMODULE"), 5);
  AddPatient("P1", {{"INTERNALPATIENTID", 9}});
  TStudyRecord study = *records.GetDetailedStudyRecordWithInternalStudyID(1);
  study.InternalPatientID = 9;
  records.SaveAndReturnUpdatedStudyRecord(study, 0, "");
  EXPECT_EQ(Number("SELECT INTERNALPATIENTID FROM PATIENTCOVERAGEMAP"), 9);
  EXPECT_EQ(Number("SELECT MAX(INTERNALPATIENTID) FROM PATIENTMODULE WHERE FINANCIALTYPEID = 5"),
            9);
  EXPECT_EQ(Number("SELECT COUNT(FINANCIALTYPEID) FROM PATIENTMODULE"), 1);
}

TEST_F(ChargesTest, TheInsurerOfTheDayCountsOnceAPatientHasChangedIt) {
  Insert("FINANCIALTYPE", {{"FINANCIALTYPEID", 6}, {"FINANCIALTYPENAME", "PUBLIC"}});
  Insert("INSURANCECOMPANY", {{"COMPANYID", 8}, {"COMPANYNAME", "Roll"}, {"FINANCIALTYPEID", 6}});
  TInsuredCoverageInfo former, present, out;
  former.InsuranceCompanyID = 9;
  present.InsuranceCompanyID = 8;
  former.CoverageLevelID = present.CoverageLevelID = 1;
  former.ActiveCoverage = present.ActiveCoverage = "A";
  former.EffectiveFrom = EncodeDate(2024, 1, 1);
  former.EffectiveTo = EncodeDate(2024, 12, 31);
  present.EffectiveFrom = EncodeDate(2025, 1, 1);
  ASSERT_EQ(coverages_.AddInsuredCoverage(7, former, "", "", out).ErrorMessage, "");
  ASSERT_EQ(coverages_.AddInsuredCoverage(7, present, "", "", out).ErrorMessage, "");
  EXPECT_EQ(Number("SELECT FINANCIALTYPEID FROM PATIENTMODULE"), 6);
  Execute("UPDATE INSURANCECOMPANY SET FEESCHEDULEID = IIF(COMPANYID = 9, 903, 904)");
  const auto listed = [&] {
    return CoPatientAndStudyQueryService(admin_)
        .GetStudiesForUserMatchingCriteria(Request())
        .StudySourceInfoList[0];
  };
  const struct {
    const char *day, *insurer, *schedule, *type;
  } cases[] = {{"'2023-12-31 18:00'", "Rock", "Insurer", "PRIVATE"},  // the nearest one
               {"'2024-12-31 18:00'", "Rock", "Insurer", "PRIVATE"},
               {"'2025-01-01 08:00'", "Roll", "Default", "PUBLIC"},
               {"NULL", "Roll", "Default", "PUBLIC"}};
  for (const auto& c : cases) {
    Execute(std::string("UPDATE PATIENTSTUDY SET STUDYDATETIME = ") + c.day);
    TReportInfo header;
    CoReportInfoService(admin_).GetHeaderInfo(Uid(1), header);
    EXPECT_EQ(header.PrimaryInsuranceCompanyName, c.insurer) << c.day;
    EXPECT_THAT(Charge().ErrorMessage, HasSubstr(c.schedule)) << c.day;
    EXPECT_EQ(listed().FinancialType, c.type) << c.day;
    EXPECT_EQ(Number("SELECT COUNT(*) FROM WORKLISTDISPLAY WHERE FINANCIALTYPE = '" +
                     std::string(c.type) + "'"),
              1)
        << "searches find it, " << c.day;
  }
  Execute("UPDATE PATIENTMODULE SET FINANCIALTYPEID = 5");
  Execute("UPDATE PATIENTSTUDY SET STUDYDATETIME = '2025-01-01 08:00'");
  EXPECT_EQ(listed().FinancialType, "PUBLIC") << "the new one was entered ahead";
  Insert("FINANCIALTYPE", {{"FINANCIALTYPEID", 7}, {"FINANCIALTYPENAME", "NOBODY"}});
  Execute("UPDATE PATIENTMODULE SET FINANCIALTYPEID = 7");
  Execute(
      "UPDATE INSURANCECOVERAGE SET EFFECTIVEENDDATE = COALESCE(EFFECTIVEENDDATE, '2025-12-31')");
  for (const auto& [day, type] : {std::pair{"2025-12-31", "PUBLIC"}, {"2026-01-01", "NOBODY"}}) {
    Execute(std::string("UPDATE PATIENTSTUDY SET STUDYDATETIME = '") + day + "'");
    EXPECT_EQ(listed().FinancialType, type) << "a patient without an insurer since";
  }
  Execute("UPDATE INSURANCECOVERAGE SET EFFECTIVEENDDATE = NULL");
  Execute("UPDATE PATIENTSTUDY SET STUDYDATETIME = NULL");
  EXPECT_THAT(Charge().ErrorMessage, HasSubstr("Default")) << "nobody has closed the former one";
  EXPECT_EQ(listed().InsurancePayers, "Roll, Rock");

  // As with a pension: what came second pays first from then on, and the former one goes on.
  Execute("UPDATE PATIENTMODULE SET FINANCIALTYPEID = 6");
  for (const int company : {8, 9}) {
    TInsuredCoverageInfo second = company == 8 ? former : present;
    second.InsuranceCompanyID = company;
    second.CoverageLevelID = 2;
    ASSERT_EQ(coverages_.AddInsuredCoverage(7, second, "", "", out).ErrorMessage, "");
  }
  Execute(
      "UPDATE INSURANCECOVERAGE SET EFFECTIVEENDDATE ="
      " IIF(EFFECTIVESTARTDATE < '2025-01-01', TIMESTAMP '2024-12-31', NULL)");
  Execute("UPDATE PATIENTSTUDY SET STUDYDATETIME = '2024-12-31 18:00'");
  EXPECT_EQ(listed().FinancialType, "PRIVATE");
  Execute("DELETE FROM INSURANCECOVERAGE WHERE COVERAGELEVELID = 2");
  Execute("UPDATE INSURANCECOVERAGE SET EFFECTIVEENDDATE = NULL");
  Execute("UPDATE PATIENTSTUDY SET STUDYDATETIME = NULL");

  // An exam without images is made on the day of its appointment.
  Execute("INSERT INTO APPOINTMENTS (INTERNALSTUDYID, STARTTIME) VALUES (1, '2024-12-31 09:00')");
  TReportInfo letter;
  CoReportInfoService(admin_).GetHeaderInfo(Uid(1), letter);
  EXPECT_EQ(letter.PrimaryInsuranceCompanyName, "Rock");
  Execute("UPDATE FACILITIES SET SELFPAYFEESCHEDULEID = 902");
  Execute("UPDATE PATIENTMODULE SET FINANCIALTYPEID = 2");
  EXPECT_THAT(Charge().ErrorMessage, HasSubstr("Insurer"));

  // The present one had been entered ahead, so that the patient's type is still the former one's.
  Execute("UPDATE PATIENTMODULE SET FINANCIALTYPEID = 5");
  Execute("UPDATE INSURANCECOVERAGE SET EFFECTIVEENDDATE = '2024-12-31' WHERE INTERNALPAYERID = 9");
  coverages_.RemoveInsuredCoverage(
      7, Number("SELECT INTERNALCOVERAGEID FROM INSURANCECOVERAGE WHERE INTERNALPAYERID = 9"));
  EXPECT_EQ(Number("SELECT FINANCIALTYPEID FROM PATIENTMODULE"), 6);
}

TEST_F(ChargesTest, ARenewedPolicyIsFoundAsItIsToday) {
  const double today = DayNumber(Now());
  for (const double first_day : {today - 365, today, today + 1}) {
    TInsuredCoverageInfo coverage, out;
    coverage.InsuranceCompanyID = 9;
    coverage.InsuredID = "N1";
    coverage.ActiveCoverage = "A";
    coverage.EffectiveFrom = first_day;
    coverage.EffectiveTo = first_day == today ? today : first_day + 364;
    ASSERT_EQ(coverages_.AddInsuredCoverage(7, coverage, "", "", out).ErrorMessage, "");
  }
  EXPECT_EQ(coverages_.GetActiveInsuredCoverageInfo("9", "N1", "").EffectiveFrom, today);
}

TEST_F(ChargesTest, ALevelHasItsKeyAndItsNameWhicheverAFormChanges) {
  TInsuredCoverageInfo coverage;
  coverage.InsuranceCompanyID = 9;
  coverage.CoverageLevelID = 1;
  ASSERT_EQ(coverages_.AddInsuredCoverage(7, coverage, "", "", coverage).ErrorMessage, "");
  CoPatientRegistrationInfoService registration(LogIn("admin"));
  TInsuredCoverageSummaryList levels;
  TInsuredCoverageSummaryInfo& level = levels.Add();
  level.InternalCoverageID = coverage.InternalCoverageID;
  const auto save = [&] {
    TPatientRegistrationInfo patient = registration.GetPatientRegistration(7);
    registration.UpdatePatientRegistration(patient, "", "", patient, levels);
    return coverages_.GetInsuredCoverageInfoByID(coverage.InternalCoverageID);
  };
  level.CoverageLevelID = 2;
  EXPECT_EQ(save().CoverageLevel, "SECONDARY");
  level.CoverageLevel = std::string("TERTIARY");
  EXPECT_EQ(save().CoverageLevelID, 3);
}

TEST_F(ChargesTest, AFormFromBeforeAMergeStillRemovesCoverage) {
  ASSERT_EQ(Insure(admin_, 7), "");
  AddPatient("P8", {{"INTERNALPATIENTID", 8}});
  CoPatientStudySeriesRecordService(admin_).MergePatientRecords("", 7, 8);
  coverages_.RemoveInsuredCoverage(7, Number("SELECT INTERNALCOVERAGEID FROM INSURANCECOVERAGE"));
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTCOVERAGEMAP"), 0);
}

TEST_F(ChargesTest, CoverageMovesUpWhenTheOneBeforeItEnds) {
  std::vector<TInsuredCoverageInfo> coverages(3);
  for (int i = 0; i < 3; ++i) {
    TInsuredCoverageInfo coverage;
    coverage.InsuranceCompanyID = 9;
    coverage.CoverageLevelID = i + 1;
    coverage.ActiveCoverage = "A";
    coverage.InsuredID = "N" + std::to_string(i);
    coverage.PolicyGroup = "G";
    coverage.City = "Llanfairpwllgwyngyllgogerychwyrndrobwll";
    coverage.BirthDate = EncodeDate(1980, 2, 29) + 0.5;
    ASSERT_EQ(coverages_.AddInsuredCoverage(7, coverage, "", "", coverages[i]).ErrorMessage, "");
  }
  EXPECT_EQ(coverages[0].CoverageLevel, "PRIMARY") << "as reports look for it";
  EXPECT_EQ(coverages[0].EmployerID, -1);
  EXPECT_EQ(coverages[0].EffectiveTo, 0);
  EXPECT_EQ(coverages[0].BirthDate, EncodeDate(1980, 2, 29));
  EXPECT_EQ(Number("SELECT FINANCIALTYPEID FROM PATIENTMODULE"), 5);

  TInsuredCoverageInfo ended = coverages[0], out;
  ended.ActiveCoverage = "I";
  ended.CoverageLevelID = 3;
  ended.DateOfInjuryLMP = EncodeDate(2024, 2, 29) + 0.5;
  ASSERT_EQ(coverages_.UpdateInsuredCoverage(7, ended, 1, "", "", out).ErrorMessage, "");
  const auto level = [&](int i) {
    return coverages_.GetInsuredCoverageInfoByID(coverages[i].InternalCoverageID).CoverageLevel;
  };
  EXPECT_EQ(out.DateOfInjuryLMP, EncodeDate(2024, 2, 29));
  EXPECT_EQ(level(0), "TERTIARY");
  EXPECT_EQ(level(1), "PRIMARY");
  EXPECT_EQ(level(2), "TERTIARY");
  EXPECT_EQ(coverages_.GetActiveInsuredCoverageInfo("9", "N0", "G").InternalCoverageID, -1);
  EXPECT_EQ(coverages_.GetActiveInsuredCoverageInfo("9", "N1", "G").InternalCoverageID,
            coverages[1].InternalCoverageID);
  const TInsuredCoverageInfo found = coverages_.GetActiveInsuredCoverageInfo("9", "N1", "G");
  ASSERT_EQ(coverages_.UpdateInsuredCoverage(7, found, 0, "", "", out).ErrorMessage, "");
  EXPECT_EQ(out.InsuredID, "N1") << "saved as it was found";
  for (const double amount : {20, 0}) {
    TInsuredCoverageInfo form = coverages_.GetInsuredCoverageInfoByID(found.InternalCoverageID);
    coverages_.GetActiveInsuredCoverageInfo("9", "N1", "G");
    form.CoPayAmount = amount;
    ASSERT_EQ(coverages_.UpdateInsuredCoverage(7, form, 0, "", "", out).ErrorMessage, "");
    EXPECT_EQ(out.CoPayAmount, amount) << "looked up while the form was open";
  }
  int phone = 0;
  for (const char* const number : {"", "", "N1"}) {
    TInsuredCoverageInfo form = coverages_.GetInsuredCoverageInfoByID(found.InternalCoverageID);
    Execute("UPDATE INSURANCECOVERAGE SET CELLPHONE = " + std::to_string(++phone));  // by another
    form.InsuredID = number;
    ASSERT_EQ(coverages_.UpdateInsuredCoverage(7, form, 0, "", "", out).ErrorMessage, "");
    EXPECT_EQ(out.InsuredID, number);
    EXPECT_EQ(out.CellPhoneNumber, std::to_string(phone));
  }
  ASSERT_EQ(coverages_.UpdateInsuredCoverage(7, coverages[2], 2, "", "", out).ErrorMessage, "");
  EXPECT_EQ(out.CoverageLevel, "SECONDARY") << "the one that is sent may be the one to move";

  AddPatient("P8", {{"INTERNALPATIENTID", 8}});
  EXPECT_NE(coverages_.UpdateInsuredCoverage(8, ended, 0, "", "", out).ErrorMessage, "")
      << "another patient's";
  EXPECT_NE(coverages_.AddInsuredCoverage(999, ended, "", "", out).Status,
            TDBResultStatus::dbrsSuccess);
  ended.InsuranceCompanyID = 0;
  EXPECT_THAT(coverages_.AddInsuredCoverage(7, ended, "", "", out).ErrorMessage,
              HasSubstr("insurance company"));
  EXPECT_EQ(Number("SELECT COUNT(*) FROM INSURANCECOVERAGE"), 3);

  coverages_.RemoveInsuredCoverage(7, coverages[1].InternalCoverageID);
  ASSERT_EQ(coverages_.AddInsuredCoverage(7, coverages[1], "", "", out).ErrorMessage, "");
  EXPECT_EQ(coverages_.GetActiveInsuredCoverageInfo("9", "N1", "G").InternalCoverageID,
            out.InternalCoverageID)
      << "not the removed one";

  // Many insurers have no groups.
  TInsuredCoverageInfo single = coverages[1], stored;
  single.PolicyGroup = "";
  ASSERT_EQ(coverages_.AddInsuredCoverage(7, single, "", "", stored).ErrorMessage, "");
  EXPECT_EQ(coverages_.GetActiveInsuredCoverageInfo("9", "N1", "").InternalCoverageID,
            stored.InternalCoverageID);

  // A relative has the same policy, whom the clerk doesn't see.
  const int clerk = AddUser("clerk");
  Execute("UPDATE GROUPLIST SET ACCESSTYPE = 1 WHERE GROUPNAME = 'clerk'");
  Insert("STUDYPLAYERLIST", {{"INTERNALSTUDYID", 1}, {"PLAYERTYPE", 2}, {"USERID", clerk}});
  const int seen = out.InternalCoverageID;
  ASSERT_EQ(coverages_.AddInsuredCoverage(8, coverages[1], "", "", out).ErrorMessage, "");
  const auto found_by = [](const ServiceConnection& user) {
    return CoInsuredCoverageInfoService(user)
        .GetActiveInsuredCoverageInfo("9", "N1", "G")
        .InternalCoverageID;
  };
  EXPECT_EQ(found_by(admin_), out.InternalCoverageID);
  EXPECT_EQ(found_by(LogIn("clerk")), seen);
}

TEST_F(ChargesTest, FeeSchedulesAreSavedWithTheirCharges) {
  CoRISFeeScheduleService service(admin_);
  TRISFeeScheduleInfoList schedules, saved, refused;
  TRISFeeScheduleDetailInfoList details, saved_details, refused_details;
  service.GetProcedureFeeSchedulesAndDetails(schedules, details);
  ASSERT_EQ(schedules.size(), 4);
  std::swap(schedules[0].FeeScheduleName, schedules[1].FeeScheduleName);
  TRISFeeScheduleInfo& added = schedules.Add();
  added.FeeScheduleID = -1;
  added.FeeScheduleName = "New";
  added.FeeScheduleType = "PROCEDURE";
  added.StartDate = 46000.7;
  TRISFeeScheduleInfo& twin = schedules.Add();
  twin.FeeScheduleID = -2;
  twin.FeeScheduleName = "Insurer";
  for (const int schedule : {-1, -2}) {
    TRISFeeScheduleDetailInfo& detail = details.Add();
    detail.InternalFeeDetailID = schedule;
    detail.FeeScheduleID = schedule;
    detail.ProcCodeID = 501;
    detail.ModalityID = -1;
    detail.ProcChargeAmount.TenThousandths = 1255000;
    detail.ModalityChargeAmount.TenThousandths = -10000;
  }
  IntArray keys, detail_keys;
  const auto result =
      service.PostFeeSchedulesAndDetails(schedules, {}, details, {}, saved, refused, keys,
                                         saved_details, refused_details, detail_keys);
  EXPECT_EQ(result.Status, TDBResultStatus::dbrsKeyViolation);
  EXPECT_EQ(saved.size(), 5);
  EXPECT_EQ(refused.size(), 1);
  EXPECT_EQ(refused_details.size(), 1);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM FEESCHEDULES WHERE STARTDATE = DATE '2025-12-09'"), 1);
  ASSERT_EQ(saved_details.size(), 1);
  const auto stored = service.GetFeeScheduleDetails(saved_details[0].FeeScheduleID);
  ASSERT_EQ(stored.size(), 1);
  EXPECT_EQ(stored[0].ProcCodeName, "71250");
  EXPECT_EQ(stored[0].ProcChargeAmount.TenThousandths, 1255000);
  EXPECT_EQ(stored[0].ModalityID, -1);
  saved = {}, refused = {};  // forms send back the 0 that they got for no charge
  ASSERT_EQ(service
                .PostFeeSchedulesAndDetails({}, {}, stored, {}, saved, refused, keys, saved_details,
                                            refused_details, detail_keys)
                .ErrorMessage,
            "");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM FEESCHEDULEDETAILS WHERE MODALITYCHARGEAMOUNT IS NULL"),
            1);
  EXPECT_EQ(saved_details[0].ModalityChargeAmount.TenThousandths, 0);
  CoRISFeeScheduleService(LogIn(TestDatabase::kAdministrator))  // a script that has its own data
      .PostFeeSchedulesAndDetails({}, {}, stored, {}, saved, refused, keys, saved_details,
                                  refused_details, detail_keys);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM FEESCHEDULEDETAILS WHERE MODALITYCHARGEAMOUNT IS NULL"),
            0);

  service.GetAllFeeSchedulesList(schedules);
  ASSERT_FALSE(schedules.empty());
  service.PostFeeSchedulesAndDetails(schedules, {}, {}, {}, saved, refused, keys, saved_details,
                                     refused_details, detail_keys);
  EXPECT_EQ(refused.size(), schedules.size());
  EXPECT_EQ(Number("SELECT COUNT(*) FROM FEESCHEDULES WHERE FEESCHEDULETYPE = 'PROCEDURE'"), 5);

  // Two lines exchange what they charge for.
  const auto post = [&](const TRISFeeScheduleDetailInfoList& lines) {
    return service
        .PostFeeSchedulesAndDetails({}, {}, lines, {}, saved, refused, keys, saved_details,
                                    refused_details, detail_keys)
        .ErrorMessage;
  };
  details = stored;
  details[0].InternalFeeDetailID = -1;
  details[0].ProcModifier1 = "26";
  ASSERT_EQ(post(details), "");
  details = service.GetFeeScheduleDetails(stored[0].FeeScheduleID);
  ASSERT_EQ(details.size(), 2);
  std::swap(details[0].ProcModifier1, details[1].ProcModifier1);
  EXPECT_EQ(post(details), "");
  details = service.GetFeeScheduleDetails(stored[0].FeeScheduleID);
  EXPECT_EQ(details[0].ProcModifier1, "26");
  EXPECT_EQ(details[0].CombinedProcModifiers, "");

  Execute(
      "UPDATE FEESCHEDULES SET STARTDATE = CURRENT_DATE + TIME '23:59', ENDDATE = CURRENT_DATE");
  service.GetAllFeeSchedulesList(schedules);
  EXPECT_EQ(schedules.size(), 4) << "today only, without the inactive one";

  Execute("UPDATE INSURANCECOMPANY SET FEESCHEDULEID = 903");
  int kind = -1;
  EXPECT_EQ(service.DependantsExistByFeeSchedule({904, 903}, kind), 1);
  EXPECT_EQ(kind, 2);

  TRISFeeScheduleInfoList nameless;
  nameless.Add().FeeScheduleID = -1;
  nameless[0].FeeScheduleName = " ";
  EXPECT_THAT(service
                  .PostFeeSchedulesAndDetails(nameless, {}, {}, {}, saved, refused, keys,
                                              saved_details, refused_details, detail_keys)
                  .ErrorMessage,
              HasSubstr("name"));

  // What somebody relies on doesn't go, and nothing with it.
  saved = {}, refused = {};
  EXPECT_EQ(service
                .PostFeeSchedulesAndDetails({}, {904, 903}, {}, {}, saved, refused, keys,
                                            saved_details, refused_details, detail_keys)
                .ErrorCode,
            4);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM FEESCHEDULES"), 5);
  ASSERT_EQ(Insure(admin_, 7), "");
  CoInsuranceCompanyService companies(admin_);
  EXPECT_EQ(companies.DeleteInsuranceCompanies({9}).ErrorCode, 4);
  TInsuranceCompanyInfo company = companies.GetInsuranceCompany(9);
  EXPECT_EQ(company.CompanyName, "Rock");
  Execute("DELETE FROM INSURANCECOVERAGE");
  EXPECT_EQ(companies.DeleteInsuranceCompanies({9}).ErrorMessage, "");
  EXPECT_THAT(companies.UpdateInsuranceCompany(company).ErrorMessage, HasSubstr("deleted"));
}

}  // namespace
}  // namespace station
