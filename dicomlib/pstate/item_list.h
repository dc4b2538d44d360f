#pragma once

#include <algorithm>
#include <cstddef>
#include <iterator>
#include <memory>
#include <vector>

#include "dcmtk/config/osconfig.h"
#include "dcmtk/dcmdata/dcitem.h"
#include "dcmtk/dcmdata/dcsequen.h"

namespace quennic {

// The items of one sequence, in its order. An item has `OFCondition read(DcmItem&)` and
// `OFCondition write(DcmItem&)`; it stays where it is in memory until it leaves the list. A weak
// pointer tells when that has happened.
template <class Item>
class ItemList {
 public:
  ItemList() = default;
  ItemList(const ItemList& other) { *this = other; }
  ItemList(ItemList&&) = default;
  ItemList& operator=(ItemList&&) = default;
  ItemList& operator=(const ItemList& other) {
    std::vector<std::shared_ptr<Item>> copies;
    copies.reserve(other.size());
    for (const Item& item : other) copies.push_back(std::make_shared<Item>(item));
    items_ = std::move(copies);
    return *this;
  }

  // Appends an item for each of the sequence's; `more` goes to their read(). One that fails stays
  // in the list; the first failure is the result. Without the sequence there is nothing to read.
  template <class... More>
  OFCondition read(DcmItem& dataset, const DcmTagKey& sequence, const More&... more) {
    DcmSequenceOfItems* items = nullptr;
    if (dataset.findAndGetSequence(sequence, items).bad() || !items) return EC_Normal;
    OFCondition result = EC_Normal;
    for (DcmObject* item = items->nextInContainer(nullptr); item;
         item = items->nextInContainer(item)) {
      const OFCondition read = append().read(static_cast<DcmItem&>(*item), more...);
      if (result.good()) result = read;
    }
    return result;
  }

  enum class WhenEmpty { LeaveOut, Write };

  // Replaces the sequence. After a failure the dataset has none.
  OFCondition write(DcmItem& dataset, const DcmTag& sequence,
                    WhenEmpty when_empty = WhenEmpty::LeaveOut) {
    dataset.findAndDeleteElement(sequence);
    if (empty() && when_empty == WhenEmpty::LeaveOut) return EC_Normal;
    auto items = std::make_unique<DcmSequenceOfItems>(sequence);
    for (const auto& item : items_) {
      auto written = std::make_unique<DcmItem>();
      if (const OFCondition result = item->write(*written); result.bad()) return result;
      if (const OFCondition result = items->append(written.get()); result.bad()) return result;
      written.release();
    }
    const OFCondition result = dataset.insert(items.get(), OFTrue);
    if (result.good()) items.release();
    return result;
  }

  std::size_t size() const { return items_.size(); }
  bool empty() const { return items_.empty(); }
  void clear() { items_.clear(); }

  // Null past the end.
  Item* at(std::size_t index) { return index < size() ? items_[index].get() : nullptr; }
  const Item* at(std::size_t index) const { return index < size() ? items_[index].get() : nullptr; }

  // For those who hold on to items.
  const std::vector<std::shared_ptr<Item>>& shared() const { return items_; }

  Item& append(std::shared_ptr<Item> item = std::make_shared<Item>()) {
    return *items_.emplace_back(std::move(item));
  }

  // Takes an item out of the list; null past the end.
  std::shared_ptr<Item> take(std::size_t index) {
    if (index >= size()) return nullptr;
    auto item = std::move(items_[index]);
    items_.erase(items_.begin() + static_cast<std::ptrdiff_t>(index));
    return item;
  }

  template <class Condition>
  void remove_if(Condition condition) {
    std::erase_if(items_, [&](const auto& item) { return condition(*item); });
  }

  template <class Order>
  void sort(Order before) {
    std::stable_sort(items_.begin(), items_.end(),
                     [&](const auto& a, const auto& b) { return before(*a, *b); });
  }

  template <class T>
  class Iterator {
   public:
    using iterator_category = std::forward_iterator_tag;
    using value_type = T;
    using difference_type = std::ptrdiff_t;
    using pointer = T*;
    using reference = T&;

    Iterator() = default;
    explicit Iterator(const std::shared_ptr<Item>* at) : at_(at) {}
    T& operator*() const { return **at_; }
    T* operator->() const { return at_->get(); }
    Iterator& operator++() {
      ++at_;
      return *this;
    }
    Iterator operator++(int) { return Iterator(at_++); }
    bool operator==(const Iterator&) const = default;

   private:
    const std::shared_ptr<Item>* at_ = nullptr;
  };
  auto begin() { return Iterator<Item>(items_.data()); }
  auto end() { return Iterator<Item>(items_.data() + size()); }
  auto begin() const { return Iterator<const Item>(items_.data()); }
  auto end() const { return Iterator<const Item>(items_.data() + size()); }

 private:
  std::vector<std::shared_ptr<Item>> items_;
};

}  // namespace quennic
