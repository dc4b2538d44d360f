#pragma once

#include <string>
#include <string_view>

#include "platform/rpc/client.h"

namespace station {

enum class MessageForm { Binary, Soap };

// A connection to services, here or elsewhere. Clients are made over it:
//
//   TZRServerConnectionImpl connection = ServerConnection();
//   CoPriorityService(connection).GetPriorities();
//
// It carries one call at a time. A copy reaches the same server for the same caller over a channel
// of its own, with the same time-outs and handlers, so each thread should use its own copy.
class TZRServerConnectionImpl : public ServiceConnection {
 public:
  static constexpr std::string_view kDirectChannel = "TOLVANE_DIRECT_CHANNEL";

  // The URL selects the channel: HTTP, TCP ("host:port"), another process of the same user (a
  // GUID in braces), a service library (its path), or, for the text above, the services of
  // this process. Throws EZRServerConnectionFault for anything else and for a library without
  // services. Our own services use the binary format; a URL that ends in "wsdl" always means SOAP.
  explicit TZRServerConnectionImpl(std::string url, MessageForm form = MessageForm::Binary);
  TZRServerConnectionImpl(const TZRServerConnectionImpl& other);
  TZRServerConnectionImpl& operator=(const TZRServerConnectionImpl& other);

  const std::string& URL() const { return url_; }
  // Whether the services run in this process.
  bool IsLocal() const;

  // Throws when the server can't be reached.
  void TestConnection();

  // The caller's session. Initially the caller is the station itself, which needs none.
  void SetClientID(const Guid& client) { message->ClientID = client; }

  // Compresses binary requests.
  void SetUseCompression(bool compress);

 private:
  std::string url_;
};

// A new connection of the station to its own services.
TZRServerConnectionImpl ServerConnection();

}  // namespace station
