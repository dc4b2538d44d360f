#pragma once

#include <cstdio>

#include "ostravellin.h"

namespace station {

// A function of libOstravellin.so, which is loaded when the first one is wanted:
//   MediaFunction<decltype(DCMReadVideoFrame)>("DCMReadVideoFrame")
// Throws EZRDelayLoadFailure where the library is missing.
void* FindMediaFunction(const char* name);
template <class Function>
Function* MediaFunction(const char* name) {
  return reinterpret_cast<Function*>(FindMediaFunction(name));
}

// Why the last one that this thread has called has failed.
const char* MediaError();

// What a function of the library leaves behind.
struct MediaWorkFile {
  char path[OSTRAVELLIN_PATH] = {};

  MediaWorkFile() = default;
  MediaWorkFile(const MediaWorkFile&) = delete;
  MediaWorkFile& operator=(const MediaWorkFile&) = delete;
  ~MediaWorkFile() {
    if (*path) std::remove(path);
  }
};

}  // namespace station
