#pragma once

#include <algorithm>
#include <ranges>

#include "data/access/sql.h"

namespace station {

// Whether a column has one of the values, as InList does it, but for any number of them:
// IsIn("S.STUDYINSTANCEUID", uids). The database takes no more than 1,500 in one list.
template <class Values>
Sql IsIn(SqlName column, const Values& values) {
  constexpr std::ptrdiff_t kLongestList = 1500;
  TSQLSubCriteria any;
  auto rest = std::ranges::subrange(values.begin(), values.end());
  do {
    const auto part = std::min<std::ptrdiff_t>(kLongestList, std::ranges::ssize(rest));
    any.AddOptionalCriteria(
        {"%s IN %s", column, InList(std::ranges::subrange(rest.begin(), rest.begin() + part))});
    rest.advance(part);
  } while (!rest.empty());
  return {"(%s)", any.SQLSubCriteria()};  // its parts hold together beside other conditions
}

}  // namespace station
