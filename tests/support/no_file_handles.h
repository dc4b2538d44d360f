#pragma once

#include <sys/resource.h>

namespace station {

// While it lives, the process can open nothing more. Not for the sanitizers, which open pipes.
class NoFileHandles {
 public:
  NoFileHandles() {
    getrlimit(RLIMIT_NOFILE, &limit_);
    const rlimit none{0, limit_.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
  }
  NoFileHandles(const NoFileHandles&) = delete;
  NoFileHandles& operator=(const NoFileHandles&) = delete;
  ~NoFileHandles() { setrlimit(RLIMIT_NOFILE, &limit_); }

 private:
  rlimit limit_{};
};

}  // namespace station
