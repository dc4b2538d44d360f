#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace station {

// Texts on their way into one line.
class TZRDelimitedStringList {
 public:
  enum class Duplicates { Ignore, Accept, Error };

  // A sorted list keeps the order of the user's locale and treats a text that it already holds,
  // in whatever case, as `duplicates` says; an unsorted one takes every text.
  explicit TZRDelimitedStringList(std::string delimiter = ", ", bool sorted = false,
                                  Duplicates duplicates = Duplicates::Ignore)
      : delimiter_(std::move(delimiter)), sorted_(sorted), duplicates_(duplicates) {}

  // Throws std::invalid_argument on a duplicate that is an error.
  void AddString(std::string_view text);
  void Clear() { list_.clear(); }

  // All texts, empty ones included; but empty when there is no other.
  std::string GetDelimitedText() const;

 private:
  std::string delimiter_;
  bool sorted_;
  Duplicates duplicates_;
  std::vector<std::string> list_;
};

// Counts how often each text was added.
class TZRStringCounter {
 public:
  void AddString(std::string_view text);
  int Count(std::string_view text) const;  // 0 when never added
  // The most frequent text; of several, the one that was added first.
  std::string ProminentString() const;

 private:
  struct TZRStringIntegerPair {
    std::string StringValue;
    int IntegerValue;
  };
  std::vector<TZRStringIntegerPair> list_;
};

}  // namespace station
