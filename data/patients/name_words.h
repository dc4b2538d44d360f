#pragma once

#include <string>

namespace station {

// Whether one of two names has all words of the other, or their initials: "Dr. Müller-Lang" and
// "MUELLER". Devices lack or add letters, marks, titles and further names, each in its own way.
bool HasWordsOf(const std::string& a, const std::string& b);

// Whether a device that lacks the letters of a name may have written it so: "M?LLER" for "Müller",
// and "IVANOV" or any other Latin name for "Иванов".
bool MayLackLettersOf(const std::string& written, const std::string& name);

}  // namespace station
