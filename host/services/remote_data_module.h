#pragma once

#include <concepts>
#include <exception>
#include <memory>
#include <type_traits>

#include "contract/tessarondelrodltypes.h"
#include "database/connection/db_pool.h"
#include "database/connection/db_statement.h"
#include "database/connection/post_result.h"
#include "platform/rpc/service.h"

namespace station {

// The database side of a service. Its statements are members and run on the connection that the
// module holds for the length of a call. An instance serves one call at a time, then the next one.
//
//   class TPriorityService : public TZRSecureRemoteADODataModule, public IPriorityService {
//     TZRADOCommand Rename{this, "UPDATE PRIORITY SET PRIORITYNAME = :NAME WHERE …"};
//
//    public:
//     void RenamePriorities(…) override {
//       ChangeScope([&] { … });
//     }
//   };
class RemoteDataModule : public DbClient, public ObjectActivation {
 public:
  ~RemoteDataModule() override;

  void Activate(const Guid& client, Message& message, Transport& transport) override;
  void Authorize(const Operation& operation) override;
  // Commits what the call left open, or undoes it when the call failed.
  void Deactivate(const Guid& client, bool failed) override;

 protected:
  explicit RemoteDataModule(std::shared_ptr<DbPool> pool);

  // The frames of an operation that changes more than one row: a transaction around all that `work`
  // does. Within another frame, of this service or of the one that called it, the changes are part
  // of that one's, and a failure undoes only those of the inner frame. Reading needs no frame, and
  // a single statement is one by itself.

  // Changes, and returns what `work` returns. A failure undoes the changes and is thrown on.
  template <std::invocable Work>
  auto ChangeScope(Work&& work) {
    DbTransaction transaction(*Connection());
    if constexpr (std::is_void_v<std::invoke_result_t<Work>>) {
      work();
      transaction.Commit();
    } else {
      auto result = work();
      transaction.Commit();
      return result;
    }
  }

  // Changes, and returns how that went. A failure undoes the changes and is told in the result.
  template <std::invocable<TDBPostResultInfo&> Work>
  TDBPostResultInfo WriteScope(Work&& work) {
    TDBPostResultInfo result;
    try {
      ChangeScope([&] { work(result); });
    } catch (const std::exception& failure) {
      SetDBPostResultInfo(failure, result);
    }
    return result;
  }

  // Takes the connection for a call: the caller's, which stays his, or else one from the pool.
  // Throws EZRRemoteDBConnectionException when none comes free.
  void TakeConnection(DbConnection* callers = nullptr);

 private:
  const std::shared_ptr<DbPool> pool_;
  LentConnection lent_;  // null while the connection is the caller's
};

// Services on the pool of most services.
class TZRRemoteADODataModule : public RemoteDataModule {
 protected:
  TZRRemoteADODataModule();
};

// Services on the client-library pool, whose changes do not wait for those of others.
class TZRRemoteDataModule : public RemoteDataModule {
 protected:
  TZRRemoteDataModule();
};

}  // namespace station
