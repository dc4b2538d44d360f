#include "host/services/remote_data_module.h"

#include <string>

#include "foundation/log.h"
#include "host/db/pools.h"
#include "host/exceptions.h"
#include "platform/rpc/message.h"
#include "platform/rpc/operation.h"

namespace station {

RemoteDataModule::RemoteDataModule(std::shared_ptr<DbPool> pool) : pool_(std::move(pool)) {}

RemoteDataModule::~RemoteDataModule() = default;

void RemoteDataModule::Activate(const Guid&, Message& message, Transport&) {
  TakeConnection();
  LogMsgFmt("%s.DoOnActivate - Activated - InterfaceName %s, MessageName %s", Name(),
            message.InterfaceName, message.MessageName);
}

void RemoteDataModule::Authorize(const Operation& operation) {
  throw EZRRemoteException(std::string(operation.name) + " needs a right, and " + Name() +
                           " does not know who calls");
}

void RemoteDataModule::Deactivate(const Guid&, bool failed) {
  DbConnection* connection = Connection();
  if (!connection) return;
  SetConnection(nullptr);
  if (callers_connection_) return;
  const auto give_back = [this](DbConnection* mine) { pool_->DropConnection(mine); };
  const std::unique_ptr<DbConnection, decltype(give_back)> lent(connection, give_back);
  if (failed) {
    lent->RollbackTrans();
  } else {
    lent->CommitTrans();
  }
}

void RemoteDataModule::TakeConnection(DbConnection* callers) {
  callers_connection_ = callers != nullptr;
  DbConnection* connection = callers ? callers : pool_->GetConnection();
  if (!connection) {
    throw EZRRemoteDBConnectionException("No database connection available in " + Name());
  }
  SetConnection(connection);
}

TZRRemoteADODataModule::TZRRemoteADODataModule() : RemoteDataModule(GetADODBPool()) {}

TZRRemoteDataModule::TZRRemoteDataModule() : RemoteDataModule(GetDBPool()) {}

}  // namespace station
