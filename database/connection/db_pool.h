#pragma once

#include <chrono>
#include <memory>
#include <string>

#include "database/connection/db_connection.h"
#include "platform/exceptions.h"

namespace station {

struct DbPoolOptions {
  FirebirdLogin login;
  int min_connections = 1;
  int max_connections = 200;
  // More calls at once would only slow each other down, so callers wait for each other. Calls that
  // take longer than ten seconds don't count: they may be waiting for something else.
  int usual_connections = max_connections;
  bool use_pool = true;  // without: each caller gets a connection of its own
  // Connections open for longer than active_timeout are closed once they were idle for
  // close_timeout; the next caller opens them anew.
  bool recycle = true;
  std::chrono::milliseconds active_timeout = std::chrono::minutes(10);
  std::chrono::milliseconds close_timeout = std::chrono::minutes(1);
  std::chrono::milliseconds maintenance_interval = std::chrono::minutes(1);
  // How long a caller waits for a connection when all are lent.
  std::chrono::milliseconds retry_timeout = std::chrono::minutes(5);
  std::chrono::seconds connect_timeout{30};
  std::chrono::seconds command_timeout{300};
};

class EZRADODBException : public EStationError {
  using EStationError::EStationError;
};

// Connections to the station's database, lent for one call each. Any thread may borrow and return;
// lending takes no lock while a connection is free.
class DbPool : public std::enable_shared_from_this<DbPool> {
 public:
  virtual ~DbPool();
  DbPool(const DbPool&) = delete;
  DbPool& operator=(const DbPool&) = delete;

  // Opens the first connection, so that a wrong path or login shows at once.
  void Init(const DbPoolOptions& options);
  bool IsInitialized() const;

  // Callers from outside wait for each other once they have max_connections. The station doesn't
  // wait for them: what it does may be what they hold their connections for.
  enum class Borrower { Caller, Station };
  // Null when no connection came free in time, while access is blocked, and before Init. Throws
  // when the database can't be opened, unless connections are opened in the background.
  DbConnection* GetConnection(Borrower borrower = Borrower::Caller);
  // Takes the connection back; commits what the caller left open.
  void DropConnection(DbConnection* connection);

  void SetMaxConnections(int count);

  // One pass of maintenance: closes what recycling is due for and logs the use of the pool.
  void ClosePendingConnection();
  // Has every open connection reopened before its next use.
  void RenewConnections();
  void StartConnectionCloseThread();
  // Ends all threads of the pool. Lent connections can still be returned.
  void TerminateConnectionCloseThread();

  struct Use {
    int lent = 0;
    int free = 0;
    int closed = 0;
  };
  Use CountConnections() const;

 protected:
  // How the two pools differ.
  struct Kind {
    std::string name;
    std::chrono::seconds lock_wait{0};
    bool opens_in_background = false;
  };
  explicit DbPool(Kind kind);

  struct Impl;
  std::unique_ptr<Impl> impl_;
};

// A connection that returns to its pool by itself. A shared pool stays until then: a call may last
// longer than the station.
struct ReturnToPool {
  DbPool* pool = nullptr;
  std::shared_ptr<DbPool> kept = pool ? pool->weak_from_this().lock() : nullptr;
  void operator()(DbConnection* connection) const { pool->DropConnection(connection); }
};
using LentConnection = std::unique_ptr<DbConnection, ReturnToPool>;

// For the station itself. Throws EZRADODBException when there is none.
LentConnection BorrowConnection(DbPool& pool);

// For a station that is being closed: from now on nobody waits in a pool for a database that can't
// be opened. A pool that is initialized ends this.
void GiveUpLostDatabase();

}  // namespace station
