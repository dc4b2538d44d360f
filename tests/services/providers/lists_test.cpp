// All lists that provider services publish: each can be read and written, and is closed to whom it
// isn't meant for.

#include <gmock/gmock.h>

#include <map>
#include <set>

#include "data/access/client_dataset.h"
#include "data/access/datasnap_connection.h"
#include "host/server_connection.h"
#include "platform/rpc/operation.h"
#include "tests/services/service_test.h"

namespace station {
namespace {

using testing::AnyOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pair;

struct PublishedList {
  std::string service;
  std::string name;

  std::string FullName() const { return service + "." + name; }
};

std::vector<PublishedList> PublishedLists(const ServiceConnection& front_end) {
  std::vector<PublishedList> lists;
  for (const std::string& service : RegisteredServices()) {
    if (!FindServiceType(service)->Find("AS_GetProviderNames")) continue;
    for (const std::string& name :
         RemoteProviders(front_end, service).DirectAS_GetProviderNames()) {
      lists.push_back({service, name});
    }
  }
  return lists;
}

// Why the call was refused; empty when it wasn't.
template <class F>
std::string Refusal(F&& call) {
  try {
    call();
    return {};
  } catch (const std::exception& refusal) {
    return refusal.what();
  }
}

class ProviderListsTest : public ServiceTest {
 protected:
  static RowSet Read(const ServiceConnection& front_end, const PublishedList& list,
                     std::vector<DbParam> params = {}) {
    RecordsRequest request{.ProviderName = list.name, .Params = std::move(params)};
    return RemoteProviders(front_end, list.service)
        .DirectGetDataSetsRecords({request})
        .front()
        .Records;
  }
  // As the station itself reads it, which also learns which tables the columns are from.
  static RowColumns Columns(const PublishedList& list) {
    const RecordsRequest request{.ProviderName = list.name, .Count = 0};
    return *TZRDataSnapConnection(ServerConnection(), list.service)
                .Call("GetDataSetsRecords", [&](IZRInternalDataSnapModule& service) {
                  return service.DirectGetDataSetsRecords({request}).front().Records.columns;
                });
  }
  static bool IsTable(const std::string& name) {
    return Number("SELECT COUNT(*) FROM RDB$RELATIONS WHERE RDB$RELATION_NAME = '" + name + "'") >
           0;
  }
  static std::vector<std::string> Texts(const RowSet& rows, std::string_view column) {
    std::vector<std::string> texts;
    for (const DataRow& row : rows.rows) texts.push_back(row.AsString(column));
    return texts;
  }
};

// Tables whose rows belong to patients, stations or sessions.
const std::set<std::string> kNotForEverybody{
    "PATIENTMODULE", "PATIENTSTUDY", "GENERALSERIES", "SERIESOBJECTS",     "FINDSTUDY",
    "SESSIONS",      "REQUESTLIST",  "RECEIVELIST",   "TRANSMITSTUDYLIST", "FINDWORKLIST",
    "SYSTEMLOG",     "PUSHQUEUE",    "PRINTLIST",     "STUDYMATCHESMAP",   "STUDYMATCHJOBS"};

// Which may be read by who knows the study, or sees its patient.
const std::set<std::string> kOpenToWhoKnowsTheStudy{
    "QuennicProviderService.GetAccessionNumberProvider",
    "ZRDicomViewerDBProviderService.PatientStudiesProvider",
    "ZRDicomViewerDBProviderService.LinkedPatientStudiesProvider",
    "ZRDicomViewerDBProviderService.StudySeriesProvider",
    "ZRDicomViewerDBProviderService.StudyObjectsProvider",
    "ZRDicomViewerDBProviderService.SRObjectsProvider"};

TEST_F(ProviderListsTest, EachIsReadAndWrittenAndRefusesWhomItShould) {
  AddUser("smith");
  const ServiceConnection user = LogIn("smith");
  const ServiceConnection admin = LogIn("admin");
  std::set<std::string> open_to_users;
  std::map<std::string, std::string> only_read;
  for (const PublishedList& list : PublishedLists(admin)) {
    SCOPED_TRACE(list.FullName());
    RemoteProviders as_user(user, list.service);
    RemoteProviders as_admin(admin, list.service);

    // Reading a list that runs a procedure needs what running it does.
    const std::string refusal = Refusal([&] { as_user.DirectAS_Execute(list.name, {}, {}); });
    if (refusal.find("needs the right") == std::string::npos) open_to_users.insert(list.name);

    RowSet rows;
    const std::string failure = Refusal([&] { rows = Read(admin, list); });
    // What runs only with values.
    EXPECT_THAT(failure, AnyOf("", HasSubstr("*** null ***"), HasSubstr("has to be filled in")));
    if (!failure.empty()) continue;
    const RowColumns columns = Columns(list);
    const bool is_personal = std::ranges::any_of(
        columns, [](const DbColumn& column) { return kNotForEverybody.contains(column.table); });
    if (is_personal && !kOpenToWhoKnowsTheStudy.contains(list.FullName())) {
      EXPECT_THAT(Refusal([&] { Read(user, list); }), HasSubstr("needs the right"));
    }

    // A row that isn't there is deleted without complaint, if the statement fits the table.
    if (columns.empty() || !IsTable(columns.front().table)) continue;
    rows.rows.assign(1, DataRow(rows.columns, std::vector<DbValue>(rows.columns->size())));
    rows.rows.front().Delete();
    const std::string refused = Refusal([&] {
      const RowSet written = as_admin.DirectAS_ApplyUpdates(list.name, rows, -1);
      if (!written.refusals.empty()) throw std::runtime_error(written.refusals[0].message);
    });
    if (!refused.empty()) only_read[list.name] = refused;
  }
  EXPECT_THAT(open_to_users,
              ElementsAre("CurrentStatusNameProvider", "CurrentStatusValueProvider",
                          "Gen_ConfigDisplayIDProvider", "Gen_HPDisplayIDProvider",
                          "Gen_HPIDProvider", "Gen_HPSeriesIDProvider", "Gen_HPSeriesSetIDProvider",
                          "GetServiceIDProvider", "GetServiceNameProvider", "GetStatusNameProvider",
                          "GetStatusValueProvider", "ShortcutExistsProvider"));
  EXPECT_THAT(only_read,
              ElementsAre(Pair("LoginUserProvider", "Deletes are not allowed"),
                          Pair("OldConflictingPatientProvider", HasSubstr("can't be told apart")),
                          Pair("PrintListProvider", "Deletes are not allowed")));
}

TEST_F(ProviderListsTest, OnlyAdministratorsReadWhatBelongsToOthers) {
  AddUser("smith");
  Execute("INSERT INTO CONFIG (USERNAME, ITEM, STRVALUE) VALUES ('smith', 'Color', 'red')");
  Execute("INSERT INTO CONFIG (USERNAME, ITEM, STRVALUE) VALUES ('admin', 'Color', 'blue')");
  const PublishedList settings{"AdminProviderService", "ConfigUserProvider"};
  const ServiceConnection smith = LogIn("smith");
  for (const char* parameter : {"USERNAME", "username"}) {
    EXPECT_THAT(Texts(Read(smith, settings, {{parameter, "admin"}}), "STRVALUE"),
                ElementsAre("red"));
  }
  EXPECT_THAT(Texts(Read(LogIn("admin"), settings, {{"USERNAME", "smith"}}), "STRVALUE"),
              ElementsAre("red"));
}

// As everywhere else in the station.
TEST_F(ProviderListsTest, UsersHaveTheNameThatTheyBearToday) {
  const int smith = AddUser("smith");
  for (const char* sql :
       {"INSERT INTO PATIENTMODULE (PATIENTID, INTERNALPATIENTID) VALUES ('P1', 1)",
        "INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID, INTERNALSTUDYID, INTERNALPATIENTID)"
        " VALUES ('1.2', 1, 1)"}) {
    Execute(sql);
  }
  for (const int type : {0, 5}) {
    Execute(
        "INSERT INTO STUDYPLAYERLIST (INTERNALSTUDYID, PLAYERTYPE, USERID) VALUES (1, :TYPE, :ID)",
        {{"TYPE", type}, {"ID", smith}});
  }
  Execute("UPDATE USERLIST SET LASTNAME = 'Miller' WHERE USERID = :ID", {{"ID", smith}});
  const ServiceConnection admin = LogIn("admin");
  const std::vector<DbParam> patient{{"PATIENTID", "P1"}, {"ISSUEROFPATIENTID", "UNKNOWN"}};
  const std::string viewer = "ZRDicomViewerDBProviderService";
  for (const auto& [list, column] :
       {std::pair(PublishedList{"SearchProviderService", "StudyListProvider"}, "READPHYFNAME"),
        std::pair(PublishedList{viewer, "PatientStudiesProvider"}, "READPHYFNAME"),
        std::pair(PublishedList{viewer, "ConsultingPhysProvider"}, "LASTNAME")}) {
    EXPECT_THAT(Texts(Read(admin, list, patient), column), ElementsAre("Miller")) << list.name;
  }

  RowSet consulting = Read(admin, {viewer, "ConsultingPhysProvider"}, patient);
  consulting.rows.at(0).Delete();
  for (int times = 0; times < 2; ++times) {
    RemoteProviders(admin, viewer)
        .DirectAS_ApplyUpdates("ConsultingPhysProvider", consulting, /*max_errors=*/-1);
    EXPECT_EQ(Number("SELECT SUM(PLAYERTYPE + 1) FROM STUDYPLAYERLIST"), 1) << "the reader stays";
  }
}

TEST_F(ProviderListsTest, UsersLearnWhoWasConsultedAboutTheirPatientThoughAnotherOneHasTheID) {
  const int smith = AddUser("smith");
  Execute("UPDATE GROUPLIST SET ACCESSTYPE = 1 WHERE GROUPNAME = 'smith'");
  for (const std::string number : {"1", "2"}) {
    Execute(
        "INSERT INTO PATIENTMODULE (PATIENTID, ISSUEROFPATIENTID, INTERNALPATIENTID)"
        " VALUES ('P1', 'CITY" +
        number + "', " + number + ")");
    Execute(
        "INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID, INTERNALSTUDYID, INTERNALPATIENTID)"
        " VALUES ('1." +
        number + "', " + number + ", " + number + ")");
    Execute(
        "INSERT INTO STUDYPLAYERLIST (INTERNALSTUDYID, PLAYERTYPE, LASTNAME)"
        " VALUES (" +
        number + ", 5, 'Miller " + number + "')");
  }
  Execute("INSERT INTO STUDYPLAYERLIST (INTERNALSTUDYID, PLAYERTYPE, USERID) VALUES (1, 0, :ID)",
          {{"ID", smith}});
  EXPECT_THAT(
      Texts(Read(LogIn("smith"), {"ZRDicomViewerDBProviderService", "ConsultingPhysProvider"},
                 {{"PATIENTID", "P1"}}),
            "LASTNAME"),
      ElementsAre("Miller 1"));
}

TEST_F(ProviderListsTest, UsersPrintImagesOfPatientsWhomTheySee) {
  const int smith = AddUser("smith");
  for (const char* sql :
       {"UPDATE GROUPLIST SET ACCESSTYPE = 1 WHERE GROUPNAME = 'smith'",
        "UPDATE ROLELIST SET CANDICOMPRINT = 'Y' WHERE ROLENAME = 'smith'",
        "INSERT INTO PATIENTMODULE (PATIENTID, INTERNALPATIENTID) VALUES ('P1', 1)",
        "INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID, INTERNALSTUDYID, INTERNALPATIENTID)"
        " VALUES ('1.2', 1, 1)",
        "INSERT INTO GENERALSERIES (SERIESINSTANCEUID, STUDYINSTANCEUID) VALUES ('1.2.1', '1.2')",
        "INSERT INTO SERIESOBJECTS (SOPINSTANCEUID, SERIESINSTANCEUID) VALUES"
        " ('1.2.1.1', '1.2.1')"}) {
    Execute(sql);
  }
  const PublishedList pages{"PrintServiceProviderService", "PrintDetailProvider"};
  const ServiceConnection front_end = LogIn("smith");
  RowSet rows = Read(front_end, pages);
  const auto print = [&](const char* column) {
    rows.rows.assign(1, DataRow(rows.columns));
    DataRow& row = rows.rows.front();
    row.Set("PRINTJOBID", 1);
    row.Set(column, "1.2.1.1");
    const RowSet written =
        RemoteProviders(front_end, pages.service).DirectAS_ApplyUpdates(pages.name, rows, -1);
    return written.refusals.empty() ? std::string() : written.refusals[0].message;
  };
  for (const char* column : {"SOPINSTANCEUID", "FRAMEOFREFERENCEUID"}) {
    EXPECT_THAT(print(column), HasSubstr("may not see the patient"));
  }
  Execute("INSERT INTO STUDYPLAYERLIST (INTERNALSTUDYID, PLAYERTYPE, USERID) VALUES (1, 0, :ID)",
          {{"ID", smith}});
  EXPECT_EQ(print("SOPINSTANCEUID"), "");
  rows.columns =
      std::make_shared<const RowColumns>(rows.columns->begin(), rows.columns->begin() + 4);
  EXPECT_EQ(print("SOPINSTANCEUID"), "") << "the key is enough";
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PRINTLIST"), 2);
}

TEST_F(ProviderListsTest, UsersChangeTheirOwnFilms) {
  AddUser("smith");
  AddUser("jones");
  Execute("UPDATE ROLELIST SET CANDICOMPRINT = 'Y' WHERE ROLENAME = 'smith'");
  Execute("INSERT INTO PRINTQUEUE (PRINTJOBID, USERNAME) VALUES (1, 'jones')");
  Execute("INSERT INTO PRINTLIST (PRINTJOBID, SOPINSTANCEUID) VALUES (1, '1.2')");
  const ServiceConnection smith = LogIn("smith");
  const std::string service = "PrintServiceProviderService";
  const auto remove = [&](const char* list) {
    RowSet rows = Read(smith, {service, list});
    for (DataRow& row : rows.rows) row.Delete();
    return RemoteProviders(smith, service).DirectAS_ApplyUpdates(list, rows, -1).refusals.size();
  };
  EXPECT_EQ(remove("PrintDetailProvider"), 1);
  EXPECT_EQ(remove("PrintQueueProvider"), 1);
  Execute("UPDATE PRINTQUEUE SET USERNAME = 'smith'");
  EXPECT_EQ(remove("PrintDetailProvider"), 0);
  EXPECT_EQ(remove("PrintQueueProvider"), 0);

  // The log of prints tells whose they are.
  TZRCDSModule module(smith, service);
  TZRClientDataSet films(&module, "PrintQueueProvider");
  films.Open();
  films.Append();
  films.Set("PRINTJOBID", 2);
  films.Set("USERNAME", "jones");
  EXPECT_EQ(films.ApplyUpdates(), 0);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PRINTQUEUE WHERE USERNAME = 'smith'"), 1);
}

// Those of a role that searches other stations: the program that fetches is an administrator.
TEST_F(ProviderListsTest, UsersFetchWhatTheyHaveFoundAtOtherStations) {
  AddUser("smith");
  AddUser("jones");
  Execute("INSERT INTO SERVICELIST (SERVICEID, SERVICENAME) VALUES (7, 'Archive')");
  Execute(
      "INSERT INTO REQUESTLIST (SERVICEID, STUDYINSTANCEUID, STATUS, PRIORITY, USERNAME)"
      " VALUES (7, '1.1', 0, 20, 'jones')");
  const ServiceConnection smith = LogIn("smith");
  TZRCDSModule module(smith, "QueryServiceProviderService");
  TZRClientDataSet requests(&module, "RequestProvider");
  EXPECT_ANY_THROW(requests.Open({{"STUDYINSTANCEUID", "1.1"}, {"SERVICEID", 7}}));
  Execute("UPDATE ROLELIST SET CANREMOTESEARCH = 'Y' WHERE ROLENAME = 'smith'");

  requests.Open({{"STUDYINSTANCEUID", "1.1"}, {"SERVICEID", 7}});
  requests.Delete();
  EXPECT_EQ(requests.ApplyUpdates(), 1) << "it is for jones";
  requests.Open({{"STUDYINSTANCEUID", "1.2"}, {"SERVICEID", 7}});
  requests.Append();
  requests.Set("STUDYINSTANCEUID", "1.2");
  requests.Set("SERVICEID", 7);
  requests.Set("PRIORITY", 20);
  requests.Set("USERNAME", "jones");
  EXPECT_EQ(requests.ApplyUpdates(), 0);
  RemoteProviders(smith, "QueryServiceProviderService")
      .DirectAS_Execute("SetRequestedStudyToOpenProvider", "",
                        {{"SERVICEID", 7}, {"STUDYINSTANCEUID", "1.2"}, {"USERNAME", "jones"}});
  EXPECT_EQ(Number("SELECT PRIORITY FROM REQUESTLIST WHERE USERNAME = 'smith'"), 0);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM REQUESTLIST"), 2);
}

// A list may have been read before somebody else gave the exam away.
TEST_F(ProviderListsTest, StudiesLeaveTheirFormerPatientOnceWhicheverListGivesThemAway) {
  const ServiceConnection admin = LogIn("admin");
  for (const char* sql :
       {"INSERT INTO PATIENTMODULE (PATIENTID, ISSUEROFPATIENTID, INTERNALPATIENTID)"
        " VALUES ('P1', 'CITY', 1)",
        "INSERT INTO PATIENTMODULE (PATIENTID, ISSUEROFPATIENTID, INTERNALPATIENTID)"
        " VALUES ('P2', 'CITY', 2)",
        "INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID, INTERNALSTUDYID, INTERNALPATIENTID)"
        " VALUES ('1.2', 1, 1)"}) {
    Execute(sql);
  }
  for (const PublishedList& list : {PublishedList{"AdminProviderService", "StudyListQueryProvider"},
                                    PublishedList{"SearchProviderService", "StudyListProvider"},
                                    PublishedList{"DicomDBProviderService", "StudyProvider"}}) {
    SCOPED_TRACE(list.FullName());
    const auto save = [&](RowSet rows, const char* column, const char* value) {
      rows.rows.at(0).Set(column, value);
      rows = RemoteProviders(admin, list.service).DirectAS_ApplyUpdates(list.name, rows, -1);
      return rows.refusals.empty() ? std::string() : rows.refusals[0].message;
    };
    Execute("UPDATE PATIENTSTUDY SET INTERNALPATIENTID = 1");
    const RowSet old = Read(admin, list);
    EXPECT_THAT(save(old, "PATIENTID", "stranger"), HasSubstr("patient isn't recorded"));
    Execute("UPDATE PATIENTSTUDY SET INTERNALPATIENTID = 2");
    Execute("UPDATE PATIENTSTUDY SET POSTEDCHARGE = 'Y'");
    save(old, "STUDYDESCRIPTION", list.name.c_str());
    EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY WHERE POSTEDCHARGE = 'Y'"), 1);
    EXPECT_EQ(save(Read(admin, list), "PATIENTID", "P1"), "");
    EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY WHERE POSTEDCHARGE = 'Y'"), 0);
  }
}

TEST_F(ProviderListsTest, AnOldListOfPatientsOverwritesNothingThatOthersHaveCorrected) {
  Execute(
      "INSERT INTO PATIENTMODULE (PATIENTID, BIRTHDATE, NOTES) VALUES ('P1', '1960-01-31', 'N')");
  const ServiceConnection admin = LogIn("admin");
  for (const PublishedList& list :
       {PublishedList{"PatientProviderService", "PatientProvider"},
        PublishedList{"DicomMoveProviderService", "MovePatientProvider"}}) {
    const auto refusals = [&](RowSet rows, const char* name) {
      rows.rows.at(0).Set("FAMILYNAME", name);
      return RemoteProviders(admin, list.service)
          .DirectAS_ApplyUpdates(list.name, rows, -1)
          .refusals.size();
    };
    const RowSet old = Read(admin, list);
    Execute("UPDATE PATIENTMODULE SET FAMILYNAME = 'CORRECTED'");
    EXPECT_EQ(refusals(old, "OLD"), 1) << list.name;
    EXPECT_EQ(refusals(Read(admin, list), "NEW"), 0) << list.name;
    EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTMODULE WHERE FAMILYNAME = 'NEW'"), 1);
  }
}

TEST_F(ProviderListsTest, AnOldListOfGroupsWidensNothingThatOthersHaveLimited) {
  const ServiceConnection admin = LogIn("admin");
  const std::vector<DbParam> own{{"USERNAME", "admin"}};
  for (const char* const name : {"GroupListProvider", "GroupListDisplayProvider"}) {
    const PublishedList list{"AdminProviderService", name};
    const auto refusals = [&](RowSet groups, int end) {
      groups.rows.at(0).Set("STATUSEND", end);
      return RemoteProviders(admin, list.service)
          .DirectAS_ApplyUpdates(list.name, groups, -1)
          .refusals.size();
    };
    const RowSet old = Read(admin, list, own);
    Execute("UPDATE GROUPLIST SET STATUSEND = 10");
    EXPECT_EQ(refusals(old, 20), 1) << name;
    EXPECT_EQ(refusals(Read(admin, list, own), 30), 0) << name;
    EXPECT_EQ(Number("SELECT COUNT(*) FROM GROUPLIST WHERE STATUSEND = 30"), 1) << name;
  }
}

// A patient who was merged has the conflicts of both.
TEST_F(ProviderListsTest, ADecisionAboutAPatientEndsAllOfTheConflicts) {
  Execute("INSERT INTO PATIENTMODULE (PATIENTID, ISSUEROFPATIENTID) VALUES ('P1', 'CITY')");
  const ServiceConnection admin = LogIn("admin");
  for (const PublishedList& list :
       {PublishedList{"ConflictProviderService", "ConflictingPatientProvider"},
        PublishedList{"DBUpdateProviderService", "ConflictPatientProvider"}}) {
    for (const char* other : {"P2", "P3"}) {
      Execute(
          "INSERT INTO CONFLICTTABLE (NEWPATIENTID, NEWISSUEROFPATIENTID, CONFLICTINGPATIENTID)"
          " VALUES ('P1', 'CITY', :OTHER)",
          {{"OTHER", other}});
    }
    RowSet conflicts = Read(admin, list);
    ASSERT_EQ(conflicts.rows.size(), 2) << list.name;
    for (DataRow& row : conflicts.rows) row.Delete();
    EXPECT_TRUE(RemoteProviders(admin, list.service)
                    .DirectAS_ApplyUpdates(list.name, conflicts, 0)
                    .refusals.empty());
    EXPECT_EQ(Number("SELECT COUNT(*) FROM CONFLICTTABLE"), 0);
  }
}

TEST_F(ProviderListsTest, SecretsStayInTheDatabaseAndSurviveEdits) {
  const ServiceConnection admin = LogIn("admin");
  Execute("INSERT INTO SERVICELIST (SERVICENAME, CLIENTSECRET) VALUES ('CT', 'sesame')");
  const PublishedList stations{"DicomServiceProviderService", "ServiceListProvider"};
  RowSet rows = Read(admin, stations);
  EXPECT_THAT(Texts(rows, "CLIENTSECRET"), ElementsAre(""));

  rows.rows.front().Set("AETITLE", "SCANNER");
  RemoteProviders lists(admin, stations.service);
  rows = lists.DirectAS_ApplyUpdates(stations.name, rows, 0);
  EXPECT_THAT(Texts(rows, "CLIENTSECRET"), ElementsAre(""));
  EXPECT_EQ(Number("SELECT COUNT(*) FROM SERVICELIST WHERE CLIENTSECRET = 'sesame'"
                   " AND AETITLE = 'SCANNER'"),
            1);
}

TEST_F(ProviderListsTest, SecretsLeaveNeitherWithThePlaceInAListNorAsOutputs) {
  AddUser("smith");
  const ServiceConnection user = LogIn("smith");
  const ServiceConnection admin = LogIn("admin");
  Execute("INSERT INTO SERVICELIST (SERVICENAME, CLIENTSECRET) VALUES ('CT', 'SESAME')");
  const auto place = [&](const char* field) {
    return Refusal([&] {
      RemoteProviders(user, "DicomServiceProviderService")
          .DirectGetDataSetsRecords({{.ProviderName = "ServiceListProvider",
                                      .Count = 0,
                                      .OwnerData = {.Position = PacketPosition{{field}, {}}}}});
    });
  };
  EXPECT_EQ(place("SERVICENAME"), "");
  EXPECT_THAT(place("ClientSecret"), testing::HasSubstr("secret"));

  const auto outputs = RemoteProviders(admin, "AdminProviderService")
                           .DirectAS_Execute("UserListProvider", "", {{"USERNAME", "admin"}});
  const auto password = std::ranges::find(outputs, "USERPASSWORD", &DbParam::name);
  ASSERT_NE(password, outputs.end());
  EXPECT_TRUE(password->value.IsNull());
}

// Neither in the lists of set-up screens nor in any other.
TEST_F(ProviderListsTest, HashesAndSessionsReachNobodyAndKeysOnlyAdministrators) {
  AddUser("smith");
  const ServiceConnection user = LogIn("smith");
  const ServiceConnection admin = LogIn("admin");
  for (const char* sql :
       {"INSERT INTO SERVICELIST (SERVICENAME, CLIENTSECRET) VALUES ('CT', 'SESAME')",
        "INSERT INTO CLIENTMACHINELIST (CLIENTMACHINENAME, CLIENTKEY) VALUES ('PC', 'SESAME')",
        "INSERT INTO CONFIG (USERNAME, ITEM, STRVALUE)"
        " VALUES ('SYSTEM', 'SmtpClient Password', 'SESAME')",
        "UPDATE USERLIST SET USERPASSWORD = 'HASH', ACCOUNTNOTE = 'HASH'"}) {
    Execute(sql);
  }
  const auto shows = [&](const ServiceConnection& reader, const PublishedList& list,
                         const DbValue& secret) {
    RowSet rows;
    Refusal([&] { rows = Read(reader, list, {{"USERNAME", "SYSTEM"}}); });
    return std::ranges::any_of(rows.rows, [&](const DataRow& row) {
      for (std::size_t i = 0; i < rows.columns->size(); ++i) {
        if (row[i].Get() == secret.Get()) return true;
      }
      return false;
    });
  };
  std::vector<std::string> with_keys;
  for (const PublishedList& list : PublishedLists(admin)) {
    SCOPED_TRACE(list.FullName());
    EXPECT_FALSE(shows(admin, list, "HASH"));
    EXPECT_FALSE(shows(user, list, "SESAME"));
    if (shows(admin, list, "SESAME")) with_keys.push_back(list.FullName());
  }
  EXPECT_THAT(with_keys, ElementsAre("AdminProviderService.ConfigUserProvider",
                                     "CacheDistributionProviderService.ClientMachineListProvider"));
}

}  // namespace
}  // namespace station
