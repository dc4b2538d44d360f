#include <gmock/gmock.h>

#include "contract/dicom_connection_services.h"
#include "contract/remote_search_service.h"
#include "data/access/provider_messages.h"
#include "foundation/config/system_settings.h"
#include "host/config_viewer.h"
#include "tests/services/service_test.h"
#include "tests/support/each.h"

namespace station {
namespace {

using ::testing::ElementsAre;
using ::testing::ElementsAreArray;
using ::testing::IsEmpty;
using ::testing::SizeIs;

class RemoteSearchTest : public ServiceTest {};

TEST_F(RemoteSearchTest, WhatIsFoundIsReadByTheNameOfTheSearch) {
  const std::string search = "{00000000-0000-0000-0000-00000000000A}";
  for (int i = 100; i < 160; ++i) {
    Execute(
        "INSERT INTO FINDSTUDY (CLIENTGUID, STUDYINSTANCEUID, STATION, FAMILYNAME, GIVENNAME)"
        " VALUES (:SEARCH, :STUDY, 'EAST', 'Doe', 'Jane')",
        {{"SEARCH", search}, {"STUDY", "1." + std::to_string(i)}});
  }
  Execute(
      "INSERT INTO FINDWORKLIST (CLIENTGUID, STUDYINSTANCEUID, STATION, MODALITY)"
      " VALUES (:SEARCH, '2.1', 'EAST', 'CT')",
      {{"SEARCH", search}});
  ViewerConfiguration().System().MaxDICOMQueryRecords.SetValue(50);
  AddUser("ANN");
  CoRemoteSearchService service(LogIn("ANN"));
  EXPECT_THAT(service.GetFoundStudies(search, 0, false), SizeIs(60));
  const TFindSourceInfoList page = service.GetFoundStudies(search, 9, false);
  ASSERT_THAT(page, SizeIs(50));
  EXPECT_EQ(page[0].StudyInstanceUID, "1.109");
  EXPECT_EQ(page[0].PatientName, "Doe^Jane");
  EXPECT_THAT(service.GetFoundStudies("", 0, true), IsEmpty());
  Execute(
      "INSERT INTO FINDSTUDY (CLIENTGUID, STUDYINSTANCEUID, STATION) VALUES (:SEARCH, '1.0', 'A')",
      {{"SEARCH", search}});
  EXPECT_THAT(Each(service.GetFoundStudies(search, 60, false), &TFindSourceInfo::StudyInstanceUID),
              ElementsAre("1.0"))
      << "another station has answered meanwhile";

  service.DeleteFindSourceList(search, /*AIsWorklistQuery=*/false);
  EXPECT_THAT(service.GetFoundStudies(search, 0, true), IsEmpty());
  const TFindSourceInfoList steps = service.GetFoundWorklists(search, 0, true);
  EXPECT_THAT(Each(steps, &TFindSourceInfo::ScheduledModality), ElementsAre("CT"));
}

TEST_F(RemoteSearchTest, AWorklistHasEachStepOfAnExamHoweverLongItsTexts) {
  RemoteProviders lists(LogIn("admin"), "SearchProviderService");
  RowSet found =
      lists.DirectGetDataSetsRecords({{.ProviderName = "FindWorklistProvider"}}).front().Records;
  const std::string physician = "Leutheusser-Schnarrenberger";
  const StringArray ids{"ACC20260105000123-1", "ACC20260105000123-2"};
  for (const std::string& step : ids) {
    DataRow& row = found.rows.emplace_back(found.columns);
    row.Set("CLIENTGUID", "A");
    row.Set("STUDYINSTANCEUID", "2.1");
    row.Set("STATION", "EAST");
    row.Set("SPSID", step);
    row.Set("REFPHYFNAME", physician);
    row.Set("ACCESSIONNUMBER", "longer than DICOM allows");
  }
  EXPECT_THAT(lists.DirectAS_ApplyUpdates("FindWorklistProvider", found, 0).refusals, IsEmpty());
  const auto steps = CoRemoteSearchService(LogIn("admin")).GetFoundWorklists("A", 0, true);
  EXPECT_THAT(Each(steps, &TFindSourceInfo::SPSID), ElementsAreArray(ids));
  EXPECT_THAT(Each(steps, &TFindSourceInfo::RefPhyName), ElementsAre(physician, physician));
}

TEST_F(RemoteSearchTest, UsersLearnWhetherTheirSearchGoesOnAndMayEndIt) {
  AddUser("ANN");
  AddUser("BOB");
  const ServiceConnection ann = LogIn("ANN");
  CoDicomFindService search(ann), colleague(LogIn("BOB"));
  EXPECT_FALSE(search.IsActivityInProgress());
  // The program that searches knows the session as its client does.
  Execute("EXECUTE PROCEDURE START_ACTIVITY(:CLIENT, 0)",
          {{"CLIENT", ann.message->ClientID.Text()}});
  EXPECT_TRUE(search.IsActivityInProgress());
  colleague.Terminate();
  EXPECT_FALSE(colleague.IsActivityInProgress());
  EXPECT_TRUE(search.IsActivityInProgress());
  search.Terminate();
  EXPECT_FALSE(search.IsActivityInProgress());
}

}  // namespace
}  // namespace station
