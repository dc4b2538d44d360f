#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "contract/priority.h"
#include "platform/exported.h"

namespace station {

class DbConnection;

// The priorities of studies as the practice has set them up: names and colors for values, of which
// the smaller one is the more urgent.
struct VEXDRA_EXPORTED TZRPriorityListModel {
  static constexpr int kRoutine = 20;  // the number of that word

  TZRPriorityInfoList priorities;

  // What some were called before. Devices, and forms with words of their own, go on with that.
  struct FormerName {
    std::string name;
    int priority_id;
  };
  std::vector<FormerName> former_names;

  // The most urgent first.
  static TZRPriorityListModel Read(DbConnection& connection);

  // Null for a name or a value that no priority has. Case and blanks around the name do not count.
  const TZRPriorityInfo* FindPriority(std::string_view name) const;
  const TZRPriorityInfo* FindPriority(int value) const;
  std::optional<int> GetPriorityValue(std::string_view name) const;
  // Of a value between two priorities, the more urgent one; null, or empty, without priorities.
  const TZRPriorityInfo* FindShownPriority(int value) const;
  std::string GetPriorityName(int value) const;
  // Forms of records and DICOM objects have words of their own, which stand for 0, 5, 10 and 20
  // (dicom_codes.h). Where the list has, or had, such a name, its number counts. Otherwise routine
  // is what new exams have, and the other words are more urgent than that.
  std::optional<int> FromWord(std::string_view word) const;  // or a name; nothing for any other
  int FromWordNumber(int number) const;
  int ToWordNumber(int value) const;  // of the word that comes closest
  // What an exam's number is to be raised by where 20 stands for routine: in the queues to other
  // stations, which more urgent ones leave at any hour.
  int ToUsualNumbers() const { return kRoutine - FromWordNumber(kRoutine); }
  // The least urgent one; null without priorities.
  const TZRPriorityInfo* FindLowestPriority() const;
};

// What a user changes in the list, until PriorityService.PostPriorities gets it. Priorities that
// are not stored yet have negative IDs.
struct VEXDRA_EXPORTED TZRDeltaPriorityModel {
  TZRPriorityInfoList updates_and_inserts;
  IntArray deletions;

  bool IsEmpty() const { return updates_and_inserts.empty() && deletions.empty(); }
  // Takes the priority as it is now. One that is as it was before is no change any more.
  void UpdateOrInsertModel(const TZRPriorityInfo& priority, bool change_has_been_made);
  void DeleteIDs(const IntArray& ids);
};

}  // namespace station
