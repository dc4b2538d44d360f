#pragma once

#include <mutex>
#include <string>

#include "platform/exceptions.h"

namespace station {

class EZRDelayLoadFailure : public EStationError {
 public:
  using EStationError::EStationError;
};

// A shared library that an installation may lack, loaded when one of its functions is first wanted
// and then kept. A copy in the host program's folder goes before one in the station's own folder,
// and that before one of the system. One that can't be loaded keeps none of the others away.
class LateLibrary {
 public:
  explicit LateLibrary(std::string file_name) : file_name_(std::move(file_name)) {}

  // Throws EZRDelayLoadFailure when the library or the function is missing.
  template <typename Function>
  Function* GetFunction(const char* name) {
    return reinterpret_cast<Function*>(FindSymbol(name));
  }

 private:
  void* FindSymbol(const char* name);

  const std::string file_name_;
  std::once_flag loaded_;
  void* handle_ = nullptr;
};

}  // namespace station
