#pragma once

#include <functional>
#include <string_view>

#include "contract/imagesource.h"
#include "dicom/import/import_options.h"

namespace station {

class TZRDicomObject;

// Whether the caller has a right, "A or B": each kind of object needs its own.
using MayStore = std::function<bool(std::string_view right)>;
void CheckMayStore(const TZRDicomObject& object, const MayStore& may);

// Takes in an object that a caller hands over, as an import from a folder does it. With a
// TDicomReceiveModule as coordinator it counts as sent by that station, and without one as sent by
// the station that the settings name for what is handed in.
TStoreResult StoreBytes(const Binary& data, const ImportOptions& options, const MayStore& may);

}  // namespace station
