#pragma once

#include <filesystem>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

#include "host/channels/dll_channel.h"
#include "platform/guid.h"
#include "platform/rpc/client.h"

namespace station {

struct UsageError : std::runtime_error {
  using runtime_error::runtime_error;
};

struct Arguments {
  std::string database;
  Guid session;
  std::string log;
  std::filesystem::path library;
  bool authenticate = false;
  std::vector<std::string> command;
};

// The station, from start to end of the program.
class Station {
 public:
  explicit Station(const Arguments& arguments);
  ~Station();
  Station(const Station&) = delete;
  Station& operator=(const Station&) = delete;

  // A connection for one thread. Without a session that of the arguments, if there is one.
  ServiceConnection Connect() const { return Connect(session_); }
  ServiceConnection Connect(const Guid& session) const;

 private:
  const Guid session_;
  const std::shared_ptr<TZRDLLChannel> channel_;
};

// Returns the session. Throws what stands in the way.
std::string LogIn(const Station& station, const std::string& user, const std::string& password);

// Waits until the station has taken in the folder, and tells what it passed over and why.
void ImportFolder(const ServiceConnection& connection, const std::filesystem::path& folder);

// The main road from a folder of DICOM files to pictures.
void Show(const Arguments& arguments);

}  // namespace station
