#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/exported.h"

namespace station {

// The layout in which numbers are typed and shown: "!\(000\)000-0000;0;_" makes (555)123-4567 of
// 5551234567. Behind the mask stand 0 when the literal characters are no part of the value (1 when
// they are, or nothing), and the character that shows an unfilled place.
//
//   0 9   a digit that must, or may, be there
//   #     a digit or a sign that may be there
//   L l   a letter that must, or may, be there
//   A a   a letter or digit
//   C c   any character
//   _     a blank
//   > <   upper or lower case from here on; <> as typed
//   \     the next character is a literal
//   !     short values are laid in from the right
class VEXDRA_EXPORTED EditMask {
 public:
  enum class Takes : std::uint8_t { Literal, Digit, DigitOrSign, Letter, LetterOrDigit, Any };
  enum class Case : std::uint8_t { AsTyped, Upper, Lower };
  struct Place {
    Takes takes = Takes::Literal;
    bool is_required = false;
    Case letter_case = Case::AsTyped;
    char32_t literal = 0;
  };

  EditMask() = default;
  explicit EditMask(std::string_view notation);

  // False for a mask without places to fill.
  explicit operator bool() const;

  // The value laid into the mask, in the case that the mask asks for. Nothing when the mask doesn't
  // take it: a character that its place refuses, one too many, or too few.
  std::optional<std::string> Format(std::string_view value) const;
  // The value of a text that is laid into the mask, with blanks for unfilled places, trimmed.
  std::string ValueOf(std::string_view text) const;
  // Whether the value comes back from the mask as it is.
  bool Fits(std::string_view value) const;

  const std::vector<Place>& Places() const { return places_; }
  char32_t Blank() const { return blank_; }

 private:
  std::vector<Place> places_;
  bool fills_from_right_ = false;
  bool keeps_literals_ = true;
  char32_t blank_ = U'_';
};

// The trimmed value in the first of the two masks that it fits, or else as it is.
VEXDRA_EXPORTED std::string FormatMaskedValue(std::string_view value, std::string_view simple_mask,
                                              std::string_view extended_mask);

}  // namespace station
