#pragma once

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <memory>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

namespace station {

// What the two lists below share: places that are not there are left alone.
template <typename Item>
class TZRArray {
 public:
  using value_type = Item;
  using const_iterator = typename std::vector<Item>::const_iterator;

  int GetCount() const { return static_cast<int>(items_.size()); }
  // New places hold 0 or nothing.
  void SetCount(int count) {
    if (count < 0) throw std::length_error("Length " + std::to_string(count) + " out of bounds");
    // Objects go once the list has its new length, as in DeleteIndex.
    const auto cut = items_.begin() + std::min(count, GetCount());
    const std::vector<Item> rest(std::make_move_iterator(cut),
                                 std::make_move_iterator(items_.end()));
    items_.resize(count);
  }
  // -1 when absent.
  int IndexOf(const Item& item) const {
    const auto found = std::ranges::find(items_, item);
    return found == items_.end() ? -1 : static_cast<int>(found - items_.begin());
  }
  void DeleteIndex(int index) {
    if (!Has(index)) return;
    // An object goes once the others are in their places, since its end may change the list.
    [[maybe_unused]] const Item deleted = std::exchange(items_[index], {});
    items_.erase(items_.begin() + index);
  }
  // Takes an item out and puts it where it then has the new index.
  void Move(int index, int new_index) {
    if (!Has(index) || !Has(new_index)) return;
    const auto item = items_.begin() + index;
    const auto place = items_.begin() + new_index;
    if (index < new_index) {
      std::rotate(item, item + 1, place + 1);
    } else {
      std::rotate(place, item, item + 1);
    }
  }
  void Swap(int index, int other_index) {
    if (Has(index) && Has(other_index)) std::swap(items_[index], items_[other_index]);
  }
  void Clear() { std::vector<Item>().swap(items_); }

  const_iterator begin() const { return items_.begin(); }
  const_iterator end() const { return items_.end(); }
  bool operator==(const TZRArray&) const = default;

 protected:
  bool Has(int index) const { return index >= 0 && index < GetCount(); }

  std::vector<Item> items_;
};

class TZRIntArray : public TZRArray<std::int32_t> {
 public:
  // Appends, its name notwithstanding.
  void Insert(std::int32_t value) { items_.push_back(value); }
  // Removes the first such value.
  void Delete(std::int32_t value) { DeleteIndex(IndexOf(value)); }
  // The index must be valid.
  std::int32_t GetItem(int index) const { return items_[index]; }
  void WriteItem(int index, std::int32_t value) { items_[index] = value; }
};

// Shared objects in a fixed order, told apart by identity. Places may be empty.
template <typename T>
class TZRInterfaceArray : public TZRArray<std::shared_ptr<T>> {
 public:
  using Item = std::shared_ptr<T>;

  // Null for a place that is not there.
  Item GetItem(int index) const { return this->Has(index) ? this->items_[index] : nullptr; }
  void SetItem(int index, Item item) {
    if (!this->Has(index)) {
      throw std::out_of_range("Index " + std::to_string(index) + " out of bounds");
    }
    this->items_[index] = std::move(item);
  }
  // Appends and returns the index; null is not added and gives -1.
  int Add(Item item) {
    if (!item) return -1;
    this->items_.push_back(std::move(item));
    return this->GetCount() - 1;
  }
  void AddArray(const TZRInterfaceArray& array) {
    for (int i = 0, count = array.GetCount(); i < count; ++i) Add(array.GetItem(i));
  }
  void Insert(int index, Item item) {
    if (this->Has(index)) {
      this->items_.insert(this->items_.begin() + index, std::move(item));
    } else if (index == this->GetCount()) {
      Add(std::move(item));
    } else {
      throw std::out_of_range("Index " + std::to_string(index) + " not accessible by array (" +
                              std::to_string(this->GetCount()) + ").");
    }
  }
  // Returns the index that the item had, -1 when absent.
  int Remove(const Item& item) {
    const int index = this->IndexOf(item);
    this->DeleteIndex(index);
    return index;
  }
  void Delete(int index) { this->DeleteIndex(index); }
};

}  // namespace station
