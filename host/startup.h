#pragma once

#include <string>
#include <string_view>

namespace station {

// The options with which a front end starts the station.
struct StationOptions {
  std::string DBName;  // a file, or "host:path" on a Firebird server
  std::string DBUserName;
  bool disc_writing = false;  // only the steps marked in_disc_writing run
};

// The order in which parts of the station start. They stop in reverse order.
enum class StartupPhase {
  kSettings,       // settings in the registry
  kLibraries,      // threads and tables of image libraries
  kDatabase,       // the connection pools
  kConnections,    // to the station's own services and to others
  kServices,       // for each other
  kConfiguration,  // settings in the database, and what depends on them
  kStorage,        // volumes and files
  kWorkers,        // background work, such as imports
  kRequests,       // from here on services answer front ends and other stations
  kTasks,          // periodic calls of the station's own services
};

// Starts and stops one part of the station. Declare it in that part's own file. Steps of one phase
// must not depend on each other.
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

// Starts the station, unless it is running. If a step throws, the station is stopped again and the
// exception passed on.
void InitializeHandler(const StationOptions& options);

// Starts the background work between calls.
void StartupHandler();

// Stops the station. A step that fails is logged, and the others are stopped all the same.
void TerminateHandler() noexcept;

}  // namespace station
