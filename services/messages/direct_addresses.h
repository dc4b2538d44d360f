#pragma once

#include <string>

#include "contract/message_service.h"
#include "data/access/sql.h"
#include "database/connection/db_statement.h"

namespace station {

// Addresses for secure messages between practices. Each belongs to a physician of a facility or to
// the facility itself, and is registered with a service outside before it can be used.

// The registered ones, with their mailbox, facility and user: D is DIRECTREGISTERED, L the link to
// a mailbox, F the facility, U the user. With "LEFT JOIN", also those whose facility is gone.
TMailboxAddressInfoList ReadDirectAddresses(DbClient& db, const Sql& rest,
                                            SqlName facilities = "JOIN");

// Those whose address, facility, user or identifier begins with the text.
Sql BeginsWith(const std::string& search);

// An address that is registered several times is linked once.
void LinkToMailbox(DbClient& db, int mailbox, const TMailboxAddressInfo& address);

// Records an address that the outside service has accepted. It replaces the physician's former one,
// also in the physician's mailbox. Call it within a scope.
void RecordRegistration(DbClient& db, TMailboxAddressInfo& address);
void RemoveRegistration(DbClient& db, const std::string& address);

// Whether users and facilities may lose the address.
bool CanUnregister(DbClient& db, const std::string& address);

// Reads what the outside address book has returned. Throws with its message if that is an error.
TMessageDirectAddressInfoList ReadAddressBook(const std::string& xml);

}  // namespace station
