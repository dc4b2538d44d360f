#include "platform/firebird_refusal.h"

#include <ibase.h>

#include <algorithm>
#include <functional>
#include <sstream>
#include <string_view>
#include <utility>

namespace station {
namespace {

// The database quotes the value that it refuses, and messages end up in the log: a patient's ID has
// no business there.
std::string WithoutValues(std::string message) {
  for (const std::string_view quoting :
       {"Problematic key value is ", "conversion error from string "}) {
    const std::size_t found = message.find(quoting);
    if (found == std::string::npos) continue;
    const std::size_t value = found + quoting.size();
    message.replace(value, std::min(message.find('\n', value), message.size()) - value, "…");
  }
  return message;
}

// "Dynamic SQL Error\n…\n-string right truncation\n-expected length 16, actual 43", where the
// second number counts neither characters nor bytes.
std::string WordsOfLongText(const std::string& message) {
  constexpr std::string_view kBeforeLength = "expected length ";
  const std::size_t found = message.find(kBeforeLength);
  if (found == std::string::npos) return message;
  const std::size_t length = found + kBeforeLength.size();
  const std::size_t end = std::min(message.find('\n', length), message.size());
  return "A text is too long: only " + message.substr(length, message.find(',', length) - length) +
         " characters fit" + message.substr(end);
}

// "exception 5\n-NOBODY\n-There is nobody\n-At procedure 'FIND' line: 1, col: 1": what the schema
// itself refuses, it refuses in words for the user.
std::string WordsOfException(const std::string& message) {
  std::istringstream lines(message);
  std::string line;
  for (int i = 0; i < 3; ++i) std::getline(lines, line);
  return line.starts_with('-') ? line.substr(1) : message;
}

constexpr const char* kBusy = "Another user is currently updating the same record. Please retry.";
constexpr const char* kTaken = "There is already such an entry.";

constexpr std::pair<int, const char*> kPlainWords[] = {
    {firebird_status::kUniqueKey, kTaken},
    {firebird_status::kDuplicateIndexValue, kTaken},
    {isc_foreign_key_references_present, "The record is in use."},
    {firebird_status::kForeignKey,
     "Something that the record refers to has not been chosen, or has been deleted. Please refresh"
     " and choose again."},
    {isc_not_valid, "A field that has to be filled in is empty."},
    {isc_numeric_out_of_range, "A number is too large."},
    {isc_keytoobig, "A text is too long."},
    {firebird_status::kConversion, "A text stands where a number or a date has to be."},
};

// The texts of `("USERID" = 3, "MODALITY" = 'CT')`, as `"CT"`: numbers beside them are mostly keys
// of other rows. Beside several of those, a text names no entry: it is the modifier of a procedure,
// or the role for which there are many rules.
std::string TakenValue(const std::string& message) {
  constexpr std::string_view kBeforeKey = "Problematic key value is (\"";
  const std::size_t found = message.find(kBeforeKey);
  if (found == std::string::npos) return {};
  const std::string key = message.substr(found, message.find('\n', found) - found);
  constexpr std::string_view kBeforeText = "\" = '";
  constexpr std::string_view kMidnight = " 00:00:00.0000";
  std::string texts;
  std::string others;
  std::size_t end = 0;
  for (std::size_t next; (next = key.find(kBeforeText, end)) != std::string::npos;) {
    others.append(key, end, next - end);
    const std::size_t text = next + kBeforeText.size();
    end = std::min(key.find("', \"", text), std::max(text, key.size() - 2));
    std::string value = key.substr(text, end - text);
    if (value.ends_with(kMidnight)) value.resize(value.size() - kMidnight.size());  // a day
    texts += (texts.empty() ? "\"" : ", \"") + value + '"';
  }
  others.append(key, end);
  return std::ranges::count(others, '=') > 1 ? "" : texts;
}

}  // namespace

void RaiseFirebirdError(const std::string& message, std::vector<int> codes,
                        const std::string& sql_state) {
  const std::string own_words = WithoutValues(message);
  const FirebirdError own(WordsOfLongText(own_words), codes, sql_state);
  if (own.Code() == firebird_status::kException) {
    throw FirebirdError(WordsOfException(own_words), std::move(codes), sql_state);
  }
  if (own.IsConflict()) {
    throw FirebirdRefusal({kBusy, std::move(codes), sql_state}, own_words, "");
  }
  for (const auto& [code, plain_words] : kPlainWords) {
    if (!own.Has(code)) continue;
    const bool is_taken = plain_words == kTaken;
    const std::size_t key = is_taken ? std::hash<std::string_view>{}(message) : 0;
    throw FirebirdRefusal({plain_words, std::move(codes), sql_state, key}, own_words,
                          is_taken ? TakenValue(message) : "");
  }
  throw own;
}

}  // namespace station
