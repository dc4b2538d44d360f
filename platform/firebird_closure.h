#pragma once

#include "platform/firebird.h"

namespace station {

// Lets one connection at a time open a database on a server, until it is open to all again. Throws
// a FirebirdError while anybody else has it open.
void CloseFirebird(const FirebirdLogin& login);
void ReopenFirebird(const FirebirdLogin& login);

}  // namespace station
