#pragma once

#include <string>

#include "contract/message_service.h"
#include "database/connection/db_statement.h"

namespace station {

// The address book of a user: whoever's name or address begins with the text, of the kinds that the
// query asks for.
TMessageAddressInfoList FindAddresses(DbClient& db, int user_id,
                                      const TMessageGetAddressQueryInfo& query);

// What a user may write from.
TMessageAddressInfoList FromAddresses(DbClient& db, int user_id);

// Where a telephone message reaches somebody. Empty for who has no such number.
TMessageAddressInfo PhoneOfUser(DbClient& db, int user_id);
TMessageAddressInfo PhoneOfPatient(DbClient& db, int patient_id);

}  // namespace station
