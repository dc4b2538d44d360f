#pragma once

#include <atomic>
#include <functional>
#include <stop_token>
#include <string>

#include "host/channels/adaptive_transfer.h"
#include "host/channels/multipart_scan.h"
#include "host/channels/retry_budget.h"
#include "platform/http_client.h"
#include "platform/rpc/transport_channel.h"

namespace station {

// Talks to a server by HTTP or HTTPS, for service messages and for any other request.
class TZRWinInetHTTPChannel : public TransportChannel {
 public:
  explicit TZRWinInetHTTPChannel(const std::string& target_url = {});

  std::chrono::milliseconds ConnectTimeout{30000};
  std::chrono::milliseconds SendReceiveTimeout{300000};  // without any byte transferred
  // Large background transfers yield to others with the same host, and all end when the station
  // stops.
  TZRNetworkTransferPriority Priority = TZRNetworkTransferPriority::ZRTransferPriorityForeground;

  // How often an exchange is repeated when the connection fails, unless the server may have done
  // what a repetition would do again. After that, OnDisconnect decides whether to go on; once it
  // says no, nobody in this process reaches any server by HTTP any more. A server that isn't found
  // or doesn't answer in time isn't asked again, as each time would take as long.
  int MaxAutoRetries = 10;
  std::function<void(bool& retry)> OnDisconnect;

  // Called while a multipart answer arrives, whenever a part of it is there whole: what the body
  // writer took, between the first two positions.
  std::function<void(std::vector<TMultipartPosition>& positions)> OnProcessMIMEPart;
  // Called once before a multipart request is sent; may put more parts behind its body.
  std::function<void(HttpRequest& request)> OnSendMIMEPart;

  // How failures name what can't be reached.
  std::string ServerName = "Brandolwick";

  // Ends a transfer, and the ones after it, once it is asked to.
  std::stop_token Stop;
  // Ends a transfer when the client served by the calling thread has disconnected.
  bool TerminateIfClientAborts = false;

  // Sends a request and receives the response. A status above 299 is a failure, except for 500,
  // which carries a service's fault. Failures are thrown as EZRWinHttpException; without
  // `abort_on_error` the caller checks the status.
  HttpResponse Dispatch(const HttpRequest& request, const HttpClient::BodyWriter& write_body,
                        bool abort_on_error);
  static bool IsSuccess(int status) { return status < 300 || status == 500; }

  // Throws when the server can't be reached.
  void TestConnection();
  // Ends the current exchange. May be called from any thread.
  void Terminate() { terminated_ = true; }

 protected:
  void IntDispatch(std::span<const std::byte> request, LocalBuffer& response) override;
  bool Retry(const std::exception& failure, bool from_server) override;
  void AfterDispatch() override { retries_.Renew(); }

 private:
  HttpResponse ExchangeParts(const HttpRequest& request, const HttpClient::BodyWriter& write_body);
  HttpResponse Exchange(const HttpRequest& request, const HttpClient::BodyWriter& write_body,
                        const std::function<void(bool& retry)>& may_go_on);
  HttpResponse Attempt(const HttpRequest& request, const HttpClient::BodyWriter& write_body);
  void CheckTermination() const;

  const std::string target_url_;
  HttpClient client_;
  std::atomic<bool> terminated_ = false;
  bool ends_with_station_ = false;
  bool was_silent_ = false;  // or not found, in the last exchange
  RetryBudget retries_{"TZRWinInetHTTPChannel"};
};

}  // namespace station
