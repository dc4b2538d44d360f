#include "foundation/edit_mask.h"

#include <unicode/uchar.h>

#include <algorithm>

#include "foundation/text.h"
#include "platform/unicode.h"

namespace station {

namespace {

using Place = EditMask::Place;
using Takes = EditMask::Takes;
using Case = EditMask::Case;

std::u32string Characters(std::string_view text) {
  std::u32string characters;
  for (std::size_t at = 0; at < text.size();) characters += NextCharacter(text, at);
  return characters;
}

std::string Text(std::u32string_view characters) {
  std::string text;
  for (const char32_t character : characters) AppendCharacter(text, character);
  return text;
}

Place PlaceOf(char32_t sign) {
  switch (sign) {
    case U'0':
      return {Takes::Digit, true};
    case U'9':
      return {Takes::Digit, false};
    case U'#':
      return {Takes::DigitOrSign, false};
    case U'L':
      return {Takes::Letter, true};
    case U'l':
      return {Takes::Letter, false};
    case U'A':
      return {Takes::LetterOrDigit, true};
    case U'a':
      return {Takes::LetterOrDigit, false};
    case U'C':
      return {Takes::Any, true};
    case U'c':
      return {Takes::Any, false};
    case U'_':
      return {.literal = U' '};
    default:
      return {.literal = sign};
  }
}

bool IsTaken(const Place& place, char32_t character) {
  const bool is_digit = character >= U'0' && character <= U'9';
  switch (place.takes) {
    case Takes::Literal:
      return character == place.literal;
    case Takes::Digit:
      return is_digit;
    case Takes::DigitOrSign:
      return is_digit || character == U'+' || character == U'-';
    case Takes::Letter:
      return u_isalpha(static_cast<UChar32>(character));
    case Takes::LetterOrDigit:
      return u_isalnum(static_cast<UChar32>(character));
    case Takes::Any:
      return true;
  }
  return false;
}

char32_t InCase(char32_t character, Case letter_case) {
  const auto c = static_cast<UChar32>(character);
  if (letter_case == Case::Upper) return static_cast<char32_t>(u_toupper(c));
  if (letter_case == Case::Lower) return static_cast<char32_t>(u_tolower(c));
  return character;
}

}  // namespace

EditMask::EditMask(std::string_view notation) {
  const std::u32string signs = Characters(notation);
  Case letter_case = Case::AsTyped;
  std::size_t i = 0;
  for (; i < signs.size() && signs[i] != U';'; ++i) {
    if (signs[i] == U'!') {
      fills_from_right_ = true;
    } else if (signs[i] == U'>') {
      letter_case = Case::Upper;
    } else if (signs.compare(i, 2, U"<>") == 0) {
      letter_case = Case::AsTyped;
      ++i;
    } else if (signs[i] == U'<') {
      letter_case = Case::Lower;
    } else if (signs[i] == U'\\' && i + 1 < signs.size()) {
      places_.push_back({.literal = signs[++i]});
    } else {
      places_.push_back(PlaceOf(signs[i]));
      places_.back().letter_case = letter_case;
    }
  }
  if (i + 1 < signs.size()) keeps_literals_ = signs[i + 1] != U'0';
  if (i + 3 < signs.size()) blank_ = signs[i + 3];
}

EditMask::operator bool() const {
  return std::ranges::any_of(places_,
                             [](const Place& place) { return place.takes != Takes::Literal; });
}

std::optional<std::string> EditMask::Format(std::string_view value) const {
  std::u32string rest = Characters(value);
  std::vector<Place> places = places_;
  if (fills_from_right_) {
    std::ranges::reverse(places);
  } else {
    std::ranges::reverse(rest);  // so that the next character is its last
  }

  std::u32string laid_in;
  for (const Place& place : places) {
    const bool is_literal = place.takes == Takes::Literal;
    if (rest.empty() || (is_literal && !keeps_literals_)) {
      if (place.is_required) return std::nullopt;
      laid_in += is_literal ? place.literal : blank_;
      continue;
    }
    const char32_t character = rest.back();
    rest.pop_back();
    const bool is_unfilled = character == U' ' && !place.is_required && !is_literal;
    if (!is_unfilled && !IsTaken(place, character)) return std::nullopt;
    laid_in += is_unfilled ? blank_ : InCase(character, place.letter_case);
  }
  if (!rest.empty()) return std::nullopt;
  if (fills_from_right_) std::ranges::reverse(laid_in);
  return Text(laid_in);
}

std::string EditMask::ValueOf(std::string_view text) const {
  const std::u32string laid_in = Characters(text);
  std::u32string value;
  for (std::size_t i = 0; i < std::min(laid_in.size(), places_.size()); ++i) {
    if (places_[i].takes == Takes::Literal) {
      if (keeps_literals_) value += laid_in[i];
    } else {
      value += laid_in[i] == blank_ ? U' ' : laid_in[i];
    }
  }
  return Trim(Text(value));
}

bool EditMask::Fits(std::string_view value) const {
  const auto text = *this ? Format(value) : std::nullopt;
  return text && ValueOf(*text) == value;
}

std::string FormatMaskedValue(std::string_view value, std::string_view simple_mask,
                              std::string_view extended_mask) {
  const std::string trimmed = Trim(value);
  if (trimmed.empty()) return trimmed;
  for (const std::string_view notation : {simple_mask, extended_mask}) {
    const EditMask mask(notation);
    if (mask.Fits(trimmed)) return *mask.Format(trimmed);
  }
  return trimmed;
}

}  // namespace station
