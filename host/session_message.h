#pragma once

#include <string>

#include "platform/guid.h"
#include "platform/rpc/bin_message.h"

namespace station {

class DbConnection;

// Identifies a session in the database and to other users. Its GUID is a secret of its client:
// anyone who has it can act as the user.
std::string SessionDigest(const Guid& session);

// The caller, once identified.
struct SessionInfo {
  bool SessionAuthenticated = false;  // also true if no session was required
  Guid SessionGUID;
  int SessionUserID = -1;       // -1: the station itself, or no session
  std::string SessionUserName;  // empty likewise
  // The calling service's connection, which it keeps.
  DbConnection* Connection = nullptr;
};

// The message that the station's connections use. Within the process, the called service gets this
// very object, including the caller's session, which is never sent to other processes.
class TZRROBINMessage : public BinMessage {
 public:
  SessionInfo Session;
};

}  // namespace station
