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
// It carries one call at a time. A copy leads to the same server for the same caller, over a
// channel of its own, so whoever calls from another thread takes one.
class TZRServerConnectionImpl : public ServiceConnection {
 public:
  static constexpr std::string_view kDirectChannel = "TOLVANE_DIRECT_CHANNEL";

  // The URL tells the way: by HTTP, by TCP ("host:port"), to another process of the same user (a
  // GUID in braces), to a service library (its path), or, for the text above, to the services of
  // this process. Throws EZRServerConnectionFault for anything else and for a library without
  // services. Our own services speak the binary form; a URL that ends in "wsdl" always means SOAP.
  explicit TZRServerConnectionImpl(std::string url, MessageForm form = MessageForm::Binary);
  TZRServerConnectionImpl(const TZRServerConnectionImpl& other);
  TZRServerConnectionImpl& operator=(const TZRServerConnectionImpl& other);

  const std::string& URL() const { return url_; }
  // Whether the services run in this process.
  bool IsLocal() const;

  // The session that calls. At first it is the station itself, which needs none.
  void SetClientID(const Guid& client) { message->ClientID = client; }

  // Packs requests of the binary form.
  void SetUseCompression(bool compress);

 private:
  std::string url_;
};

// The station's connection to its own services. To be copied, not called over.
const TZRServerConnectionImpl& ServerConnection();

}  // namespace station
