#pragma once

#include "platform/exceptions.h"

namespace station {

// The user or the end of the program stopped a transfer.
class ETransferTerminated : public EAbort {
 public:
  using EAbort::EAbort;
};

}  // namespace station
