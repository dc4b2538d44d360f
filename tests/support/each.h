#pragma once

#include <vector>

#include "platform/rpc/record.h"

namespace station {

// One value of each record:
//   EXPECT_THAT(Each(rules, &TZRRoutingRuleInfo::RuleName), ElementsAre("A", "B"));
template <class T, class M>
std::vector<M> Each(const List<T>& list, M T::*member) {
  std::vector<M> values;
  for (const T& element : list) values.push_back(element.*member);
  return values;
}

}  // namespace station
