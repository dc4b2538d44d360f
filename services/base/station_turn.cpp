#include "services/base/station_turn.h"

#include "database/connection/db_statement.h"
#include "database/connection/pools.h"

namespace station {

bool InTurn(const std::string& task, const std::function<bool()>& work) {
  const LentConnection connection = BorrowConnection(*GetDBPool());
  const DbTransaction turn(*connection);  // ends with its process
  try {
    DbStatement(*connection, "UPDATE STATIONTURN SET TASK = TASK WHERE TASK = :TASK")
        .Execute({{"TASK", task}});
  } catch (const FirebirdError& failure) {
    if (!failure.IsConflict()) throw;
    return true;
  }
  return work();
}

}  // namespace station
