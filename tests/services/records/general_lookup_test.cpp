#include <gmock/gmock.h>

#include "contract/general_lookup_info_service.h"
#include "tests/services/service_test.h"

namespace station {
namespace {

using testing::Contains;
using testing::ElementsAre;

class GeneralLookupTest : public ServiceTest {};

TEST_F(GeneralLookupTest, FormsOfferActiveUsersWithTheirFacilities) {
  const int reed = AddUser("Reed"), gone = AddUser("Gone");
  for (const char* sql :
       {"UPDATE ROLELIST SET ISREADINGPHYSICIAN = IIF(ROLENAME IN ('Reed', 'Gone'), 'Y', 'N')",
        "INSERT INTO FACILITIES (INTERNALFACILITYID, FACILITYNAME) VALUES (71, 'WEST')",
        "INSERT INTO FACILITIES (INTERNALFACILITYID, FACILITYNAME) VALUES (72, 'EAST')",
        "INSERT INTO GROUPISSUEROFPATIENTIDS (GROUPID, ISSUEROFPATIENTID)"
        " SELECT GROUPID, 'CITY' FROM GROUPLIST WHERE GROUPNAME = 'Reed'"}) {
    Execute(sql);
  }
  Execute("UPDATE USERLIST SET STATUS = 'INACTIVE' WHERE USERID = :ID", {{"ID", gone}});
  for (const int facility : {71, 72}) {
    Execute("INSERT INTO USERTOFACILITYMAP (INTERNALUSERID, INTERNALFACILITYID) VALUES (:U, :F)",
            {{"U", reed}, {"F", facility}});
  }
  const TGeneralLookupInfo info = CoGeneralLookupInfoService(FrontEnd()).GetAllLookupInfo();
  EXPECT_THAT(info.Modalities, Contains("CT"));
  EXPECT_THAT(info.Institutions, Contains("EAST"));
  ASSERT_EQ(info.ReadingPhysicians.size(), 1);
  const TUser& user = info.ReadingPhysicians[0];
  EXPECT_EQ(user.UserID, reed);
  EXPECT_EQ(user.LastName, "Reed");
  ASSERT_EQ(user.UserFacilityList.size(), 2);
  EXPECT_EQ(user.UserFacilityList[0].FacilityName, "EAST");
  EXPECT_THAT(user.UserIssuerList, Contains("CITY"));
}

TEST_F(GeneralLookupTest, NamesComeInTheOrderOfTheAlphabet) {
  for (const char* name : {"van Dyk", "Zorn", "Özer", "Reed"}) AddUser(name);
  Execute(
      "UPDATE ROLELIST SET ISREADINGPHYSICIAN ="
      " IIF(ROLENAME IN ('van Dyk', 'Zorn', 'Özer', 'Reed'), 'Y', 'N')");
  for (const char* name : {"Zoo", "ÄRZTEHAUS", "east"}) {
    Execute("INSERT INTO FACILITIES (FACILITYNAME) VALUES (:NAME)", {{"NAME", name}});
  }
  const TGeneralLookupInfo info = CoGeneralLookupInfoService(FrontEnd()).GetAllLookupInfo();
  std::vector<std::string> physicians;
  for (const TUser& each : info.ReadingPhysicians) physicians.push_back(each.LastName);
  EXPECT_THAT(physicians, ElementsAre("Özer", "Reed", "van Dyk", "Zorn"));
  EXPECT_THAT(info.Institutions, ElementsAre("ÄRZTEHAUS", "east", "Zoo"));
}

}  // namespace
}  // namespace station
