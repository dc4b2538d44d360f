#include "foundation/hash_maps.h"

#include <gtest/gtest.h>

#include <thread>

namespace station {
namespace {

TEST(HashMaps, KeysAndValues) {
  TIntegerHash hash;
  hash.SetItem("Key", 1);
  hash.SetItem("key", 2);
  hash.SetItem("key", 3);
  EXPECT_EQ(hash.ItemCount(), 2);
  EXPECT_EQ(hash.GetItem("Key"), 1);
  EXPECT_EQ(*hash.Find("key"), 3);
  EXPECT_EQ(hash.Find("none"), nullptr);
  EXPECT_FALSE(hash.Exists(""));
  EXPECT_THROW(hash.SetItem("", 1), EHashInvalidKeyError);
  EXPECT_THROW(hash.GetItem(""), EHashInvalidKeyError);
  EXPECT_THROW(hash.Delete(""), EHashInvalidKeyError);
  EXPECT_THROW(hash.Rename("", "key"), EHashInvalidKeyError);
  try {
    hash.GetItem("none");
    FAIL();
  } catch (const EHashFindError& error) {
    EXPECT_STREQ(error.what(), "Key \"none\" not found");
  }
}

TEST(HashMaps, RenameTakesTheValueAlong) {
  const auto value = std::make_shared<int>(1);
  const auto lost = std::make_shared<int>(2);
  TInterfaceHash<int> hash;
  hash.SetItem("a", value);
  hash.SetItem("b", lost);
  hash.Rename("a", "b");
  EXPECT_EQ(hash.ItemCount(), 1);
  EXPECT_EQ(hash.GetItem("b"), value);
  EXPECT_EQ(lost.use_count(), 1);
  hash.Rename("b", "b");
  EXPECT_TRUE(hash.Exists("b"));
  EXPECT_THROW(hash.Rename("a", "c"), EHashFindError);

  const std::string own_key(100, 'c');
  hash.SetItem(own_key, lost);
  for (const auto& [key, item] : hash) {
    if (item != lost) continue;
    hash.Rename("b", key);
    break;
  }
  EXPECT_EQ(hash.GetItem(own_key), value);
}

TEST(HashMaps, ThreadsShareAMap) {
  TZRThreadSafeInterfaceHash<int> hash;
  std::vector<std::jthread> threads;
  for (int t = 0; t < 4; ++t) {
    threads.emplace_back([&hash, t] {
      const std::string key = std::to_string(t);
      for (int i = 0; i < 1000; ++i) {
        hash.SetItem(key, std::make_shared<int>(i));
        EXPECT_EQ(*hash.GetItem(key), i);
        hash.Delete(key);
      }
    });
  }
  threads.clear();
  EXPECT_EQ(hash.Locked([](auto& map) { return map.ItemCount(); }), 0);
}

TEST(HashMaps, AnObjectMayUseTheMapThatItLeaves) {
  TZRThreadSafeInterfaceHash<int> hash;
  int found = 0;
  const auto add = [&] {
    hash.SetItem("key", {new int, [&](int* object) {
                           found += hash.GetItem("other") != nullptr;
                           delete object;
                         }});
  };
  hash.SetItem("other", std::make_shared<int>());
  add();
  add();
  hash.Delete("key");
  EXPECT_EQ(found, 2);
  add();
  hash.Clear();
  EXPECT_EQ(found, 2);
  EXPECT_THROW(hash.GetItem(""), EHashInvalidKeyError);
}

TEST(HashMaps, ListWithKeys) {
  TZRObjectListWithHash<int> list;
  const auto one = std::make_shared<int>(1);
  list.AddItem(one, "one");
  list.AddItem(std::make_shared<int>(2), "two");
  EXPECT_EQ(*list.GetItem(1), 2);

  EXPECT_EQ(list.ExtractWithKey("one"), one);
  EXPECT_EQ(list.FindObjectFromKey("one"), nullptr);
  EXPECT_EQ(list.ExtractWithKey("one"), nullptr);

  list.ExtractObjectAndLeaveKey(*list.FindObjectFromKey("two"));
  EXPECT_EQ(list.GetCount(), 0);
  EXPECT_EQ(*list.FindObjectFromKey("two"), 2);

  list.AddItem(one, "");
  EXPECT_EQ(list.GetItem(0), one);
  EXPECT_EQ(list.ExtractWithKey(""), nullptr);
}

}  // namespace
}  // namespace station
