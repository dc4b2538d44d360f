#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "dicom/object.h"
#include "dicom/script/scriptable.h"
#include "platform/exceptions.h"
#include "platform/exported.h"

namespace station {

// A station's script can't be compiled, failed, or took too long or too much memory. The object
// that it worked on may be half changed.
class VEXDRA_EXPORTED EDicomScript : public EStationError {
 public:
  using EStationError::EStationError;
};

// Compiles a script that is to find objects under these names. Throws EDicomScript.
void CheckDicomScript(const std::string& script, const std::vector<std::string>& names);

// Runs a station's script on the objects that it finds under these names, for as long as the
// settings allow. Each text is compiled once. Throws EDicomScript.
VEXDRA_EXPORTED void RunDicomScript(
    const std::string& script,
    const std::map<std::string, std::shared_ptr<TZRDicomObjectScriptable>>& objects);

// The same for a bare data set: a query that goes to the station of the script, or what the station
// has answered.
VEXDRA_EXPORTED void PerformScriptExecutionOnDataset(DcmItem* dataset, const std::string& script);

// Runs the script of a station on an object that is sent there. False when the script wants the
// object skipped, also one that fails after it has said so. Throws EDicomScript, after which the
// object must not be sent: what the script was to remove may still be there.
VEXDRA_EXPORTED bool PrepareForSending(TZRDicomObject& object, const std::string& script);

}  // namespace station
