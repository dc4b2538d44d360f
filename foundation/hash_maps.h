#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "platform/exceptions.h"
#include "platform/lock.h"

namespace station {

class EHashError : public EStationError {
 public:
  using EStationError::EStationError;
};
class EHashFindError : public EHashError {
 public:
  explicit EHashFindError(std::string_view key)
      : EHashError("Key \"" + std::string(key) + "\" not found") {}
};
class EHashInvalidKeyError : public EHashError {
 public:
  EHashInvalidKeyError() : EHashError("Key cannot be an empty string") {}
};

// Values by text. Keys that differ in case are different. None is empty: but for looking whether it
// is there, such a key throws EHashInvalidKeyError.
template <typename Value>
class THash {
 public:
  bool Exists(std::string_view key) const { return items_.find(key) != items_.end(); }

  // Null when absent; valid until the key is deleted.
  const Value* Find(std::string_view key) const {
    const auto item = items_.find(key);
    return item == items_.end() ? nullptr : &item->second;
  }
  // Throws EHashFindError when absent.
  const Value& GetItem(std::string_view key) const {
    CheckKey(key);
    if (const Value* value = Find(key)) return *value;
    throw EHashFindError(key);
  }

  // Adds or replaces.
  void SetItem(std::string_view key, Value value) {
    CheckKey(key);
    items_.insert_or_assign(std::string(key), std::move(value));
  }
  void Delete(std::string_view key) {
    CheckKey(key);
    const auto item = items_.find(key);
    if (item != items_.end()) items_.erase(item);
  }
  // A value that the new name already had is lost. Throws EHashFindError when the old one is
  // absent.
  void Rename(std::string_view key, std::string_view new_name) {
    CheckKey(key);
    CheckKey(new_name);
    const auto item = items_.find(key);
    if (item == items_.end()) throw EHashFindError(key);
    if (key == new_name) return;
    auto node = items_.extract(item);
    node.key() = new_name;
    Delete(node.key());  // not new_name, which may be the key of what goes
    items_.insert(std::move(node));
  }
  void Clear() { items_.clear(); }
  int ItemCount() const { return static_cast<int>(items_.size()); }

  // Pairs of key and value, in no order.
  auto begin() const { return items_.begin(); }
  auto end() const { return items_.end(); }

 private:
  static void CheckKey(std::string_view key) {
    if (key.empty()) throw EHashInvalidKeyError();
  }

  struct TextHash : std::hash<std::string_view> {
    using is_transparent = void;
  };
  std::unordered_map<std::string, Value, TextHash, std::equal_to<>> items_;
};

using TIntegerHash = THash<std::int32_t>;
using TFloat64Hash = THash<double>;
template <typename T>
using TObjectHash = THash<std::unique_ptr<T>>;
template <typename T>
using TInterfaceHash = THash<std::shared_ptr<T>>;

// Where a file was copied or moved from and to.
struct TZRFileOperationTracer {
  std::string SrcFileName;
  std::string SrcVolumeID;
  std::string DestFileName;
  std::string DestVolumeID;
};
using TZRFileOperationTracerHash = THash<TZRFileOperationTracer>;

// Shared objects by text, for several threads. The end of an object that leaves the map may use the
// map.
template <typename T>
class TZRThreadSafeInterfaceHash {
 public:
  // Null when absent.
  std::shared_ptr<T> GetItem(std::string_view key) const {
    if (key.empty()) throw EHashInvalidKeyError();
    const MutexLock lock(mutex_);
    const std::shared_ptr<T>* item = hash_.Find(key);
    return item ? *item : nullptr;
  }
  void SetItem(std::string_view key, std::shared_ptr<T> item) {
    std::shared_ptr<T> former;
    Locked([&](auto& hash) {
      if (const auto* found = hash.Find(key)) former = *found;
      hash.SetItem(key, std::move(item));
    });
  }
  void Delete(std::string_view key) {
    std::shared_ptr<T> former;
    Locked([&](auto& hash) {
      if (const auto* found = hash.Find(key)) former = *found;
      hash.Delete(key);
    });
  }
  void Clear() {
    TInterfaceHash<T> former;
    Locked([&](auto& hash) { std::swap(hash, former); });
  }

  // Runs several steps on the TInterfaceHash while no other thread uses it.
  template <typename Steps>
  auto Locked(Steps steps) {
    const MutexLock lock(mutex_);
    return steps(hash_);
  }

 private:
  mutable Mutex mutex_;
  TInterfaceHash<T> hash_ GUARDED_BY(mutex_);
};

// Objects in the order in which they were added, each also found by its key if it has one.
template <typename T>
class TZRObjectListWithHash {
 public:
  void AddItem(std::shared_ptr<T> object, std::string_view key) {
    if (!key.empty()) hash_.SetItem(key, object);
    list_.push_back(std::move(object));
  }
  // Null when absent.
  std::shared_ptr<T> FindObjectFromKey(std::string_view key) const {
    const std::shared_ptr<T>* object = hash_.Find(key);
    return object ? *object : nullptr;
  }
  // Take an object out of the list; its key then finds nothing, or still the object.
  std::shared_ptr<T> ExtractWithKey(std::string_view key) {
    const std::shared_ptr<T> object = FindObjectFromKey(key);
    if (!object) return nullptr;
    hash_.Delete(key);
    ExtractObjectAndLeaveKey(*object);
    return object;
  }
  void ExtractObjectAndLeaveKey(const T& object) {
    std::erase_if(list_, [&](const auto& item) { return item.get() == &object; });
  }

  const std::shared_ptr<T>& GetItem(int index) const { return list_.at(index); }
  int GetCount() const { return static_cast<int>(list_.size()); }
  auto begin() const { return list_.begin(); }
  auto end() const { return list_.end(); }
  void Clear() {
    hash_.Clear();
    list_.clear();
  }

 private:
  TInterfaceHash<T> hash_;
  std::vector<std::shared_ptr<T>> list_;
};

}  // namespace station
