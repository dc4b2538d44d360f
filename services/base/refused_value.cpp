#include "services/base/refused_value.h"

#include <fmt/format.h>

#include "foundation/text.h"
#include "platform/firebird_refusal.h"
#include "platform/unicode.h"
#include "services/base/rows.h"

namespace station {
namespace {

// "IssuerOfPatientID" as "Issuer of patient ID".
std::string InWords(std::string_view name) {
  const auto is_small = [&](std::size_t i) {
    return i < name.size() && name[i] >= 'a' && name[i] <= 'z';
  };
  std::string words;
  for (std::size_t i = 0; i < name.size(); ++i) {
    const bool is_next = i > 0 && !is_small(i) && (is_small(i - 1) || is_small(i + 1));
    if (is_next) words += ' ';
    words += is_next && is_small(i + 1) ? ZRLowerCase(name.substr(i, 1)) : std::string(1, name[i]);
  }
  return words;
}

bool IsTooLong(const FirebirdError& refusal) {
  constexpr int kCharacterCut = 335544849;  // where a text that is too long would have to end
  return refusal.Has(firebird_status::kTextTooLong) || refusal.Has(kCharacterCut);
}

bool IsMissing(const FirebirdError& refusal, const WrittenValue& written) {
  constexpr int kValueMissing = 335544347;
  return written.value.IsNull() && refusal.Has(kValueMissing) &&
         OwnWords(refusal).find(fmt::format("\"{}\"", written.column)) != std::string::npos;
}

}  // namespace

void ExplainRefusal(DbClient& db, const FirebirdError& refusal, const WrittenValue& written) {
  if (IsMissing(refusal, written)) {
    throw FirebirdError(InWords(written.name) + " is missing", {refusal.Code()},
                        refusal.SqlState());
  }
  const auto* text = std::get_if<std::string>(&written.value.Get());
  if (!text || !IsTooLong(refusal)) return;
  const auto width =
      Value<int>(db, {"SELECT F.RDB$CHARACTER_LENGTH FROM RDB$RELATION_FIELDS C"
                      " JOIN RDB$FIELDS F ON F.RDB$FIELD_NAME = C.RDB$FIELD_SOURCE"
                      " WHERE C.RDB$RELATION_NAME = ? AND C.RDB$FIELD_NAME = ?",
                      std::string(written.table.Text()), std::string(written.column)});
  const int size = static_cast<int>(CharacterCount(*text));
  if (width.value_or(size) >= size) return;
  throw FirebirdError(fmt::format("{} is too long: it has {} characters, and {} fit",
                                  InWords(written.name), size, *width),
                      {refusal.Code(), firebird_status::kTextTooLong}, refusal.SqlState());
}

}  // namespace station
