/*
 * Changes rows through DbRow in a test database and checks when a row counts as modified and what
 * reaches its columns. Each test opens its own connection, assigns values and posts them, after
 * which the posted values are the ones that later assignments are compared with. The remaining
 * tests cover text lengths, finding the columns without a table scan, and a row that has vanished.
 */
#include "data/access/db_row.h"

#include <gtest/gtest.h>

#include "data/access/dicom_rows.h"
#include "tests/support/rows.h"
#include "tests/support/test_database.h"

namespace station {
namespace {

class DbRowTest : public testing::Test {
 protected:
  DbRowTest() : connection_({.login = database_.Login()}) { connection_.Open(); }

  // The database must be declared before the connection, whose initializer takes the login from
  // it.
  TestDatabase database_;
  DbConnection connection_;
};

TEST_F(DbRowTest, OnlyRealDifferencesAreWritten) {
  DbRow row(connection_, tables::kPatient);
  // Blank text in an empty column is no change.
  EXPECT_TRUE(row.AssignFieldValue("GIVENNAME", " "));
  EXPECT_FALSE(row.IsModified());
  row.AssignFieldValue("FAMILYNAME", " Grün ");
  row.AssignFieldDateTime("BIRTHDATE", 25599);
  row.Post();
  EXPECT_EQ(row.AsString("FAMILYNAME"), "Grün");
  EXPECT_GT(row.AsInteger("INTERNALPATIENTID"), 0) << "drawn by the database";

  // A difference in case alone isn't written, and empty text is refused where a value is stored.
  EXPECT_TRUE(row.AssignFieldValue("FAMILYNAME", "GRÜN"));
  EXPECT_FALSE(row.AssignFieldValue("FAMILYNAME", ""));
  // Half a second counts as the same moment, two seconds as another.
  row.AssignFieldDateTime("BIRTHDATE", 25599 + 0.5 / 86400);
  EXPECT_FALSE(row.IsModified());
  row.AssignFieldDateTime("BIRTHDATE", 25599 + 2.0 / 86400);
  EXPECT_TRUE(row.IsModified());
  row.Set("BIRTHDATE", 25599.0);
  EXPECT_FALSE(row.IsModified()) << "as it was";
}

TEST_F(DbRowTest, NumbersDifferByMoreThanOnePercent) {
  // From 100 to 100.5 is half a percent and is ignored; from -100 to -103 is three percent and is
  // written.
  const struct {
    double stored, assigned;
    bool written;
  } cases[] = {{100, 100.5, false}, {-100, -103, true}, {0.0001, 0, true}, {0, 0, false}};
  DbRow row(connection_, tables::kObject);
  row.Set("SOPINSTANCEUID", "1.2");
  for (const auto& [stored, assigned, written] : cases) {
    row.Set("FRAMETIME", stored);
    row.Post();
    row.AssignFieldFloat("FRAMETIME", assigned);
    EXPECT_EQ(row.IsModified(), written) << stored << " " << assigned;
  }
}

TEST_F(DbRowTest, TextsAreCutToTheirColumnsAndCodesAreWholeOrNothing) {
  DbRow row(connection_, tables::kPatient);
  row.AssignFieldValue("CITY", std::string(30, 'x'));
  // A code that is too long is dropped altogether, since a cut one could mean something else.
  row.AssignFieldValue("COUNTRY", "GERMANY");
  row.Post();
  EXPECT_EQ(row.AsString("CITY"), std::string(24, 'x'));
  EXPECT_TRUE(row.IsNull("COUNTRY"));
}

// Each station asks for them with its first image, and hospitals have millions of these.
TEST_F(DbRowTest, ColumnsAreKnownWithoutReadingTheTable) {
  static const DbTable kCountries("COUNTRYLIST", {"ID"}, "ID, COUNTRYNAME");
  EXPECT_TRUE(DbRow(connection_, kCountries).IsNull("COUNTRYNAME"));
  // An empty result means that this connection has read no COUNTRYLIST record in sequence.
  EXPECT_EQ(ReadRows(connection_,
                     "SELECT R.MON$RECORD_SEQ_READS FROM MON$TABLE_STATS T"
                     " JOIN MON$RECORD_STATS R ON R.MON$STAT_ID = T.MON$RECORD_STAT_ID"
                     " JOIN MON$ATTACHMENTS A ON A.MON$STAT_ID = T.MON$STAT_ID"
                     " WHERE A.MON$ATTACHMENT_ID = CURRENT_CONNECTION"
                     " AND T.MON$TABLE_NAME = 'COUNTRYLIST' AND R.MON$RECORD_SEQ_READS > 0"),
            "");
}

TEST_F(DbRowTest, RowThatWasDeletedMeanwhileIsAFailure) {
  DbRow row(connection_, tables::kVisit);
  row.Set("HEIGHT", 1.0);
  row.Post();
  // The row is deleted behind the object's back, so its next update finds nothing to change and
  // must throw.
  DbStatement(connection_, "DELETE FROM PATIENTVISIT").Execute();
  row.Set("HEIGHT", 2.0);
  EXPECT_THROW(row.Post(), std::runtime_error);
}

}  // namespace
}  // namespace station
