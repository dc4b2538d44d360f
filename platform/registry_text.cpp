#include "platform/registry_text.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <optional>
#include <stdexcept>

#include "platform/fold_case.h"
#include "platform/unicode.h"

namespace station {

namespace {

constexpr std::string_view kBlanks = " \t";

std::string_view SkipBlanks(std::string_view text) {
  return text.substr(std::min(text.find_first_not_of(kBlanks), text.size()));
}

bool SkipPrefix(std::string_view& text, std::string_view prefix) {
  if (!text.starts_with(prefix)) return false;
  text.remove_prefix(prefix.size());
  return true;
}

// Skips blanks and one line end; false when something else comes first.
bool SkipLineEnd(std::string_view& text) {
  text = SkipBlanks(text);
  return text.empty() || SkipPrefix(text, "\n") || SkipPrefix(text, "\r\n");
}

std::string_view TakeLine(std::string_view& text) {
  const std::string_view line = text.substr(0, std::min(text.find('\n'), text.size() - 1) + 1);
  text.remove_prefix(line.size());
  return line;
}

// The name of a value with the "=" behind it.
std::optional<std::string> TakeName(std::string_view& text);

// A quoted text. Editors write line breaks within a text as they are, so it may go on in the next
// line; but where that is a key or a value of its own, the closing quote was forgotten.
std::optional<std::string> TakeQuoted(std::string_view& text, bool may_break) {
  std::string_view rest = text;
  if (!SkipPrefix(rest, "\"")) return std::nullopt;
  std::string result;
  while (!rest.empty() && rest.front() != '"') {
    if (rest.size() > 1) SkipPrefix(rest, "\\");
    result += rest.front();
    rest.remove_prefix(1);
    if (result.back() != '\n') continue;
    std::string_view next = rest;
    if (!may_break || rest.starts_with("[HKEY_") || TakeName(next)) return std::nullopt;
  }
  if (!SkipPrefix(rest, "\"")) return std::nullopt;
  text = rest;
  return result;
}

std::optional<std::string> TakeName(std::string_view& text) {
  std::string_view rest = SkipBlanks(text);
  std::optional<std::string> name;
  if (SkipPrefix(rest, "@")) {
    name.emplace();
  } else {
    name = TakeQuoted(rest, false);
  }
  rest = SkipBlanks(rest);
  if (!name || !SkipPrefix(rest, "=")) return std::nullopt;
  text = SkipBlanks(rest);
  return name;
}

template <class Number>
std::optional<Number> TakeHex(std::string_view& text, std::size_t most_digits) {
  Number number{};
  const char* end = text.data() + std::min(text.size(), most_digits);
  const auto [stop, error] = std::from_chars(text.data(), end, number, 16);
  if (error != std::errc{}) return std::nullopt;
  text.remove_prefix(stop - text.data());
  return number;
}

// Bytes as "01,02,\" and so on in the next line.
std::optional<std::string> TakeBytes(std::string_view& text) {
  std::string bytes;
  for (std::string_view rest = text;;) {
    rest = SkipBlanks(rest);
    if (SkipPrefix(rest, "\\")) {
      if (!SkipLineEnd(rest)) return std::nullopt;
      rest = SkipBlanks(rest);
    }
    const auto byte = TakeHex<std::uint8_t>(rest, 2);
    if (!byte) {
      // Only a value without any bytes may end here: behind a comma one has to follow.
      return bytes.empty() ? std::optional(bytes) : std::nullopt;
    }
    bytes += static_cast<char>(*byte);
    text = rest;
    if (!SkipPrefix(rest, ",")) return bytes;
  }
}

bool IsText(RegistryType type) {
  return type == RegistryType::Text || type == RegistryType::ExpandText ||
         type == RegistryType::Lines;
}

std::string EncodeUtf16(std::string_view text) {
  std::string bytes;
  for (const char16_t unit : Utf8ToUtf16(text)) {
    bytes += static_cast<char>(unit & 0xFF);
    bytes += static_cast<char>(unit >> 8);
  }
  return bytes;
}

std::string TextFromBytes(RegistryType type, std::string_view bytes) {
  std::string text = DecodeUtf16(bytes);
  if (type != RegistryType::Lines) return text.substr(0, text.find('\0'));
  text.erase(text.find_last_not_of('\0') + 1);
  if (!text.empty()) text += '\0';
  return text;
}

std::optional<RegistryValue> TakeValue(std::string_view& text) {
  if (text.starts_with('"')) {
    auto quoted = TakeQuoted(text, true);
    if (!quoted) return std::nullopt;
    return RegistryValue{RegistryType::Text, std::move(*quoted)};
  }
  if (SkipPrefix(text, "dword:")) {
    const auto number = TakeHex<std::uint32_t>(text, 8);
    if (!number) return std::nullopt;
    std::string bytes;
    for (int shift = 0; shift < 32; shift += 8) bytes += static_cast<char>(*number >> shift);
    return RegistryValue{RegistryType::Integer, std::move(bytes)};
  }
  if (!SkipPrefix(text, "hex")) return std::nullopt;
  RegistryType type = RegistryType::Binary;
  if (SkipPrefix(text, "(")) {
    const auto number = TakeHex<std::uint32_t>(text, 8);
    if (!number || !SkipPrefix(text, ")")) return std::nullopt;
    type = static_cast<RegistryType>(*number);
  }
  if (!SkipPrefix(text, ":")) return std::nullopt;
  auto bytes = TakeBytes(text);
  if (!bytes) return std::nullopt;
  return RegistryValue{type, IsText(type) ? TextFromBytes(type, *bytes) : std::move(*bytes)};
}

std::string Quoted(std::string_view text) {
  std::string result = "\"";
  for (const char character : text) {
    if (character == '"' || character == '\\') result += '\\';
    result += character;
  }
  return result += '"';
}

bool HasControlCharacter(std::string_view text) {
  return std::any_of(text.begin(), text.end(),
                     [](char character) { return static_cast<std::uint8_t>(character) < ' '; });
}

std::string ValueText(const RegistryValue& value) {
  if (value.type == RegistryType::Text && !HasControlCharacter(value.data)) {
    return Quoted(value.data);
  }
  char digits[24];
  if (value.type == RegistryType::Integer && value.data.size() == 4) {
    const auto* bytes = reinterpret_cast<const std::uint8_t*>(value.data.data());
    std::snprintf(digits, sizeof digits, "dword:%02x%02x%02x%02x", bytes[3], bytes[2], bytes[1],
                  bytes[0]);
    return digits;
  }
  std::string result = "hex:";
  if (value.type != RegistryType::Binary) {
    std::snprintf(digits, sizeof digits, "hex(%x):", static_cast<unsigned>(value.type));
    result = digits;
  }
  const char* separator = "";
  for (const char byte : IsText(value.type) ? EncodeUtf16(value.data + '\0') : value.data) {
    std::snprintf(digits, sizeof digits, "%s%02x", separator, static_cast<std::uint8_t>(byte));
    result += digits;
    separator = ",";
  }
  return result;
}

std::string ToUtf8(std::string_view text) {
  if (auto wide = DecodeMarkedUtf16(text)) return *std::move(wide);
  SkipPrefix(text, "\xEF\xBB\xBF");
  return std::string(text);
}

// Whether a key is the other one or lies below it; both folded.
bool IsWithin(std::string_view key, std::string_view parent) {
  return key.starts_with(parent) && (key.size() == parent.size() || key[parent.size()] == '\\');
}

std::string ValueId(std::string_view folded_key, std::string_view name) {
  return std::string(folded_key) + '\n' + FoldRegistryName(name);
}

}  // namespace

std::string FoldRegistryName(std::string_view name) {
  return FoldCase(name);
}

void CheckRegistryName(std::string_view name) {
  if (name.find('\n') == name.npos) return;
  throw std::invalid_argument("A registry name must not hold a line break");
}

RegistryText::RegistryText(std::string_view text) : sections_(1) {
  const std::string utf8 = text.empty() ? "Windows Registry Editor Version 5.00\n" : ToUtf8(text);
  if (utf8.find("\r\n") != std::string::npos) line_end_ = "\r\n";
  for (std::string_view rest = utf8; !rest.empty();) {
    if (!SkipBlanks(rest).starts_with('[')) {
      sections_.back().entries.push_back(TakeEntry(rest));
      continue;
    }
    const std::string_view line = TakeLine(rest);
    std::string_view key = SkipBlanks(line).substr(1);
    key = key.substr(0, std::min(key.rfind(']'), key.find_last_not_of("\r\n") + 1));
    Section& section = sections_.emplace_back();
    section.deletion = SkipPrefix(key, "-");
    section.key = key;
    section.folded = FoldRegistryName(key);
    section.entries.push_back({.text = std::string(line)});
  }
  Index();
}

RegistryText::Entry RegistryText::TakeEntry(std::string_view& text) {
  Entry entry;
  std::string_view rest = text;
  if (auto name = TakeName(rest)) {
    if (SkipPrefix(rest, "-")) {
      entry.kind = Entry::Kind::Deletion;
    } else if (auto value = TakeValue(rest)) {
      entry.kind = Entry::Kind::Value;
      entry.value = std::move(*value);
    }
    entry.name = std::move(*name);
  }
  if (entry.kind == Entry::Kind::Other || !SkipLineEnd(rest)) {
    rest = text;
    entry = {.text = std::string(TakeLine(rest))};
  } else {
    entry.text = text.substr(0, text.size() - rest.size());
  }
  text = rest;
  return entry;
}

void RegistryText::Index() {
  keys_.clear();
  values_.clear();
  for (std::size_t s = 0; s < sections_.size(); ++s) {
    const Section& section = sections_[s];
    if (section.key.empty() || section.deletion) continue;
    keys_[section.folded] = s;
    for (std::size_t e = 0; e < section.entries.size(); ++e) {
      const Entry& entry = section.entries[e];
      if (entry.kind == Entry::Kind::Value) values_[ValueId(section.folded, entry.name)] = {s, e};
    }
  }
}

const RegistryValue* RegistryText::Find(std::string_view key, std::string_view name) const {
  const auto found = values_.find(ValueId(FoldRegistryName(key), name));
  if (found == values_.end()) return nullptr;
  return &sections_[found->second.section].entries[found->second.entry].value;
}

bool RegistryText::KeyExists(std::string_view key) const {
  const std::string folded = FoldRegistryName(key);
  return std::any_of(keys_.begin(), keys_.end(),
                     [&](const auto& known) { return IsWithin(known.first, folded); });
}

std::vector<std::string> RegistryText::KeyNames(std::string_view key) const {
  const std::string folded = FoldRegistryName(key);
  // Folding may change the length of a name, but not the number of backslashes before it.
  const auto depth = std::count(key.begin(), key.end(), '\\') + 1;
  std::vector<std::string> names, seen;
  for (const Section& section : sections_) {
    if (section.deletion || section.folded == folded || !IsWithin(section.folded, folded)) continue;
    std::string_view name = section.key;
    for (int i = 0; i < depth; ++i) name.remove_prefix(name.find('\\') + 1);
    name = name.substr(0, name.find('\\'));
    std::string folded_name = FoldRegistryName(name);
    if (std::find(seen.begin(), seen.end(), folded_name) != seen.end()) continue;
    names.emplace_back(name);
    seen.push_back(std::move(folded_name));
  }
  return names;
}

std::vector<std::string> RegistryText::ValueNames(std::string_view key) const {
  const std::string folded = FoldRegistryName(key);
  std::vector<std::string> names;
  for (std::size_t s = 0; s < sections_.size(); ++s) {
    if (sections_[s].deletion || sections_[s].folded != folded) continue;
    for (std::size_t e = 0; e < sections_[s].entries.size(); ++e) {
      const Entry& entry = sections_[s].entries[e];
      if (entry.kind != Entry::Kind::Value) continue;
      const Place& place = values_.at(ValueId(folded, entry.name));
      if (place.section == s && place.entry == e) names.push_back(entry.name);
    }
  }
  return names;
}

void RegistryText::Set(std::string_view key, std::string_view name, const RegistryValue& value) {
  CheckRegistryName(key);
  CheckRegistryName(name);
  const std::string id = ValueId(FoldRegistryName(key), name);
  const auto found = values_.find(id);
  if (found != values_.end()) {
    Entry& old = sections_[found->second.section].entries[found->second.entry];
    old = MakeEntry(old.name, value);
    return;
  }
  const std::size_t section = SectionFor(key);
  std::vector<Entry>& entries = sections_[section].entries;
  // Before the empty lines that part it from the next key. They are no values, so no place moves.
  auto end = entries.end();
  while (std::prev(end)->text.find_first_not_of(" \t\r\n") == std::string::npos) --end;
  if (!std::prev(end)->text.ends_with('\n')) std::prev(end)->text += line_end_;
  values_[id] = {section, static_cast<std::size_t>(end - entries.begin())};
  entries.insert(end, MakeEntry(std::string(name), value));
}

RegistryText::Entry RegistryText::MakeEntry(std::string name, const RegistryValue& value) const {
  return {.text = (name.empty() ? "@" : Quoted(name)) + '=' + ValueText(value) + line_end_,
          .kind = Entry::Kind::Value,
          .name = std::move(name),
          .value = value};
}

void RegistryText::DeleteValue(std::string_view key, std::string_view name) {
  const std::string folded = FoldRegistryName(key);
  const std::string folded_name = FoldRegistryName(name);
  for (Section& section : sections_) {
    if (section.folded != folded) continue;
    std::erase_if(section.entries, [&](const Entry& entry) {
      return entry.kind == Entry::Kind::Value && FoldRegistryName(entry.name) == folded_name;
    });
  }
  Index();
}

void RegistryText::DeleteKey(std::string_view key) {
  const std::string folded = FoldRegistryName(key);
  std::erase_if(sections_,
                [&](const Section& section) { return IsWithin(section.folded, folded); });
  Index();
}

void RegistryText::Merge(const RegistryText& other, std::string_view root) {
  for (const Section& section : other.sections_) {
    if (section.key.empty() || !IsWithin(section.folded, FoldRegistryName(root))) continue;
    if (section.deletion) {
      DeleteKey(section.key);
      continue;
    }
    SectionFor(section.key);
    for (const Entry& entry : section.entries) {
      if (entry.kind == Entry::Kind::Value) Set(section.key, entry.name, entry.value);
      if (entry.kind == Entry::Kind::Deletion) DeleteValue(section.key, entry.name);
    }
  }
}

std::vector<std::string> RegistryText::Keys() const {
  std::vector<std::string> keys;
  for (const Section& section : sections_) {
    if (!section.key.empty()) keys.push_back(section.key);
  }
  return keys;
}

std::string RegistryText::Write() const {
  std::string text;
  for (const Section& section : sections_) {
    for (const Entry& entry : section.entries) text += entry.text;
  }
  return text;
}

// The section that holds the key's newest values; added at the end when the key is new.
std::size_t RegistryText::SectionFor(std::string_view key) {
  std::string folded = FoldRegistryName(key);
  if (const auto found = keys_.find(folded); found != keys_.end()) return found->second;
  std::vector<Entry>& before = sections_.back().entries;
  if (!before.empty() && !before.back().text.ends_with('\n')) before.back().text += line_end_;
  if (!before.empty() && before.back().text != line_end_) before.push_back({.text = line_end_});
  keys_[folded] = sections_.size();
  sections_.push_back({.key = std::string(key),
                       .folded = std::move(folded),
                       .entries = {{.text = '[' + std::string(key) + ']' + line_end_}}});
  return sections_.size() - 1;
}

}  // namespace station
