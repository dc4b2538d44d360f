/*
 * Compiles and runs a station's Pascal scripts on DICOM objects. Both checking and running go
 * through Compile, which keeps compiled scripts in one map behind a mutex, so a script already
 * compiled for the same names can be reused by any thread. The remaining entry points wrap a data
 * set or a file as mydicomobject and hand it to RunDicomScript. Script errors leave here as
 * EDicomScript, with the row and column appended.
 */
#include "dicom/script/executor.h"

#include "dicom/script/date_functions.h"
#include "foundation/config/config_main.h"
#include "foundation/config/dicom_settings.h"
#include "platform/lock.h"
#include "platform/pascal/script.h"

namespace station {
namespace {

constexpr const char* kObjectType = "tzrdicomobjectscriptable";

struct DicomLibrary : pascal::Library {
  DicomLibrary() {
    const std::pair<const char*, const char*> types[] = {{"Float64", "Double"},
                                                         {"Sint32", "Longint"},
                                                         {"Uint32", "Longword"},
                                                         {"Sint16", "SmallInt"},
                                                         {"Uint16", "Word"},
                                                         {"TStringArray", "array of string"},
                                                         {"Float64Array", "array of Double"},
                                                         {"Sint32Array", "array of Longint"}};
    for (const auto& [name, type] : types) AddType(name, type);
    AddType("TDateTime", "Double");
    AddFunctions(DateFunctions());
    AddObject(kObjectType, DicomObjectMethods());
  }
};

using Objects = std::map<std::string, std::shared_ptr<TZRDicomObjectScriptable>>;

std::string Place(const pascal::ScriptError& error) {
  return " at [" + std::to_string(error.row) + ":" + std::to_string(error.column) + "]";
}

// A station has few scripts, but changes them now and then.
std::shared_ptr<const pascal::Script> Compile(const std::string& source,
                                              const std::vector<std::string>& names) {
  static const DicomLibrary library;
  static Mutex mutex;
  static std::map<std::string, std::shared_ptr<const pascal::Script>> known;
  constexpr std::size_t kMostKept = 100;

  std::map<std::string, std::string> variables;
  // The names are compiled in as variables, so they belong to the key: source x with the names a
  // and b is kept as x, NUL, a, NUL, b. Their order counts, and the same names in another order
  // make a second entry.
  std::string key = source;
  for (const std::string& name : names) {
    variables.emplace(name, kObjectType);
    key += '\0' + name;
  }
  // Held during compilation too, so that of two threads with the same new script the second waits
  // and then finds it in the map.
  const MutexLock lock(mutex);
  if (const auto script = known.find(key); script != known.end()) return script->second;
  try {
    const auto compiled = std::make_shared<const pascal::Script>(source, library, variables);
    // Scripts that are running survive this, as each caller holds a shared pointer of its own.
    if (known.size() >= kMostKept) known.clear();
    known.emplace(key, compiled);
    return compiled;
  } catch (const pascal::ScriptError& error) {
    throw EDicomScript(error.what() + Place(error));
  }
}

}  // namespace

void CheckDicomScript(const std::string& script, const std::vector<std::string>& names) {
  Compile(script, names);
}

void RunDicomScript(const std::string& script, const Objects& objects) {
  std::vector<std::string> names;
  for (const auto& [name, object] : objects) names.push_back(name);
  // Stands outside the try block, so that a compile error keeps its own text and isn't reported as
  // a runtime error.
  const std::shared_ptr<const pascal::Script> compiled = Compile(script, names);
  const std::chrono::seconds time(Configuration().Dicom().DicomScriptTimeout.GetValue());
  try {
    compiled->Run({objects.begin(), objects.end()}, {.time = time});
  } catch (const pascal::ScriptError& error) {
    throw EDicomScript(std::string("Script Runtime Error: ") + error.what() + Place(error));
  } catch (const std::exception& failure) {
    throw EDicomScript(failure.what());
  }
}

void PerformScriptExecutionOnDataset(DcmItem* dataset, const std::string& script) {
  RunDicomScript(script, {{"mydicomobject", std::make_shared<TZRDicomObjectScriptable>(dataset)}});
}

bool PrepareForSending(TZRDicomObject& object, const std::string& script) {
  const auto shown = std::make_shared<TZRDicomObjectScriptable>(object.File());
  shown->TranscodeToVideo = object.TranscodeToVideo;
  try {
    RunDicomScript(script, {{"mydicomobject", shown}});
  } catch (const EDicomScript&) {
    if (!shown->SkipObject) throw;
  }
  object.StoreTransferSyntax = shown->StoreTransferSyntax;
  if (shown->SkipObject) return false;
  // Reached only when the script ran to its end and didn't ask for a skip.
  object.File()->SetModified();
  object.SetNewCreationDateTime();
  return true;
}

}  // namespace station
