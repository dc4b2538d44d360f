#pragma once

#include <exception>
#include <string_view>

namespace station {

// How often a channel repeats calls whose exchange failed: six times, half a second apart.
class RetryBudget {
 public:
  // The channel's class, for the log.
  explicit RetryBudget(std::string_view channel) : channel_(channel) {}

  // Waits and uses up one retry, if the failure may be temporary. What a server answered is final,
  // unless its database was busy.
  bool Take(const std::exception& failure, bool from_server);
  void Renew() { used_ = 0; }

 private:
  const std::string_view channel_;
  int used_ = 0;
};

}  // namespace station
