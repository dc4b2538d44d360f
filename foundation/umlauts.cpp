/*
 * Replaces small umlauts by two letters and back, with one table for both directions.
 */
#include "foundation/umlauts.h"

#include <string_view>
#include <utility>

#include "foundation/text.h"

namespace station {
namespace {

constexpr std::pair<std::string_view, std::string_view> kUmlauts[] = {
    {"ä", "ae"}, {"ö", "oe"}, {"ü", "ue"}};

}  // namespace

std::string WithoutUmlauts(std::string text) {
  for (const auto& [letter, pair] : kUmlauts) {
    text = FastStringReplace(text, letter, pair, {.replace_all = true});
  }
  return text;
}

std::string WithUmlauts(std::string text) {
  // The order of the table matters: "braeuer" first becomes "bräuer", and the ä then protects the
  // "ue" behind it.
  for (const auto& [letter, pair] : kUmlauts) {
    for (std::size_t at = 0; (at = text.find(pair, at)) != text.npos; ++at) {
      // "Bauer" and "Bräuer" have none there.
      const bool is_diphthong = at > 0 && std::string_view("aeä").find(text[at - 1]) != text.npos;
      if (!is_diphthong) text.replace(at, pair.size(), letter);
    }
  }
  return text;
}

}  // namespace station
