/*
 * Runs a blob server as a child process for the lifetime of one object. The constructor spawns it
 * on a reserved port and returns once a TCP connection succeeds; the destructor stops it. If the
 * spawn fails, the object still exists, so callers ask IsInstalled() before they use URL().
 */
#pragma once

#include <arpa/inet.h>
#include <signal.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cstdint>
#include <stdexcept>
#include <string>
#include <thread>

#include "tests/support/reserved_port.h"
#include "tests/support/temp_folder.h"

namespace station {

// An Azure storage account on this computer, where `azurite-blob` is installed.
class Azurite {
 public:
  Azurite() {
    const std::string port = std::to_string(port_.Number());
    const std::string folder = folder_.Path();
    const char* const arguments[] = {"azurite-blob", "--silent",     "--disableTelemetry",
                                     "--location",   folder.c_str(), "--blobPort",
                                     port.c_str(),   nullptr};
    if (posix_spawnp(&process_, arguments[0], nullptr, nullptr, const_cast<char* const*>(arguments),
                     environ) != 0) {
      // Zero stands for no child: the wait below is skipped, and the destructor has nothing to
      // stop.
      process_ = 0;
    }
    // Up to 600 pauses of 100 ms, so about a minute, before it gives up.
    for (int i = 0; process_ != 0 && !Answers(); ++i) {
      if (i == 600) throw std::runtime_error("azurite-blob doesn't start");
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }
  }
  ~Azurite() {
    if (process_ == 0) return;
    kill(process_, SIGTERM);
    // Waiting reaps the child, and it has ended before folder_ and port_ are destroyed.
    waitpid(process_, nullptr, 0);
  }
  Azurite(const Azurite&) = delete;
  Azurite& operator=(const Azurite&) = delete;

  bool IsInstalled() const { return process_ != 0; }
  // The account is the first label of the host name, not a part of the path.
  std::string URL() const {
    return "http://devstoreaccount1.blob.localhost:" + std::to_string(port_.Number());
  }
  // The ones that every Azurite has.
  static constexpr char kAccount[] = "devstoreaccount1";
  static constexpr char kKey[] =
      "Eby8vdM02xNOcqFlqUwJPLlmEtlCDXJ1OUzFT50uSRZ6IFsuFq2UVErCz4I6tq/K1SZFPTOtr/KBHBeksoGMGw==";

 private:
  bool Answers() const {
    const int s = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<std::uint16_t>(port_.Number()));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    const int result = connect(s, reinterpret_cast<const sockaddr*>(&address), sizeof address);
    close(s);
    return result == 0;
  }

  const TempFolder folder_;
  const ReservedPort port_;
  pid_t process_ = 0;
};

}  // namespace station
