#include "host/server_connection.h"

#include <algorithm>
#include <charconv>
#include <exception>

#include "contract/soap_message.h"
#include "foundation/text.h"
#include "host/channels/direct_channel.h"
#include "host/channels/dll_channel.h"
#include "host/channels/http_channel.h"
#include "host/channels/tcp_channel.h"
#include "host/channels/win_message_channel.h"
#include "host/config_viewer.h"
#include "host/exceptions.h"
#include "host/session_message.h"
#include "platform/exceptions.h"

namespace station {
namespace {

bool IsDirect(std::string_view url) {
  return ZRUpperCase(url) == TZRServerConnectionImpl::kDirectChannel;
}

std::shared_ptr<TransportChannel> MakeChannel(const std::string& url) {
  if (url.starts_with('{')) return std::make_shared<TZRWinMessageChannel>(url);
  if (IsDirect(url)) return std::make_shared<TZRDirectChannel>();
  const std::string upper = ZRUpperCase(url);
  if (upper.find("HTTP") != upper.npos) {
    auto channel = std::make_shared<TZRWinInetHTTPChannel>(url);
    channel->SendReceiveTimeout = std::chrono::seconds(120);
    return channel;
  }
  if (upper.ends_with(".SO") || upper.ends_with(".DLL")) {
    try {
      return std::make_shared<TZRDLLChannel>(url);
    } catch (const std::exception& failure) {
      throw EZRServerConnectionFault("Server connection URL Invalid, or Connection Error : " + url +
                                     " -- " + ClassName(failure) + ":" + failure.what());
    }
  }
  const std::size_t colon = std::min(url.find(':'), url.size());
  int port = 0;
  const char* const end = url.data() + url.size();
  if (colon > 0 && colon < url.size() &&
      std::from_chars(url.data() + colon + 1, end, port).ptr == end && port > 0 && port < 65536) {
    auto channel = std::make_shared<TZRIndyTCPChannel>(url.substr(0, colon), port);
    channel->DisableNagle = true;
    return channel;
  }
  throw EZRServerConnectionFault("Server connection URL value is invalid: " + url);
}

// What was set on a connection holds for its copies, too.
void CopySettings(const TransportChannel& from, TransportChannel& to) {
  if (const auto* http = dynamic_cast<const TZRWinInetHTTPChannel*>(&from)) {
    auto& copy = dynamic_cast<TZRWinInetHTTPChannel&>(to);
    copy.ConnectTimeout = http->ConnectTimeout;
    copy.SendReceiveTimeout = http->SendReceiveTimeout;
    copy.Priority = http->Priority;
    copy.OnDisconnect = http->OnDisconnect;
  } else if (const auto* tcp = dynamic_cast<const TZRIndyTCPChannel*>(&from)) {
    auto& copy = dynamic_cast<TZRIndyTCPChannel&>(to);
    copy.Priority = tcp->Priority;
    copy.OnServerStart = tcp->OnServerStart;
  } else if (const auto* process = dynamic_cast<const TZRWinMessageChannel*>(&from)) {
    dynamic_cast<TZRWinMessageChannel&>(to).OnServerStart = process->OnServerStart;
  }
}

std::shared_ptr<Message> MakeMessage(const std::string& url, MessageForm form) {
  if (form == MessageForm::Binary && !ZRUpperCase(url).ends_with("WSDL")) {
    return std::make_shared<TZRROBINMessage>();
  }
  auto message = std::make_shared<SoapMessage>();
  message->TargetNamespace = ViewerConfiguration().SoapTargetNamespace.GetValue();
  message->DataNamespace = ViewerConfiguration().SoapDataNamespace.GetValue();
  return message;
}

std::shared_ptr<Message> CopyMessage(const Message& message) {
  if (const auto* soap = dynamic_cast<const SoapMessage*>(&message)) {
    return std::make_shared<SoapMessage>(*soap);
  }
  return std::make_shared<TZRROBINMessage>(dynamic_cast<const TZRROBINMessage&>(message));
}

}  // namespace

TZRServerConnectionImpl::TZRServerConnectionImpl(std::string url, MessageForm form)
    : ServiceConnection{MakeMessage(url, form), MakeChannel(url)}, url_(std::move(url)) {
  message->DirectChannel = IsDirect(url_);
  message->ClientID =
      Guid::FromText(ViewerConfiguration().InProcessClientID.GetValue()).value_or(Guid{});
  auto* const binary = dynamic_cast<TZRROBINMessage*>(message.get());
  if (binary && message->DirectChannel) {
    binary->Session = {.SessionAuthenticated = true, .SessionGUID = message->ClientID};
  }
}

TZRServerConnectionImpl::TZRServerConnectionImpl(const TZRServerConnectionImpl& other)
    : ServiceConnection{CopyMessage(*other.message), MakeChannel(other.url_)}, url_(other.url_) {
  CopySettings(*other.channel, *channel);
}

TZRServerConnectionImpl& TZRServerConnectionImpl::operator=(const TZRServerConnectionImpl& other) {
  TZRServerConnectionImpl copy(other);
  ServiceConnection::operator=(copy);
  url_ = copy.url_;
  return *this;
}

bool TZRServerConnectionImpl::IsLocal() const {
  return message->DirectChannel || dynamic_cast<TZRDLLChannel*>(channel.get());
}

void TZRServerConnectionImpl::TestConnection() {
  if (auto* http = dynamic_cast<TZRWinInetHTTPChannel*>(channel.get())) http->TestConnection();
  if (auto* tcp = dynamic_cast<TZRIndyTCPChannel*>(channel.get())) tcp->TestConnection();
  if (auto* process = dynamic_cast<TZRWinMessageChannel*>(channel.get())) process->TestConnection();
}

void TZRServerConnectionImpl::SetUseCompression(bool compress) {
  auto* const binary = dynamic_cast<BinMessage*>(message.get());
  if (!binary) return;
  binary->UseCompression = compress;
  if (compress) binary->MinSizeForCompression = 0;
}

TZRServerConnectionImpl ServerConnection() {
  static const TZRServerConnectionImpl connection{
      std::string(TZRServerConnectionImpl::kDirectChannel)};
  return connection;
}

}  // namespace station
