#include "host/channels/tcp_channel.h"

#include <system_error>
#include <thread>

#include "foundation/exceptions.h"
#include "foundation/log.h"
#include "host/channels/exchange_progress.h"
#include "host/channels/tcp_server.h"
#include "host/station_task.h"

namespace station {

void TZRIndyTCPChannel::TestConnection() {
  socket_ = StreamSocket::Connect(host_, port_, DisableNagle);
  Disconnect();
}

void TZRIndyTCPChannel::IntDispatch(std::span<const std::byte> request, LocalBuffer& response) {
  terminated_ = false;
  stop_ = IsStationStopping() ? std::stop_token() : StationStop();
  // The server ends connections that were idle.
  if (socket_ && socket_.IsPeerGone()) Disconnect();
  for (int attempts = 0;;) {
    bool sent = false;
    try {
      Exchange(request, response, sent);
      break;
    } catch (const std::system_error& failure) {
      LogMsgFmt("TZRCustomIndyTCPChannel.IntDispatch - Exception %s, LNumAttempts %d",
                failure.what(), attempts);
      Disconnect();
      CheckTermination();
      // What was sent may have been done, and an order must not be there twice. A computer that is
      // off, or whose name isn't found, takes as long each time.
      if (sent || failure.code() == std::errc::timed_out ||
          failure.code() == std::errc::host_unreachable) {
        throw;
      }
      if (OnServerStart) OnServerStart(false);
      if (++attempts > MaxAutoRetries) throw;
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
    } catch (...) {
      Disconnect();
      CheckTermination();
      throw;
    }
  }
  if (!KeepAlive) Disconnect();
}

void TZRIndyTCPChannel::Exchange(std::span<const std::byte> request, LocalBuffer& response,
                                 bool& sent) {
  if (!socket_) socket_ = StreamSocket::Connect(host_, port_, DisableNagle);
  const std::stop_callback ending(stop_, [this] { socket_.Shutdown(); });
  const std::string link = host_ + ":" + std::to_string(port_);
  const std::size_t start = response.size();
  ExchangeProgress progress(*this, request.size());
  socket_.WriteMessage(request, PacedLink::Begin(link, TransferDirection::Upload, Priority));
  sent = true;
  progress.Sent();
  socket_.ReadMessage(response, {Timeout, [this] { CheckTermination(); }},
                      PacedLink::Begin(link, TransferDirection::Download, Priority));
  progress.Received(response.size() - start, response.size() - start);
  progress.End();
}

void TZRIndyTCPChannel::CheckTermination() const {
  if (terminated_ || stop_.stop_requested() || (TerminateIfClientAborts && IsServedClientGone())) {
    throw ETransferTerminated("Transfer is terminated.");
  }
}

}  // namespace station
