#pragma once

#include <string>

#include "services/exchange/former_patients.h"

namespace station {

// Scripts choose images by their class, type or device, and change them by that. A correction has
// none of these, so a script sees it as one of the objects that it is about: `pass` gets it as
// such, may change it, and says whether the station gets that object. Returns whether the station
// gets any. A script that names the class of corrections decides on them as such.
bool PassAsImages(DbClient& db, const std::string& script, TZRDicomObject& info,
                  const PassObject& pass);

}  // namespace station
