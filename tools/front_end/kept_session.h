#pragma once

#include <thread>

#include "client/station.h"

namespace station {

// Gives signs of life for a session while the program works with it. Calls are none, so a session
// would end in the middle of work that takes longer than silent clients have.
class KeptSession {
 public:
  KeptSession(const Station& station, const Guid& session);

 private:
  std::jthread thread_;
};

}  // namespace station
