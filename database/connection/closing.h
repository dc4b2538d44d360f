#pragma once

#include <memory>

#include "database/connection/db_pool.h"

namespace station {

// For a station that is being closed: from now on nobody waits in a pool for a database that can't
// be opened. A pool that is initialized ends this.
void GiveUpLostDatabase();

// Lets go of a pool. It stays for calls that haven't ended in time and still work with a
// connection.
void DropPool(std::shared_ptr<DbPool> pool);

}  // namespace station
