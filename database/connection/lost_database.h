#pragma once

namespace station {

// For a station that is being closed: from now on nobody waits in a pool for a database that can't
// be opened. A pool that is initialized ends this.
void GiveUpLostDatabase();

}  // namespace station
