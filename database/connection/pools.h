#pragma once

#include <memory>

#include "database/connection/db_pool.h"

namespace station {

// The connections of most services: changes outside a transaction commit themselves, and a change
// waits for another one to the same row.
class TZRADODBPool : public DbPool {
 public:
  TZRADODBPool();
};

enum class TZRBlockDBAccessOperationStatus {
  bdbUnknown,
  bdbScheduled,
  bdbInProgress,
  bdbSuccess,
  bdbFail
};

// The connections of the services that write discs and read in bulk: a change to a row that
// another transaction has changed fails at once.
class TZRDBPool : public DbPool {
 public:
  TZRDBPool();

  // Refuses new callers and closes every connection in the background, for work that needs the
  // database file to itself. GetBlockDBAccessStatus says how far that is.
  void BlockDBAccess();
  // False, without effect, while connections are still being closed.
  bool UnblockDBAccess();
  TZRBlockDBAccessOperationStatus GetBlockDBAccessStatus() const;
};

// The process's one pool of each kind, made on first use and dropped at shut-down.
std::shared_ptr<TZRADODBPool> GetADODBPool();
bool HasADODBPool();
void ReleaseADODBPool();
std::shared_ptr<TZRDBPool> GetDBPool();
void FinalizeDBPool();

// Whether the database is a replica, by the attributes on its first page.
bool IsReplicaDB(const FirebirdLogin& login);

}  // namespace station
