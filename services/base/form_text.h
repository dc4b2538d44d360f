#pragma once

#include <filesystem>
#include <string>

namespace station {

// The file of this name in the folder of the setting "Form Config Directory", whatever letter case
// its name has there. Empty when there is none, and for a name that leads elsewhere.
std::filesystem::path FindFormFile(const std::string& name);

// A text that the practice keeps beside its forms, such as the rules for what has to be filled in,
// with CR LF after each line. Empty when there is no such file or it can't be read.
std::string FormText(const std::string& name);

}  // namespace station
