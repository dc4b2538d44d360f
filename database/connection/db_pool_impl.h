#pragma once

// What the sources of the pools share; nobody else includes it.

#include <array>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

#include "database/connection/pools.h"
#include "platform/lock.h"

namespace station {

struct DbPool::Impl {
  using Clock = std::chrono::steady_clock;
  using Status = TZRBlockDBAccessOperationStatus;
  static constexpr int kMostConnections = 1000;

  // A thread that moves a slot to kInUse owns its connection until it moves the slot on.
  enum State { kFree, kInUse, kAged, kClosed };
  struct Slot {
    explicit Slot(const DbConnectionOptions& options) : connection(options) {}
    std::atomic<State> state{kClosed};
    DbConnection connection;
    Clock::time_point opened;
    Clock::time_point returned;
    std::atomic<Clock::time_point> lent{};
  };

  explicit Impl(Kind kind) : kind(std::move(kind)) {}

  // Without waiting; from the first `most` connections. Opens one only where few others are being
  // opened, unless the caller insists.
  DbConnection* Lend(int most, bool insists);
  DbConnection* WaitForConnection(Borrower borrower);
  int CountOpenTo(Borrower borrower) const;
  DbConnection* Ready(Slot& slot, bool insists);
  void Open(Slot& slot);
  void OpenInBackground(Slot& slot, bool always);
  bool CloseAllConnections();
  void ClosePending();
  Use CountConnections() const;

  void WakeWorker() REQUIRES(mutex);
  void Work(std::stop_token stop);
  Clock::duration OpenPending() REQUIRES(mutex);
  Clock::duration CloseForBlock() REQUIRES(mutex);

  const Kind kind;
  DbPoolOptions options;
  DbConnectionOptions connection_options;
  std::atomic<bool> initialized{false};
  std::atomic<bool> blocked{false};
  std::atomic<bool> is_lost{false};          // the background thread can't open the database
  std::atomic<Clock::time_point> renewed{};  // connections opened before are opened anew

  std::array<std::unique_ptr<Slot>, kMostConnections> slots;
  std::atomic<int> current{0};  // slots that take part in lending
  std::atomic<int> max_connections{0};

  std::atomic<int> opening{0};           // callers who open a connection
  std::atomic<int> waiting{0};           // callers without a connection
  std::atomic<unsigned> times_returned;  // so that none misses a return while it looks for another
  std::condition_variable_any returned;

  // The background thread and what it is to do.
  Mutex mutex;
  std::condition_variable_any work;
  bool woken GUARDED_BY(mutex) = false;
  std::deque<Slot*> pending GUARDED_BY(mutex);  // to be opened
  bool maintained GUARDED_BY(mutex) = false;
  Clock::time_point next_pass GUARDED_BY(mutex);
  Status block_status GUARDED_BY(mutex) = Status::bdbUnknown;
  int block_attempts GUARDED_BY(mutex) = 0;
  bool ended GUARDED_BY(mutex) = false;
  std::jthread worker GUARDED_BY(mutex);
};

}  // namespace station
