#include "data/access/priority_model.h"

#include <gmock/gmock.h>

#include "database/connection/db_connection.h"
#include "database/connection/db_statement.h"
#include "tests/support/test_database.h"

namespace station {
namespace {

using ::testing::ElementsAre;

TZRPriorityInfo Priority(int id, std::string name, int value) {
  TZRPriorityInfo priority;
  priority.PriorityID = id;
  priority.PriorityName = std::move(name);
  priority.PriorityValue = value;
  return priority;
}

TEST(PriorityListModelTest, NamesAndValuesOfANewStation) {
  const TestDatabase database;
  DbConnection connection({.login = database.Login()});
  connection.Open();
  const TZRPriorityListModel model = TZRPriorityListModel::Read(connection);

  EXPECT_EQ(model.GetPriorityValue(" stat "), 0);
  EXPECT_EQ(model.GetPriorityValue("soon"), std::nullopt);
  EXPECT_EQ(model.FindPriority("Stat"), model.FindPriority(0));
  EXPECT_EQ(model.FindPriority(7), nullptr);
  EXPECT_EQ(model.GetPriorityName(10), "MEDIUM");
  EXPECT_EQ(model.GetPriorityName(7), "HIGH");
  EXPECT_EQ(model.GetPriorityName(25), "ROUTINE");
  EXPECT_EQ(model.FindLowestPriority()->PriorityName, "ROUTINE");
}

TEST(PriorityListModelTest, WordsFollowAListOfThePracticesOwn) {
  const TestDatabase database;
  DbConnection connection({.login = database.Login()});
  connection.Open();
  const auto change = [&](const char* sql) { DbStatement(connection, sql).Execute(); };
  change(
      "UPDATE PRIORITY SET PRIORITYNAME = 'URGENT', PRIORITYVALUE = 21"
      " WHERE PRIORITYNAME = 'HIGH'");
  change("UPDATE PRIORITY SET PRIORITYVALUE = 30 WHERE PRIORITYNAME = 'ROUTINE'");
  const TZRPriorityListModel renamed = TZRPriorityListModel::Read(connection);
  EXPECT_EQ(renamed.FromWordNumber(5), 21);
  EXPECT_EQ(renamed.ToWordNumber(21), 5);

  change("DELETE FROM PRIORITY WHERE PRIORITYVALUE <> 21");
  change("INSERT INTO PRIORITY (PRIORITYID, PRIORITYNAME, PRIORITYVALUE) VALUES (9, 'NORMAL', 40)");
  const TZRPriorityListModel replaced = TZRPriorityListModel::Read(connection);
  EXPECT_EQ(replaced.FromWordNumber(20), 40);
  EXPECT_EQ(replaced.ToWordNumber(40), 20);

  // Of three words, none may mean what is routine.
  change("DELETE FROM PRIORITY");
  for (const char* number : {"1", "2", "3"}) {
    DbStatement(connection,
                "INSERT INTO PRIORITY (PRIORITYID, PRIORITYNAME, PRIORITYVALUE)"
                " VALUES (:NUMBER + 10, 'P' || :NUMBER, :NUMBER)")
        .Execute({{"NUMBER", number}});
  }
  TZRPriorityListModel numbered = TZRPriorityListModel::Read(connection);
  const std::pair<const char*, std::optional<int>> words[] = {
      {"STAT", 1}, {"high", 2}, {"MEDIUM", 2}, {"LOW", 3}, {"ROUTINE", 3}, {"p1", 1}, {"SOON", {}}};
  for (const auto& [word, number] : words) EXPECT_EQ(numbered.FromWord(word), number) << word;
  EXPECT_THAT((std::vector{numbered.ToWordNumber(1), numbered.ToWordNumber(2),
                           numbered.ToWordNumber(3), numbered.ToWordNumber(20)}),
              testing::ElementsAre(0, 5, 20, 20));
  numbered.priorities[1].PriorityValue = 20;  // as new exams have
  numbered.priorities[2].PriorityValue = 30;
  EXPECT_EQ(numbered.FromWord("ROUTINE"), 20);

  numbered.priorities.clear();
  for (const auto& [name, number] : {std::pair("STAT", 10), {"HIGH", 20}, {"ROUTINE", 30}}) {
    numbered.priorities.Add(Priority(number, name, number));
  }
  EXPECT_EQ(numbered.FromWord("MEDIUM"), 20) << "no emergency";
}

TEST(PriorityListModelTest, NothingIsMoreUrgentThanTheFirst) {
  TZRPriorityListModel model;
  EXPECT_EQ(model.GetPriorityName(7), "");
  EXPECT_EQ(model.FindLowestPriority(), nullptr);
  model.priorities.Add(Priority(1, "TEN", 10));
  EXPECT_EQ(model.GetPriorityName(7), "TEN");

  model.priorities.Add(Priority(2, "", 1));
  EXPECT_EQ(model.GetPriorityValue(" "), std::nullopt) << "as most images come";
}

TEST(DeltaPriorityModelTest, KeepsTheLastStateOfEachPriority) {
  TZRDeltaPriorityModel delta;
  delta.UpdateOrInsertModel(Priority(5, "SOON", 3), true);
  delta.UpdateOrInsertModel(Priority(5, "SOONER", 2), true);
  delta.UpdateOrInsertModel(Priority(-1, "NEW", 4), true);
  ASSERT_EQ(delta.updates_and_inserts.size(), 2u);
  EXPECT_EQ(delta.updates_and_inserts[0].PriorityName, "SOONER");

  delta.UpdateOrInsertModel(Priority(5, "SOON", 3), false);
  delta.DeleteIDs({-1, 5, 7});
  EXPECT_TRUE(delta.updates_and_inserts.empty());
  EXPECT_THAT(delta.deletions, ElementsAre(5, 7));
}

}  // namespace
}  // namespace station
