// Apart from priority_model.cpp, which front ends have without the database.

#include <algorithm>

#include "data/access/priority_model.h"
#include "data/dicomtypes/dicom_codes.h"
#include "database/connection/db_statement.h"
#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "foundation/text.h"

namespace station {

TZRPriorityListModel TZRPriorityListModel::Read(DbConnection& connection) {
  TZRPriorityListModel model;
  DbStatement query(connection,
                    "SELECT PRIORITYID, PRIORITYNAME, PRIORITYVALUE, FONTCOLOR FROM PRIORITY"
                    " ORDER BY PRIORITYVALUE, PRIORITYID");
  for (query.Open(); query.Fetch();) {
    TZRPriorityInfo& priority = model.priorities.Add();
    priority.PriorityID = query[0].AsInteger();
    priority.PriorityName = query[1].AsString();
    priority.PriorityValue = query[2].AsInteger();
    priority.FontColor = query[3].AsInteger();
  }
  DbStatement former(connection, "SELECT NAME, PRIORITYID FROM FORMERPRIORITY");
  for (former.Open(); former.Fetch();) {
    model.former_names.push_back({former[0].AsString(), former[1].AsInteger()});
  }
  return model;
}

std::optional<int> TZRPriorityListModel::FromWord(std::string_view word) const {
  if (const auto named = GetPriorityValue(word)) return named;
  const auto number = ReqProcPriorityToPriority(ZRUpperCase(Trim(word)));
  return number ? std::optional(FromWordNumber(*number)) : std::nullopt;
}

int TZRPriorityListModel::FromWordNumber(int number) const {
  if (const auto named = GetPriorityValue(PriorityToReqProcPriority(number))) return *named;
  if (number < kRoutine) {
    const auto* const shown = FindShownPriority(std::min(number, FromWordNumber(kRoutine) - 1));
    const int listed = shown ? shown->PriorityValue : number;
    // A word whose own priority is gone means nothing more urgent than the word before it.
    return number > 0 ? std::max(listed, FromWordNumber(number > 5 ? 5 : 0)) : listed;
  }
  const int usual = Configuration().System().DefaultNewStudyPriorityValue.GetValue();
  const TZRPriorityInfo* const lowest = FindPriority(usual) ? nullptr : FindLowestPriority();
  return lowest ? lowest->PriorityValue : usual;
}

int TZRPriorityListModel::ToWordNumber(int value) const {
  std::optional<int> closest;
  for (const int number : {0, 5, 10, kRoutine}) {
    const int listed = FromWordNumber(number);
    const int best = FromWordNumber(closest.value_or(number));
    const bool is_closer = best > value ? listed < best : listed <= value && listed > best;
    if (!closest || is_closer) closest = number;
  }
  return *closest;
}

}  // namespace station
