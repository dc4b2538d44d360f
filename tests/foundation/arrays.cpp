/*
 * Pins down how the arrays treat positions, missing values, null pointers and ownership. The
 * integer array ignores what it can't find or reach, while the array of shared objects throws for
 * a bad index on writing and returns null on reading. The last test watches the count that objects
 * see while they are being destroyed.
 */
#include "foundation/arrays.h"

#include <gmock/gmock.h>

namespace station {
namespace {

using testing::ElementsAre;

TZRIntArray Numbers(std::initializer_list<int> values) {
  TZRIntArray array;
  for (const int value : values) array.Insert(value);
  return array;
}

TEST(Arrays, Integers) {
  TZRIntArray array = Numbers({1, 2, 3});
  array.Move(0, 2);
  EXPECT_THAT(array, ElementsAre(2, 3, 1));
  array.Move(2, 0);
  // Position 3 lies past the end of three items, so nothing moves.
  array.Move(0, 3);
  EXPECT_THAT(array, ElementsAre(1, 2, 3));
  // Delete takes a value and DeleteIndex a position. Only the first call finds something: 7 is
  // absent, and 2 and -1 are no positions in {1, 3}.
  array.Delete(2);
  array.Delete(7);
  array.DeleteIndex(2);
  array.DeleteIndex(-1);
  EXPECT_EQ(array, Numbers({1, 3}));
  EXPECT_EQ(array.IndexOf(3), 1);
  EXPECT_EQ(array.IndexOf(2), -1);
}

struct Base {
  virtual ~Base() = default;
};
struct Other {
  virtual ~Other() = default;
  int value = 0;
};
// Base comes second, so a pointer to it differs from the address of the whole object.
struct Both : Other, Base {};

TEST(Arrays, SharedObjects) {
  const auto first = std::make_shared<Both>();
  const auto second = std::make_shared<Both>();
  TZRInterfaceArray<Base> array;
  // Add refuses null with -1, whereas Insert accepts it.
  EXPECT_EQ(array.Add(nullptr), -1);
  EXPECT_EQ(array.Add(first), 0);
  array.Insert(0, nullptr);
  array.Insert(2, second);
  EXPECT_THAT(array, ElementsAre(nullptr, first, second));
  EXPECT_EQ(array.IndexOf(second), 2);  // found through another of its bases
  EXPECT_EQ(array.GetItem(9), nullptr);

  try {
    array.Insert(4, first);
    FAIL();
  } catch (const std::out_of_range& error) {
    EXPECT_STREQ(error.what(), "Index 4 not accessible by array (3).");
  }
  EXPECT_THROW(array.SetItem(3, first), std::out_of_range);
  EXPECT_THROW(array.SetCount(-1), std::length_error);
  EXPECT_THAT(array, ElementsAre(nullptr, first, second));

  // The array is its own source while it grows; the null is skipped, so 3 items become 5.
  array.AddArray(array);
  EXPECT_THAT(array, ElementsAre(nullptr, first, second, first, second));
  EXPECT_EQ(array.Remove(first), 1);
  EXPECT_EQ(array.Remove(std::make_shared<Both>()), -1);
  array.Swap(0, 1);
  EXPECT_THAT(array, ElementsAre(second, nullptr, first, second));
  array.Clear();
  EXPECT_EQ(first.use_count(), 1);
}

TEST(Arrays, ObjectsThatGoFindTheListWithoutThem) {
  struct Leaver {
    const TZRInterfaceArray<Leaver>& list;
    std::vector<int>& left;
    ~Leaver() { left.push_back(list.GetCount()); }
  };
  std::vector<int> left;
  TZRInterfaceArray<Leaver> array;
  for (int i = 0; i < 6; ++i) array.Add(std::shared_ptr<Leaver>(new Leaver{array, left}));
  array.Delete(0);
  array.SetCount(3);
  array.Clear();
  // Delete leaves 5 of 6, SetCount destroys two that see 3, and Clear destroys three that see 0:
  // items leave the list before they die.
  EXPECT_THAT(left, ElementsAre(5, 3, 3, 0, 0, 0));
}

}  // namespace
}  // namespace station
