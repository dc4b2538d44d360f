#include "services/worklist/study_descriptions.h"

#include "contract/tessarondel.h"
#include "services/base/rows.h"

namespace station {

Sql DescribedStudies(DbClient& db, const Sql& condition) {
  if (condition.empty()) return {};
  constexpr int kMost = 200;
  const auto found = Column<StringArray>(
      db,
      {"SELECT FIRST ? S.STUDYDESCRIPTION FROM STUDYDESCRIPTIONS S WHERE %s", kMost, condition});
  // One of twenty is so common that it is among the latest studies, where no index is faster.
  const int enough = 20 * static_cast<int>(found.size());
  const bool are_few = std::ssize(found) < kMost &&
                       Value<int>(db, {"SELECT COUNT(*) FROM"
                                       " (SELECT FIRST ? 1 AS ONE FROM STUDYDESCRIPTIONS)",
                                       enough}) == enough;
  if (!are_few) return condition;
  return {"(%s) AND S.STUDYDESCRIPTION COLLATE UNICODE_CI_AI IN %s", condition, InList(found)};
}

}  // namespace station
