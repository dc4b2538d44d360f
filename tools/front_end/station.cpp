#include "tools/front_end/station.h"

#include "contract/login.h"
#include "foundation/process.h"
#include "platform/rpc/bin_message.h"

namespace station {
namespace {

std::filesystem::path FindLibrary() {
  const std::filesystem::path folder = GetProcessModuleFileName().parent_path();
  const std::filesystem::path beside = folder / "libVexdra.so";
  return exists(beside) ? beside : folder.parent_path() / "lib" / "libVexdra.so";
}

}  // namespace

Station::Station(const Arguments& arguments)
    : session_(arguments.session),
      channel_(std::make_shared<TZRDLLChannel>(arguments.library.empty() ? FindLibrary()
                                                                         : arguments.library)) {
  if (!arguments.log.empty()) channel_->SetLogFile(arguments.log);
  channel_->Initialize(arguments.database, "SYSDBA");
  channel_->Startup();
  channel_->SetAuthenticateClient(arguments.authenticate);
}

Station::~Station() {
  channel_->Terminate();
  channel_->Finalize();
}

ServiceConnection Station::Connect(const Guid& session) const {
  auto message = std::make_shared<BinMessage>();
  message->ClientID = session;
  return {message, channel_};
}

std::string LogIn(const Station& station, const std::string& user, const std::string& password) {
  bool existing, locked_out, deactivated, expired;
  std::string session =
      CoLogin(station.Connect())
          .Login(user, password, true, existing, locked_out, "", deactivated, expired);
  if (session.empty()) {
    throw std::runtime_error(existing      ? "The user is logged in already"
                             : locked_out  ? "The account is locked"
                             : deactivated ? "The account is deactivated"
                             : expired     ? "The password has expired"
                                           : "Wrong user name or password");
  }
  return session;
}

}  // namespace station
