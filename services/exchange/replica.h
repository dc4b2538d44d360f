#pragma once

#include <string>

#include "contract/imagesource.h"
#include "database/connection/db_statement.h"

namespace station {

// A replica is a station whose database is a copy of another station's. It changes no rows, and
// only stores the files that it receives where its database expects them.

// Whether this station is one.
bool IsReplica();

// Takes the file of an object that the database knows.
TStoreResult PlaceInReplica(DbClient& db, const Binary& object);

// The name of the file for an object of which only the header has come, and the address under which
// the sender can write it; empty where there is none.
TStoreResult FindPlaceInReplica(DbClient& db, const Binary& header, std::string& file_name,
                                std::string& write_url);
std::string ReplicaWriteURL(const std::string& volume_id, const std::string& file_name);

// Gives up a file that the other station has deleted, in the cloud, too.
bool DeleteInReplica(const std::string& base_path, const std::string& file_name);

}  // namespace station
