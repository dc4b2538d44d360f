#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>

#include "platform/exceptions.h"
#include "platform/exported.h"
#include "platform/guid.h"
#include "platform/rpc/client.h"

namespace station {

class TZRDLLChannel;

struct StartOptions {
  std::string database;  // a file for this program alone, or "host:path" on a Firebird server
  std::filesystem::path log = {};
  std::filesystem::path library = {};  // libVexdra.so; empty: the one beside libVexdraClient.so
  bool authenticate = false;           // refuses calls without a session
  bool disc_writing = false;  // only to save in a disc's database what VODederoService has read
};

// The station in the front end's own process, which has one at a time. It is up for as long as this
// object lives. The generated clients (contract/*.h) call it over its connections:
//
//   Station station({.database = "station.fdb", .authenticate = true});
//   const Guid session = LogIn(station, "admin", password);
//   CoImageQueryService images(station.Connect(session));
//
// Whatever fails, here or in a call, throws an EStationError: an EZRSessionNotFound
// (host/exceptions.h) once the session has ended, and the user has to log in again.
class VEXDRA_EXPORTED Station {
 public:
  explicit Station(const StartOptions& options);
  ~Station();
  Station(const Station&) = delete;
  Station& operator=(const Station&) = delete;

  // Returns a new connection. It serves one call at a time, so each thread takes its own, and it
  // must not outlive the station.
  ServiceConnection Connect(const Guid& session = {}) const;

  // Frees memory that a call has returned by its address, such as the pixels of GetImage.
  void FreeMemory(std::int64_t address) const;

 private:
  const std::filesystem::path library_;
  const std::unique_ptr<TZRDLLChannel> channel_;  // starts and ends the station
};

// Returns a new session, on this machine. The user's other sessions end, unless the role allows
// several.
VEXDRA_EXPORTED Guid LogIn(const Station& station, const std::string& user,
                           const std::string& password);
// The same for users who keep their passwords themselves. One that has expired still opens a
// session, in which the user has to choose a new one: the station locks the account later.
VEXDRA_EXPORTED Guid LogIn(const Station& station, const std::string& user,
                           const std::string& password, bool& has_expired);

}  // namespace station
