#pragma once

#include <string>

namespace station {

// The name with a GUID, so that no file has it.
std::string NewFileName(std::string name);

// The name for a new file, or one like it where that is taken: a database that was restored from a
// backup makes names a second time, and the files that have them may be the only copies.
std::string FreeFileName(std::string name);

// A name that somebody else has chosen, written as the station writes its own, so that no file goes
// by two: "\folder\file.dcm".
std::string PlainFileName(std::string name);

}  // namespace station
