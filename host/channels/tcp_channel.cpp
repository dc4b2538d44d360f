#include "host/channels/tcp_channel.h"

#include <system_error>
#include <thread>

#include "foundation/exceptions.h"
#include "foundation/log.h"
#include "host/channels/tcp_server.h"

namespace station {

void TZRIndyTCPChannel::TestConnection() {
  socket_ = StreamSocket::Connect(host_, port_, DisableNagle);
  Disconnect();
}

void TZRIndyTCPChannel::IntDispatch(std::span<const std::byte> request, LocalBuffer& response) {
  terminated_ = false;
  const std::size_t start = response.size();
  for (int attempts = 0;;) {
    const bool was_connected = static_cast<bool>(socket_);
    try {
      Exchange(request, response);
      break;
    } catch (const ConnectionClosed& failure) {
      Disconnect();
      // The server ends connections that were idle; a new one serves as well.
      if (!was_connected && ++attempts > MaxAutoRetries) throw;
    } catch (const std::system_error& failure) {
      LogMsgFmt("TZRCustomIndyTCPChannel.IntDispatch - Exception %s, LNumAttempts %d",
                failure.what(), attempts);
      Disconnect();
      if (OnServerStart) OnServerStart(false);
      if (++attempts > MaxAutoRetries) throw;
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
    } catch (...) {
      Disconnect();
      throw;
    }
    response.Truncate(start);
  }
  if (!KeepAlive) Disconnect();
}

void TZRIndyTCPChannel::Exchange(std::span<const std::byte> request, LocalBuffer& response) {
  using Clock = std::chrono::steady_clock;
  const auto milliseconds_since = [](Clock::time_point start) {
    return static_cast<std::uint32_t>(
        std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start).count());
  };
  if (!socket_) socket_ = StreamSocket::Connect(host_, port_, DisableNagle);
  const std::string link = host_ + ":" + std::to_string(port_);
  const std::size_t start = response.size();
  const auto sending = Clock::now();
  socket_.WriteMessage(request, PacedLink::Begin(link, TransferDirection::Upload, Priority));
  const auto receiving = Clock::now();
  socket_.ReadMessage(response, {Timeout, [this] { CheckTermination(); }},
                      PacedLink::Begin(link, TransferDirection::Download, Priority));
  if (!CalcDispatchSpeed) return;
  DispatchSpeedInfo = {.SendDataSize = static_cast<std::int32_t>(request.size()),
                       .SendTickSpan = milliseconds_since(sending) - milliseconds_since(receiving),
                       .ReceiveDataSize = static_cast<std::int32_t>(response.size() - start),
                       .ReceiveTickSpan = milliseconds_since(receiving)};
}

void TZRIndyTCPChannel::CheckTermination() const {
  if (terminated_ || (TerminateIfClientAborts && IsServedClientGone())) {
    throw ETransferTerminated("Transfer is terminated.");
  }
}

}  // namespace station
