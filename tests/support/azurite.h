#pragma once

#include <arpa/inet.h>
#include <signal.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <stdexcept>
#include <string>
#include <thread>

#include "tests/support/temp_folder.h"

namespace station {

// An Azure storage account on this computer, where `azurite-blob` is installed.
class Azurite {
 public:
  Azurite() : port_(FreePort()) {
    const std::string port = std::to_string(port_);
    const std::string folder = folder_.Path();
    const char* const arguments[] = {"azurite-blob", "--silent",     "--disableTelemetry",
                                     "--location",   folder.c_str(), "--blobPort",
                                     port.c_str(),   nullptr};
    if (posix_spawnp(&process_, arguments[0], nullptr, nullptr, const_cast<char* const*>(arguments),
                     environ) != 0) {
      process_ = 0;
    }
    for (int i = 0; process_ != 0 && !Answers(); ++i) {
      if (i == 600) throw std::runtime_error("azurite-blob doesn't start");
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }
  }
  ~Azurite() {
    if (process_ == 0) return;
    kill(process_, SIGTERM);
    waitpid(process_, nullptr, 0);
  }
  Azurite(const Azurite&) = delete;
  Azurite& operator=(const Azurite&) = delete;

  bool IsInstalled() const { return process_ != 0; }
  std::string URL() const {
    return "http://devstoreaccount1.blob.localhost:" + std::to_string(port_);
  }
  // The ones that every Azurite has.
  static constexpr char kAccount[] = "devstoreaccount1";
  static constexpr char kKey[] =
      "Eby8vdM02xNOcqFlqUwJPLlmEtlCDXJ1OUzFT50uSRZ6IFsuFq2UVErCz4I6tq/K1SZFPTOtr/KBHBeksoGMGw==";

 private:
  static sockaddr_in Address(int port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    return address;
  }
  static int FreePort() {
    const int s = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address = Address(0);
    socklen_t size = sizeof address;
    const bool bound = bind(s, reinterpret_cast<sockaddr*>(&address), size) == 0;
    getsockname(s, reinterpret_cast<sockaddr*>(&address), &size);
    close(s);
    if (!bound) throw std::runtime_error("No port for azurite-blob");
    return ntohs(address.sin_port);
  }
  bool Answers() const {
    const int s = socket(AF_INET, SOCK_STREAM, 0);
    const sockaddr_in address = Address(port_);
    const int result = connect(s, reinterpret_cast<const sockaddr*>(&address), sizeof address);
    close(s);
    return result == 0;
  }

  const TempFolder folder_;
  const int port_;
  pid_t process_ = 0;
};

}  // namespace station
