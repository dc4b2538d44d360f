#include "database/connection/pools.h"

#include <algorithm>

#include "database/connection/db_pool_impl.h"
#include "foundation/log.h"

namespace station {

namespace {

Mutex pools_mutex;
// Never destroyed: a process may end, or be forked off one, whose pools are still open.
std::shared_ptr<TZRADODBPool>& ado_pool = *new std::shared_ptr<TZRADODBPool>;
std::shared_ptr<TZRDBPool>& db_pool = *new std::shared_ptr<TZRDBPool>;

template <class Pool>
std::shared_ptr<Pool> GetOrMake(std::shared_ptr<Pool>& pool) {
  const MutexLock lock(pools_mutex);
  if (!pool) pool = std::make_shared<Pool>();
  return pool;
}

template <class Pool>
void Drop(std::shared_ptr<Pool>& pool) {
  std::shared_ptr<Pool> last;  // destroyed without the lock
  const MutexLock lock(pools_mutex);
  last = std::move(pool);
}

}  // namespace

// Two calls that change the same row follow each other, and of two that wait for each other one is
// told so after a second; one that holds a row forever lets the other one fail.
TZRADODBPool::TZRADODBPool()
    : DbPool({.name = "TZRADODBPool", .lock_wait = DbPoolOptions().command_timeout}) {}

TZRDBPool::TZRDBPool() : DbPool({.name = "TZRDBPool", .opens_in_background = true}) {}

void TZRDBPool::BlockDBAccess() {
  impl_->blocked = true;
  const MutexLock lock(impl_->mutex);
  impl_->block_status = TZRBlockDBAccessOperationStatus::bdbInProgress;
  impl_->block_attempts = 0;
  impl_->WakeWorker();
}

bool TZRDBPool::UnblockDBAccess() {
  if (GetBlockDBAccessStatus() == TZRBlockDBAccessOperationStatus::bdbInProgress) {
    LogMsg("TZRDBPool.UnblockDBAccess - Fail as BlockDBAccess is in progress");
    return false;
  }
  impl_->blocked = false;
  return true;
}

TZRBlockDBAccessOperationStatus TZRDBPool::GetBlockDBAccessStatus() const {
  const MutexLock lock(impl_->mutex);
  return impl_->block_status;
}

std::shared_ptr<TZRADODBPool> GetADODBPool() {
  return GetOrMake(ado_pool);
}

bool HasADODBPool() {
  const MutexLock lock(pools_mutex);
  return ado_pool != nullptr;
}

void ReleaseADODBPool() {
  Drop(ado_pool);
}

std::shared_ptr<TZRDBPool> GetDBPool() {
  return GetOrMake(db_pool);
}

void FinalizeDBPool() {
  Drop(db_pool);
}

bool IsReplicaDB(const FirebirdLogin& login) {
  try {
    const std::vector<std::string> lines = FirebirdHeaderStatistics(login);
    return std::ranges::any_of(lines, [](const std::string& line) {
      return line.find("Attributes") != std::string::npos &&
             line.find("replica") != std::string::npos;
    });
  } catch (const FirebirdError& error) {
    LogMsgFmt("IsReplicaDB - Exception %s", error.what());
    return false;
  }
}

}  // namespace station
