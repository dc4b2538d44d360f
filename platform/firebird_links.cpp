#include "platform/firebird_links.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <charconv>
#include <chrono>
#include <map>
#include <set>
#include <string>
#include <system_error>
#include <utility>

#include "platform/firebird_impl.h"
#include "platform/lock.h"
#include "platform/open_files.h"
#include "platform/stream_socket.h"

namespace station {
namespace {

using Clock = std::chrono::steady_clock;

constexpr std::chrono::seconds kHurriedLimit{5};
// For the next minute, too, since callers repeat what fails for want of a connection.
constexpr std::chrono::seconds kNextLimit{2};

std::atomic<bool> is_hurried = false;
std::atomic<Clock::time_point> missed_until{};

struct Links {
  Mutex mutex;
  std::set<unsigned long> numbers GUARDED_BY(mutex);
};
Links& links = *new Links;  // connections may be opened at the very end

// The TCP sockets of this process, each by a number that no other one gets. The client library
// doesn't tell which are its own.
std::map<unsigned long, int> OpenSockets() {
  std::map<unsigned long, int> sockets;
  for (const int file : OpenFiles()) {
    struct stat known {};
    int protocol = 0;
    socklen_t size = sizeof protocol;
    if (fstat(file, &known) == 0 && S_ISSOCK(known.st_mode) &&
        getsockopt(file, SOL_SOCKET, SO_PROTOCOL, &protocol, &size) == 0 &&
        protocol == IPPROTO_TCP) {
      sockets[known.st_ino] = file;
    }
  }
  return sockets;
}

// The client library has the system ask whether the server is there, but after two hours.
void LimitSilence(int socket) {
  const bool hurry = is_hurried;
  const auto set = [&](int option, int value) {
    setsockopt(socket, IPPROTO_TCP, option, &value, sizeof value);
  };
  set(TCP_KEEPIDLE, hurry ? 1 : 30);
  set(TCP_KEEPINTVL, hurry ? 1 : 10);
  set(TCP_USER_TIMEOUT, hurry ? 5'000 : 60'000);
}

// Where the settings of the client library name none.
int UsualPort() {
  constexpr int kFirebird = 3050;
  const FirebirdOwned<fb::IFirebirdConf> settings(
      FirebirdMaster()->getConfigManager()->getFirebirdConf());
  const auto port = settings->asInteger(settings->getKey("RemoteServicePort"));
  return port > 0 ? static_cast<int>(port) : kFirebird;
}

}  // namespace

void CheckIsThere(const FirebirdLogin& login) {
  // "host:path" or "host/port:path"; only the client library knows the other forms.
  const std::size_t end = login.database.find(':');
  if (login.connect_timeout.count() == 0 || end == login.database.npos ||
      login.database.starts_with('[') || login.database.substr(end).starts_with("://")) {
    return;
  }
  const std::string server = login.database.substr(0, end);
  const std::size_t slash = std::min(server.find('/'), server.size());
  const std::string host = server.substr(0, slash);
  int port = 0;
  if (slash == server.size()) {
    port = UsualPort();
  } else {
    std::from_chars(server.data() + slash + 1, server.data() + server.size(), port);
  }
  if (port == 0) return;  // it has a name
  std::chrono::seconds limit = login.connect_timeout;
  if (is_hurried) limit = std::min(limit, kHurriedLimit);
  if (Clock::now() < missed_until.load()) limit = std::min(limit, kNextLimit);
  try {
    StreamSocket::Connect(host, port, /*no_delay=*/false, limit);
    missed_until = Clock::time_point();
  } catch (const std::system_error& failure) {
    const bool is_missed = failure.code() == std::errc::timed_out ||
                           failure.code() == std::errc::host_unreachable;  // or not known
    if (!is_missed) return;  // the client library finds out as fast
    missed_until = Clock::now() + std::chrono::minutes(1);
    throw FirebirdError(std::string("The database server can't be reached: ") + failure.what(),
                        {isc_network_error}, "08006");
  }
}

FirebirdLinks::FirebirdLinks() : before_(OpenSockets()) {}

FirebirdLinks::~FirebirdLinks() {
  const MutexLock lock(links.mutex);
  std::set<unsigned long> present;
  for (const auto& [number, socket] : OpenSockets()) {
    const bool is_new = !before_.contains(number);
    if (is_new) LimitSilence(socket);
    if (is_new || links.numbers.contains(number)) present.insert(number);
  }
  links.numbers = std::move(present);
}

void FirebirdLinks::Hurry(bool hurry) {
  is_hurried = hurry;
  const MutexLock lock(links.mutex);
  for (const auto& [number, socket] : OpenSockets()) {
    if (links.numbers.contains(number)) LimitSilence(socket);
  }
}

}  // namespace station
