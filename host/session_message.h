#pragma once

#include <string>

#include "platform/guid.h"
#include "platform/rpc/bin_message.h"

namespace station {

class DbConnection;

// What the database and other users know a session by. Its GUID is for its client alone: whoever
// has it is the user.
std::string SessionDigest(const Guid& session);

// Who calls, once that is known.
struct SessionInfo {
  bool SessionAuthenticated = false;  // or nobody asked for a session
  Guid SessionGUID;
  int SessionUserID = -1;       // -1: the station itself, or nobody asked
  std::string SessionUserName;  // empty likewise
  // The connection that the caller works on; it stays his.
  DbConnection* Connection = nullptr;
};

// The message of the station's connections. Within the process it reaches the called service as it
// is, and with it the caller's session, which a peer elsewhere never sees.
class TZRROBINMessage : public BinMessage {
 public:
  SessionInfo Session;
};

}  // namespace station
