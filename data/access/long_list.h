#pragma once

#include <algorithm>
#include <cstddef>
#include <span>

#include "data/access/sql.h"

namespace station {

// Whether a column has one of the values, as InList does it, but for any number of them:
// IsIn("S.STUDYINSTANCEUID", uids). The database takes no more than 1,500 in one list.
template <class Values>
Sql IsIn(SqlName column, const Values& values) {
  constexpr std::size_t kLongestList = 1500;
  TSQLSubCriteria any;
  std::span rest(values);
  do {
    const auto part = rest.first(std::min(kLongestList, rest.size()));
    any.AddOptionalCriteria({"%s IN %s", column, InList(part)});
    rest = rest.subspan(part.size());
  } while (!rest.empty());
  return {"(%s)", any.SQLSubCriteria()};  // its parts hold together beside other conditions
}

}  // namespace station
