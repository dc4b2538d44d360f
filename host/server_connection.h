#pragma once

#include <string>
#include <string_view>

#include "host/session_message.h"
#include "platform/rpc/client.h"

namespace station {

// A connection to services, here or elsewhere. Clients are made over it:
//
//   TZRServerConnectionImpl connection = ServerConnection();
//   CoPriorityService(connection).GetPriorities();
//
// It carries one call at a time. A copy leads to the same server for the same caller, over a
// channel of its own, so whoever calls from another thread takes one.
class TZRServerConnectionImpl : public ServiceConnection {
 public:
  static constexpr std::string_view kDirectChannel = "TOLVANE_DIRECT_CHANNEL";

  // The URL tells the way: by HTTP, by TCP ("host:port"), to another process of the same user (a
  // GUID in braces), to a service library (its path), or, for the text above, to the services of
  // this process. Throws EZRServerConnectionFault for anything else and for a library without
  // services.
  explicit TZRServerConnectionImpl(std::string url);
  TZRServerConnectionImpl(const TZRServerConnectionImpl& other);
  TZRServerConnectionImpl& operator=(const TZRServerConnectionImpl& other);

  const std::string& URL() const { return url_; }
  // Whether the services run in this process.
  bool IsLocal() const;

  // The session that calls. At first it is the station itself, which needs none.
  void SetClientID(const Guid& client) { message->ClientID = client; }

  // Packs requests.
  void SetUseCompression(bool compress);

 private:
  TZRROBINMessage& BinaryMessage() const { return static_cast<TZRROBINMessage&>(*message); }

  std::string url_;
};

// The station's connection to its own services. To be copied, not called over.
const TZRServerConnectionImpl& ServerConnection();

}  // namespace station
