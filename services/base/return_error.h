#pragma once

#include <string>
#include <utility>

#include "contract/tessarondelrodltypes.h"

namespace station {

// For operations that return their outcome instead of throwing. A new TReturnError means success.

inline constexpr int kReturnErrorFailure = -1;

inline void SetReturnErrorFailure(TReturnError& error, std::string message) {
  error.ErrorCode = kReturnErrorFailure;
  error.ErrorString = std::move(message);
}

// For a failure that users can't do anything about: `message` is that of the exception.
inline TReturnError NewExceptionReturnError(const std::string& message) {
  TReturnError error;
  SetReturnErrorFailure(error, "An exception occurred on the server: " + message);
  return error;
}

}  // namespace station
