#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>

#include "host/channels/dll_channel.h"
#include "platform/exceptions.h"
#include "platform/guid.h"
#include "platform/rpc/client.h"

namespace station {

struct StartOptions {
  std::string database;  // a file for this program alone, or "host:path" on a Firebird server
  std::filesystem::path log;
  std::filesystem::path library;  // libVexdra.so; without a name the one beside this program
  bool authenticate = false;      // refuses calls without a session
};

// The station as a front end has it: in the same process, from the service library, and up for as
// long as this object lives. The generated clients (contract/*.h) call it over its connections:
//
//   Station station({.database = "station.fdb", .authenticate = true});
//   const Guid session = LogIn(station, "admin", password);
//   CoImageQueryService images(station.Connect(session));
//
// What fails, here or in a call, throws an EStationError.
class Station {
 public:
  explicit Station(const StartOptions& options);
  ~Station();
  Station(const Station&) = delete;
  Station& operator=(const Station&) = delete;

  // A connection serves one call at a time, so each thread takes its own. It must not outlive the
  // station.
  ServiceConnection Connect(const Guid& session = {}) const;

  // Frees what an answer handed over by its address, such as the pixels of GetImage.
  void FreeMemory(std::int64_t address) const;

 private:
  const std::filesystem::path library_;
  const std::unique_ptr<TZRDLLChannel> channel_;  // starts and ends the station
};

// Returns the user's session, and ends his others unless his role allows several.
Guid LogIn(const Station& station, const std::string& user, const std::string& password);

}  // namespace station
