// Client datasets and a provider service, within the process and over messages.

#include <gtest/gtest.h>

#include "contract/login.h"
#include "data/access/client_dataset.h"
#include "data/access/datasnap_module.h"
#include "data/access/post_checks.h"
#include "data/access/row_set_codec.h"
#include "database/connection/pools.h"
#include "foundation/dates.h"
#include "host/server_connection.h"
#include "host/services/registration.h"
#include "tests/host/station_test.h"

namespace station {
namespace {

// Tests count on this order: after AddPalette the rows come with gray values 0, 1, 2 and so on,
// and Next walks them upwards. A changed gray value doesn't move a row within the dataset; its new
// place shows when it is fetched again.
constexpr const char* kPalettes = "SELECT * FROM COLORPALETTE ORDER BY GRAYVALUE";

// Overwritten at each try of a row by the Rules provider, so it ends up as the number of tries
// that the last row took. The lambdas in kProviders capture nothing, hence a variable outside
// them.
int rules_attempts = 0;

// Several entries share one query, so that they differ only in their key and their rules. Without
// a key, a row is found by its old values. Where client_sql isn't set, as for Mappings, callers
// can't bring a query of their own.
const std::vector<ProviderDefinition> kProviders{
    {.name = "Palettes", .sql = kPalettes, .key = {"COLORPALETTEID"}, .client_sql = true},
    {.name = "Unkeyed", .sql = kPalettes},
    {.name = "OneGray", .sql = "SELECT * FROM COLORPALETTE WHERE GRAYVALUE = :GRAY"},
    {.name = "Joined",
     .sql = "SELECT M.NAME, P.COLORPALETTEID, P.PALETTEID, P.GRAYVALUE, P.RED, P.RED AS REDDISH,"
            " P.RED + P.GREEN AS BRIGHTNESS"
            " FROM COLORPALETTE P LEFT JOIN COLORMAPPING M ON M.PALETTEID = P.PALETTEID",
     .table = "COLORPALETTE",
     .key = {"COLORPALETTEID"}},
    {.name = "Fixed",
     .sql = kPalettes,
     .key = {"COLORPALETTEID"},
     .inserts = false,
     .edits = false,
     .deletes = false},
    {.name = "Closed",
     .sql = kPalettes,
     .key = {"COLORPALETTEID"},
     .before_apply_updates = [](DbClient&) { throw std::runtime_error("Not today"); }},
    {.name = "NewID", .sql = "GEN_PALETTEID"},
    {.name = "Mappings", .sql = "SELECT * FROM COLORMAPPING ORDER BY NAME", .key = {"PALETTEID"}},
    // Every mapping leaves a trace, and a name that is taken gets a number.
    {.name = "Rules",
     .sql = "SELECT * FROM COLORMAPPING",
     .key = {"PALETTEID"},
     .before_update_record =
         [](RecordUpdate& update) {
           // The attempts count from 0: the first try stores 1, the retry under another name
           // stores 2.
           rules_attempts = update.attempt + 1;
           // The trace is written through the connection of the update itself, so a failed try
           // takes it back along with the row. Over a connection of its own it would stay, and the
           // test would find "Hot" beside "Hot2".
           DbStatement(&update.db, "INSERT INTO CONNECTIONPATHS VALUES (:NAME)")
               .Execute({{"NAME", update.row.AsString("NAME")}});
           // False leaves the row itself to the provider, which still has to insert it; only the
           // trace is written here.
           return false;
         },
     .on_update_error =
         [](RecordUpdate& update, const std::exception& failure) {
           const auto* refusal = dynamic_cast<const FirebirdError*>(&failure);
           // Another name helps only against a taken one. The pointer is null for failures that
           // don't come from the database, so it is tested before the code is read.
           if (!refusal || refusal->Code() != firebird_status::kUniqueKey) {
             return UpdateResponse::Skip;
           }
           // "Hot" becomes "Hot2"; if that were taken too, the next name would be "Hot22". Apply
           // starts the row over with the changed value, and before_update_record runs again for
           // it.
           update.row.Set("NAME", update.row.AsString("NAME") + "2");
           return UpdateResponse::Apply;
         }},
    {.name = "Strict", .sql = kPalettes, .key = {"COLORPALETTEID"}, .refuse_stale = true},
    // Marks what it reads and what it keeps; what others change meanwhile is merged.
    {.name = "Merging",
     .sql = kPalettes,
     .key = {"COLORPALETTEID"},
     .refuse_stale = true,
     .before_get_records =
         [](DbClient& db, RecordsRequest& request) {
           // A request without owner data has no Values[0] to read, and leaves no trace.
           if (request.OwnerData.Values.empty()) return;
           DbStatement(&db, "INSERT INTO CONNECTIONPATHS VALUES (:NAME)")
               .Execute({{"NAME", request.OwnerData.Values[0]}});
         },
     .on_get_data = [](DbClient&, const RecordsRequest&,
                       RowSet& records) { records.rows.front().Set("BLUE", 77); },
     .on_update_error =
         [](RecordUpdate& update, const std::exception&) {
           // The first refusal takes over what others have changed and tries again. If that is
           // refused too, the row is given up, which ends the tries; it still counts as an error
           // for ApplyUpdates.
           return update.attempt == 0 ? UpdateResponse::Merge : UpdateResponse::Ignore;
         }},
};

class TTestProviders : public TZRADODataSnapModule {
 public:
  TTestProviders() { Publish(kProviders); }
};

// This has to be the name that the fixture gives its module, since the datasets find the service
// by it.
const ServiceRegistration<TTestProviders> registration{"ZRDataSnapModule"};

enum class Road { Direct, Messages };

// Each TEST_P runs once for each road, and both have to give the same rows, counts and messages. A
// typical test fills the tables with AddPalette or Execute, works on the datasets of the module,
// and then asks the database itself with Ask, past the datasets.
class ProvidersTest : public StationTest, public testing::WithParamInterface<Road> {
 protected:
  // Each dataset gets the module as its owner and the name of an entry in kProviders. Tests that
  // need other providers add their own datasets with &module; these are local and so are gone
  // before the module is.
  struct Module : TZRCDSModule {
    using TZRCDSModule::TZRCDSModule;
    TZRClientDataSet Palettes{this, "Palettes"};
    TZRClientDataSet Unkeyed{this, "Unkeyed"};
    TZRClientDataSet Mappings{this, "Mappings"};
  };

  // The base class is constructed before the module, so the station is there when Connection()
  // logs in.
  ProvidersTest() : module(Connection(), "ZRDataSnapModule") {}

  static ServiceConnection Connection() {
    if (GetParam() == Road::Direct) return TZRServerConnectionImpl(ServerConnection());
    bool existing, locked_out, deactivated, expired;
    // Logging in takes two front ends: one without a session, which may only call Login, and one
    // made from what Login returns, which then carries the session. The flags have to be passed
    // but aren't looked at.
    return FrontEnd(CoLogin(FrontEnd())
                        .Login(TestDatabase::kAdministrator, TestDatabase::kPassword, true,
                               existing, locked_out, "PC", deactivated, expired));
  }

  // Changes the database behind the back of the datasets, as another user would. The statement
  // takes no values: the :N in AddPalette's block is a variable of that block and not a parameter
  // to fill.
  static void Execute(const std::string& sql) {
    const LentConnection connection = BorrowConnection(*GetADODBPool());
    DbStatement(*connection).Execute(BoundSql{sql, {}});
  }
  static std::string Ask(const std::string& sql) {
    const LentConnection connection = BorrowConnection(*GetADODBPool());
    DbStatement query(*connection, sql);
    query.Open();
    // Only the first column of the first row is returned. COUNT and LIST without grouping always
    // give one row, so "nothing" can only come from a plain SELECT that finds none.
    return query.Fetch() ? query[0].AsString() : "nothing";
  }

  // Palette 1, "Hot": gray values from 0 on, red like them.
  static void AddPalette(int count) {
    // The database draws the PALETTEID, which is 1 only if this is the first mapping of the test.
    // The colors below go to palette 1 in any case. Names are unique, so a test can call this only
    // once.
    Execute("INSERT INTO COLORMAPPING (NAME) VALUES ('Hot')");
    // One block inserts all rows: a count of 3 gives gray values 0, 1 and 2. Since RED starts out
    // equal to GRAYVALUE, it tells later which row is which when the gray values have been
    // changed.
    Execute("EXECUTE BLOCK AS DECLARE N INTEGER = 0; BEGIN WHILE (N < " + std::to_string(count) +
            ") DO BEGIN INSERT INTO COLORPALETTE (PALETTEID, GRAYVALUE, RED) VALUES (1, :N, :N);"
            " N = N + 1; END END");
  }

  // The reasons for which a call was refused.
  static std::string Failure(const std::function<void()>& call) {
    // Returns the message for comparison, or "none" if nothing was thrown. Comparing with
    // EXPECT_NE to "none" therefore asks only that the call fails, whatever the reason.
    try {
      call();
      return "none";
    } catch (const std::exception& failure) {
      return failure.what();
    }
  }

  Module module;
};

// The lambda gives the runs readable names, ending in /Direct or /Messages instead of a number.
INSTANTIATE_TEST_SUITE_P(, ProvidersTest, testing::Values(Road::Direct, Road::Messages),
                         [](const auto& info) {
                           return info.param == Road::Direct ? "Direct" : "Messages";
                         });

TEST_P(ProvidersTest, EditedRowsAreWrittenAndCarryWhatTheDatabaseGaveThem) {
  AddPalette(3);
  TZRClientDataSet& rows = module.Palettes;
  ASSERT_TRUE(rows.Open());
  rows.Set("RED", 100);
  rows.Next();
  rows.Delete();
  EXPECT_EQ(rows->AsInteger("GRAYVALUE"), 2) << "the next one";
  rows.Append();
  rows.Set("GRAYVALUE", "7");  // as a user types it
  rows.Set("RED", "1,000");
  // A text that is no number for the column is kept as it was typed, so that it can be shown and
  // refused rather than cut down to a wrong number.
  EXPECT_EQ(rows->AsString("RED"), "1,000") << "the database refuses it, and doesn't take 1";
  // An empty text makes the field null; it is the "-" behind the 7 in the list below.
  rows.Set("RED", "");
  EXPECT_EQ(rows->AsInteger("GRAYVALUE"), 7);
  EXPECT_TRUE(rows->IsNull("COLORPALETTEID"));
  // One edited, one deleted and one new row. Setting several fields of a row counts once.
  EXPECT_EQ(rows.ChangeCount(), 3);

  EXPECT_EQ(rows.ApplyUpdates(), 0);
  EXPECT_EQ(rows.ChangeCount(), 0);
  EXPECT_EQ(rows->AsInteger("GRAYVALUE"), 7) << "still the current row";
  EXPECT_GT(rows->AsInteger("COLORPALETTEID"), 0) << "drawn by the database";
  // Joining a null to a text gives null, and LIST leaves nulls out, so without COALESCE the row
  // with gray value 7 would vanish from the answer. It comes last because its key was drawn last.
  EXPECT_EQ(Ask("SELECT LIST(COALESCE(GRAYVALUE, '-') || ':' || COALESCE(RED, '-')) FROM"
                " (SELECT * FROM COLORPALETTE ORDER BY COLORPALETTEID)"),
            "0:100,2:2,7:-");
}

TEST_P(ProvidersTest, RefusedRowsStayChangedAndTooManyOfThemUndoTheRest) {
  AddPalette(2);
  // With 0 the first error is already too many, and the good row with 5 is taken back as well:
  // both rows stay changed. With -1 there is no limit: 5 is written and only the taken one stays
  // changed.
  for (const int max_errors : {0, -1}) {
    SCOPED_TRACE(max_errors);
    TZRClientDataSet& rows = module.Palettes;
    rows.Open();
    rows.Append();
    rows.Set("GRAYVALUE", 5);
    rows.Append();
    rows.Set("PALETTEID", 1);
    rows.Set("GRAYVALUE", 1);  // taken
    EXPECT_EQ(rows.ApplyUpdates(max_errors), 1);
    ASSERT_EQ(rows.Data().refusals.size(), 1U);
    EXPECT_EQ(rows.Data().refusals[0].message, "There is already such an entry.");
    // A refusal points to its row by the index in Data().rows. Two fetched and two new rows make
    // it 3 here.
    EXPECT_EQ(rows.Data().refusals[0].row, rows.Data().rows.size() - 1);
    EXPECT_EQ(rows.ChangeCount(), max_errors == 0 ? 2 : 1);
    EXPECT_EQ(Ask("SELECT COUNT(*) FROM COLORPALETTE WHERE GRAYVALUE = 5"),
              max_errors == 0 ? "0" : "1");
    // The current row is put on an old row before the new ones behind it are dropped, to see that
    // cancelling doesn't move it.
    rows.First();
    rows.Next();
    rows.CancelUpdates();
    EXPECT_EQ(rows.ChangeCount(), 0);
    EXPECT_EQ(rows->AsInteger("GRAYVALUE"), 1) << "at its place";
  }
}

TEST_P(ProvidersTest, RowsTakeTheKeysThatOthersGiveUpInTheSameCall) {
  AddPalette(4);
  TZRClientDataSet& rows = module.Palettes;
  ASSERT_TRUE(rows.Open());
  // Rows 0, 1 and 2 each want the gray value of the row after them, and 3 is to be deleted.
  // Written in the order of the dataset, the very first one would be refused; it works only from
  // the far end: delete 3, then 2 to 3, 1 to 2 and 0 to 1.
  for (const int gray_value : {1, 2, 3}) {
    rows.Set("GRAYVALUE", gray_value);
    rows.Next();
  }
  rows.Delete();
  // A limit of 0 tolerates no refusal, so the rows have to find their way within the one call.
  EXPECT_EQ(rows.ApplyUpdates(/*max_errors=*/0), 0);
  EXPECT_EQ(Ask("SELECT LIST(GRAYVALUE || ':' || RED) FROM"
                " (SELECT * FROM COLORPALETTE ORDER BY GRAYVALUE)"),
            "1:0,2:1,3:2");
}

TEST_P(ProvidersTest, RowsChangePlacesInOneCall) {
  AddPalette(4);
  TZRClientDataSet& rows = module.Unkeyed;
  ASSERT_TRUE(rows.Open());
  // The values go round in a circle, 0 to 1, 1 to 2 and 2 to 0, so no order of plain updates
  // avoids a taken value. The provider has no key either, and finds the rows by their old values.
  for (const int gray_value : {1, 2, 0}) {  // the third one goes up to the first place
    rows.Set("GRAYVALUE", gray_value);
    rows.Next();
  }
  EXPECT_EQ(rows.ApplyUpdates(/*max_errors=*/0), 0);
  const char* const kOrder =
      "SELECT LIST(GRAYVALUE || ':' || RED) FROM (SELECT * FROM COLORPALETTE ORDER BY GRAYVALUE)";
  EXPECT_EQ(Ask(kOrder), "0:2,1:0,2:1,3:3");

  rows.First();
  rows.Set("GRAYVALUE", 3);
  rows.Next();
  // Both rows want 3, which an unchanged row holds and keeps. Both are refused, and the database
  // has to look as before, with no trace of the attempts to make room.
  rows.Set("GRAYVALUE", 3);
  EXPECT_EQ(rows.ApplyUpdates(/*max_errors=*/-1), 2) << "the last one keeps its place";
  EXPECT_EQ(Ask(kOrder), "0:2,1:0,2:1,3:3");

  // Refused rows stay changed, so both 3s have to go before the next round. The rows then hold 1,
  // 2, 0 and 3 in the order of the dataset: the first two swap, the third takes the 3 of the
  // deleted one.
  rows.CancelUpdates();
  rows.First();
  for (const int gray_value : {2, 1, 3}) {
    rows.Set("GRAYVALUE", gray_value);
    rows.Next();
  }
  rows.Delete();
  EXPECT_EQ(rows.ApplyUpdates(/*max_errors=*/0), 0) << "one takes the place of a deleted one";
  EXPECT_EQ(Ask(kOrder), "1:1,2:0,3:2");
}

TEST_P(ProvidersTest, UsersAreToldWhyARowIsNotWritten) {
  AddPalette(2);
  TZRClientDataSet& rows = module.Palettes;
  rows.Open();
  // The path of a form that posts a row: missing fields are reported before anything is sent, and
  // only a refused row reaches HandleDataSetPostError, which turns the refusal into a message and
  // throws it.
  const auto post = [&] {
    return Failure([&] {
      const MandatoryField fields[] = {{"PALETTEID", "Palette"}, {"GRAYVALUE", "Gray Value"}};
      CheckMandatoryFields(*rows, fields);
      if (rows.ApplyUpdates() > 0) HandleDataSetPostError(rows);
    });
  };
  rows.Set("GRAYVALUE", 1);
  EXPECT_EQ(post(), "This item is already in the list.");
  // Reporting a taken entry also takes back the edit, so the row shows its old value again. A new
  // row has no old values and is removed instead, as seen further down.
  EXPECT_EQ(rows->AsInteger("GRAYVALUE"), 0);
  EXPECT_EQ(Ask("SELECT COUNT(*) FROM COLORPALETTE"), "2") << "nothing is lost";

  rows.Append();
  rows.Set("PALETTEID", 1);
  EXPECT_EQ(post(), "Gray Value is mandatory\r\nPlease type in a Gray Value");
  rows.Set("GRAYVALUE", 1);
  EXPECT_EQ(post(), "This item is already in the list.");
  EXPECT_EQ(rows.Data().rows.size(), 2U) << "the new row is gone";

  TZRClientDataSet fixed(&module, "Fixed");
  fixed.Open();
  fixed.Append();
  EXPECT_EQ(fixed.ApplyUpdates(), 1);
  EXPECT_EQ(Failure([&] { HandleDataSetPostError(fixed); }), "Empty record is not allowed.");
  // The empty row is still there after its message. Otherwise this would change a fetched row, and
  // the refusal would speak of modifications and not of inserts.
  fixed.Set("RED", 1);
  EXPECT_EQ(fixed.ApplyUpdates(), 1);
  EXPECT_EQ(Failure([&] { HandleDataSetPostError(fixed); }), "Inserts are not allowed");
}

TEST_P(ProvidersTest, RowsWithoutKeyAreWrittenOnlyWhileNobodyElseHasChangedThem) {
  AddPalette(2);
  module.Palettes.Open();
  module.Unkeyed.Open();
  TZRClientDataSet strict(&module, "Strict");
  strict.Open();
  // This has to come after all three datasets are open, since they must hold the old values of
  // both rows.
  Execute("UPDATE COLORPALETTE SET GREEN = 9 WHERE GRAYVALUE = 0");
  Execute("DELETE FROM COLORPALETTE WHERE GRAYVALUE = 1");

  module.Unkeyed.Set("RED", 50);
  EXPECT_EQ(module.Unkeyed.ApplyUpdates(), 1);
  EXPECT_EQ(module.Unkeyed.Data().refusals[0].message,
            "Record not found or changed by another user");
  // Delete moves on to the next row, so these are two different rows. The first was changed by
  // others and is refused; the second is already gone, which is as good as deleted. That makes one
  // error.
  strict.Delete();
  strict.Delete();
  EXPECT_EQ(strict.ApplyUpdates(), 1) << "one is still there";
  module.Palettes.Set("RED", 50);
  module.Palettes.Next();
  module.Palettes.Delete();
  EXPECT_EQ(module.Palettes.ApplyUpdates(), 0) << "the key is enough, and gone is gone";
  EXPECT_EQ(module.Palettes.First(), true);
  // Writing a row also brings back what the database now holds, including the 9 that somebody else
  // put there.
  EXPECT_EQ(module.Palettes->AsInteger("GREEN"), 9);
  EXPECT_EQ(Ask("SELECT RED FROM COLORPALETTE"), "50");
}

TEST_P(ProvidersTest, JoinedAndComputedColumnsAreNeverWritten) {
  AddPalette(1);
  TZRClientDataSet rows(&module, "Joined");
  ASSERT_TRUE(rows.Open());
  EXPECT_EQ(rows->AsString("NAME"), "Hot");
  rows.Set("NAME", "Cold");
  // REDDISH is the column RED under another name. Only the column that keeps its own name is
  // written, so the 3 wins over the 200; NAME belongs to the joined table and is left out too.
  rows.Set("REDDISH", 200);
  rows.Set("RED", 3);
  EXPECT_EQ(rows.ApplyUpdates(), 0);
  EXPECT_EQ(Ask("SELECT NAME || RED FROM COLORPALETTE NATURAL JOIN COLORMAPPING"), "Hot3");
}

TEST_P(ProvidersTest, PacketsFollowEachOtherThroughTheWholeTable) {
  AddPalette(25);
  TZRClientDataSet& rows = module.Palettes;
  // 25 rows in packets of 10 come as 10, 10 and 5. A further call brings 0, which tells the end
  // and isn't an error.
  rows.PacketRecords = 10;
  rows.Open();
  EXPECT_EQ(rows.Data().rows.size(), 10U);
  EXPECT_EQ(rows.GetNextPacket(), 10);
  EXPECT_EQ(rows.GetNextPacket(), 5);
  EXPECT_EQ(rows.GetNextPacket(), 0);

  rows.PacketFields = {"GRAYVALUE"};
  rows.Open();
  int gray = 0;
  // Reaching the end of a packet fetches the next one, so Eof is true only after the last row of
  // the table.
  for (; !rows.Eof(); rows.Next()) EXPECT_EQ(rows->AsInteger("GRAYVALUE"), gray++);
  EXPECT_EQ(gray, 25) << "the walk fetches what it needs";

  rows.First();
  rows.Next();
  rows.Open();
  EXPECT_EQ(rows->AsInteger("GRAYVALUE"), 1) << "back at its place";

  // 9 is the last row of the first packet, so deleting it needs the second packet to have a next
  // row. 20 fetched rows less the deleted one leave 19.
  rows.Locate({"GRAYVALUE"}, {9});
  rows.Delete();
  rows.ApplyUpdates();
  EXPECT_EQ(rows->AsInteger("GRAYVALUE"), 10) << "from where it was";
  EXPECT_EQ(rows.Data().rows.size(), 19U);

  // 0 to 19 have been fetched, so the next packet would begin with 20. Once that row is gone, the
  // dataset can't tell where to go on, and has to say so rather than pass for complete.
  Execute("DELETE FROM COLORPALETTE WHERE GRAYVALUE = 20");
  EXPECT_EQ(Failure([&] { rows.GetNextPacket(); }),
            "Unable to continue Incremental fetching from the server for Palettes.\r\n"
            "Could not find the record to continue from.");
  rows.Locate({"GRAYVALUE"}, {19});
  // The second round shows that a failed fetch isn't remembered as the end of the list. Delete has
  // to fail before it changes anything, which the row and the count below confirm.
  for (int times = 0; times < 2; ++times) {
    EXPECT_NE(Failure([&] { rows.Next(); }), "none") << "the list isn't at its end";
    EXPECT_NE(Failure([&] { rows.Delete(); }), "none");
  }
  EXPECT_EQ(rows->AsInteger("GRAYVALUE"), 19);
  EXPECT_EQ(rows.ChangeCount(), 0);
  // Neither a key nor PacketFields tell where a second packet would begin, so already opening is
  // refused.
  module.Unkeyed.PacketRecords = 10;
  EXPECT_EQ(Failure([&] { module.Unkeyed.Open(); }),
            "Incremental Fetch Failed for Unkeyed.\r\nNo Key Fields defined.");
}

TEST_P(ProvidersTest, PacketsHideNoRowAndBringNoneTwice) {
  AddPalette(25);
  TZRClientDataSet& rows = module.Palettes;
  rows.PacketRecords = 10;
  rows.RefreshCDS();
  EXPECT_EQ(rows.Data().rows.size(), 10U) << "closed before";
  rows.Set("GRAYVALUE", 100);  // which makes it the last one
  rows.ApplyUpdates();

  // The first packet ends before 15, so the filter has to fetch further until it finds a match.
  EXPECT_TRUE(
      rows.ApplyFilter([](const DataRow& row) { return row.AsInteger("GRAYVALUE") == 15; }));
  rows.ApplyFilter({});
  // The row now at 100 still stands first in the dataset. The 20 deletions take it and 1 to 19,
  // which leaves 20 to 24. If the last packet brought 100 once more, there would be 6 left and not
  // 5.
  for (int i = 0; i < 20; ++i) rows.Delete();
  EXPECT_EQ(rows->AsInteger("GRAYVALUE"), 20);
  int left = 0;
  for (; !rows.Eof(); rows.Next()) ++left;
  EXPECT_EQ(left, 5);

  // The name is another table's, so the new row doesn't have it until it is fetched.
  TZRClientDataSet joined(&module, "Joined");
  joined.PacketRecords = 10;
  joined.Open();
  joined.Append();
  joined.Set("PALETTEID", 1);
  joined.Set("GRAYVALUE", 200);
  joined.ApplyUpdates();
  int new_rows = 0;
  // The new row is in the dataset from the start, and the last packet brings it again from the
  // database. Despite the differing name it has to be known as the same row.
  for (joined.First(); !joined.Eof(); joined.Next())
    new_rows += joined->AsInteger("GRAYVALUE") == 200;
  EXPECT_EQ(new_rows, 1);

  // The third packet of 13 begins with a row that is added, and deleted before it is fetched.
  rows.PacketRecords = 13;
  rows.Open();
  rows.Append();
  rows.Set("PALETTEID", 1);
  rows.Set("GRAYVALUE", 300);
  rows.ApplyUpdates();
  // There are 26 rows besides the new one: 1 to 24, 100 and 200. Two packets of 13 hold just
  // these, so the third would begin with 300. When it is deleted here, the walk has to end quietly
  // and with 26 rows.
  rows.GetNextPacket();
  rows.Locate({"GRAYVALUE"}, {300});
  rows.Delete();
  rows.ApplyUpdates();
  while (rows.Next()) {
  }
  EXPECT_EQ(rows.Data().rows.size(), 26U);

  // Others make the first one the last one, which a later packet brings again.
  rows.Open();
  Execute("UPDATE COLORPALETTE SET GRAYVALUE = 400 WHERE COLORPALETTEID = " +
          std::to_string(rows->AsInteger("COLORPALETTEID")));
  while (rows.Next()) {
  }
  EXPECT_EQ(rows.Data().rows.size(), 26U);
  // The row that came again stays at its old place in the dataset but takes the new value.
  EXPECT_EQ(rows.Data().rows[0].AsInteger("GRAYVALUE"), 400);

  // Others make the first one of the next packet the last one.
  rows.Open();
  Execute("UPDATE COLORPALETTE SET GRAYVALUE = 500 WHERE GRAYVALUE = 14");
  while (rows.Next()) {
  }
  EXPECT_EQ(rows.Data().rows.size(), 26U);

  // All rows with a gray value up to 24 belong to palette 1, so this field can't tell where a
  // packet ends. That shows only when the second packet is asked for.
  rows.PacketFields = {"PALETTEID"};
  rows.Open();
  EXPECT_EQ(Failure([&] { rows.GetNextPacket(); }),
            "Several rows of Palettes have the same PacketFields");
}

TEST_P(ProvidersTest, CallersBringQueriesThatOnlyRead) {
  AddPalette(3);
  // A procedure that deletes while it is read: a query on it begins with SELECT and still isn't
  // one that only reads.
  Execute(
      "CREATE PROCEDURE WIPE RETURNS (N INTEGER) AS BEGIN DELETE FROM COLORPALETTE; N = 1;"
      " SUSPEND; END");
  TZRClientDataSet& rows = module.Palettes;
  rows.CommandText = "SELECT * FROM COLORPALETTE WHERE RED = :RED";
  ASSERT_TRUE(rows.Open({{"RED", 2}}));
  EXPECT_EQ(rows->AsInteger("GRAYVALUE"), 2);

  for (const char* text :
       {"SELECT * FROM WIPE", "DELETE FROM COLORPALETTE", "DELETE FROM COLORPALETTE RETURNING RED",
        "EXECUTE BLOCK RETURNS (N INTEGER) AS BEGIN DELETE FROM COLORPALETTE; N = 1; SUSPEND; END",
        "SELECT 1 FROM RDB$DATABASE; DELETE FROM COLORPALETTE", "WIPE"}) {
    rows.CommandText = text;
    // The value for RED belongs to the query before. If it stayed, a call might fail because of it
    // and not because of the text.
    rows.Params.clear();
    EXPECT_NE(Failure([&] { rows.Open(); }), "none") << text;
    EXPECT_NE(Failure([&] { rows.Execute(); }), "none") << text;
    EXPECT_NE(Failure([&] { module.DataSetsDataRequest({&rows}, {text}); }), "none") << text;
  }
  EXPECT_EQ(Ask("SELECT COUNT(*) FROM COLORPALETTE"), "3");

  module.Mappings.CommandText = "SELECT * FROM USERLIST";
  EXPECT_EQ(Failure([&] { module.Mappings.Open(); }), "The query of Mappings can't be replaced");
  EXPECT_EQ(Failure([&] {
              module.DataSetsDataRequest({&module.Mappings}, {"SELECT * FROM COLORPALETTE"});
            }),
            "The query of Mappings can't be replaced");
  // The texts belong to the datasets by their position. The rows hold 40, 41 and 42, so the second
  // one has 41.
  module.DataSetsDataRequest({&rows}, {"SELECT RED + 40 AS RED FROM COLORPALETTE ORDER BY 1"});
  rows.Next();
  EXPECT_EQ(rows->AsInteger("RED"), 41);
  EXPECT_EQ(rows.ChangeCount(), 0);
}

TEST_P(ProvidersTest, ColumnsThatAQueryNamesTwiceCanBeToldApart) {
  AddPalette(1);
  TZRClientDataSet& rows = module.Palettes;
  // P.* already brings a RED, so the next one is called RED_1 and the computed one RED_2. Only the
  // first is written: the 4 goes nowhere.
  rows.CommandText = "SELECT P.*, P.RED, P.GREEN + 1 AS RED FROM COLORPALETTE P";
  ASSERT_TRUE(rows.Open());
  EXPECT_EQ(rows->AsInteger("RED_1"), 0);
  rows.Set("RED", 3);
  rows.Set("RED_2", 4);
  EXPECT_EQ(rows.ApplyUpdates(), 0);
  EXPECT_EQ(Ask("SELECT RED FROM COLORPALETTE"), "3");
}

TEST_P(ProvidersTest, CallersQueriesSeeNoSecretsAndDrawNoKeys) {
  // Gives the join below a row with a GUID, so that an empty field there means hidden and not
  // missing.
  Execute("INSERT INTO SESSIONS (GUID, USERNAME) VALUES ('secret', 'admin')");
  TZRClientDataSet& rows = module.Palettes;
  // The table is named in different spellings, and its name also stands in a literal, which has to
  // come through untouched.
  rows.CommandText =
      "SELECT UserList.USERNAME || 'USERLIST' AS NAME, USERPASSWORD, ACCOUNTNOTE, S.GUID"
      " FROM UserList JOIN SESSIONS S ON S.USERNAME = USERLIST.USERNAME";
  ASSERT_TRUE(rows.Open());
  EXPECT_EQ(rows->AsString("NAME"), "adminUSERLIST");
  EXPECT_EQ(rows->AsString("USERPASSWORD") + rows->AsString("ACCOUNTNOTE") + rows->AsString("GUID"),
            "");
  // These aren't answered with empty fields but refused altogether. The last two would use up a
  // key, which is a change although the text is a SELECT.
  for (const char* text :
       {"SELECT * FROM \"USERLIST\"", "SELECT RESULT FROM SESSION_VERIFY('secret')",
        "SELECT GEN_ID(G_PALETTEID, 1) FROM RDB$DATABASE", "SELECT * FROM GEN_PALETTEID"}) {
    rows.CommandText = text;
    EXPECT_NE(Failure([&] { rows.Open(); }), "none") << text;
  }
}

TEST_P(ProvidersTest, SeveralDatasetsAreOpenedAndWrittenInOneCall) {
  AddPalette(1);
  // A dataset is opened from the service of its module, or from the one named beside it.
  module.OpenDataSets({module.Palettes, {module.Mappings, "ZRDataSnapModule"}});
  EXPECT_EQ(module.Palettes->AsInteger("RED"), 0);
  EXPECT_TRUE(module.Mappings.Active());

  module.Palettes.Set("RED", 8);
  module.Mappings.Append();
  module.Mappings.Set("NAME", std::string(65, 'x'));  // too long
  const std::vector<TZRClientDataSet*> both{&module.Palettes, &module.Mappings};
  // Without options the call is all or nothing: the long name undoes the written palette too, and
  // both datasets keep their change.
  const std::string failure = Failure([&] { module.ApplyMultipleUpdates(both); });
  EXPECT_TRUE(failure.starts_with("Apply multiple updates failed - ")) << failure;
  EXPECT_EQ(module.Palettes.ChangeCount() + module.Mappings.ChangeCount(), 2);
  EXPECT_EQ(Ask("SELECT RED FROM COLORPALETTE"), "0");

  // With ignore_errors each dataset is on its own: the palette is written, and only the mapping
  // stays changed.
  module.ApplyMultipleUpdates(both, {.ignore_errors = true});
  EXPECT_EQ(module.Palettes.ChangeCount(), 0);
  EXPECT_EQ(module.Mappings.ChangeCount(), 1);
  EXPECT_EQ(Ask("SELECT RED FROM COLORPALETTE"), "8");
  module.Mappings.Set("NAME", "Cold");
  module.ApplyMultipleUpdates(both, {.refresh = true});
  EXPECT_EQ(module.Mappings->AsString("NAME"), "Cold");

  EXPECT_EQ(Failure([&] {
              module.OpenDataSets({{module.Mappings, "Nowhere"}});
            }),
            "Could not locate service Nowhere");
}

TEST_P(ProvidersTest, WhatIsWrittenStaysWrittenThoughSomethingElseFails) {
  AddPalette(1);
  TZRClientDataSet closed(&module, "Closed");
  module.OpenDataSets({closed, module.Palettes, module.Mappings});
  closed.Set("RED", 7);
  module.Palettes.Set("GREEN", 8);
  EXPECT_EQ(Failure([&] {
              module.ApplyMultipleUpdates({&closed, &module.Palettes});
            }),
            "Apply multiple updates failed - Not today");
  // The provider refuses before it looks at a row, yet the message ends up among the refusals of
  // the dataset, and RED stays 0 while GREEN of the other dataset becomes 8.
  module.ApplyMultipleUpdates({&closed, &module.Palettes}, {.ignore_errors = true});
  EXPECT_EQ(closed.ChangeCount(), 1);
  EXPECT_EQ(closed.Data().refusals.at(0).message, "Not today");
  EXPECT_EQ(Ask("SELECT RED || GREEN FROM COLORPALETTE"), "08");

  // The new text is run only by the refresh, after the changes have been written. The failure then
  // mustn't leave the written rows marked as changed.
  module.Palettes.CommandText = "SELECT what there isn't";
  module.Palettes.Set("GREEN", 9);
  module.Mappings.Append();
  module.Mappings.Set("NAME", "Cold");
  EXPECT_NE(Failure([&] {
              module.ApplyMultipleUpdates({&module.Palettes, &module.Mappings}, {.refresh = true});
            }),
            "none");
  EXPECT_EQ(module.Mappings.ChangeCount(), 0) << "or it would be written twice";
}

const std::string kAdded = " WHERE CONNECTIONPATHNAME <> 'DEFAULT'";  // which a new station has

TEST_P(ProvidersTest, RulesOfAProviderRetryARowAndLeaveNoTraceOfWhatFailed) {
  Execute("INSERT INTO COLORMAPPING (NAME) VALUES ('Hot')");
  TZRClientDataSet rows(&module, "Rules");
  rows.Open();
  rows.Append();
  rows.Set("NAME", "Hot");
  // The first try fails at the taken name and the second succeeds as "Hot2". So there are two
  // tries, no error, and the new name also in the dataset.
  EXPECT_EQ(rows.ApplyUpdates(), 0);
  EXPECT_EQ(rules_attempts, 2);
  EXPECT_EQ(rows->AsString("NAME"), "Hot2");
  EXPECT_EQ(Ask("SELECT LIST(CONNECTIONPATHNAME) FROM CONNECTIONPATHS" + kAdded), "Hot2");
}

TEST_P(ProvidersTest, ChangesOfOthersAreMergedWhereTheProviderAsksForIt) {
  AddPalette(2);
  TZRClientDataSet rows(&module, "Merging");
  // Travels with the request and reaches before_get_records, which writes it down as the trace.
  rows.OwnerData = {"read"};
  rows.Open();
  EXPECT_EQ(Ask("SELECT CONNECTIONPATHNAME FROM CONNECTIONPATHS" + kAdded), "read");
  // on_get_data marks the first row, so there has to be one before the dataset is opened. The mark
  // doesn't count as a change, and the "-" below shows that it isn't written either.
  EXPECT_EQ(rows->AsInteger("BLUE"), 77);
  EXPECT_EQ(rows.ChangeCount(), 0);

  Execute("UPDATE COLORPALETTE SET GREEN = 9 WHERE GRAYVALUE = 0");
  Execute("DELETE FROM COLORPALETTE WHERE GRAYVALUE = 1");
  // The row is stale because of the 9, and the provider refuses stale rows. Merging keeps the 9
  // and adds the 50, hence "509-".
  rows.Set("RED", 50);
  EXPECT_EQ(rows.ApplyUpdates(), 0);
  EXPECT_EQ(Ask("SELECT RED || GREEN || COALESCE(BLUE, '-') FROM COLORPALETTE"), "509-");
  rows.Next();
  rows.Set("RED", 50);
  EXPECT_EQ(rows.ApplyUpdates(), 1) << "nothing to merge with";
}

TEST_P(ProvidersTest, RowsAreFetchedAnewOnceNothingCanBeLost) {
  AddPalette(2);
  TZRClientDataSet& rows = module.Palettes;
  rows.PacketFields = {"GRAYVALUE"};
  rows.Open();
  rows.Next();
  Execute("UPDATE COLORPALETTE SET GREEN = 9");
  rows.RefreshRecord();
  EXPECT_EQ(rows->AsInteger("GREEN"), 9);
  EXPECT_EQ(rows.ChangeCount(), 0);

  // The copy has the palette and gray value of its original, so it can't be written until one of
  // them is changed.
  rows.Duplicate();
  EXPECT_EQ(Failure([&] { rows.Refresh(); }), "Must apply updates before refreshing data");
  // Unlike Refresh, this doesn't fail at a dataset with changes but leaves it as it is.
  module.RefreshAll();
  EXPECT_EQ(rows.ChangeCount(), 1);
  EXPECT_EQ(Failure([&] { module.ApplyAllUpdates(); }), "There is already such an entry.");
  // Drops the change, where Refresh refuses: the copy is gone and the two rows of the database are
  // back.
  rows.RefreshCDS();
  EXPECT_EQ(rows.Data().rows.size(), 2U);
  EXPECT_EQ(rows->AsInteger("GRAYVALUE"), 1) << "at its place";
  EXPECT_EQ(rows->AsInteger("GREEN"), 9);
}

TEST_P(ProvidersTest, ProceduresAnswerInTheirParameters) {
  TZRClientDataSet procedure(&module, "NewID");
  procedure.Execute();
  ASSERT_EQ(procedure.Params.size(), 1U);
  EXPECT_EQ(procedure.Params[0].name, "RESULT");
  // Each run draws the next number, so the three runs give first, first + 1 and first + 2.
  // std::get throws if the answer isn't a 64-bit integer.
  const auto first = std::get<std::int64_t>(procedure.Params[0].value.Get());
  procedure.Execute();
  EXPECT_EQ(std::get<std::int64_t>(procedure.Params[0].value.Get()), first + 1);
  ASSERT_TRUE(procedure.Open());
  EXPECT_EQ(procedure->AsInteger("RESULT"), first + 2) << "or as a row";
}

TEST_P(ProvidersTest, ChangesThatAProviderDoesNotAllowAreRefused) {
  AddPalette(3);
  TZRClientDataSet rows(&module, "Fixed");
  rows.Open();
  rows.Set("RED", 9);
  rows.Next();
  rows.Delete();
  rows.Append();
  // One refusal for each kind of change, in the order of the rows: the edited, the deleted and the
  // new one.
  rows.ApplyUpdates();
  ASSERT_EQ(rows.Data().refusals.size(), 3U);
  EXPECT_EQ(rows.Data().refusals[0].message, "Modifications are not allowed");
  EXPECT_EQ(rows.Data().refusals[1].message, "Deletes are not allowed");
  EXPECT_EQ(rows.Data().refusals[2].message, "Inserts are not allowed");
  EXPECT_EQ(Failure([&] { TZRClientDataSet(&module, "Unknown").Open(); }),
            "Provider \"Unknown\" is not exported.");
}

TEST_P(ProvidersTest, RowsAreFoundByTheirValues) {
  Execute("INSERT INTO COLORMAPPING (NAME) VALUES ('4711')");
  Execute("INSERT INTO COLORMAPPING (NAME) VALUES ('Cold*')");
  Execute("INSERT INTO COLORMAPPING (NAME) VALUES ('HÖLLE')");
  Execute("INSERT INTO COLORMAPPING (PALETTEID) VALUES (99)");
  TZRClientDataSet& rows = module.Mappings;
  rows.Open();
  rows.Locate({"NAME"}, {"Cold*"});
  // Case is ignored for umlauts too when asked for. "*" is an ordinary character and no wildcard:
  // "Cold*" contains it but doesn't begin with it.
  const struct {
    const char* name;
    LocateOptions options;
    bool found;
  } cases[] = {{"HÖLLE", {}, true},
               {"hölle", {}, false},
               {"höl", {.case_insensitive = true, .partial_key = true}, true},
               {"*", {.partial_key = true}, false}};
  for (const auto& [name, options, found] : cases) {
    rows.First();
    // A search that fails has to leave the current row where it was.
    const std::string before = rows->AsString("NAME");
    EXPECT_EQ(rows.Locate({"NAME"}, {name}, options), found) << name;
    EXPECT_EQ(rows->AsString("NAME"), found ? "HÖLLE" : before) << name;
  }
  // Null finds a field that is null, and all the named fields have to match in the same row.
  EXPECT_TRUE(rows.Locate({"NAME", "PALETTEID"}, {nullptr, 99}));
  EXPECT_TRUE(rows.Locate({"NAME"}, {4711}));
  EXPECT_TRUE(rows.Lookup({"NAME"}, {"none"}, {"PALETTEID"}).empty());
  AddPalette(2);
  module.Palettes.CommandText = "SELECT RED * 1.5e0 AS WIDTH FROM COLORPALETTE";
  module.Palettes.Open();
  EXPECT_TRUE(module.Palettes.Locate({"WIDTH"}, {0}));
  // The widths are 0 and 1.5. The number 1 must not match 1.5 by being compared as a whole number.
  EXPECT_FALSE(module.Palettes.Locate({"WIDTH"}, {1}));
  EXPECT_TRUE(module.Palettes.Locate({"WIDTH"}, {"1.5"})) << "as a user types it";
  EXPECT_EQ(module.Palettes->AsString("WIDTH"), "1.5");
  module.Palettes.CommandText = "SELECT DATE '2026-12-21' AS BORN FROM COLORPALETTE";
  module.Palettes.Open();
  EXPECT_EQ(module.Palettes->AsString("BORN"), ZRDateToStr(module.Palettes->AsDateTime("BORN")));
  // A typed date is read as month, day and year, and then compares equal to a real date.
  module.Palettes.Set("BORN", "12/24/2026");
  EXPECT_EQ(module.Palettes->AsDateTime("BORN"), EncodeDate(2026, 12, 24));
  EXPECT_TRUE(rows.Locate({"PALETTEID"}, {"99"}));
  EXPECT_EQ(rows->AsString("PALETTEID"), "99");
  // The result tells whether any row is left; an empty function takes the filter away again.
  EXPECT_FALSE(rows.ApplyFilter([](const DataRow& row) { return row.AsInteger("PALETTEID") < 0; }));
  EXPECT_TRUE(rows.ApplyFilter({}));
}

TEST_P(ProvidersTest, ProvidersTellTheirParameters) {
  TZRClientDataSet& rows = module.Palettes;
  rows.FetchParams();
  EXPECT_TRUE(rows.Params.empty());
  TZRClientDataSet one(&module, "OneGray");
  one.FetchParams();
  ASSERT_EQ(one.Params.size(), 1U);
  EXPECT_EQ(one.Params[0].name, "GRAY");
}

TEST_P(ProvidersTest, SingleProvidersAreReadByOtherClientsToo) {
  AddPalette(3);
  CoZRDataSnapModule service(Connection());
  // Parameters are matched by name without regard to case, and one that the query doesn't have is
  // passed over.
  Binary params = Encode(std::vector<DbParam>{{"gray", 2}, {"UNKNOWN", 1}});
  Binary owner_data;
  std::int32_t count = 0;
  const RowSet rows =
      Decode<RowSet>(service.AS_GetRecords("OneGray", -1, count, 0, {}, params, owner_data));
  EXPECT_EQ(count, 1);
  EXPECT_EQ(rows.rows.at(0).AsInteger("RED"), 2);
}

// This uses the plain fixture, since ProvidersTest would log in first. No login has given out this
// GUID, and even the names of the providers are refused to it.
TEST_F(StationTest, ProvidersNeedASession) {
  CoZRDataSnapModule stranger(FrontEnd("{00000000-0000-0000-0000-000000000001}"));
  EXPECT_THROW(stranger.AS_GetProviderNames(), std::exception);
}

}  // namespace
}  // namespace station
