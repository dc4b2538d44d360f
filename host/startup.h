#pragma once

#include <string>
#include <string_view>

namespace station {

// What a front end starts the station with.
struct StationOptions {
  std::string DBName;  // a file, or "host:path" on a Firebird server
  std::string DBUserName;
  bool disc_writing = false;  // only the steps marked in_disc_writing run
};

// The order in which things come up. They go down in the opposite order.
enum class StartupPhase {
  kSettings,       // what the registry holds
  kLibraries,      // threads and tables of image libraries
  kDatabase,       // the connection pools
  kConnections,    // how the station reaches its own services and others
  kServices,       // from here on services answer
  kConfiguration,  // the settings in the database, and who asks for them
  kStorage,        // volumes and files
  kWorkers,        // what works on its own, such as imports
  kTasks,          // what the station does by itself over its services
};

// Something that a part of the station needs up before the first call. It stands in the file of the
// part it belongs to; steps of one phase do not rely on each other.
//
//   const StartupStep regeneration{{.phase = StartupPhase::kWorkers,
//                                   .name = "TZRDicomRegenerationMgr",
//                                   .initialize = [](const StationOptions&) { … },
//                                   .terminate = [] { … }}};
class StartupStep {
 public:
  struct Definition {
    StartupPhase phase;
    std::string_view name;
    void (*initialize)(const StationOptions&) = nullptr;  // on DLLInitialize
    void (*startup)() = nullptr;                          // on DLLStartup
    void (*terminate)() = nullptr;  // on DLLTerminate, also when its initialize failed half-way
    bool in_disc_writing = false;
  };
  explicit StartupStep(const Definition& definition);
};

// Brings the station up; does nothing while it is up. Throws what the failing step threw, and the
// station is down again.
void InitializeHandler(const StationOptions& options);

// Starts the work that goes on between calls.
void StartupHandler();

// Takes the station down. A step that fails is logged and does not keep the others up.
void TerminateHandler() noexcept;

}  // namespace station
