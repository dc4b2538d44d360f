#pragma once

#include <string>
#include <string_view>

namespace station {

// The text in capitals, character by character and the same in every locale.
std::string FoldCase(std::string_view text);

// Letters with their marks as one character each, which most programs write: what users copy from a
// PDF has "ö" as "o" and a mark.
std::string ComposeLetters(std::string_view text);

// Whether two texts differ in upper and lower case at most.
bool SameText(std::string_view a, std::string_view b);

}  // namespace station
