#pragma once

#include <algorithm>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <string>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

#include "platform/exported.h"

namespace station {

struct RecordType;

// What a service takes and returns: a struct with one field a member, declared in contract/idl and
// generated from there. Records are values: copying one copies everything that hangs on it.
// Assigning a record to one that descends from it sets the shared members and leaves the others.
struct Record {
  virtual ~Record() = default;
  virtual const RecordType& type() const = 0;

 protected:
  Record() = default;
  Record(const Record&) = default;
  Record(Record&&) = default;
  Record& operator=(const Record&) = default;
  Record& operator=(Record&&) = default;
};

// Owns one record or none; copies are deep and keep the record's own type. Messages are read and
// written through it, services use Ref<T>.
class VEXDRA_EXPORTED RecordPointer {
 public:
  RecordPointer() = default;
  explicit RecordPointer(Record* record) : record_(record) {}
  RecordPointer(const RecordPointer& other);
  RecordPointer(RecordPointer&& other) noexcept : record_(std::exchange(other.record_, nullptr)) {}
  RecordPointer& operator=(RecordPointer other) noexcept {
    std::swap(record_, other.record_);
    return *this;
  }
  ~RecordPointer() { delete record_; }

  Record* Get() const { return record_; }
  Record* Release() { return std::exchange(record_, nullptr); }

 private:
  Record* record_ = nullptr;
};

// What a reader sees in place of a record that is absent.
template <class T>
const T& EmptyRecord() {
  static const T empty{};
  return empty;
}

// A member or result that may be absent: nobody wrote to it, or the sender left it out. Reading an
// absent record shows an empty one; access for writing creates it. May hold a descendant of T.
template <class T>
class Ref : public RecordPointer {
 public:
  Ref() = default;
  Ref(std::nullptr_t) {}
  template <std::derived_from<T> U>
  Ref(U record) : RecordPointer(new U(std::move(record))) {}

  bool IsPresent() const { return Get() != nullptr; }
  // Creates an empty record where there is none.
  void MakePresent() {
    if (!IsPresent()) RecordPointer::operator=(RecordPointer(new T));
  }
  explicit operator bool() const { return IsPresent(); }

  const T& operator*() const {
    return IsPresent() ? static_cast<const T&>(*Get()) : EmptyRecord<T>();
  }
  const T* operator->() const { return &**this; }
  T& operator*() {
    MakePresent();
    return static_cast<T&>(*Get());
  }
  T* operator->() { return &**this; }
};

[[noreturn]] VEXDRA_EXPORTED void ThrowIndexError(std::int64_t index);
[[noreturn]] VEXDRA_EXPORTED void ThrowDeleteError(std::int64_t index);

// Throws EROException unless 0 <= index < size.
inline void CheckIndex(std::int64_t index, std::size_t size) {
  if (static_cast<std::uint64_t>(index) >= size) ThrowIndexError(index);
}

// An array of plain values: a vector that knows whether it is absent.
template <class T>
class Values : public std::vector<T> {
 public:
  using std::vector<T>::vector;
  Values(std::vector<T> values) : std::vector<T>(std::move(values)), present_(true) {}

  bool IsPresent() const { return present_ || !this->empty(); }
  void MakePresent() { present_ = true; }

  // Like Delete: throws EROException when there is no such element.
  T& operator[](std::int64_t index) {
    CheckIndex(index, this->size());
    return this->data()[index];
  }
  const T& operator[](std::int64_t index) const {
    CheckIndex(index, this->size());
    return this->data()[index];
  }
  void Delete(std::int64_t index) {
    if (index < 0 || index >= std::ssize(*this)) ThrowDeleteError(index);
    this->erase(this->begin() + index);
  }

  // -1 when the value does not occur at `from` or behind it.
  std::int32_t IndexOf(const T& value, std::int64_t from = 0) const {
    if (from < 0) ThrowIndexError(from);
    if (from >= std::ssize(*this)) return -1;
    const auto found = std::find(this->begin() + from, this->end(), value);
    return found == this->end() ? -1 : static_cast<std::int32_t>(found - this->begin());
  }

 private:
  bool present_ = false;
};

// The part of a List that does not depend on its element type.
class RecordList {
 public:
  // A list that nobody wrote to is absent, which is not the same as empty.
  bool IsPresent() const { return elements_.IsPresent(); }
  void MakePresent() { elements_.MakePresent(); }

  std::size_t size() const { return elements_.size(); }
  bool empty() const { return elements_.empty(); }
  void reserve(std::size_t count) { elements_.reserve(count); }
  void clear() { elements_.clear(); }
  void Delete(std::int64_t index) { elements_.Delete(index); }

  // As they travel: a sender may leave out single ones.
  Values<RecordPointer>& Elements() { return elements_; }
  const Values<RecordPointer>& Elements() const { return elements_; }

 private:
  Values<RecordPointer> elements_;
};

// An array of records. Elements may be descendants of T and keep their type; one that a sender left
// out reads as an empty record.
template <class T>
class List : public RecordList {
  template <class Element, class Pointers>
  class Iterator {
   public:
    using iterator_category = std::forward_iterator_tag;
    using value_type = T;
    using difference_type = std::ptrdiff_t;
    using pointer = Element*;
    using reference = Element&;

    Iterator() = default;
    explicit Iterator(Pointers position) : position_(position) {}
    Element& operator*() const { return At(*position_); }
    Element* operator->() const { return &**this; }
    Iterator& operator++() {
      ++position_;
      return *this;
    }
    Iterator operator++(int) { return Iterator(position_++); }
    bool operator==(const Iterator&) const = default;

   private:
    Pointers position_{};
  };

 public:
  using value_type = T;
  using iterator = Iterator<T, RecordPointer*>;
  using const_iterator = Iterator<const T, const RecordPointer*>;

  iterator begin() { return iterator(Elements().data()); }
  iterator end() { return iterator(Elements().data() + size()); }
  const_iterator begin() const { return const_iterator(Elements().data()); }
  const_iterator end() const { return const_iterator(Elements().data() + size()); }

  // Throws EROException when there is no such element.
  T& operator[](std::int64_t index) { return At(Elements()[index]); }
  const T& operator[](std::int64_t index) const { return At(Elements()[index]); }

  // Appends an empty record, or the one given, and returns it.
  T& Add() { return Append(new T); }
  template <std::derived_from<T> U>
  T& Add(U record) {
    return Append(new U(std::move(record)));
  }

 private:
  static const T& At(const RecordPointer& element) {
    return element.Get() ? static_cast<const T&>(*element.Get()) : EmptyRecord<T>();
  }
  static T& At(RecordPointer& element) {
    if (!element.Get()) element = RecordPointer(new T);
    return static_cast<T&>(*element.Get());
  }
  T& Append(T* record) {
    Elements().push_back(RecordPointer(record));
    return *record;
  }
};

using Binary = Values<std::byte>;

// An amount of money: exact to a ten-thousandth.
struct Currency {
  std::int64_t TenThousandths = 0;

  auto operator<=>(const Currency&) const = default;
};

// A value that is not typed by its member.
using Variant = std::variant<std::monostate, bool, std::int32_t, double, std::string>;

}  // namespace station
