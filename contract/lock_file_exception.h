#pragma once

#include "platform/rpc/exceptions.h"

namespace station {

// Declared by the contract for servers that guard files with locks.
class ELockFileException : public EROException {
 public:
  using EROException::EROException;
};

}  // namespace station
