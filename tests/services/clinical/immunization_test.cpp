/*
 * Follows the immunizations of one patient from entry through submission to the registry and later
 * changes. What matters is the time of submission: it has to survive saves that change nothing
 * about the dose, and to go as soon as the dose itself is changed. The steps build on each other,
 * as each one saves the list that the step before has read. A second connection plays a colleague
 * who saves an older list.
 */
#include "contract/ris_immunization_service.h"
#include "tests/services/worklist/worklist_test.h"

namespace station {
namespace {

class ImmunizationTest : public WorklistTest {};

TEST_F(ImmunizationTest, WhatWasSubmittedStaysSo) {
  AddPatient("P1", {{"INTERNALPATIENTID", 7}});
  CoRISImmunizationService service(LogIn(TestDatabase::kAdministrator));
  TImmunizationInfoList list;
  TImmunizationInfo& first = list.Add();
  // Without a key the vaccine is found by its short description, and its CVX code comes back with
  // it.
  first.VaccineInfo->InternalVaccineID = -1;
  first.VaccineInfo->ShortDesc = "Tdap";
  first.Protection = "YES";
  first.ImmunizationDate = 46000;
  first.RefusalReasonInfo->Code = "00";
  first.RegistryStatusInfo->Code = "A";
  Execute("INSERT INTO IMMZREGISTRYSTATUS (CODE, DESCRIPTION) VALUES ('A', 'As of last year')");
  ASSERT_EQ(service.PostPatientImmunizations(7, list, "", "").ErrorMessage, "");
  TDateTime submitted;
  ASSERT_EQ(service.SubmitPatientImmunizations(7, "", submitted).ErrorMessage, "");
  EXPECT_NE(service.SubmitPatientImmunizations(999, "", submitted).ErrorMessage, "");

  list = service.GetPatientImmunizationList(7);
  ASSERT_EQ(list.size(), 1u);
  EXPECT_EQ(list[0].VaccineInfo->CVXCode, "115");
  EXPECT_EQ(list[0].Protection, "YES");
  EXPECT_EQ(list[0].RefusalReasonInfo->Code, "00");
  EXPECT_EQ(list[0].OrderedByID, 0);
  EXPECT_EQ(list[0].PublicityDate, 0);
  // Neither a note on the vaccine nor choosing the same status again changes the dose, so it stays
  // submitted.
  Execute("UPDATE VACCINES SET NOTE = 'given once' WHERE SHORTDESC = 'Tdap'");
  list[0].RegistryStatusInfo->ID = 1;  // chosen again from its list
  ASSERT_EQ(service.PostPatientImmunizations(7, list, "", "").ErrorMessage, "");
  list = service.GetPatientImmunizationList(7);
  EXPECT_GT(list[0].SubmitTimeStamp, 0);

  // The copies carry the key and the submission time of the first dose. The swap puts a copy in
  // front of it, so the service can't just take the first entry with that key for the original.
  // Only the dose of day 46000 stays submitted; 46015 and 46030 are new.
  list.Add(list[0]).ImmunizationDate += 30;  // the next doses, as copies of the first one
  list.Add(list[0]).ImmunizationDate += 15;
  std::swap(list.Elements()[0], list.Elements()[1]);
  ASSERT_EQ(service.PostPatientImmunizations(7, list, "", "").ErrorMessage, "");
  list = service.GetPatientImmunizationList(7);
  ASSERT_EQ(list.size(), 3u);
  EXPECT_GT(list[0].SubmitTimeStamp, 0);
  EXPECT_EQ(list[1].ImmunizationDate, 46015);
  EXPECT_EQ(list[1].SubmitTimeStamp, 0);
  // From the back, so that the first index doesn't move the second.
  list.Delete(2);
  list.Delete(1);
  ASSERT_EQ(service.PostPatientImmunizations(7, list, "", "").ErrorMessage, "");
  CoRISImmunizationService colleague(LogIn(TestDatabase::kAdministrator));
  const TImmunizationInfoList older = colleague.GetPatientImmunizationList(7);
  list[0].LotNumber = "corrected since";
  ASSERT_EQ(service.PostPatientImmunizations(7, list, "", "").ErrorMessage, "");
  // The older list still has the dose without its lot number. It must neither undo the correction
  // nor add the dose again, and the corrected dose counts as not submitted.
  ASSERT_EQ(colleague.PostPatientImmunizations(7, older, "", "").ErrorMessage, "");
  ASSERT_EQ(service.GetPatientImmunizationList(7).size(), 1u) << "given once";
  list = service.GetPatientImmunizationList(7);
  EXPECT_EQ(list[0].LotNumber, "corrected since");
  EXPECT_EQ(list[0].SubmitTimeStamp, 0);

  list[0].VaccineInfo->InternalVaccineID = -1;
  list[0].VaccineInfo->ShortDesc = "Elixir";
  EXPECT_EQ(service.PostPatientImmunizations(7, list, "", "").ErrorMessage,
            "Cannot find Elixir vaccince on database");
  EXPECT_EQ(service.GetPatientImmunizationList(7).size(), 1u);
}

}  // namespace
}  // namespace station
