#pragma once

#include <string>

namespace station {

// Whether one of two names has all words of the other, or their initials: "Dr. Müller-Lang" and
// "MUELLER". Devices lack or add letters, marks, titles and further names, each in its own way.
bool HasWordsOf(const std::string& a, const std::string& b);

}  // namespace station
