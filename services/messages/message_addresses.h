#pragma once

#include <string>

#include "contract/message_service.h"
#include "database/connection/db_statement.h"

namespace station {

// Searches the user's address book for names and addresses that begin with the text, among the
// kinds of owners that the query asks for. Without any kind, those are the Direct addresses of all.
TMessageAddressInfoList FindAddresses(DbClient& db, int user_id,
                                      const TMessageGetAddressQueryInfo& query);

// The addresses that a user may write from.
TMessageAddressInfoList FromAddresses(DbClient& db, int user_id);

// The mobile number of a user or patient; an empty record if there is none.
TMessageAddressInfo PhoneOfUser(DbClient& db, int user_id);
TMessageAddressInfo PhoneOfPatient(DbClient& db, int patient_id);

}  // namespace station
