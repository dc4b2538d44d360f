/*
 * Stands in for the database behind the configuration table. Each MemorySource works on a
 * MemoryTable owned by the test, so rows survive when a configuration closes, and the test can
 * steer failures through the table's fields.
 */
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "foundation/config/config_table.h"

namespace station {

// A CONFIG table that outlives the configurations on it.
struct MemoryTable {
  std::map<std::pair<std::string, std::string>, ConfigRow> rows;
  std::string refused_item;             // A change that the database does not take.
  bool unreachable = false;             // As when the network is down.
  std::function<void()> while_working;  // What happens during an exchange.
  int fetches = 0;

  // Replaces a row of the same user and item, whereas Apply merges into it.
  void Add(ConfigRow row) { rows[{row.UserName, row.Item}] = row; }
};

class MemorySource : public ConfigSource {
 public:
  explicit MemorySource(MemoryTable& table) : table_(table) {}

  std::vector<ConfigRow> Fetch(const std::string& user_name) override {
    // Comes first, so a fetch that throws is not counted.
    Work();
    ++table_.fetches;
    std::vector<ConfigRow> result;
    for (const auto& [key, row] : table_.rows) {
      if (key.first == "SYSTEM" || key.first == user_name) result.push_back(row);
    }
    return result;
  }

  std::vector<ConfigRow> Apply(const std::vector<ConfigRow>& changes) override {
    Work();
    std::vector<ConfigRow> refused;
    for (const ConfigRow& change : changes) {
      if (change.Item == table_.refused_item) {
        refused.push_back(change);
        continue;
      }
      // Creates the row if there is none; otherwise columns of one change join those of earlier
      // ones.
      table_.rows[{change.UserName, change.Item}].Merge(change);
    }
    return refused;
  }

 private:
  void Work() const {
    // Runs before the check, so it may itself make the database unreachable.
    if (table_.while_working) table_.while_working();
    if (table_.unreachable) throw std::runtime_error("The database does not answer");
  }

  MemoryTable& table_;
};

}  // namespace station
