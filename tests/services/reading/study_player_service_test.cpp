#include "contract/study_player_service.h"

#include <gmock/gmock.h>

#include <atomic>
#include <functional>
#include <latch>
#include <thread>

#include "contract/patient_merge_service.h"
#include "contract/patient_study_tracker_service.h"
#include "contract/ris_study_info_service.h"
#include "contract/study_group_service.h"
#include "contract/study_transmit_service.h"
#include "contract/user_update_service.h"
#include "contract/worklist_service.h"
#include "host/exceptions.h"
#include "host/server_connection.h"
#include "platform/rpc/exceptions.h"
#include "tests/services/worklist/worklist_test.h"
#include "tests/support/at_once.h"

namespace station {
namespace {

using enum TStudyPlayerType;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

using Studies = std::vector<int>;

class StudyPlayerServiceTest : public WorklistTest {
 protected:
  StudyPlayerServiceTest() {
    AddPatient("P1");
    for (const int study : {1, 2, 3}) AddStudy(study, "P1");
  }

  static int AddReader(const std::string& name, const std::string& last_name) {
    const int id = AddUser(name);
    Execute("UPDATE USERLIST SET LASTNAME = :NAME WHERE USERID = :ID",
            {{"NAME", last_name}, {"ID", id}});
    Execute("UPDATE ROLELIST SET ISREADINGPHYSICIAN = 'Y' WHERE ROLENAME = :NAME",
            {{"NAME", name}});
    return id;
  }

  static TStudyPlayer Reader(const std::string& last_name) {
    TStudyPlayer player;
    player.LastName = last_name;
    player.PlayerType = sptReadingPhysician;
    return player;
  }

  bool Assign(int user_id, int study, bool if_free = false) {
    return players_.AssignStudiesToUser(sptReadingPhysician, user_id, Uid(study), "", "", if_free,
                                        holder_);
  }

  // What a worklist of "reading physician: me" shows the user.
  static Studies ListOf(const std::string& user) {
    TStudySearchRequest request = Request();
    request.RequestingUserName = user;
    request.StudyQueryInfo->ReadingPhysicianSearchType = TStudyPlayerSearchType::spstMe;
    return Search(request, LogIn(user));
  }

  // A list of the contract, of these records.
  template <class List>
  static List Of(std::initializer_list<typename List::value_type> records) {
    List list;
    for (const auto& record : records) list.Add(record);
    return list;
  }

  static TZRVersionUIDList Seen(const Studies& studies) {
    TZRVersionUIDList list;
    for (const int study : studies) {
      TZRVersionUIDPair& pair = list.Add();
      pair.UID = Uid(study);
      pair.Version = Number(
          "SELECT COALESCE(MAX(STUDYVERSION), 0) FROM PATIENTSTUDY"
          " WHERE INTERNALSTUDYID = " +
          std::to_string(study));
    }
    return list;
  }

  CoStudyPlayerService players_{LogIn("admin")};
  std::string holder_;  // whose name an assignment returns
  int none_ = 0;
};

TEST_F(StudyPlayerServiceTest, AStudyIsInTheListOfItsReaderHoweverItWasAssigned) {
  const int anna = AddReader("anna", "Adler"), ben = AddReader("ben", "Berg");
  const std::function<void(int, const std::string&)> ways[] = {
      [&](int id, const std::string&) { EXPECT_TRUE(Assign(id, 1)); },
      [&](int, const std::string& name) {
        players_.AssignStudiesToPlayer(Reader(name), {Uid(1)}, "", "");
      },
      [&](int, const std::string& name) {
        players_.AssignPlayersToStudy(Reader(name), {}, {}, {}, {}, {}, Uid(1), nullptr, "", "");
      }};
  for (const auto& assign : ways) {
    assign(anna, "Adler");
    EXPECT_THAT(ListOf("anna"), ElementsAre(1));
    for (int time = 0; time < 2; ++time) {
      assign(ben, "Berg");
      EXPECT_THAT(ListOf("anna"), IsEmpty());
      EXPECT_THAT(ListOf("ben"), ElementsAre(1));
    }
  }
  const int version = Seen({1})[0].Version;
  for (int way : {0, 1}) ways[way](ben, "Berg");
  EXPECT_EQ(Seen({1})[0].Version, version) << "open forms stay up to date";
  players_.AssignPlayersToStudyEx({}, {}, {}, {}, {}, Uid(1), "", "");
  EXPECT_GT(Seen({1})[0].Version, version) << "nobody is named, so the study is meant";
  players_.UnassignStudiesWithPlayerType(sptReadingPhysician, {Uid(1)}, "", "");
  EXPECT_THAT(ListOf("ben"), IsEmpty());
}

TEST_F(StudyPlayerServiceTest, WhoeverHasAStudyOpenThatWasMergedChangesThePresentOne) {
  const int anna = AddReader("anna", "Adler");
  AddReader("ben", "Berg");
  AddReader("cora", "Cohn");
  Execute("UPDATE GROUPLIST SET ACCESSTYPE = 1 WHERE GROUPNAME = 'cora'");
  TMergeStudyOperationInfo merge;
  merge.OldStudyInstanceUID = Uid(2);
  merge.NewStudyInstanceUID = Uid(3);
  CoPatientMergeService(LogIn("admin")).MergeTwoStudies(merge);
  EXPECT_TRUE(Assign(anna, 2));
  EXPECT_THAT(ListOf("anna"), ElementsAre(3));
  players_.AssignStudiesToPlayer(Reader("Berg"), {Uid(2), Uid(3)}, "", "");
  EXPECT_THAT(ListOf("ben"), ElementsAre(3));
  EXPECT_EQ(players_.GetStudyPlayersForStudyWithUID(Uid(2)).size(), 1);
  players_.AssignPlayersToStudy(Reader("Berg"), Reader("Roe"), {}, {}, {}, {}, Uid(2), nullptr, "",
                                "");
  EXPECT_EQ(players_.GetStudyPlayersForStudyWithUID(Uid(3)).size(), 2);
  CoRISStudyInfoService forms(LogIn("admin"));
  EXPECT_EQ(forms.GetStudyReadingPhysicianStatusInfo(Uid(2)).ReadingPhysicianName, "Berg");
  EXPECT_EQ(forms.GetMergedStudyInfo(1, "A2", Uid(2)).StudyInstanceUID, Uid(3));
  forms.UpdateScheduledModality(Uid(2), "MR", "", "");
  EXPECT_EQ(forms.GetStudyInfo(Uid(3)).ScheduledModality, "MR");
  CoStudyGroupService groups(LogIn("admin"));
  EXPECT_EQ(groups.SetStudyListStatusOrder({Uid(2)}, 130, "", "", false), StringArray{Uid(3)});
  EXPECT_EQ(Number("SELECT STATUSORDER FROM PATIENTSTUDY WHERE INTERNALSTUDYID = 3"), 130);
  constexpr int kArchive = 3;
  CoStudyTransmitService(LogIn("admin")).SendStudy(kArchive, "", Uid(2), "", 5, false, false, 0);
  EXPECT_EQ(
      Number("SELECT COUNT(*) FROM ARCHIVESTUDYQUEUE WHERE STUDYINSTANCEUID = '" + Uid(3) + "'"),
      1);

  CoStudyPlayerService stranger(LogIn("cora"));
  EXPECT_ANY_THROW(stranger.AssignStudiesToPlayer(Reader("Cohn"), {Uid(2)}, "", ""));
  EXPECT_THAT(ListOf("ben"), ElementsAre(3));
}

TEST_F(StudyPlayerServiceTest, NamesakesAreToldApart) {
  AddReader("sue", "Smith");
  const int sam = AddReader("sam", "Smith");
  EXPECT_TRUE(Assign(sam, 1));
  // A study that is saved names its people only.
  players_.AssignPlayersToStudy(Reader("Smith"), {}, {}, {}, {}, {}, Uid(1), nullptr, "", "");
  EXPECT_THAT(ListOf("sam"), ElementsAre(1));

  Execute("DELETE FROM USERLIST WHERE USERNAME = 'sam'");
  EXPECT_THAT(ListOf("sue"), IsEmpty());

  Execute("UPDATE USERLIST SET MIDDLENAME = 'X' WHERE USERNAME = 'sue'");
  AddReader("sid", "Smith");
  TStudyPlayer sue = Reader("Smith");
  sue.MiddleName = "X";
  players_.AssignStudiesToPlayer(sue, {Uid(1)}, "", "");
  AddReader("son", "Smith");
  Execute("UPDATE USERLIST SET NAMESUFFIX = 'Jr.' WHERE USERNAME = 'son'");
  for (const char* const values : {"(2, 0, 'SMITH', 'x', NULL)", "(3, 0, 'SMITH', NULL, 'JR')"}) {
    Execute(  // as from a device
        "INSERT INTO STUDYPLAYERLIST (INTERNALSTUDYID, PLAYERTYPE, LASTNAME, MIDDLENAME, "
        "NAMESUFFIX)"
        " VALUES " +
        std::string(values));
  }
  EXPECT_THAT(ListOf("son"), ElementsAre(3));
  EXPECT_THAT(ListOf("sue"), ElementsAre(1, 2));
  Execute(  // which it corrects
      "UPDATE STUDYPLAYERLIST SET MIDDLENAME = NULL, NAMESUFFIX = 'JR.' WHERE INTERNALSTUDYID = 2");
  EXPECT_THAT(ListOf("son"), ElementsAre(2, 3));
  Execute(
      "UPDATE STUDYPLAYERLIST SET LASTNAME = 'SMITH JR', MIDDLENAME = NULL"
      " WHERE INTERNALSTUDYID = 1");
  EXPECT_THAT(ListOf("son"), ElementsAre(1, 2, 3));
  Execute("UPDATE USERLIST SET LASTNAME = 'Smith Jr.', NAMESUFFIX = NULL WHERE USERNAME = 'son'");
  Execute("UPDATE STUDYPLAYERLIST SET NAMESUFFIX = 'JR.' WHERE INTERNALSTUDYID = 3");
  EXPECT_THAT(ListOf("son"), ElementsAre(1, 2, 3)) << "not in the list of Smith";
}

TEST_F(StudyPlayerServiceTest, OfTwoAccountsTheOneWithTheWholeNameOrTheActiveOneIsMeant) {
  const auto add = [](int study, int type) {  // as from a device
    Execute(
        "INSERT INTO STUDYPLAYERLIST (INTERNALSTUDYID, PLAYERTYPE, LASTNAME, FIRSTNAME, MIDDLENAME)"
        " VALUES (:STUDY, :TYPE, 'CHEN', 'LI', 'WEI')",
        {{"STUDY", study}, {"TYPE", type}});
  };
  add(1, 1);
  const int li = AddReader("li", "Chen"), wei = AddReader("wei", "Chen");
  Execute("UPDATE USERLIST SET FIRSTNAME = 'Li' WHERE USERNAME = 'li'");
  Execute("UPDATE USERLIST SET FIRSTNAME = 'Li Wei' WHERE USERNAME = 'wei'");
  add(1, 0);
  EXPECT_THAT(ListOf("wei"), ElementsAre(1));
  Execute("UPDATE USERLIST SET FIRSTNAME = 'Li' WHERE USERNAME = 'wei'");
  add(3, 0);
  Execute("UPDATE USERLIST SET STATUS = 'INACTIVE' WHERE USERNAME = 'li'");
  add(2, 0);
  EXPECT_THAT(ListOf("wei"), ElementsAre(1, 2));

  Execute("UPDATE USERLIST SET USERNAME = 'wei.chen' WHERE USERNAME = 'wei'");
  Execute("EXECUTE PROCEDURE MERGEUSERS(:OLD, :NEW)", {{"OLD", li}, {"NEW", wei}});
  Execute("UPDATE USERLIST SET USERNAME = 'wei' WHERE USERNAME = 'wei.chen'");
  CoWorklistService(ServerConnection()).ProcessWorklistQueue(100);
  EXPECT_THAT(ListOf("wei"), ElementsAre(1, 2, 3)) << "with what was nobody's while there were two";
  EXPECT_EQ(Number("SELECT COUNT(USERID) FROM STUDYPLAYERLIST WHERE PLAYERTYPE = 1"), 0)
      << "from before, when it was somebody else";
}

TEST_F(StudyPlayerServiceTest, AnotherMiddleInitialMeansAColleagueWhoIsNoUser) {
  AddReader("sue", "Smith");
  Execute("UPDATE USERLIST SET MIDDLENAME = 'Élise Maria' WHERE USERNAME = 'sue'");
  Execute("INSERT INTO USERSUFFIX (SUFFIX) VALUES ('R.P.A.-C.')");
  for (const auto& [middle_name, is_sue] : {std::pair("B.", false),
                                            {"Bea", false},
                                            {"E.", true},
                                            {"MARIA", true},
                                            {"M.D.", true},
                                            {"B. MD", false},
                                            {"BEATRICE", false},
                                            {"LEE", false},
                                            {"T.J.", false},
                                            {"Dr. med.", true},
                                            {"Ph.D., FACR", true},
                                            {"DPM", true},
                                            {"NP-C", true},
                                            {"RPA-C", true},
                                            {"BDS", true},
                                            {"", true},
                                            {"B", false}}) {
    TStudyPlayer player = Reader("Smith");
    player.MiddleName = middle_name;
    players_.AssignStudiesToPlayer(player, {Uid(1)}, "", "");
    EXPECT_EQ(ListOf("sue").size(), is_sue) << middle_name;
  }
  EXPECT_EQ(players_.GetStudyPlayersForStudyWithUID(Uid(1))[0].MiddleName, "B");
  Execute("UPDATE USERLIST SET MIDDLENAME = 'Bea' WHERE USERNAME = 'sue'");
  Execute("UPDATE USERLIST SET MIDDLENAME = 'Carol' WHERE USERNAME = 'sue'");
  Execute(  // as from a device that goes on with a former name
      "INSERT INTO STUDYPLAYERLIST (INTERNALSTUDYID, PLAYERTYPE, LASTNAME, MIDDLENAME)"
      " VALUES (2, 0, 'SMITH', 'B')");
  EXPECT_THAT(ListOf("sue"), ElementsAre(2));

  Execute("UPDATE USERLIST SET FIRSTNAME = 'Susan' WHERE USERNAME = 'sue'");
  for (const char* const values : {"(1, 1, 'SMITH', 'SUSAN X')", "(3, 0, 'SMITH', 'SUSAN C.')"}) {
    Execute(
        "UPDATE OR INSERT INTO STUDYPLAYERLIST (INTERNALSTUDYID, PLAYERTYPE, LASTNAME, FIRSTNAME)"
        " VALUES " +
        std::string(values));
  }
  EXPECT_EQ(Number("SELECT COUNT(*) FROM STUDYPLAYERLIST WHERE FIRSTNAME > '' AND USERID > 0"), 1);
  EXPECT_THAT(ListOf("sue"), ElementsAre(2, 3));

  AddReader("sam", "Smith");
  Execute("UPDATE USERLIST SET FIRSTNAME = 'Susan D.' WHERE USERNAME = 'sam'");
  Execute(
      "UPDATE STUDYPLAYERLIST SET FIRSTNAME = 'SUSAN D', MIDDLENAME = NULL"
      " WHERE INTERNALSTUDYID = 1 AND PLAYERTYPE = 0");
  EXPECT_THAT(ListOf("sam"), ElementsAre(1)) << "whose account has the initial there, too";
  Execute("UPDATE USERLIST SET FIRSTNAME = 'Susan', MIDDLENAME = 'Dora' WHERE USERNAME = 'sam'");
  Execute(
      "UPDATE STUDYPLAYERLIST SET FIRSTNAME = 'SUSAN', MIDDLENAME = 'D', NAMESUFFIX = 'MD'"
      " WHERE INTERNALSTUDYID = 3");
  EXPECT_THAT(ListOf("sam"), ElementsAre(1, 3)) << "of two with one first name";

  Execute("UPDATE USERLIST SET MIDDLENAME = NULL WHERE USERNAME = 'sam'");
  for (const char* const name : {"SUSAN C", "SUSAN"}) {
    Execute(
        "UPDATE STUDYPLAYERLIST SET FIRSTNAME = :NAME, MIDDLENAME = NULL WHERE INTERNALSTUDYID = 2",
        {{"NAME", name}});
    EXPECT_THAT(ListOf("sue"), ElementsAre(2)) << "whose it was";
  }
  for (const char* const name : {"JANE", "SUSAN"}) {
    Execute("UPDATE STUDYPLAYERLIST SET FIRSTNAME = :NAME WHERE INTERNALSTUDYID = 1",
            {{"NAME", name}});
  }
  EXPECT_THAT(ListOf("sam"), ElementsAre(1, 3)) << "whose whole name it is";

  // Somebody adds the initial since a colleague's exams came, too.
  Execute("UPDATE USERLIST SET FIRSTNAME = 'Susan D.' WHERE USERNAME = 'sam'");
  Execute("UPDATE STUDYPLAYERLIST SET FIRSTNAME = 'SUSAN X' WHERE INTERNALSTUDYID = 1");
  EXPECT_THAT(ListOf("sam"), ElementsAre(3));
}

TEST_F(StudyPlayerServiceTest, PeopleWhoStayAreLeftToDevices) {
  Execute(
      "INSERT INTO STUDYPLAYERLIST (INTERNALSTUDYID, PLAYERTYPE, LASTNAME) VALUES (1, 1, 'Jones')");
  const auto save = [&](const std::string& reader) {
    players_.AssignPlayersToStudy(Reader(reader), Reader("Jones"), {}, {}, {}, {}, Uid(1), nullptr,
                                  "", "");
  };
  const auto corrected = [] {
    return Number("SELECT SUM(PLAYERTYPE + 1) FROM STUDYPLAYERLIST WHERE ISCORRECTED = 'Y'");
  };
  AddReader("anna", "Adler");
  save("Adler");
  EXPECT_EQ(corrected(), 1) << "nobody has corrected the referring physician";

  save("Berg");
  AddReader("ben", "Berg");
  save("Berg");
  EXPECT_THAT(ListOf("ben"), ElementsAre(1)) << "who is a user now";
}

TEST_F(StudyPlayerServiceTest, AStudyThatADeviceTellsOfComesFromTheOnlyPracticeOfItsPhysician) {
  const int grey = AddReader("grey", "Grey");
  for (const auto& [facility, is_referring] : {std::pair(7, "N"), {8, "Y"}, {9, "Y"}}) {
    Insert("FACILITIES", {{"INTERNALFACILITYID", facility},
                          {"FACILITYNAME", std::to_string(facility)},
                          {"REFERRING", is_referring}});
    Insert("USERTOFACILITYMAP", {{"INTERNALUSERID", grey}, {"INTERNALFACILITYID", facility}});
    for (const int type : {0, 1, 5}) {
      Insert("STUDYPLAYERLIST",
             {{"INTERNALSTUDYID", facility - 6}, {"PLAYERTYPE", type}, {"LASTNAME", "GREY"}});
    }
  }
  EXPECT_EQ(Number("SELECT SUM(INTERNALFACILITYID) FROM STUDYPLAYERLIST"), 8 + 8);
  EXPECT_EQ(Number("SELECT REFERRINGFACILITY FROM WORKLISTDISPLAY WHERE INTERNALSTUDYID = 2"), 8);

  const int karev = AddReader("karev", "Karev");
  Insert("USERTOFACILITYMAP", {{"INTERNALUSERID", karev}, {"INTERNALFACILITYID", 9}});
  for (const auto& [name, facility] : {std::pair("KAREV", 9), {"HOUSE", 0}, {"GREY", 0}}) {
    Execute(
        "UPDATE STUDYPLAYERLIST SET LASTNAME = :NAME WHERE INTERNALSTUDYID = 2 AND PLAYERTYPE = 1",
        {{"NAME", name}});
    EXPECT_EQ(Number("SELECT COALESCE(INTERNALFACILITYID, 0) FROM STUDYPLAYERLIST"
                     " WHERE INTERNALSTUDYID = 2 AND PLAYERTYPE = 1"),
              facility)
        << name << " it was, says the device now; Grey works at two";
  }

  Execute("UPDATE USERLIST SET MIDDLENAME = 'A.' WHERE USERNAME = 'karev'");
  for (const auto& [middle_name, facility] : {std::pair("A", 9), {"B", 0}}) {
    Execute(
        "UPDATE STUDYPLAYERLIST SET LASTNAME = 'KAREV', MIDDLENAME = :NAME"
        " WHERE INTERNALSTUDYID = 2 AND PLAYERTYPE = 1",
        {{"NAME", middle_name}});
    EXPECT_EQ(Number("SELECT COALESCE(REFERRINGFACILITY, 0) FROM WORKLISTDISPLAY"
                     " WHERE INTERNALSTUDYID = 2"),
              facility)
        << middle_name;
  }

  TStudyPlayer physician;
  physician.PlayerType = TStudyPlayerType::sptReferringPhysician;
  Execute("UPDATE USERLIST SET NAMEPREFIX = 'Dr.' WHERE USERNAME = 'karev'");
  for (const auto& [name, facility] :
       {std::pair("Karev", 9), {"House", 0}, {"Grey", 0}, {"KAREV", 9}}) {
    physician.LastName = name;
    physician.MiddleName = facility ? "A." : "";
    players_.AssignStudiesToPlayer(physician, {Uid(2)}, "", "");
    EXPECT_EQ(Number("SELECT COALESCE(REFERRINGFACILITY, 0) FROM WORKLISTDISPLAY"
                     " WHERE INTERNALSTUDYID = 2"),
              facility)
        << name << " it was, says the desk";
  }
}

TEST_F(StudyPlayerServiceTest, ListsShowReadersByTheirPresentName) {
  const int anna = AddReader("anna", "Adler");
  EXPECT_TRUE(Assign(anna, 1));
  Execute("UPDATE USERLIST SET LASTNAME = 'Berg' WHERE USERNAME = 'anna'");
  const TStudySearchResponse found =
      CoPatientAndStudyQueryService(LogIn("admin")).GetStudiesForUserMatchingCriteria(Request());
  EXPECT_EQ(found.StudySourceInfoList[0].ReadPhyName, "Berg");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM GET_DICOMNAME_FOR_STUDYPLAYER(1, 0)"
                   " WHERE DICOMNAME = 'Berg'"),
            1);

  Insert(
      "STUDYTRACKERLIST",
      {{"INTERNALSTUDYID", 1}, {"USERID", anna}, {"SESSIONGUID", "{1}"}, {"REASONFORACCESS", 0}});
  const auto status =
      CoRISStudyInfoService(LogIn("admin")).GetStudyReadingPhysicianStatusInfo(Uid(1));
  EXPECT_EQ(status.ReadingPhysicianName, "Berg");
  EXPECT_TRUE(status.CurrentStudyOpenedByReadingPhysician);
}

TEST_F(StudyPlayerServiceTest, AFormerNameLeadsToItsUserUntilAnotherGetsIt) {
  const int anna = AddReader("anna", "Adler");
  EXPECT_TRUE(Assign(anna, 1));
  CoStudyPlayerService own_screen(LogIn("anna"));
  Execute("UPDATE USERLIST SET LASTNAME = 'Berg' WHERE USERNAME = 'anna'");
  // As from a form that was open before, and as from a device.
  players_.AssignPlayersToStudy(Reader("Adler"), {}, {}, {}, {}, {}, Uid(1), nullptr, "", "");
  Execute(
      "INSERT INTO STUDYPLAYERLIST (INTERNALSTUDYID, PLAYERTYPE, LASTNAME) VALUES (2, 0, 'ADLER')");
  EXPECT_THAT(ListOf("anna"), ElementsAre(1, 2));
  own_screen.AssignStudiesToPlayer(Reader("Adler"), {Uid(3)}, "", "");
  EXPECT_THAT(ListOf("anna"), ElementsAre(1, 2, 3));

  Execute("INSERT INTO FORMERPERSONNAMES (USERID) SELECT USERID FROM USERLIST");
  players_.AssignStudiesToPlayer(Reader(""), {Uid(3)}, "", "");
  EXPECT_THAT(ListOf("admin"), IsEmpty()) << "who had no name once, and takes the reader away";

  Execute("UPDATE USERLIST SET LASTNAME = 'Ernst', FIRSTNAME = 'Eva' WHERE USERNAME = 'admin'");
  Execute(
      "INSERT INTO STUDYPLAYERLIST (INTERNALSTUDYID, PLAYERTYPE, LASTNAME) VALUES (2, 3, 'ADMIN')");
  EXPECT_EQ(Number("SELECT COUNT(USERID) FROM STUDYPLAYERLIST WHERE PLAYERTYPE = 3"), 0)
      << "who has only the same login at a device";

  AddReader("ben", "Adler");
  players_.AssignStudiesToPlayer(Reader("Adler"), {Uid(3)}, "", "");
  EXPECT_THAT(ListOf("ben"), ElementsAre(3));
  EXPECT_THAT(ListOf("anna"), ElementsAre(1, 2));
}

TEST_F(StudyPlayerServiceTest, AListFromBeforeAMergeLeadsToTheUserOfToday) {
  const int old = AddReader("old", "Adler"), anna = AddReader("anna", "Berg");
  CoUserUpdateService users(LogIn("admin"));
  users.ScheduleMergeOperation(old, anna);
  users.DoMergeOperation(old, anna, users.GetScheduledUpdateOperations(1)[0].OperationID);

  EXPECT_TRUE(Assign(old, 1));
  EXPECT_THAT(ListOf("anna"), ElementsAre(1));
  for (int time = 0; time < 2; ++time) {
    players_.AddConsultingPhyToStudy(Reader("Adler"), old, Uid(2), nullptr, "", "");
  }
  EXPECT_EQ(Number("SELECT SUM(USERID) FROM STUDYPLAYERLIST WHERE INTERNALSTUDYID = 2"), anna);
}

TEST_F(StudyPlayerServiceTest, TheLatestStudyIsKnownByItsAccessionNumberHoweverThatIsWritten) {
  Execute("UPDATE PATIENTSTUDY SET ACCESSIONNUMBER = 'AC2' WHERE INTERNALSTUDYID <= 2");
  EXPECT_EQ(
      players_.AssignPlayersToStudyByAccession({}, {}, {}, {}, {}, {}, "ac2 ", "city", "", ""),
      Uid(2));
}

TEST_F(StudyPlayerServiceTest, AGroupHasOneReader) {
  Execute(
      "INSERT INTO STUDYGROUP (PRIMARYINTERNALSTUDYID, INTERNALSTUDYID)"
      " SELECT 1, INTERNALSTUDYID FROM PATIENTSTUDY WHERE INTERNALSTUDYID < 3");
  const int anna = AddReader("anna", "Adler"), ben = AddReader("ben", "Berg");
  EXPECT_TRUE(Assign(anna, 2));
  EXPECT_THAT(ListOf("anna"), ::testing::UnorderedElementsAre(1, 2));

  EXPECT_FALSE(Assign(ben, 1, true));
  EXPECT_EQ(holder_, "Adler");
  EXPECT_THAT(ListOf("ben"), IsEmpty());

  TStudyPlayerName other;
  other.Name = Reader("Berg");
  players_.AssignPlayersToStudyEx(other, {}, {}, {}, {}, Uid(1), "", "");
  EXPECT_THAT(ListOf("ben"), ElementsAre(1)) << "only that study";
  players_.AssignPlayersToStudy(Reader("Adler"), {}, {}, {}, {}, {}, Uid(2), nullptr, "", "");
  EXPECT_THAT(ListOf("anna"), ::testing::UnorderedElementsAre(1, 2));
}

TEST_F(StudyPlayerServiceTest, OfManyWhoTakeAFreeStudyAtOnceOneGetsIt) {
  std::latch start(4);
  std::vector<std::thread> readers;
  std::atomic<int> takers = 0;
  std::atomic<int> reader = 0;
  for (const char* name : {"anna", "ben", "cleo", "dan"}) {
    readers.emplace_back([&, id = AddReader(name, name), connection = LogIn(name)] {
      std::string holder;
      start.arrive_and_wait();
      if (CoStudyPlayerService(connection)
              .AssignStudiesToUser(sptReadingPhysician, id, Uid(1), "", "", true, holder)) {
        ++takers;
        reader = id;
      }
    });
  }
  for (std::thread& thread : readers) thread.join();
  EXPECT_EQ(takers, 1);
  EXPECT_EQ(Number("SELECT USERID FROM STUDYPLAYERLIST"), reader);
}

// None waits in vain for another, though they begin at different ends.
TEST_F(StudyPlayerServiceTest, ManyAssignPeopleToTheSameStudiesAtOnce) {
  for (const int study : {1, 2, 3}) {
    Insert("STUDYGROUP", {{"INTERNALSTUDYID", study}, {"PRIMARYINTERNALSTUDYID", 1}});
  }
  const int anna = AddReader("anna", "Adler");
  const ServiceConnection admin = LogIn("admin");
  EXPECT_THAT(AtOnce(6,
                     [&](int i) {
                       CoStudyPlayerService players(Another(admin));
                       const std::string name = std::to_string(i);
                       TStudyPlayer referrer = Reader(name);
                       referrer.PlayerType = sptReferringPhysician;
                       std::string holder;
                       for (int round = 0; round < 5; ++round) {
                         players.AssignStudiesToUser(sptReadingPhysician, anna, Uid(1 + i % 3), "",
                                                     "", false, holder);
                         players.AssignStudiesToPlayer(
                             referrer,
                             i % 2 ? StringArray{Uid(1), Uid(3)} : StringArray{Uid(3), Uid(1)}, "",
                             "");
                         players.AddConsultingPhyToStudy(Reader(name), -1, Uid(2), nullptr, "", "");
                       }
                     }),
              IsEmpty());
  EXPECT_EQ(Number("SELECT COUNT(*) FROM STUDYPLAYERLIST WHERE PLAYERTYPE >= 5"), 6);
  EXPECT_EQ(ListOf("anna").size(), 3);
}

TEST_F(StudyPlayerServiceTest, ANameThatDoesNotFitIsRefusedInTheResult) {
  EXPECT_EQ(
      players_
          .CheckAndAssignStudiesToPlayer(Reader(std::string(65, 'x')), Seen({1}), nullptr, "", "")
          .Status,
      TDBResultStatus::dbrsUnknownDBError);
}

TEST_F(StudyPlayerServiceTest, ConsultingPhysiciansAreAddedAndReplaced) {
  const auto rows = [&](int study) {
    std::string text;
    for (const TStudyPlayer& player : players_.GetStudyPlayersForStudyWithUID(Uid(study))) {
      EXPECT_EQ(player.PlayerType, sptConsultingPhysician);
      text += player.LastName + " ";
    }
    return text;
  };
  players_.AssignConsultingPhyToStudy(
      Of<NameArray>({Reader("House"), {}, Reader("Wilson"), Reader("House")}), Uid(1), nullptr, "",
      "");
  players_.AddConsultingPhyToStudies(Reader("Wilson"), -1, {Uid(1), Uid(2)}, nullptr, "", "");
  players_.AddConsultingPhyToStudy(Reader("Cuddy"), AddReader("c", "Cuddy"), Uid(1), nullptr, "",
                                   "");
  for (const char* again : {"CUDDY", "HOUSE"}) {  // as images write them
    players_.AddConsultingPhyToStudy(Reader(again), -1, Uid(1), nullptr, "", "");
  }
  EXPECT_EQ(rows(1), "House Wilson Cuddy ");
  EXPECT_EQ(rows(2), "Wilson ");

  const int house = AddReader("h", "House");
  players_.AssignConsultingPhyToStudy(Of<NameArray>({Reader("House"), Reader("Wilson")}), Uid(1),
                                      nullptr, "", "");
  players_.UnassignStudiesWithPlayerTypeAndUserID(sptConsultingPhysician, {Uid(1)}, house, "", "");
  players_.AddConsultingPhyToStudy(Reader("House"), house, Uid(1), nullptr, "", "");
  EXPECT_EQ(rows(1), "Wilson House ");
  EXPECT_TRUE(players_.AssignStudyToUser(sptConsultingPhysician, house, Uid(1), "", "", false,
                                         holder_, none_, none_));
  players_.RestoreStudyPlayer(sptConsultingPhysician, {Uid(1)}, "House", "", 45000.5, "", 0);
  EXPECT_EQ(rows(1), "Wilson House ") << "who had been asked already";

  players_.AssignStudiesToConsultingPhysician(
      Of<StudyPlayerArray>({Reader("Chase"), Reader("Foreman"), Reader("Chase")}), {Uid(1), Uid(2)},
      "", "");
  EXPECT_EQ(rows(1) + rows(2), "Chase Foreman Chase Foreman ");
  players_.AssignPlayersToStudy(Reader("Berg"), {}, {}, {}, {}, {}, Uid(1), nullptr, "", "");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM STUDYACCESS WHERE USERNAME = 'admin'"), 9)
      << "the audit tells who has let them see the exams";
}

TEST_F(StudyPlayerServiceTest, UsersTakeStudiesThemselvesButNeedARightToAssignOthers) {
  const int anna = AddReader("anna", "Adler"), ben = AddReader("ben", "Berg");
  players_ = CoStudyPlayerService(LogIn("anna"));
  EXPECT_TRUE(Assign(anna, 1));
  EXPECT_THROW(Assign(ben, 1), EROException);
  EXPECT_THROW(players_.AssignStudiesToPlayer(Reader("Berg"), {Uid(1)}, "", ""), EROException);
  players_.UnassignStudiesWithPlayerType(sptReadingPhysician, {Uid(1)}, "", "");

  Execute("UPDATE ROLELIST SET CANASSIGNREADINGPHYSICIAN = 'Y' WHERE ROLENAME = 'anna'");
  EXPECT_TRUE(Assign(ben, 1));
  Execute("UPDATE ROLELIST SET CANASSIGNREADINGPHYSICIAN = 'N' WHERE ROLENAME = 'anna'");
  EXPECT_THROW(players_.UnassignStudiesWithPlayerType(sptReadingPhysician, {Uid(1)}, "", ""),
               EROException);
  EXPECT_EQ(Number("SELECT USERID FROM STUDYPLAYERLIST"), ben);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM STUDYACCESS WHERE USERNAME = 'anna'"), 3)
      << "the audit has what she did";
}

TEST_F(StudyPlayerServiceTest, AFreeStudyThatOthersCompleteCanBeTakenByWhoeverHasItOpen) {
  const int anna = AddReader("anna", "Adler");
  Execute("UPDATE GROUPLIST SET ACCESSTYPE = 4, STATUSEND = 150 WHERE GROUPNAME = 'anna'");
  players_ = CoStudyPlayerService(LogIn("anna"));
  TStudyTrackerInfo open;
  open.InternalStudyID = 1;
  open.UserID = anna;
  CoPatientStudyTrackerService(LogIn("anna")).AttachStudyTracker(open);
  Execute("UPDATE PATIENTSTUDY SET STATUSORDER = 190");
  EXPECT_TRUE(Assign(anna, 1, true));
  EXPECT_FALSE(Assign(anna, 2, true));
}

// Not even by its accession number, which can be guessed.
TEST_F(StudyPlayerServiceTest, TheRightToAssignPeopleOpensNoOtherStudies) {
  const int anna = AddReader("anna", "Adler");
  players_.AssignStudiesToPlayer(Reader("Adler"), {Uid(1)}, "", "");
  AddPatient("P2");
  AddStudy(4, "P2", {{"ACCESSIONNUMBER", "A4"}});
  Execute("UPDATE GROUPLIST SET ACCESSTYPE = 1 WHERE GROUPNAME = 'anna'");
  Execute("UPDATE ROLELIST SET CANASSIGNSTUDYPLAYERS = 'Y' WHERE ROLENAME = 'anna'");
  players_ = CoStudyPlayerService(LogIn("anna"));
  const TStudyPlayer me = Reader("Adler");
  EXPECT_THROW(
      players_.AssignPlayersToStudyByAccession(me, {}, {}, {}, {}, {}, "A4", "CITY", "", ""),
      EROException);
  EXPECT_THROW(players_.AddConsultingPhyToStudies(me, anna, {Uid(1), Uid(4)}, nullptr, "", ""),
               EROException);
  EXPECT_THROW(players_.AssignStudiesToPlayer(me, {Uid(4)}, "", ""), EROException);
  EXPECT_FALSE(Assign(anna, 4));
  EXPECT_THAT(ListOf("anna"), ElementsAre(1));
  players_.UnassignStudiesWithPlayerType(sptReadingPhysician, {Uid(1)}, "", "");
}

TEST_F(StudyPlayerServiceTest, NobodyTakesAStudyFromItsReaderWithoutARight) {
  const int anna = AddReader("anna", "Adler"), ben = AddReader("ben", "Berg");
  EXPECT_TRUE(Assign(ben, 1));
  players_.AssignConsultingPhyToStudy(Of<NameArray>({Reader("House")}), Uid(1), nullptr, "", "");

  players_ = CoStudyPlayerService(LogIn("anna"));
  const auto mine = [](TStudyPlayerType type) {
    TStudyPlayer player = Reader("Adler");
    player.PlayerType = type;
    return player;
  };
  for (const TStudyPlayerType type :
       {sptReadingPhysician, sptConsultingPhysician, sptAllPhysician}) {
    EXPECT_THROW(
        players_.AssignStudyToUser(type, anna, Uid(1), "", "", false, holder_, none_, none_),
        EROException);
    EXPECT_THROW(players_.UnassignStudiesWithPlayerType(type, {Uid(1)}, "", ""), EROException);
    EXPECT_THROW(players_.AssignStudiesToPlayer(mine(type), {Uid(1)}, "", ""), EROException);
    EXPECT_THROW(players_.CheckAndAssignStudiesToPlayer(mine(type), Seen({1}), nullptr, "", ""),
                 EROException);
  }
  EXPECT_EQ(Number("SELECT COUNT(*) FROM STUDYPLAYERLIST WHERE LASTNAME = 'Adler'"), 0);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM STUDYPLAYERLIST"), 2);

  // One that is free needs no right, and to give back what nobody has changes nothing.
  const TZRVersionUIDList seen = Seen({2});
  players_.UnassignStudiesWithPlayerType(sptReadingPhysician, {Uid(2)}, "", "");
  EXPECT_EQ(Seen({2})[0].Version, seen[0].Version);
  players_.AssignStudiesToPlayer(mine(sptReadingPhysician), {Uid(2)}, "", "");
  EXPECT_THAT(ListOf("anna"), ElementsAre(2));

  Execute("INSERT INTO FACILITIES (INTERNALFACILITYID, FACILITYNAME) VALUES (7, 'EAST')");
  Insert("STUDYPLAYERLIST", {{"INTERNALSTUDYID", 3}, {"PLAYERTYPE", 0}, {"INTERNALFACILITYID", 7}});
  EXPECT_THROW(players_.UnassignStudiesWithPlayerType(sptReadingPhysician, {Uid(3)}, "", ""),
               EROException);
  EXPECT_TRUE(Assign(anna, 3)) << "any reader's there";
  players_.AssignStudiesToPlayer(mine(sptReadingPhysician), {Uid(2), Uid(3)}, "", "");
  EXPECT_EQ(Number("SELECT INTERNALFACILITYID FROM STUDYPLAYERLIST WHERE INTERNALSTUDYID = 3"), 7);

  Execute("DELETE FROM USERLIST WHERE USERID = :ID", {{"ID", ben}});
  Execute("UPDATE PATIENTSTUDY SET STATUSORDER = 200");
  EXPECT_THROW(Assign(anna, 1), EROException) << "has read it";
  Execute("UPDATE PATIENTSTUDY SET STATUSORDER = 120");
  EXPECT_TRUE(Assign(anna, 1)) << "its reader has left";
}

TEST_F(StudyPlayerServiceTest, NobodyTakesAStudyThatAnotherReadsOrHasChanged) {
  const int anna = AddReader("anna", "Adler");
  AddReader("ben", "Berg");
  TStudyTrackerInfo open;
  open.InternalStudyID = 1;
  open.UserID = anna;
  CoPatientStudyTrackerService(LogIn("anna")).AttachStudyTracker(open);

  players_ = CoStudyPlayerService(LogIn("ben"));
  const auto take = [&](const TZRVersionUIDList& seen) {
    return players_.CheckAndAssignStudiesToPlayer(Reader("Berg"), seen, nullptr, "", "").ErrorCode;
  };
  EXPECT_EQ(take(Seen({1, 2})), 37);
  EXPECT_EQ(Number("SELECT SUM(INTERNALSTUDYID) FROM STUDYPLAYERLIST"), 2);
  EXPECT_EQ(take(Seen({2, 99})), 25);
  EXPECT_EQ(take(Seen({2})), 0);
  EXPECT_EQ(CoStudyPlayerService(LogIn("admin"))
                .CheckAndAssignStudiesToPlayer(Reader("Adler"), Seen({1}), nullptr, "", "")
                .ErrorCode,
            0)
      << "who has it open gets it";
  EXPECT_THAT(ListOf("anna"), ElementsAre(1));
  CoStudyPlayerService(LogIn("admin"))
      .UnassignStudiesWithPlayerType(sptReadingPhysician, {Uid(1)}, "", "");

  const TZRVersionUIDList seen = Seen({2});
  Execute("UPDATE PATIENTSTUDY SET PRIORITY = 1, LASTUPDATEUSERSESSIONGUID = 'another'");
  EXPECT_EQ(take(seen), 24);
  Execute("UPDATE PATIENTSTUDY SET PRIORITY = 2, LASTUPDATEUSERSESSIONGUID = 'another'");
  const auto give_back = [&](const TZRVersionUIDList& seen) {
    return players_.CheckAndUnassignStudiesWithPlayerType(sptReadingPhysician, seen, "", "")
        .ErrorCode;
  };
  EXPECT_EQ(give_back(seen), 24);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM STUDYPLAYERLIST"), 1);
  EXPECT_EQ(give_back(Seen({2})), 0);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM STUDYPLAYERLIST"), 0);

  // Both have chosen the same free studies, and the colleague was faster with one of them.
  const TZRVersionUIDList free = Seen({2, 3});
  CoStudyPlayerService(LogIn("anna")).AssignStudiesToPlayer(Reader("Adler"), {Uid(3)}, "", "");
  EXPECT_EQ(take(free), 24);
  EXPECT_THAT(ListOf("ben"), ElementsAre(2));
  EXPECT_THAT(ListOf("anna"), ElementsAre(3));

  const TZRVersionUIDList own = Seen({2});
  Execute("UPDATE PATIENTSTUDY SET STATUSORDER = 120, CHANGEDBYSESSION = 'STATION'");
  EXPECT_EQ(give_back(own), 0) << "more of its images have arrived";

  for (const int study : {1, 2}) {
    Insert("STUDYGROUP", {{"INTERNALSTUDYID", study}, {"PRIMARYINTERNALSTUDYID", 1}});
  }
  EXPECT_EQ(take(Seen({2})), 37) << "it is read together with the one that is open";
  EXPECT_THAT(ListOf("ben"), IsEmpty());
  players_ = CoStudyPlayerService(LogIn("anna"));
  EXPECT_TRUE(Assign(anna, 2));
  EXPECT_TRUE(CoRISStudyInfoService(LogIn("admin"))
                  .GetStudyReadingPhysicianStatusInfo(Uid(2))
                  .CurrentStudyOpenedByReadingPhysician);
}

TEST_F(StudyPlayerServiceTest, APlayerIsRestoredWithTimeAndFacility) {
  const int anna = AddReader("anna", "Adler");
  Execute("INSERT INTO FACILITIES (INTERNALFACILITYID, FACILITYNAME) VALUES (7, 'EAST')");
  Execute("INSERT INTO USERTOFACILITYMAP (INTERNALUSERID, INTERNALFACILITYID) VALUES (:ID, 7)",
          {{"ID", anna}});
  players_.RestoreStudyPlayer(sptReadingPhysician, {Uid(1)}, "Adler", "", 45000.5, "", 0);
  EXPECT_EQ(Number("SELECT INTERNALFACILITYID FROM STUDYPLAYERLIST"), 7);
  EXPECT_EQ(Number("SELECT EXTRACT(HOUR FROM ASSIGNEDTIME) FROM STUDYPLAYERLIST"), 12);
  players_.RestoreStudyPlayer(sptReadingPhysician, {Uid(1)}, "Stranger", "", 45000.5, "", 0);
  EXPECT_EQ(Number("SELECT COUNT(INTERNALFACILITYID) FROM STUDYPLAYERLIST"), 0) << "Adler's";
  players_.RestoreStudyPlayer(sptReadingPhysician, {Uid(1)}, "", "", 45000.5, "", 7);
  EXPECT_EQ(Number("SELECT INTERNALFACILITYID FROM STUDYPLAYERLIST WHERE LASTNAME IS NULL"), 7)
      << "anybody's there before";
  players_.RestoreStudyPlayer(sptReadingPhysician, {Uid(1)}, "", "", 45000.5, "", 0);
  players_.RestoreStudyPlayer(sptPerformingPhysician, {Uid(2)}, "Adler", "", 45000.5, "", 0);
  EXPECT_EQ(Number("SELECT SUM(INTERNALFACILITYID) FROM STUDYPLAYERLIST"), 7);
  players_.AddConsultingPhyToStudy(Reader("Berg"), -1, Uid(2), nullptr, "", "");
  players_.RestoreStudyPlayer(sptConsultingPhysician, {Uid(2)}, "", "", 0, "", 0);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM STUDYPLAYERLIST WHERE PLAYERTYPE >= 5"), 0)
      << "nobody was there before";
  for (const int study : {1, 3}) {
    Insert("STUDYGROUP", {{"INTERNALSTUDYID", study}, {"PRIMARYINTERNALSTUDYID", 1}});
  }
  players_.AssignStudiesToPlayer(Reader("Berg"), {Uid(1)}, "", "");
  players_.RestoreStudyPlayer(sptReadingPhysician, {Uid(1)}, "Adler", "", 45000.5, "", 0);
  EXPECT_THROW(players_.AssignStudiesToPlayer(Reader("SYSTEM"), {Uid(1)}, "", ""),
               EStudyPlayerService);
  EXPECT_THAT(ListOf("anna"), ElementsAre(1, 3)) << "grouped studies share their reader";
}

}  // namespace
}  // namespace station
