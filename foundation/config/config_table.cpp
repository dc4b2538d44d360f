#include "foundation/config/config_table.h"

#include <algorithm>
#include <exception>
#include <utility>

#include "foundation/log.h"

namespace station {

void ConfigRow::Merge(const ConfigRow& change) {
  UserName = change.UserName;
  Item = change.Item;
  const auto take = [&](auto column) {
    if (change.*column) this->*column = change.*column;
  };
  take(&ConfigRow::StrValue);
  take(&ConfigRow::IntValue);
  take(&ConfigRow::FloatValue);
  take(&ConfigRow::BoolValue);
  take(&ConfigRow::BlobValue);
  take(&ConfigRow::BlobString);
  take(&ConfigRow::ValueType);
}

void TConfigModule::Open(std::unique_ptr<ConfigSource> source, std::string user_name) {
  const MutexLock exchange(exchange_);
  std::vector<ConfigRow> rows = source->Fetch(user_name);
  source_ = std::move(source);
  const MutexLock lock(mutex_);
  user_name_ = std::move(user_name);
  TakeOver(std::move(rows));
}

bool TConfigModule::IsOpen() {
  const MutexLock exchange(exchange_);
  return source_ != nullptr;
}

void TConfigModule::Refresh() {
  const MutexLock exchange(exchange_);
  if (!source_) return;
  Apply();
  try {
    MutexLock lock(mutex_);
    const std::string user = user_name_;
    lock.unlock();
    std::vector<ConfigRow> rows = source_->Fetch(user);
    lock.lock();
    TakeOver(std::move(rows));
  } catch (const std::exception& e) {
    LogMsgFmt("TConfigModule.Refresh ConfigCDS Exception %s", e.what());
  }
}

void TConfigModule::ApplyUpdates() {
  const MutexLock exchange(exchange_);
  if (source_) Apply();
}

void TConfigModule::Close() {
  const MutexLock exchange(exchange_);
  if (source_) Apply();
  source_.reset();
  const MutexLock lock(mutex_);
  for (const auto& [key, change] : changes_) {
    LogMsgFmt("TConfigModule.Close - could not store %s", key.second);
  }
  rows_.clear();
  changes_.clear();
  user_name_.clear();
  ++version_;
}

std::optional<ConfigRow> TConfigModule::Find(ConfigUser user, const std::string& item) const {
  const MutexLock lock(mutex_);
  const auto found = rows_.find({UserName(user), item});
  return found == rows_.end() ? std::nullopt : std::optional(found->second);
}

bool TConfigModule::HasItemsStartingWith(ConfigUser user, std::string_view prefix) const {
  const MutexLock lock(mutex_);
  const Key from{UserName(user), prefix};
  const auto first = rows_.lower_bound(from);
  return first != rows_.end() && first->first.first == from.first &&
         first->first.second.starts_with(prefix);
}

void TConfigModule::Change(ConfigUser user, ConfigRow change) {
  const MutexLock lock(mutex_);
  change.UserName = UserName(user);
  if (change.UserName.empty()) return;
  const Key key{change.UserName, change.Item};
  rows_[key].Merge(change);
  changes_[key].Merge(change);
  ++version_;
}

std::string TConfigModule::UserName(ConfigUser user) const {
  return user == ConfigUser::System ? "SYSTEM" : user_name_;
}

// Changes that the database does not have yet stay in force.
void TConfigModule::TakeOver(std::vector<ConfigRow> rows) {
  rows_.clear();
  for (ConfigRow& row : rows) {
    Key key{row.UserName, row.Item};
    rows_.insert_or_assign(std::move(key), std::move(row));
  }
  for (const auto& [key, change] : changes_) rows_[key].Merge(change);
  ++version_;
}

// There has to be a source. What was refused, or changed again meanwhile, keeps waiting.
void TConfigModule::Apply() {
  std::vector<ConfigRow> changes;
  {
    const MutexLock lock(mutex_);
    for (const auto& [key, change] : changes_) changes.push_back(change);
  }
  if (changes.empty()) {
    LogMsg("TConfigModule ConfigCDS : No change");
    return;
  }
  constexpr int kTries = 2;
  for (int attempt = 1; attempt <= kTries; ++attempt) {
    try {
      const std::vector<ConfigRow> refused = source_->Apply(changes);
      const MutexLock lock(mutex_);
      for (const ConfigRow& change : changes) {
        const auto waiting = changes_.find({change.UserName, change.Item});
        if (std::find(refused.begin(), refused.end(), change) != refused.end()) {
          LogMsgFmt("TConfigModule.ApplyUpdates - the database refused %s", change.Item);
        } else if (waiting->second == change) {
          changes_.erase(waiting);
        }
      }
      LogMsg("TConfigModule ConfigCDS : Configuration changed applied");
      return;
    } catch (const std::exception& e) {
      LogMsgFmt("TConfigModule.ApplyUpdates ConfigCDS.ApplyUpdates Exception %s - Tried %d times",
                e.what(), attempt);
    }
  }
}

}  // namespace station
