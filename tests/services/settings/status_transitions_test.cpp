// The rules by which studies may change their status.

#include <gmock/gmock.h>

#include "contract/study_status_transition_service.h"
#include "tests/services/service_test.h"

namespace station {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Posts status rules to the transition service, reads them back for one facility and checks which
// were kept, which were refused and in what order they return. The outcome of a post lands in
// saved, refused and sent, which Post empties first. Describe turns a list into short texts, so
// that one comparison covers both content and order. The second test checks which facilities a
// user with limited access is offered.
class StatusTransitionsTest : public ServiceTest {
 protected:
  static void AddRule(TZRStudyStatusTransitionInfoList& rules, int id, const std::string& role,
                      int from, int to, int facility = -1) {
    TZRStudyStatusTransitionInfo& rule = rules.Add();
    rule.FinishStatusID = id;
    rule.RoleName = role;
    rule.StartingStatus = from;
    rule.FinishingStatus = to;
    rule.InternalFacilityID = facility;
  }

  TDBPostResultInfo Post(const TZRStudyStatusTransitionInfoList& rules) {
    saved = refused = {};
    sent = {};
    return service.PostStudyStatusTransition(rules, {}, saved, refused, sent);
  }

  static std::vector<std::string> Describe(const TZRStudyStatusTransitionInfoList& rules) {
    std::vector<std::string> texts;
    for (const TZRStudyStatusTransitionInfo& rule : rules) {
      texts.push_back(rule.RoleName + " " + std::to_string(rule.StartingStatus) + ">" +
                      std::to_string(rule.FinishingStatus) + " @" +
                      std::to_string(rule.InternalFacilityID));
    }
    return texts;
  }

  CoStudyStatusTransitionService service{LogIn(TestDatabase::kAdministrator)};
  TZRStudyStatusTransitionInfoList saved, refused;
  IntArray sent;
};

TEST_F(StatusTransitionsTest, AFacilitysOwnRulesComeFirst) {
  // Rules already in the table would turn up in the lists below or clash with those posted here.
  Execute("DELETE FROM FINISHSTATUS");
  TZRStudyStatusTransitionInfoList rules;
  AddRule(rules, -1, "Reader", 120, 180);
  AddRule(rules, -2, "Reader", 120, 180);  // once more
  AddRule(rules, -3, "Reader", 120, 200, 5);
  AddRule(rules, -4, "", 80, 120, 0);
  AddRule(rules, -5, "Reader", 120, 170, 6);
  EXPECT_EQ(Post(rules).Status, TDBResultStatus::dbrsKeyViolation);
  // One refused rule fails the status but doesn't hold back the other four, which sent names by
  // the IDs given here. Rule -2 is refused although its ID is new, as role, statuses and facility
  // repeat those of -1.
  EXPECT_THAT(sent, ElementsAre(-1, -3, -4, -5));
  ASSERT_EQ(refused.size(), 1);
  EXPECT_EQ(refused[0].FinishStatusID, -2);
  // Facility 5 gets its own rules and those of 0 and -1, but not those of 6. Its 120>200 stands
  // before the 120>180 of -1, so the finishing status doesn't decide the order.
  EXPECT_THAT(Describe(service.GetStudyStatusTransitionListByFacility(5)),
              ElementsAre(" 80>120 @0", "Reader 120>200 @5", "Reader 120>180 @-1"));

  // Two rules exchange what they say.
  std::swap(saved[0].FinishingStatus, saved[1].FinishingStatus);
  std::swap(saved[0].InternalFacilityID, saved[1].InternalFacilityID);
  EXPECT_EQ(Post(saved).Status, TDBResultStatus::dbrsSuccess);
  EXPECT_THAT(refused, IsEmpty());
  EXPECT_THAT(Describe(service.GetStudyStatusTransitionListByFacility(5)),
              ElementsAre(" 80>120 @0", "Reader 120>200 @5", "Reader 120>180 @-1"));

  // The row is there only to be deleted, which takes the rule of facility 5 along.
  Execute("INSERT INTO FACILITIES (INTERNALFACILITYID) VALUES (5)");
  Execute("DELETE FROM FACILITIES WHERE INTERNALFACILITYID = 5");
  EXPECT_THAT(Describe(service.GetStudyStatusTransitionListByFacility(5)),
              ElementsAre(" 80>120 @0", "Reader 120>180 @-1"));
}

TEST_F(StatusTransitionsTest, RulesForAllFacilitiesNeedAccessToAll) {
  const int user = AddUser("chief");
  // Leaves 71 and 72 as the only imaging facilities, since 73 is inserted with 'N'.
  Execute("UPDATE FACILITIES SET IMAGING = 'N'");
  for (const int facility : {71, 72, 73}) {
    Execute(
        "INSERT INTO FACILITIES (INTERNALFACILITYID, FACILITYNAME, IMAGING)"
        " VALUES (:ID, 'F' || :ID, IIF(:ID = 73, 'N', 'Y'))",
        {{"ID", facility}});
  }
  CoStudyStatusTransitionService chief(LogIn("chief"));
  const auto facilities = [&] {
    TZRStudyStatusTransitionInfoList rules;
    StringArray roles;
    TStatusInfoList statuses;
    TFacilitySummaryList list;
    // The user isn't the administrator whom the request names.
    chief.GetStudyStatusTransitionViewInfo(rules, roles, statuses, list, 1, true);
    EXPECT_GT(roles.size(), 1);
    EXPECT_GT(statuses.size(), 5);
    std::vector<int> ids;
    for (const TFacilitySummaryInfo& facility : list) ids.push_back(facility.InternalFacilityID);
    return ids;
  };
  const auto add = [&](int facility) {
    Execute("INSERT INTO USERTOFACILITYMAP (INTERNALUSERID, INTERNALFACILITYID) VALUES (:U, :F)",
            {{"U", user}, {"F", facility}});
  };
  EXPECT_THAT(facilities(), IsEmpty());
  add(71);
  add(73);
  // 73 is assigned to the user too, but does no imaging.
  EXPECT_THAT(facilities(), ElementsAre(71));
  add(72);
  // The user now has every imaging facility, so -1, which stands for all, is offered as well.
  EXPECT_THAT(facilities(), ElementsAre(-1, 71, 72));
}

}  // namespace
}  // namespace station
