#include "tools/front_end/kept_session.h"

#include <chrono>
#include <condition_variable>
#include <exception>
#include <mutex>
#include <stop_token>

#include "contract/login.h"

namespace station {

KeptSession::KeptSession(const Station& station, const Guid& session)
    : thread_([&station, session](const std::stop_token& stop) {
        constexpr std::chrono::seconds kInterval{20};  // the shortest time-out is a minute
        std::mutex mutex;
        std::condition_variable_any ending;
        std::unique_lock lock(mutex);
        do {
          try {
            CoLogin(station.Connect()).KeepAlive(session.Text());
          } catch (const std::exception&) {  // whoever works with the session hears of it
          }
          ending.wait_for(lock, stop, kInterval, [] { return false; });
        } while (!stop.stop_requested());
      }) {}

}  // namespace station
