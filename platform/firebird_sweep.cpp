#include "platform/firebird_sweep.h"

#include <condition_variable>
#include <thread>

#include "platform/firebird_impl.h"
#include "platform/lock.h"

namespace station {
namespace {

// The sweep is part of opening a connection, so there is nothing yet that Cancel could be called
// on. It is the one without a character set.
constexpr const char* kEndSweep = R"(
  DELETE FROM MON$ATTACHMENTS A
   WHERE A.MON$CHARACTER_SET_ID = 0 AND A.MON$SYSTEM_FLAG = 0
     AND EXISTS(SELECT 1 FROM MON$ATTACHMENTS OWN
                 WHERE OWN.MON$ATTACHMENT_ID = CURRENT_CONNECTION
                   AND OWN.MON$REMOTE_PID IS NOT DISTINCT FROM A.MON$REMOTE_PID
                   AND OWN.MON$REMOTE_HOST IS NOT DISTINCT FROM A.MON$REMOTE_HOST))";

// Ends the sweep when it is cancelled, as often as it takes: it may just be beginning.
void Watch(FirebirdAttachment& database, const std::function<bool()>& is_cancelled,
           const std::stop_token& finished) {
  Mutex mutex;
  std::condition_variable_any pause;
  MutexLock lock(mutex);
  while (!pause.wait_for(lock, finished, std::chrono::milliseconds(200),
                         [&] { return finished.stop_requested(); })) {
    if (!is_cancelled()) continue;
    try {
      FirebirdTransaction transaction(database);
      transaction.Execute(kEndSweep);
      transaction.Commit();
    } catch (const FirebirdError&) {
      // It has ended by itself.
    }
  }
}

}  // namespace

void SweepFirebird(const FirebirdLogin& login, const std::function<bool()>& is_cancelled) {
  FirebirdAttachment database(login);
  const std::jthread watch(
      [&](const std::stop_token& finished) { Watch(database, is_cancelled, finished); });
  AttachFor(login, {{isc_dpb_sweep, isc_dpb_records}});
}

}  // namespace station
