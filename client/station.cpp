#include "client/station.h"

#include <unistd.h>

#include <array>
#include <atomic>

#include "contract/login.h"
#include "foundation/process.h"
#include "host/channels/dll_channel.h"
#include "platform/exceptions.h"
#include "platform/rpc/bin_message.h"

namespace station {
namespace {

// Programs that hold this code themselves lie in "bin" once they are installed.
std::filesystem::path FindLibrary() {
  const std::filesystem::path folder = GetThisModuleFileName().parent_path();
  const std::filesystem::path beside = folder / "libVexdra.so";
  return exists(beside) ? beside : folder.parent_path() / "lib" / "libVexdra.so";
}

// The library has one station. A second object would use the first one's database, and take the
// station away from it when it ends.
std::atomic<bool> is_up = false;

std::string MachineName() {
  std::array<char, 256> name{};
  gethostname(name.data(), name.size() - 1);
  return name.data();
}

}  // namespace

Station::Station(const StartOptions& options)
    : library_(absolute(options.library.empty() ? FindLibrary() : options.library)),
      channel_(std::make_unique<TZRDLLChannel>(library_)) {
  if (is_up.exchange(true)) throw EStationError("This program has started its station already");
  if (!options.log.empty()) channel_->SetLogFile(absolute(options.log).string());
  try {
    channel_->Initialize(options.database, "SYSDBA", options.disc_writing ? "WRITECD_DB" : "");
  } catch (const EStationError&) {
    is_up = false;
    throw;
  }
  channel_->Startup();
  channel_->SetAuthenticateClient(options.authenticate);
}

Station::~Station() {
  channel_->Terminate();
  channel_->Finalize();
  is_up = false;
}

ServiceConnection Station::Connect(const Guid& session) const {
  auto message = std::make_shared<BinMessage>();
  message->ClientID = session;
  return {message, std::make_shared<TZRDLLChannel>(library_)};
}

void Station::FreeMemory(std::int64_t address) const {
  channel_->FreeMemory(reinterpret_cast<void*>(address));
}

Guid LogIn(const Station& station, const std::string& user, const std::string& password) {
  bool has_expired;
  return LogIn(station, user, password, has_expired);
}

Guid LogIn(const Station& station, const std::string& user, const std::string& password,
           bool& has_expired) {
  bool existing, locked_out, deactivated;
  const std::string session = CoLogin(station.Connect())
                                  .Login(user, password, /*KickOffExisting=*/true, existing,
                                         locked_out, MachineName(), deactivated, has_expired);
  if (session.empty()) {
    throw EStationError(existing      ? "The user is logged in already"
                        : locked_out  ? "The account is locked"
                        : deactivated ? "The account is deactivated"
                        : has_expired ? "The password is wrong or has expired"
                                      : "Wrong user name or password");
  }
  return Guid::FromText(session).value();
}

}  // namespace station
