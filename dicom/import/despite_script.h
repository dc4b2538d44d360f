#pragma once

#include "dicom/import/import_coordinator.h"
#include "dicom/script/executor.h"
#include "foundation/log.h"

namespace station {

// Calls `take` with the options, and where the sender's script fails once more without it: no
// object is lost because of its station's script. `take` must read the object anew.
template <class Take>
auto DespiteScript(const ImportOptions& options, Take take) {
  try {
    return take(options);
  } catch (const EDicomScript& failure) {
    LogMsgFmt("TZRReceiveServiceModule.PerformScriptExecution - Failed to execute script - %s",
              failure.what());
  }
  const auto without_script = Coordinator(options).WithoutScript();
  ImportOptions again = options;
  again.coordinator = without_script.get();
  return take(again);
}

}  // namespace station
