#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace station {

enum class RegistryType : std::uint32_t {
  None = 0,
  Text = 1,
  ExpandText = 2,
  Binary = 3,
  Integer = 4,  // 4 bytes
  Lines = 7,
  Int64 = 11,
};

// Texts are UTF-8, with a NUL behind each of several lines; all else is bytes, numbers with
// the lowest first.
struct RegistryValue {
  RegistryType type = RegistryType::None;
  std::string data;

  bool operator==(const RegistryValue&) const = default;
};

// Registry keys and their values as registry editors export them (version 5). What the text
// holds besides, comments and faulty lines included, stays as it stands when a value changes.
// Keys are whole paths from "HKEY_..." on. Letter case does not count in names.
class RegistryText {
 public:
  // UTF-8, or UTF-16 with a byte order mark.
  explicit RegistryText(std::string_view text = {});

  // Null when there is none. Good until the next change.
  const RegistryValue* Find(std::string_view key, std::string_view name) const;
  bool KeyExists(std::string_view key) const;
  std::vector<std::string> KeyNames(std::string_view key) const;
  std::vector<std::string> ValueNames(std::string_view key) const;

  void Set(std::string_view key, std::string_view name, const RegistryValue& value);
  void DeleteValue(std::string_view key, std::string_view name);
  // With all keys below it.
  void DeleteKey(std::string_view key);

  // Does what the other text says about the keys below `root`: its values replace those here, its
  // deletions are carried out.
  void Merge(const RegistryText& other, std::string_view root);

  // Every key that the text names, also to delete it.
  std::vector<std::string> Keys() const;

  // In UTF-8.
  std::string Write() const;

 private:
  // A line, or several when the value goes on, as they stand in the text.
  struct Entry {
    enum class Kind { Other, Value, Deletion };
    std::string text;
    Kind kind = Kind::Other;
    std::string name;
    RegistryValue value;
  };
  struct Section {
    std::string key;        // Empty for what stands before the first key.
    std::string folded;     // The key as it is compared.
    bool deletion = false;  // "[-key]"
    std::vector<Entry> entries;
  };
  struct Place {
    std::size_t section;
    std::size_t entry;
  };

  static Entry TakeEntry(std::string_view& text);
  Entry MakeEntry(std::string name, const RegistryValue& value) const;
  void Index();
  std::size_t SectionFor(std::string_view key);

  std::string line_end_ = "\n";
  std::vector<Section> sections_;
  std::unordered_map<std::string, std::size_t> keys_;  // The last section of each key.
  std::unordered_map<std::string, Place> values_;
};

// A name as it is compared: two names are one when these are equal.
std::string FoldRegistryName(std::string_view name);

// Throws std::invalid_argument for a key or name that the text can't hold: one with a line break.
void CheckRegistryName(std::string_view name);

}  // namespace station
