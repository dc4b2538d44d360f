#include "services/exchange/peer.h"

#include "host/channels/http_channel.h"
#include "host/channels/tcp_channel.h"
#include "host/config_viewer.h"
#include "host/exceptions.h"

namespace station {

TZRServerConnectionImpl ConnectToPeer(const std::string& url) {
  TZRServerConnectionImpl peer(url);
  peer.SetClientID(
      Guid::FromText(ViewerConfiguration().TrustedClientID.GetValue()).value_or(Guid{}));
  return peer;
}

std::string PeerFailure(const std::exception& failure) {
  const bool is_refused = dynamic_cast<const EZRSessionNotFound*>(&failure) != nullptr;
  return is_refused ? "The station there has another key, \"Trusted ClientID\"" : failure.what();
}

void YieldToOthers(const ServiceConnection& peer) {
  constexpr auto kPriority = TZRNetworkTransferPriority::ZRTransferPriorityBackgroundLow;
  TransportChannel* const channel = peer.channel.get();
  if (auto* http = dynamic_cast<TZRWinInetHTTPChannel*>(channel)) http->Priority = kPriority;
  if (auto* tcp = dynamic_cast<TZRIndyTCPChannel*>(channel)) tcp->Priority = kPriority;
}

}  // namespace station
