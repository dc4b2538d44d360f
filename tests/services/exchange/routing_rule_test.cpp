// An administrator says which studies go where.

#include <gmock/gmock.h>

#include "contract/routing_rule_service.h"
#include "tests/services/service_test.h"
#include "tests/support/each.h"

namespace station {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class RoutingRuleTest : public ServiceTest {
 protected:
  struct Answer {
    TZRRoutingRuleInfoList saved, refused;
    IntArray sent;
    TZRRoutingRuleDetailDestinationMapInfoList saved_destinations, refused_destinations;
    TZRRoutingRuleDetailScheduleInfoList saved_hours;
    IntArray sent_hours;
    TDBPostResultInfo result;
  };
  struct Lists {
    TZRRoutingRuleInfoList rules;
    TZRRoutingRuleDetailDestinationMapInfoList destinations;
    TFacilitySummaryList facilities;
    TRISPhysicianSummaryInfoList readers;
    bool all_readers = false;
  };

  static TZRRoutingRuleInfo Rule(int id, const std::string& text, const std::string& facility) {
    TZRRoutingRuleInfo rule;
    rule.RoutingRuleID = id;
    rule.RuleID = text;
    rule.RuleName = text;
    rule.Facility = facility;
    return rule;
  }
  static TZRRoutingRuleDetailDestinationMapInfo Destination(int id, const std::string& rule,
                                                            const std::string& station) {
    TZRRoutingRuleDetailDestinationMapInfo destination;
    destination.RoutingDestinationMapID = id;
    destination.RuleID = rule;
    destination.DestinationName = station;
    return destination;
  }

  static Answer Post(const std::vector<TZRRoutingRuleInfo>& rules,
                     const std::vector<TZRRoutingRuleDetailDestinationMapInfo>& destinations,
                     const IntArray& deleted = {},
                     const TZRRoutingRuleDetailScheduleInfoList& hours = {},
                     const ServiceConnection& session = LogIn("admin")) {
    TZRRoutingRuleInfoList rule_list;
    for (const auto& rule : rules) rule_list.Add(rule);
    TZRRoutingRuleDetailDestinationMapInfoList destination_list;
    for (const auto& destination : destinations) destination_list.Add(destination);
    Answer answer;
    StringArray replaced_hours;
    for (const auto& hour : hours) replaced_hours.push_back(hour.RuleID);
    TZRRoutingRuleDetailScheduleInfoList refused_hours;
    TZRRoutingRuleDetailSourceMapInfoList sources, refused_sources;
    IntArray keys[2];
    answer.result = CoRoutingRuleService(session).PostRoutingRulesAndDetails(
        rule_list, deleted, answer.saved, answer.refused, answer.sent, destination_list, {},
        answer.saved_destinations, answer.refused_destinations, keys[0], hours, replaced_hours,
        answer.saved_hours, refused_hours, answer.sent_hours, {}, {}, sources, refused_sources,
        keys[1]);
    return answer;
  }

  static Lists Read(const std::string& user) { return Read(LogIn(user)); }
  static Lists Read(const ServiceConnection& session) {
    Lists lists;
    TZRRoutingRuleDetailScheduleInfoList hours;
    TZRRoutingRuleDetailSourceMapInfoList sources;
    TModalityList modalities;
    TBodyPartList parts;
    TStatusSummaryListInfo statuses;
    TAETitleList titles;
    TUserSummaryList users;
    TZRDicomServiceInfoList receivers, senders;
    TQueryModelList models;
    TClientMachineInfoList machines;
    TRISPhysicianSummaryInfoList referrers;
    TClientHellandorInfoList caches;
    bool all_referrers = false;
    CoRoutingRuleService(session).GetAllRoutingRulesAndDetails(
        -1, lists.rules, lists.destinations, hours, sources, modalities, parts, statuses,
        lists.facilities, titles, users, receivers, senders, models, machines, lists.readers,
        referrers, caches, lists.all_readers, all_referrers);
    return lists;
  }
};

TEST_F(RoutingRuleTest, RulesAreSavedWithTheirDestinationsAndSeenByTheirFacility) {
  const int smith = AddUser("smith");
  Execute("INSERT INTO FACILITIES (INTERNALFACILITYID, FACILITYNAME) VALUES (1, 'EAST')");
  Execute("INSERT INTO FACILITIES (INTERNALFACILITYID, FACILITYNAME) VALUES (2, 'WEST')");
  Execute("INSERT INTO USERTOFACILITYMAP (INTERNALUSERID, INTERNALFACILITYID) VALUES (" +
          std::to_string(smith) + ", 1)");
  Execute("UPDATE ROLELIST SET ISREADINGPHYSICIAN = 'Y' WHERE ROLENAME = 'smith'");

  const Answer answer = Post({Rule(-1, "A", "East"), Rule(-2, "B", "WEST"), Rule(-3, "C", " ")},
                             {Destination(-1, "A", "PACS"), Destination(-2, "B", "ARCHIVE")});
  EXPECT_EQ(answer.result.ErrorMessage, "");
  EXPECT_THAT(answer.sent, ElementsAre(-1, -2, -3));
  EXPECT_EQ(answer.saved[2].Facility, "%") << "any";

  const Lists lists = Read("smith");
  EXPECT_THAT(Each(lists.rules, &TZRRoutingRuleInfo::RuleName), ElementsAre("A", "C"));
  EXPECT_THAT(Each(lists.destinations, &TZRRoutingRuleDetailDestinationMapInfo::DestinationName),
              ElementsAre("PACS"));
  EXPECT_THAT(Each(lists.facilities, &TFacilitySummaryInfo::FacilityName), ElementsAre("EAST"));
  EXPECT_THAT(Each(lists.readers, &TRISPhysicianSummaryInfo::LastName), ElementsAre("smith"));
  EXPECT_TRUE(lists.all_readers);
  EXPECT_THAT(Each(Read("admin").rules, &TZRRoutingRuleInfo::RuleName), ElementsAre("A", "B", "C"));
  EXPECT_THAT(Each(CoRoutingRuleService(LogIn("smith")).FindReadingPhysicians("Smi"),
                   &TRISPhysicianSummaryInfo::InternalUserID),
              ElementsAre(smith));
}

// Exams would go nowhere from then on, and nobody would be told.
TEST_F(RoutingRuleTest, AFormOpenedBeforeARenamingLeavesTheNewNames) {
  Execute("INSERT INTO SERVICELIST (SERVICEID, SERVICENAME) VALUES (1, 'PACS')");
  Execute("INSERT INTO SERVICELIST (SERVICEID, SERVICENAME) VALUES (2, 'ARCHIVE')");
  Execute("INSERT INTO FACILITIES (FACILITYNAME) VALUES ('EAST')");
  const Answer opened = Post({Rule(-1, "A", "EAST")}, {Destination(-1, "A", "PACS")});
  auto destination = opened.saved_destinations[0];
  Execute("UPDATE SERVICELIST SET SERVICENAME = 'NEW PACS' WHERE SERVICEID = 1");
  Execute("UPDATE FACILITIES SET FACILITYNAME = 'NORTH'");
  const auto names = [] {
    return Each(Read("admin").destinations,
                &TZRRoutingRuleDetailDestinationMapInfo::DestinationName);
  };
  EXPECT_EQ(Post({opened.saved[0]}, {destination}).result.ErrorMessage, "");
  EXPECT_THAT(names(), ElementsAre("NEW PACS"));
  EXPECT_EQ(Read("admin").rules[0].Facility, "NORTH");
  destination.DestinationName = "ARCHIVE";
  Post({}, {destination});
  EXPECT_THAT(names(), ElementsAre("ARCHIVE"));

  Execute("INSERT INTO ROUTINGSOURCESMAP (ROUTINGSOURCEID, SOURCENAME) VALUES (1, 'ARCHIVE')");
  Execute("UPDATE ROUTINGSOURCESMAP SET SOURCENAME = 'Local'");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM ROUTINGSOURCESMAP WHERE SOURCENAME = 'Local'"), 1)
      << "the station itself, which is in no list";
}

TEST_F(RoutingRuleTest, TwoAdministratorsChangeOneRule) {
  Post({Rule(-1, "A", "EAST")}, {});
  const ServiceConnection first = LogIn("admin"), second = LogIn("admin");
  TZRRoutingRuleInfo moved = Read(first).rules[0], renamed = Read(second).rules[0];
  moved.Facility = "WEST";
  renamed.RuleName = "Night";
  Post({moved}, {}, {}, {}, first);
  EXPECT_EQ(Post({renamed}, {}, {}, {}, second).saved[0].Facility, "WEST");
}

TEST_F(RoutingRuleTest, RulesKnowTheirPhysicianUnderAnotherName) {
  AddUser("smith");
  Execute("UPDATE USERLIST SET LASTNAME = 'Smith', FIRSTNAME = 'Ann' WHERE USERNAME = 'smith'");
  TZRRoutingRuleInfo rule = Rule(-1, "A", "");
  rule.ReadingPhysician = "Smith^Ann";
  Post({rule}, {});
  // A rule has no room for the whole of a long one.
  Execute("UPDATE USERLIST SET LASTNAME = RPAD('', 64, 'x') WHERE USERNAME = 'smith'");
  Execute("UPDATE USERLIST SET LASTNAME = 'Miller' WHERE USERNAME = 'smith'");
  EXPECT_EQ(Read("admin").rules[0].ReadingPhysician, "Miller^Ann");
}

TEST_F(RoutingRuleTest, HoursAreReplacedByThoseThatTheFormHasSavedBefore) {
  TZRRoutingRuleDetailScheduleInfoList hours;
  for (const int day : {1, 2}) {
    TZRRoutingRuleDetailScheduleInfo& hour = hours.Add();
    hour.RoutingScheduleID = -day;
    hour.RuleID = "A";
    hour.DayOfWeek = day;
  }
  hours = Post({Rule(-1, "A", "")}, {}, {}, hours).saved_hours;
  const int monday = hours[0].RoutingScheduleID;
  hours[1].DayOfWeek = 5;
  const Answer again = Post({}, {}, {}, hours);
  EXPECT_EQ(again.result.ErrorMessage, "");
  EXPECT_EQ(again.sent_hours.IndexOf(monday), 0);
  EXPECT_EQ(Number("SELECT SUM(DAYOFWEEK) FROM ROUTINGSCHEDULE WHERE RULEID = 'A'"), 6);
}

// By the text that they share, its details would go to the other rule.
TEST_F(RoutingRuleTest, DetailsOfARefusedRuleAreRefusedAndThoseOfADeletedOneGo) {
  TZRRoutingRuleDetailScheduleInfoList mondays, sundays;
  for (const auto& [hours, day] : {std::pair(&mondays, 1), {&sundays, 0}}) {
    TZRRoutingRuleDetailScheduleInfo& hour = hours->Add();
    hour.RoutingScheduleID = -1;
    hour.RuleID = "A";
    hour.DayOfWeek = day;
  }
  const Answer first = Post({Rule(-1, "A", "")}, {Destination(-1, "A", "PACS")}, {}, mondays);
  const Answer second =
      Post({Rule(-1, "A", ""), Rule(-2, "B", "")},
           {Destination(0, "A", "ELSEWHERE"), Destination(-2, "B", "PACS")}, {}, sundays);
  EXPECT_EQ(second.result.Status, TDBResultStatus::dbrsKeyViolation);
  EXPECT_THAT(Each(second.refused, &TZRRoutingRuleInfo::RuleID), ElementsAre("A"));
  EXPECT_THAT(
      Each(second.refused_destinations, &TZRRoutingRuleDetailDestinationMapInfo::DestinationName),
      ElementsAre("ELSEWHERE"));
  EXPECT_THAT(Each(second.saved, &TZRRoutingRuleInfo::RuleID), ElementsAre("B"));
  EXPECT_EQ(Number("SELECT SUM(DAYOFWEEK) FROM ROUTINGSCHEDULE WHERE RULEID = 'A'"), 1)
      << "hours of the rule that has the ID";

  const Answer nameless = Post({Rule(-1, "", "")}, {Destination(-1, "", "PACS")});
  EXPECT_EQ(nameless.refused.size(), 1u);
  EXPECT_EQ(nameless.refused_destinations.size(), 1u);

  Post({}, {}, {first.saved[0].RoutingRuleID});
  EXPECT_EQ(Number("SELECT COUNT(*) FROM ROUTINGDESTINATIONMAP WHERE RULEID = 'A'"), 0);
}

}  // namespace
}  // namespace station
