#pragma once

#include <exception>
#include <string>
#include <utility>

#include "contract/tessarondelrodltypes.h"

namespace station {

// What the operations of the message service return when they can't do what they are asked for.

inline TDBPostResultInfo Refusal(std::string message,
                                 TDBResultStatus status = TDBResultStatus::dbrsCustomError) {
  TDBPostResultInfo result;
  result.Status = status;
  result.ErrorMessage = std::move(message);
  return result;
}

// For operations that talk to services outside: whatever goes wrong is the result, with its reason.
template <class Work>
TDBPostResultInfo Tried(Work&& work) {
  try {
    work();
    return {};
  } catch (const std::exception& failure) {
    return Refusal(failure.what());
  }
}

}  // namespace station
