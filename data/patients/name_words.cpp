#include "data/patients/name_words.h"

#include <unicode/translit.h>

#include <algorithm>
#include <memory>
#include <numeric>
#include <stdexcept>
#include <vector>

#include "foundation/text.h"

namespace station {
namespace {

std::unique_ptr<icu::Transliterator> MakePlainLetters() {
  UErrorCode status = U_ZERO_ERROR;
  UParseError error;
  std::unique_ptr<icu::Transliterator> rules(icu::Transliterator::createFromRules(
      "PlainLetters", uR"(:: Latin-ASCII; :: Upper; [-.,] > ' '; [[:P:][:S:]] > ;)", UTRANS_FORWARD,
      error, status));
  if (U_FAILURE(status)) throw std::runtime_error(u_errorName(status));
  return rules;
}

// "MULLER" and "LANG" for "Müller-Lang" and "MUELLER LANG".
std::vector<std::string> PlainWords(const std::string& name) {
  static const auto plain = MakePlainLetters();
  auto letters = icu::UnicodeString::fromUTF8(name);
  plain->transliterate(letters);
  std::string text;
  letters.toUTF8String(text);
  for (const auto& [letter, pair] : kLetterPairs) {
    text = FastStringReplace(text, pair, std::string_view(pair, 1), {.replace_all = true});
  }
  std::vector<std::string> words = ParseTextForWords(text);
  std::erase(words, "");
  return words;
}

// Also as initials or written together.
bool HasAll(const std::vector<std::string>& words, const std::vector<std::string>& others) {
  std::vector<std::string> known;
  for (auto word = words.begin(); word != words.end(); ++word) {
    known.push_back(TrimAndTruncate(*word, 1));
    std::string together;
    for (auto next = word; next != words.end(); ++next) known.push_back(together += *next);
  }
  const auto is_known = [&](const std::string& word) {
    return std::ranges::count(known, word) > 0;
  };
  return is_known(std::accumulate(others.begin(), others.end(), std::string())) ||
         std::ranges::all_of(others, is_known);
}

}  // namespace

bool HasWordsOf(const std::string& a, const std::string& b) {
  std::vector<std::string> of_a = PlainWords(a), of_b = PlainWords(b);
  if (of_a.empty() != of_b.empty()) return false;
  // A word that both have is no initial's: "Baby A" isn't the twin "Baby B".
  std::erase_if(of_a, [&](const std::string& word) {
    const auto same = std::ranges::find(of_b, word);
    if (same == of_b.end()) return false;
    of_b.erase(same);
    return true;
  });
  return HasAll(of_a, of_b) || HasAll(of_b, of_a);
}

}  // namespace station
