/*
 * Posts edited priority lists through CoPriorityService and checks what becomes of the list, of
 * the exams and of the defaults for new ones. An exam holds the number of its priority, not its
 * ID, so a post that renumbers or replaces rows has to move exams along, and many tests look up
 * those numbers in SQL. Each test starts from two rows, URGENT at 10 and ROUTINE at 20, and Post
 * gathers what the service hands back in an Answer.
 */
#include "contract/priority.h"
#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "gmock/gmock.h"
#include "tests/services/service_test.h"

namespace station {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::UnorderedElementsAre;

class PriorityServiceTest : public ServiceTest {
 protected:
  // sent_keys lists the IDs under which the saved rows were sent, in the same order. New rows go
  // out with a negative ID and come back in saved with a real one, so the keys tell which became
  // which.
  struct Answer {
    TZRPriorityInfoList saved;
    TZRPriorityInfoList refused;
    IntArray sent_keys;
    TDBPostResultInfo result;
  };

  PriorityServiceTest() {
    Execute("DELETE FROM PRIORITY");
    Execute("INSERT INTO PRIORITY VALUES (1, 'URGENT', 10, 255)");
    Execute("INSERT INTO PRIORITY VALUES (2, 'ROUTINE', 20, 0)");
  }

  static TZRPriorityInfo Priority(int id, const std::string& name, int value) {
    TZRPriorityInfo priority;
    priority.PriorityID = id;
    priority.PriorityName = name;
    priority.PriorityValue = value;
    return priority;
  }

  Answer Post(const std::vector<TZRPriorityInfo>& priorities, const IntArray& deletions = {}) {
    TZRPriorityInfoList list;
    for (const TZRPriorityInfo& priority : priorities) list.Add(priority);
    Answer answer;
    service.PostPriorities(list, deletions, answer.saved, answer.refused, answer.sent_keys,
                           answer.result);
    return answer;
  }

  static std::vector<std::string> Names(const TZRPriorityInfoList& priorities) {
    std::vector<std::string> names;
    for (const TZRPriorityInfo& priority : priorities) names.push_back(priority.PriorityName);
    return names;
  }

  CoPriorityService service{FrontEnd()};
};

TEST_F(PriorityServiceTest, ListsInBothOrders) {
  Execute("INSERT INTO PRIORITY VALUES (3, 'STAT', 0, 1)");
  EXPECT_THAT(Names(service.GetPriorities()), ElementsAre("STAT", "URGENT", "ROUTINE"));
  EXPECT_THAT(Names(service.GetPrioritiesOrderByID()), ElementsAre("URGENT", "ROUTINE", "STAT"));
  EXPECT_EQ(service.GetPriorities()[1].FontColor, 255);
}

TEST_F(PriorityServiceTest, TranslatesNamesAndValues) {
  // An unknown value takes the name of the next lower one: 19 is URGENT though 20 is nearer. Below
  // the lowest, as with 5, the lowest serves.
  const struct {
    int value;
    bool known;
    const char* name;
  } cases[] = {
      {10, true, "URGENT"}, {19, false, "URGENT"}, {99, false, "ROUTINE"}, {5, false, "URGENT"}};
  for (const auto& expected : cases) {
    std::string name;
    EXPECT_EQ(service.GetPriorityName(expected.value, name), expected.known) << expected.value;
    EXPECT_EQ(name, expected.name) << expected.value;
  }
  int value = 0;
  EXPECT_TRUE(service.GetPriorityValue("ROUTINE", value));
  EXPECT_EQ(value, 20);
  EXPECT_FALSE(service.GetPriorityValue("ELECTIVE", value));
  EXPECT_EQ(value, -9999);
}

TEST_F(PriorityServiceTest, RowsExchangeTheirNamesInOneGo) {
  // Row 1 asks for a name that row 2 gives up only in the same post, so names have to be judged by
  // the list as it will be, not as it is.
  const Answer answer = Post({Priority(1, "ROUTINE", 10), Priority(2, "URGENT", 20)});
  EXPECT_EQ(answer.result.Status, TDBResultStatus::dbrsSuccess);
  EXPECT_THAT(answer.sent_keys, ElementsAre(1, 2));
  EXPECT_THAT(Names(service.GetPriorities()), ElementsAre("ROUTINE", "URGENT"));
}

TEST_F(PriorityServiceTest, ExamsFollowTheirPriorityToAnotherNumber) {
  Execute("INSERT INTO PRIORITY VALUES (3, 'NIGHT', 30, 0)");
  for (const char* study : {"1", "2", "3"}) {
    // Study N starts at the number of priority N, which lets the join below tell whether each is
    // still with its own.
    Execute("INSERT INTO PATIENTSTUDY (INTERNALSTUDYID, PRIORITY) VALUES (:STUDY, 10 * :STUDY)",
            {{"STUDY", study}});
  }
  // Each list starts from the one before. From {10, 25, 30} to {10, 30, 25} two rows trade
  // numbers, and then {25, 10, 30} moves all three in a ring. Updating one number after another
  // would mix exams: those moved from 25 to 30 would go back to 25 with the ones that were at 30
  // before.
  const std::vector<int> lists[] = {{10, 25, 30}, {10, 30, 25}, {25, 10, 30}, {30, 25, 10},
                                    {25, 10, 30}, {-5, 0, 10},  {0, 10, 20}};
  for (const std::vector<int>& numbers : lists) {
    const Answer answer =
        Post({Priority(1, "URGENT", numbers[0]), Priority(2, "ROUTINE", numbers[1]),
              Priority(3, "NIGHT", numbers[2])});
    EXPECT_EQ(answer.result.ErrorMessage, "");
    // WORKLISTDISPLAY has its own copy of the number and a negated one, and both must follow.
    EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY S JOIN WORKLISTDISPLAY W"
                     " ON W.INTERNALSTUDYID = S.INTERNALSTUDYID AND W.PRIORITY = S.PRIORITY"
                     " AND W.PRIORITYMINUS = -S.PRIORITY"
                     " JOIN PRIORITY P ON P.PRIORITYID = S.INTERNALSTUDYID"
                     " AND P.PRIORITYVALUE = S.PRIORITY"),
              3)
        << testing::PrintToString(numbers);
    const TConfigSystem& settings = Configuration().System();
    EXPECT_EQ(settings.DefaultNewStudyPriorityValue.GetValue(), numbers[1])
        << "new ones are routine";
    EXPECT_EQ(settings.CreateNewOrderDefaultPriorityValue.GetValue(), numbers[1]);
    // No priority is named here, so the database has to fill in the number of ROUTINE. The row is
    // deleted again so that the next pass can use ID 9.
    Execute("INSERT INTO PATIENTSTUDY (INTERNALSTUDYID) VALUES (9)");
    EXPECT_EQ(Number("SELECT PRIORITY FROM PATIENTSTUDY WHERE INTERNALSTUDYID = 9"), numbers[1]);
    Execute("DELETE FROM PATIENTSTUDY WHERE INTERNALSTUDYID = 9");
  }

  // Each takes the number of the next one, of which the second has no exams.
  Execute("DELETE FROM PATIENTSTUDY WHERE INTERNALSTUDYID = 2");
  // The rows stand at 0, 10 and 20 from the last list. Exam 1 must go from 0 to 10 and stop there,
  // rather than go on to 20 with row 2.
  Post({Priority(1, "URGENT", 10), Priority(2, "ROUTINE", 20), Priority(3, "NIGHT", 30)});
  EXPECT_EQ(Number("SELECT PRIORITY FROM PATIENTSTUDY WHERE INTERNALSTUDYID = 1"), 10);
  EXPECT_EQ(Number("SELECT PRIORITY FROM PATIENTSTUDY WHERE INTERNALSTUDYID = 3"), 30);
}

TEST_F(PriorityServiceTest, NewExamsAreRoutineInAListOfThePracticesOwn) {
  Execute("INSERT INTO PATIENTSTUDY (INTERNALSTUDYID, PRIORITY) VALUES (1, 20)");
  Execute("INSERT INTO PATIENTSTUDY (INTERNALSTUDYID, PRIORITY) VALUES (2, 10)");
  // Neither new name is ROUTINE. The exam at 20 was routine and goes to 200, the highest new
  // number; the one at 10 stays where it is.
  const Answer own = Post({Priority(-1, "EMERGENCY", 100), Priority(-2, "NORMAL", 200)}, {1, 2});
  EXPECT_EQ(Number("SELECT PRIORITY FROM PATIENTSTUDY WHERE INTERNALSTUDYID = 1"), 200);
  EXPECT_EQ(Number("SELECT PRIORITY FROM PATIENTSTUDY WHERE INTERNALSTUDYID = 2"), 10);
  EXPECT_EQ(Configuration().System().CreateNewOrderDefaultPriorityValue.GetValue(), 200);

  // One after the other.
  Post({}, {own.saved[0].PriorityID, own.saved[1].PriorityID});
  for (const int number : {300, 400}) Post({Priority(-1, std::to_string(number), number)});
  Execute("INSERT INTO PATIENTSTUDY (INTERNALSTUDYID) VALUES (3)");
  Execute("INSERT INTO PATIENTSTUDY (INTERNALSTUDYID, PRIORITY) VALUES (4, 200)");
  Execute("INSERT INTO PATIENTSTUDY (INTERNALSTUDYID, PRIORITY) VALUES (5, 300)");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY WHERE PRIORITY = 400"), 2);
}

TEST_F(PriorityServiceTest, ExamsKeepTheirUrgencyUnderOtherNumbers) {
  Execute("INSERT INTO PATIENTSTUDY (INTERNALSTUDYID, PRIORITY) VALUES (1, 20)");
  Execute("INSERT INTO PATIENTSTUDY (INTERNALSTUDYID, PRIORITY) VALUES (2, 10)");
  Post({}, {2});
  Post({Priority(-1, "ROUTINE", 20)});
  EXPECT_EQ(Number("SELECT MAX(PRIORITY) FROM PATIENTSTUDY"), 20) << "deleted by mistake";
  const auto listed = [this] {
    IntArray ids;
    for (const TZRPriorityInfo& priority : service.GetPriorities()) {
      ids.push_back(priority.PriorityID);
    }
    return ids;
  };
  // A and B do not get the routine exam: the row that was to be last is refused, so exam 1 waits
  // at 20.
  Post({Priority(-1, "A", 1), Priority(-2, "B", 2), Priority(-3, "", 3)}, listed());
  EXPECT_EQ(Number("SELECT MAX(PRIORITY) FROM PATIENTSTUDY"), 20) << "the last one needs a name";

  const int lists[][3] = {{0, 5, 10}, {1, 2, 3}, {10, 20, 30}, {30, 40, 50}};
  int count = 0;
  for (const bool at_once : {true, false}) {
    for (const auto& numbers : lists) {
      const IntArray former = listed();
      std::vector<TZRPriorityInfo> own;
      // count runs on through all passes, so no new row shares a name with a former one and only
      // its place in the list can tell which is routine.
      for (const int number : numbers) own.push_back(Priority(-1, std::to_string(++count), number));
      // Deleting first leaves the table empty between two posts, and the outcome has to be the
      // same.
      if (!at_once) Post({}, former);
      Post(own, at_once ? former : IntArray{});
      Execute("INSERT INTO PATIENTSTUDY (INTERNALSTUDYID) VALUES (3)");
      const int routine = Number("SELECT PRIORITY FROM PATIENTSTUDY WHERE INTERNALSTUDYID = 1");
      // The last number is the routine one. In the first list that is 10, the number exam 2 was
      // inserted with, so exam 2 has to end up below it.
      EXPECT_EQ(routine, numbers[2]) << at_once;
      EXPECT_EQ(Number("SELECT PRIORITY FROM PATIENTSTUDY WHERE INTERNALSTUDYID = 3"), routine);
      EXPECT_LT(Number("SELECT PRIORITY FROM PATIENTSTUDY WHERE INTERNALSTUDYID = 2"), routine);
      Execute("DELETE FROM PATIENTSTUDY WHERE INTERNALSTUDYID = 3");
    }
  }
}

TEST_F(PriorityServiceTest, ExamsStayRoutineInANewListOfWhichSomeWereRefusedAtFirst) {
  Execute("INSERT INTO PATIENTSTUDY (INTERNALSTUDYID, PRIORITY) VALUES (1, 20)");
  // The exam at 20 has to wait for the row at 30 through two refusals. SOON takes 20 in the second
  // post, and still the exam does not become one of its own.
  Post({Priority(-1, "EMERGENCY", 10), Priority(-2, "", 20), Priority(-3, "", 30)}, {1, 2});
  Post({Priority(-2, "SOON", 20), Priority(-3, "", 30)});
  Post({Priority(-3, "NORMAL", 30)});
  EXPECT_EQ(Number("SELECT PRIORITY FROM PATIENTSTUDY"), 30);
  EXPECT_EQ(Configuration().System().DefaultNewStudyPriorityValue.GetValue(), 30);

  Post({Priority(-1, "LATER", 40)});
  EXPECT_EQ(Number("SELECT PRIORITY FROM PATIENTSTUDY"), 30) << "one more";
}

TEST_F(PriorityServiceTest, TwoAdministratorsChangeOne) {
  CoPriorityService first(LogIn("admin")), second(LogIn("admin"));
  // Both read before either posts, so colored still says URGENT. Posting it must not undo the new
  // name.
  TZRPriorityInfoList renamed = first.GetPriorities(), colored = second.GetPriorities();
  renamed[0].PriorityName = "SOON";
  colored[0].FontColor = 7;
  TZRPriorityInfoList saved, refused;
  IntArray keys;
  TDBPostResultInfo result;
  first.PostPriorities(renamed, {}, saved, refused, keys, result);
  second.PostPriorities(colored, {}, saved, refused, keys, result);
  EXPECT_THAT(Names(first.GetPriorities()), ElementsAre("SOON", "ROUTINE"));
}

// Otherwise nobody could tell the exams of the two apart when one gets its number back.
TEST_F(PriorityServiceTest, KeepsItsExamsApartFromThoseOfAnother) {
  Execute("INSERT INTO PATIENTSTUDY (INTERNALSTUDYID, PRIORITY) VALUES (1, 10)");
  for (const auto& priority : {Priority(1, "URGENT", 20), Priority(-1, "NIGHT", 10)}) {
    EXPECT_THAT(Post({priority}).result.ErrorMessage, HasSubstr("has this number"));
  }
  EXPECT_EQ(Number("SELECT PRIORITYVALUE FROM PRIORITY WHERE PRIORITYID = 1"), 10);
  EXPECT_EQ(Number("SELECT PRIORITY FROM PATIENTSTUDY"), 10);
  // In one post the number 10 is free for STAT, because URGENT leaves it for 15, although STAT
  // comes first in the list.
  EXPECT_EQ(Post({Priority(-1, "STAT", 10), Priority(1, "URGENT", 15)}).result.ErrorMessage, "");
  EXPECT_EQ(Number("SELECT PRIORITY FROM PATIENTSTUDY"), 15) << "a new one has taken its number";
}

// Only a row with a taken name is refused. Row 2 wants the name that row 1 keeps because of that.
TEST_F(PriorityServiceTest, RefusedRecordsDoNotKeepTheOthersOut) {
  Execute("INSERT INTO PRIORITY VALUES (3, 'STAT', 0, 1)");
  // Row 3 has STAT, so row 1 is refused and keeps URGENT, for which row 2 is refused in turn,
  // although it comes earlier in the list. " STAT " is compared without its spaces but handed back
  // with them, and no row has ID 7.
  const Answer answer =
      Post({Priority(-1, "NIGHT", 30), Priority(2, "URGENT", 20), Priority(1, "STAT", 10),
            Priority(-2, " STAT ", 40), Priority(-3, "WEEK", 50), Priority(7, "GONE", 60)});
  EXPECT_THAT(Names(answer.saved), ElementsAre("NIGHT", "WEEK"));
  EXPECT_THAT(Names(answer.refused), UnorderedElementsAre("STAT", "URGENT", "GONE", " STAT "));
  EXPECT_THAT(answer.sent_keys, ElementsAre(-1, -3));
  EXPECT_EQ(answer.refused[3].PriorityID, -2);
  EXPECT_EQ(answer.result.Status, TDBResultStatus::dbrsKeyViolation);
  EXPECT_THAT(Names(service.GetPriorities()),
              ElementsAre("STAT", "URGENT", "ROUTINE", "NIGHT", "WEEK"));
  for (const TZRPriorityInfo& saved : answer.saved) EXPECT_GT(saved.PriorityID, 3);
}

// Row 1 comes first with the name that row 2 has and keeps.
TEST_F(PriorityServiceTest, ARowIsNotRefusedForItsOwnName) {
  const Answer answer = Post({Priority(1, "ROUTINE", 10), Priority(2, "ROUTINE", 15)});
  EXPECT_THAT(answer.sent_keys, ElementsAre(2));
  EXPECT_THAT(answer.refused, testing::SizeIs(1));
  EXPECT_EQ(answer.result.Status, TDBResultStatus::dbrsKeyViolation);
  EXPECT_EQ(service.GetPriorities()[1].PriorityValue, 15);
}

TEST_F(PriorityServiceTest, HasANameAndNoNumberThatExamsCantHave) {
  const Answer answer = Post({Priority(2, "ROUTINE", 99999)});
  EXPECT_THAT(answer.result.ErrorMessage, HasSubstr("between -1000 and 1000"));
  EXPECT_EQ(Number("SELECT PRIORITYVALUE FROM PRIORITY WHERE PRIORITYID = 2"), 20);
  EXPECT_THAT(Post({Priority(-1, " ", 30)}).result.ErrorMessage, HasSubstr("needs a name"));
}

// The step that failed is undone and told; the deletions before it stay.
TEST_F(PriorityServiceTest, AnyOtherFailureEndsThePost) {
  // NIGHT has nothing wrong with it, but is undone together with the row after it, whose name of
  // 65 characters fails. ROUTINE is gone all the same, as its deletion came before.
  const Answer answer =
      Post({Priority(-1, "NIGHT", 30), Priority(-2, std::string(65, 'X'), 40)}, {2});
  EXPECT_EQ(answer.result.Status, TDBResultStatus::dbrsUnknownDBError);
  EXPECT_THAT(Names(answer.saved), IsEmpty());
  EXPECT_THAT(Names(service.GetPriorities()), ElementsAre("URGENT"));
}

}  // namespace
}  // namespace station
