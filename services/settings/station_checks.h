#pragma once

#include <string>

namespace station {

// What another station has to have, whether a form or a list saves it. All throw ERecordRefused.

// Routing rules know it by its name.
void CheckStationName(const std::string& name);
void CheckStationPort(int port);
// For a source that can't be read, every image of the station would be refused.
void CheckMappedTag(const std::string& tag);
// With a script that can't be compiled, images would come in as they are and none would be sent.
// Where images are received, scripts also see what a query found.
void CheckStationScript(const std::string& script, bool is_for_receiving);

}  // namespace station
