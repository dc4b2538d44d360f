#pragma once

#include <string>
#include <vector>

#include "foundation/dates.h"

namespace station {

struct TZRDateGroupItem {
  std::string Title;
  int StartDate;  // day number of the first day that belongs to the group
};

// Sorts the dates of a list into groups such as "Tomorrow", "Today", "Mon - Wed" and "Last Week",
// seen from one moment. A list that stays open past midnight takes a new one.
class VEXDRA_EXPORTED TZRDateGroup {
 public:
  // New names each weekday of this week and the weeks and months around it; Old joins weekdays.
  enum class Ranges { Old, New };

  explicit TZRDateGroup(Ranges ranges, TDateTime now = Now());

  TDateTime ReferenceNow() const { return now_; }
  // From the latest group to the earliest, "Older".
  const std::vector<TZRDateGroupItem>& Items() const { return items_; }

  std::size_t QueryGroupIndex(TDateTime date) const;
  // The last group's title also says up to which date it reaches.
  std::string QueryGroupTitle(TDateTime date) const;

 private:
  void AddNewRanges();
  void AddOldRanges();
  void Add(std::string title, int start_date);

  TDateTime now_;
  int today_;
  int weekday_;  // 1 is Monday
  int monday_;   // of this week
  int previous_month_;
  std::vector<TZRDateGroupItem> items_;
};

}  // namespace station
