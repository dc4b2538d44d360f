#pragma once

#include <string>

namespace station {

// Devices without umlauts write them as two letters, and so do people: "mueller" of "müller", and
// the other way round. For texts in small letters.
std::string WithoutUmlauts(std::string text);
std::string WithUmlauts(std::string text);

}  // namespace station
