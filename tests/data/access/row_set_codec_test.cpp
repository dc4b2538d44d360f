/*
 * Checks that a set of rows survives being encoded and decoded, and that bytes which aren't
 * exactly one such set are refused. Rows() builds a sample with a row in each state that matters,
 * and both tests start from it: one compares field by field, the other damages the bytes.
 */
#include "data/access/row_set_codec.h"

#include <gtest/gtest.h>

#include "platform/rpc/exceptions.h"

namespace station {
namespace {

RowSet Rows() {
  RowSet set{.columns = std::make_shared<const RowColumns>(
                 RowColumns{{"NAME", "T", DbType::Text, 64}, {"N", "T", DbType::Float}})};
  set.rows.emplace_back(set.columns, std::vector<DbValue>{"Grün", 1.5});
  // The length is given because the text begins with a zero byte, at which a plain literal would
  // end.
  set.rows.emplace_back(set.columns, std::vector<DbValue>{std::string("\0b", 2), nullptr});
  set.rows.back().Set("N", std::int64_t{1} << 60);
  set.rows.emplace_back(set.columns, std::vector<DbValue>{true, -1});
  set.rows.back().Delete();
  set.rows.emplace_back(set.columns);
  set.rows.back().Set("NAME", "new");
  // 3 is the index of the new row, the last of the four.
  set.refusals.push_back({3, "taken", true});
  return set;
}

TEST(RowSetCodecTest, RowsArriveWithTheirStateAndWhatWasStored) {
  const RowSet sent = Rows();
  const RowSet arrived = Decode<RowSet>(Encode(sent));
  ASSERT_EQ(arrived.rows.size(), sent.rows.size());
  for (std::size_t row = 0; row < sent.rows.size(); ++row) {
    EXPECT_EQ(arrived.rows[row].State(), sent.rows[row].State());
    for (std::size_t i = 0; i < sent.columns->size(); ++i) {
      EXPECT_EQ(arrived.rows[row][i].Get(), sent.rows[row][i].Get());
      // The old values have to arrive too, since updates find their rows by them.
      EXPECT_EQ(arrived.rows[row].OldValue(i).Get(), sent.rows[row].OldValue(i).Get());
    }
  }
  EXPECT_EQ((*arrived.columns)[0].name, "NAME");
  EXPECT_EQ((*arrived.columns)[0].size, 64);
  EXPECT_EQ(arrived.refusals.at(0).message, "taken");
  EXPECT_TRUE(arrived.refusals.at(0).key_taken);
}

TEST(RowSetCodecTest, OtherBytesAreRefused) {
  const Binary good = Encode(Rows());
  const auto is_refused = [](const Binary& bytes) {
    try {
      Decode<RowSet>(bytes);
      return false;
    } catch (const EReadError&) {
      // Only these two count as a refusal; any other exception escapes and fails the test.
      return true;
    } catch (const EROException&) {
      return true;
    }
  };
  for (std::size_t size = 1; size < good.size(); ++size) {
    EXPECT_TRUE(is_refused(Binary(good.begin(), good.begin() + size))) << size;
  }
  Binary longer = good;
  longer.push_back(std::byte{0});
  EXPECT_TRUE(is_refused(longer));
  // Who looks at a column by its name would see the first one, and the database take the last.
  RowSet doubled{.columns = std::make_shared<const RowColumns>(
                     RowColumns{{"N", "T", DbType::Float}, {"N", "T", DbType::Float}})};
  EXPECT_TRUE(is_refused(Encode(doubled)));
  // A changed byte may make other rows, but never anything worse.
  for (std::size_t i = 0; i < good.size(); ++i) {
    for (const int value : {0x00, 0x7F, 0xFF}) {
      Binary changed = good;
      changed[i] = std::byte(value);
      // The result doesn't matter here, as some changes still give a valid set.
      is_refused(changed);
    }
  }
}

}  // namespace
}  // namespace station
