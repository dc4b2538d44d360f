#include "host/services/remote_data_module.h"

#include <string>

#include "database/connection/pools.h"
#include "foundation/log.h"
#include "host/exceptions.h"
#include "platform/rpc/message.h"
#include "platform/rpc/operation.h"

namespace station {

RemoteDataModule::RemoteDataModule(std::shared_ptr<DbPool> pool) : pool_(std::move(pool)) {}

RemoteDataModule::~RemoteDataModule() = default;

void RemoteDataModule::Activate(const Guid&, Message& message, Transport&) {
  TakeConnection(message);
  LogMsgFmt("%s.DoOnActivate - Activated - InterfaceName %s, MessageName %s", Name(),
            message.InterfaceName, message.MessageName);
}

void RemoteDataModule::Authorize(const Operation& operation) {
  throw EZRRemoteException(std::string(operation.name) + " needs a right, and " + Name() +
                           " does not know who calls");
}

void RemoteDataModule::Deactivate(const Guid&, bool failed) {
  SetConnection(nullptr);
  const LentConnection connection = std::move(lent_);
  if (!connection) return;
  if (failed) {
    connection->RollbackTrans();
  } else {
    connection->CommitTrans();
  }
}

void RemoteDataModule::TakeConnection(const Message& message, DbConnection* callers) {
  if (callers) {
    SetConnection(callers);
  } else {
    TakeFromPool(message.DirectChannel ? DbPool::Borrower::Station : DbPool::Borrower::Caller);
  }
}

void RemoteDataModule::TakeFromPool(DbPool::Borrower borrower) {
  std::string reason;
  try {
    lent_ = LentConnection(pool_->GetConnection(borrower), {pool_.get()});
  } catch (const FirebirdError& failure) {
    reason = std::string(": ") + failure.what();
  }
  if (!lent_) {
    throw EZRRemoteDBConnectionException("No database connection available in " + Name() + reason);
  }
  SetConnection(lent_.get());
}

TZRRemoteADODataModule::TZRRemoteADODataModule() : RemoteDataModule(GetADODBPool()) {}

TZRRemoteDataModule::TZRRemoteDataModule() : RemoteDataModule(GetDBPool()) {}

}  // namespace station
