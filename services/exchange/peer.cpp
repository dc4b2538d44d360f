#include "services/exchange/peer.h"

#include "host/config_viewer.h"

namespace station {

TZRServerConnectionImpl ConnectToPeer(const std::string& url) {
  TZRServerConnectionImpl peer(url);
  peer.SetClientID(
      Guid::FromText(ViewerConfiguration().TrustedClientID.GetValue()).value_or(Guid{}));
  return peer;
}

}  // namespace station
