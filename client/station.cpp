#include "client/station.h"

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

}  // namespace

Station::Station(const StartOptions& options)
    : library_(options.library.empty() ? FindLibrary() : options.library),
      channel_(std::make_unique<TZRDLLChannel>(library_)) {
  if (!options.log.empty()) channel_->SetLogFile(options.log.string());
  channel_->Initialize(options.database, "SYSDBA");
  channel_->Startup();
  channel_->SetAuthenticateClient(options.authenticate);
}

Station::~Station() {
  channel_->Terminate();
  channel_->Finalize();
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
  bool existing, locked_out, deactivated, expired;
  const std::string session =
      CoLogin(station.Connect())
          .Login(user, password, /*KickOffExisting=*/true, existing, locked_out,
                 /*ClientMachineName=*/"", deactivated, expired);
  if (session.empty()) {
    throw EStationError(existing      ? "The user is logged in already"
                        : locked_out  ? "The account is locked"
                        : deactivated ? "The account is deactivated"
                        : expired     ? "The password is wrong or has expired"
                                      : "Wrong user name or password");
  }
  return Guid::FromText(session).value();
}

}  // namespace station
