/*
 * Compares the open descriptors with those noted before the client library began, and takes care
 * of the new ones: they close on exec, and TCP links get time limits. A thread repeats this each
 * second, since a link that is still connecting needs the short limit; the destructor ends the
 * thread and makes a last pass, which gives established links the usual one. Hurry later finds the
 * links by that limit.
 */
#include "platform/firebird_links.h"

#include <dirent.h>
#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <sys/stat.h>

#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <memory>

#include "platform/lock.h"

namespace station {
namespace {

constexpr int kUsualSilence = 30;  // seconds
constexpr int kShortSilence = 3;

// With 30 seconds, unacknowledged data may wait 30000 ms, and the two keepalive times are 10
// seconds. Less than 3 would make those 0, which the system refuses.
void LimitSilence(int link, int seconds) {
  const auto set = [&](int option, int value) {
    setsockopt(link, IPPROTO_TCP, option, &value, sizeof value);
  };
  set(TCP_USER_TIMEOUT, seconds * 1000);
  // While nothing is on its way, the system asks whether the server is there.
  set(TCP_KEEPINTVL, seconds / 3);
  set(TCP_KEEPIDLE, seconds / 3);
}

}  // namespace

FirebirdLinks::Files FirebirdLinks::OpenFiles() {
  Files files;
  const std::unique_ptr<DIR, int (*)(DIR*)> folder(opendir("/proc/self/fd"), closedir);
  while (const dirent* entry = folder ? readdir(folder.get()) : nullptr) {
    const int file = std::atoi(entry->d_name);
    struct stat found {};
    if (entry->d_name[0] != '.' && fstat(file, &found) == 0) files[file] = found.st_ino;
  }
  return files;
}

// The client library doesn't tell which files are its own. What other threads open meanwhile bears
// the same.
void FirebirdLinks::TakeCare() const {
  for (const auto& [file, number] : OpenFiles()) {
    const auto known = before_.find(file);
    // A known number with another inode is a new file under a descriptor used again.
    if (known != before_.end() && known->second == number) continue;
    fcntl(file, F_SETFD, FD_CLOEXEC);
    tcp_info link{};  // without a state for files that are no TCP connections
    socklen_t size = sizeof link;
    getsockopt(file, IPPROTO_TCP, TCP_INFO, &link, &size);
    if (link.tcpi_state == TCP_SYN_SENT) LimitSilence(file, kShortSilence);
    if (link.tcpi_state == TCP_ESTABLISHED) LimitSilence(file, kUsualSilence);
  }
}

FirebirdLinks::FirebirdLinks()
    : connecting_([this](const std::stop_token& stop) {
        Mutex mutex;
        std::condition_variable_any pause;
        MutexLock lock(mutex);
        const auto has_ended = [&] { return stop.stop_requested(); };
        while (!pause.wait_for(lock, stop, std::chrono::seconds(1), has_ended)) TakeCare();
      }) {}

FirebirdLinks::~FirebirdLinks() {
  // The assignment requests a stop and joins, so the last pass runs alone.
  connecting_ = std::jthread();
  TakeCare();
}

void FirebirdLinks::Hurry() {
  for (const auto& [file, number] : OpenFiles()) {
    int silence = 0;
    socklen_t size = sizeof silence;
    const bool is_link = getsockopt(file, IPPROTO_TCP, TCP_USER_TIMEOUT, &silence, &size) == 0 &&
                         silence == kUsualSilence * 1000;
    if (is_link) LimitSilence(file, kShortSilence);
  }
}

}  // namespace station
