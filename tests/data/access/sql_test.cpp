/*
 * Builds SQL statements from parts and compares the result, with its bound values written in,
 * against the expected text. Read does that substitution for whichever builder is passed as a
 * BoundSql, so one comparison covers both the statement text and the order of its values. The
 * builders are read more than once while parts are added, as reading them doesn't use them up. The
 * last test covers the helpers that turn typed search texts into lists, patterns and conditions.
 */
#include "data/access/sql.h"

#include <gmock/gmock.h>

#include "tests/support/test_database.h"

namespace station {
namespace {

using ::testing::ElementsAre;

// The statement with its values in place of the "?".
std::string Read(const BoundSql& sql) {
  std::string text = sql.text;
  std::size_t position = 0;
  for (const DbValue& value : sql.values) {
    const auto* characters = std::get_if<std::string>(&value.Get());
    const auto* number = std::get_if<std::int64_t>(&value.Get());
    const std::string shown = characters ? "'" + *characters + "'"
                              : number   ? std::to_string(*number)
                                         : "NULL";
    // The search goes on behind the inserted value, so a "?" within a value isn't taken for the
    // next placeholder.
    position = text.find('?', position);
    text.replace(position, 1, shown);
    position += shown.size();
  }
  return text;
}

TEST(SqlTest, ASelectIsPutTogetherFromItsParts) {
  TSQLSelect select({"SELECT S.ID FROM STUDY S JOIN A ON A.ID = ?", 7});
  EXPECT_EQ(Read(select), "SELECT S.ID FROM STUDY S JOIN A ON A.ID = 7");

  // Empty criteria leave no trace: the WHERE below starts with the condition on S.READERID.
  select.AddCriteria({});
  select.AddCriteria({"S.%sID = ?", SqlName("READER"), 5});
  TSQLSubCriteria alternatives;
  // The length 9 is needed because the literal would otherwise end at its zero character. That
  // character becomes a blank and the outer blanks are cut, which gives "O' Neil".
  alternatives.AddOptionalCriteria({"S.NAME = ?", std::string(" O'\0Neil ", 9)});
  alternatives.AddOptionalCriteria(AnyOf("S.PRIORITY = ?", std::vector{1, 2}));
  select.AddCriteria(alternatives.SQLSubCriteria());
  select.AddExplicitJoin({"JOIN B ON B.ID = S.ID"});
  // The same join is added twice but must appear once.
  select.AddExplicitJoin({"JOIN B ON B.ID = S.ID"});
  select.AddOrder({"S.DATE DESC"});
  select.AddOrder({"S.ID"});
  select.AddRowsLimit(50);
  EXPECT_EQ(
      Read(select),
      "SELECT S.ID FROM STUDY S JOIN A ON A.ID = 7 JOIN B ON B.ID = S.ID"
      " WHERE (S.READERID = 5) AND ((S.NAME = 'O' Neil') OR ((S.PRIORITY = 1) OR (S.PRIORITY ="
      " 2))) ORDER BY S.DATE DESC, S.ID ROWS 50");
}

TEST(SqlTest, InsertsAndUpdatesWriteEmptyTextsAsNull) {
  TZRSQLInsertIntoTable insert("EMPLOYER");
  // Without a column there is no statement to write.
  EXPECT_THROW(insert.GetSQL(), std::logic_error);
  insert.AddColumnValue("EMPLOYERID", 12);
  insert.AddColumnValue("EMPLOYERNAME", " Northside '); DROP TABLE EMPLOYER; --");
  EXPECT_EQ(Read(insert),
            "INSERT INTO EMPLOYER (EMPLOYERID, EMPLOYERNAME) VALUES (12, 'Northside '); DROP TABLE"
            " EMPLOYER; --')");

  TZRSQLUpdateTable update("EMPLOYER");
  // Blank text becomes NULL unless EmptyText::Kept asks for ''.
  update.AddColumnValue("NOTES", " ");
  update.AddColumnValue("CITY", "", EmptyText::Kept);
  EXPECT_EQ(Read(update), "UPDATE EMPLOYER SET NOTES = NULL, CITY = ''");
  update.AddUpdateWhereAnd({"EMPLOYERID = ?", 12});
  update.AddUpdateWhereOr({"CITY IS NULL"});
  EXPECT_EQ(
      Read(update),
      "UPDATE EMPLOYER SET NOTES = NULL, CITY = '' WHERE (EMPLOYERID = 12) OR (CITY IS NULL)");
}

TEST(SqlTest, SearchTextsBecomeConditions) {
  EXPECT_THAT(SplitSearchList(" CITY \\\\STATE, EAST\\ "), ElementsAre("CITY", "STATE, EAST"));
  EXPECT_EQ(AddLikeWildcard(""), "");
  EXPECT_EQ(AddLikeWildcard("abc"), "abc%");
  EXPECT_EQ(AddLikeWildcard("abc%"), "abc%");
  // One "%" at the end counts as the wildcard; after two of them another is added.
  EXPECT_EQ(AddLikeWildcard("abc%%"), "abc%%%");

  // Blanks and tabs separate words, quotes hold a phrase together, and the 40 letters are cut to
  // 32.
  EXPECT_EQ(
      Read(BuildContainingCriteria(" chest\t\"left lung\"  " + std::string(40, 'x'), "P.DESC",
                                   "AND")),
      "(P.DESC CONTAINING 'chest') AND (P.DESC CONTAINING 'left lung') AND (P.DESC CONTAINING '" +
          std::string(32, 'x') + "')");
  EXPECT_TRUE(BuildContainingCriteria(" ", "P.DESC", "OR").empty());
}

}  // namespace
}  // namespace station
