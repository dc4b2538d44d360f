#pragma once

#include <string>

namespace station {

// A text that the practice keeps beside its forms, such as the rules for what has to be filled in:
// the file of that name in the folder of the setting "Form Config Directory", with CR LF after each
// line. Empty when there is no such file or it can't be read, and for a name that leads elsewhere.
std::string FormText(const std::string& name);

}  // namespace station
