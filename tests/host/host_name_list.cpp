#include "host/host_name_list.h"

#include <gtest/gtest.h>

namespace station {
namespace {

TEST(HostNameList, FindsTheHostOfAThread) {
  auto& list = TZRSingletonHostNameList::GetInstance();
  const std::thread::id here = std::this_thread::get_id();
  EXPECT_EQ(list.FindItem(here), std::nullopt);
  list.Add({}, "elsewhere");
  list.Add(here, "first");
  list.Add(here, "second");
  EXPECT_EQ(list.FindItem(here), "first");
  list.Remove(here);
  EXPECT_EQ(list.FindItem(here), "second");
  list.Clear();
  list.Remove(here);
  EXPECT_EQ(list.FindItem({}), std::nullopt);
}

}  // namespace
}  // namespace station
