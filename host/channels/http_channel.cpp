/*
 * Sends service messages and other requests by HTTP and repeats them when the connection fails.
 * IntDispatch and callers of Dispatch go through ExchangeParts, which looks for multipart answers,
 * to Exchange, which loops over Attempt until an answer arrives or a failure is final. Progress
 * callbacks check for termination during each attempt. The type of the exception and was_silent_,
 * left by Exchange, then tell Retry whether the whole call may be made again. server_enabled is
 * shared by all channels of the process.
 */
#include "host/channels/http_channel.h"

#include <fmt/format.h>

#include <algorithm>
#include <optional>
#include <thread>

#include "foundation/exceptions.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "host/channels/exchange_progress.h"
#include "host/channels/tcp_server.h"
#include "host/exceptions.h"
#include "host/station_task.h"
#include "platform/fold_case.h"
#include "platform/rpc/exceptions.h"

namespace station {
namespace {

constexpr std::uint64_t kLargeTransfer = 512 << 10;

// Cleared for good by an OnDisconnect that gives up.
std::atomic<bool> server_enabled = true;

// Keeps a port, so each port of a host is paced apart. Without a slash, find returns npos, and the
// oversized count lets substr take the rest.
std::string HostOf(const std::string& url) {
  const std::size_t scheme = url.find("://");
  const std::size_t start = scheme == url.npos ? 0 : scheme + 3;
  return url.substr(start, url.find('/', start) - start);
}

[[noreturn]] void ThrowStatus(const HttpResponse& response) {
  const std::string error =
      fmt::format("Http Error: {} ({})", response.status_text, response.status);
  // A web server that is starting or has too much to do leaves the request undone.
  if (response.status == 503) throw EZRWinHttpChannelFailureException(error);
  throw EZRWinHttpException(error);
}

}  // namespace

// Administrators type blanks in a path as they are.
TZRWinInetHTTPChannel::TZRWinInetHTTPChannel(const std::string& target_url)
    : target_url_(FastStringReplace(Trim(target_url), " ", "%20", {.replace_all = true})) {
  client_.user_agent = "Tolvane Tessarondel";
}

HttpResponse TZRWinInetHTTPChannel::Dispatch(const HttpRequest& request,
                                             const HttpClient::BodyWriter& write_body,
                                             bool abort_on_error) {
  if (request.url.empty()) throw EROException("Unspecified TargetURL");
  // Cleared once for the call, not per attempt, so a Terminate from another thread also stops the
  // repetitions; one made before this point is forgotten.
  terminated_ = false;
  // A transfer that begins while the station is already stopping isn't ended for that reason.
  ends_with_station_ =
      Priority != TZRNetworkTransferPriority::ZRTransferPriorityForeground && !IsStationStopping();
  const auto content_type = request.headers.find("Content-Type");
  const bool adds_parts = OnSendMIMEPart && content_type != request.headers.end() &&
                          FoldCase(content_type->second).starts_with("MULTIPART/");
  HttpResponse response;
  if (adds_parts) {
    HttpRequest whole = request;
    OnSendMIMEPart(whole);
    response = ExchangeParts(whole, write_body);
  } else {
    response = ExchangeParts(request, write_body);
  }
  if (abort_on_error && !IsSuccess(response.status)) ThrowStatus(response);
  return response;
}

// Looks for the parts of the answer where somebody wants them.
HttpResponse TZRWinInetHTTPChannel::ExchangeParts(const HttpRequest& request,
                                                  const HttpClient::BodyWriter& write_body) {
  if (!OnProcessMIMEPart) return Exchange(request, write_body, OnDisconnect);
  std::optional<MultipartScan> scan;
  client_.on_content = [&](const HttpResponse& answer) {
    const auto found = answer.headers.find("content-type");
    const std::string boundary =
        found == answer.headers.end() ? std::string() : MultipartBoundary(found->second);
    scan.reset();  // an exchange may have begun anew
    if (!boundary.empty()) scan.emplace(boundary);
  };
  const auto write_parts = [&](std::uint64_t offset, std::span<const std::byte> bytes) {
    // Written first, so that the listener finds a whole part already with the writer.
    write_body(offset, bytes);
    if (!scan) return;
    scan->Scan(bytes);
    if (!scan->HasWholePart()) return;
    std::vector<TMultipartPosition> positions = scan->Positions();  // may be changed there
    OnProcessMIMEPart(positions);
    scan->DropWholeParts();
  };
  // on_content refers to scan on this stack frame, so it is removed before scan is destroyed, also
  // when Exchange throws.
  struct Release {
    HttpClient& client;
    ~Release() { client.on_content = nullptr; }
  } const release{client_};
  return Exchange(request, write_parts, OnDisconnect);
}

HttpResponse TZRWinInetHTTPChannel::Exchange(const HttpRequest& request,
                                             const HttpClient::BodyWriter& write_body,
                                             const std::function<void(bool& retry)>& may_go_on) {
  const std::string host = HostOf(request.url);
  client_.connect_timeout = ConnectTimeout;
  client_.idle_timeout = SendReceiveTimeout;
  // Uploads of up to 524288 bytes aren't paced. A download's size isn't known yet, so Begin is
  // called for each; foreground gets null.
  PacedLink* const upload = request.body_size > kLargeTransfer
                                ? PacedLink::Begin(host, TransferDirection::Upload, Priority)
                                : nullptr;
  client_.upload_pace = upload;
  client_.download_pace = PacedLink::Begin(host, TransferDirection::Download, Priority);
  was_silent_ = false;

  for (int attempts = 0;;) {
    // Asked in each round, as another channel may have cleared it during the wait.
    if (!server_enabled) throw EAbort("No server is to be reached any more");
    try {
      return Attempt(request, write_body);
    } catch (const HttpError& failure) {
      LogMsgFmt("WinHttpDispatch - Exception %s, LastError %d", failure.what(), failure.code());
      if (failure.code() == HttpError::InvalidUrl) throw EZRWinHttpException("Invalid URL format");
      // Retry takes the exception type thrown here as a request that has arrived, so it doesn't
      // repeat the call on its own either.
      if (failure.MayHaveArrived() && !request.IsRepeatable()) {
        throw EZRWinHttpException(
            fmt::format("The server has not answered and may have done what it was asked for: {}",
                        failure.what()));
      }
      if (upload) upload->ResetTransfer();
      was_silent_ = (failure.code() == HttpError::Timeout && !failure.WasKept()) ||
                    failure.code() == HttpError::NameNotResolved;
      // With MaxAutoRetries at 10, failures 1 to 10 lead to another attempt and the 11th goes on
      // below, reported as 10 retries. A silent server gets there at once.
      if (++attempts <= MaxAutoRetries && !was_silent_) continue;
      if (!may_go_on) {
        throw EZRWinHttpChannelFailureException(fmt::format(
            "Could not connect to {}: Error Message: WinHttpSendData Failure {} - {} "
            "Retries Exhausted: {}",
            ServerName, static_cast<int>(failure.code()), attempts - 1, failure.what()));
      }
    }
    bool retry = true;
    may_go_on(retry);
    // A "no" takes effect at the top of the loop, where EAbort is thrown after the sleep. A "yes"
    // grants a full new set of attempts.
    server_enabled = retry;
    attempts = 0;
    std::this_thread::sleep_for(std::chrono::milliseconds(2500));
  }
}

HttpResponse TZRWinInetHTTPChannel::Attempt(const HttpRequest& request,
                                            const HttpClient::BodyWriter& write_body) {
  // New for each attempt, so listeners see a repeated exchange start over from 0.
  ExchangeProgress progress(*this, request.body_size);
  client_.on_progress = [&](const HttpProgress& now) {
    CheckTermination();
    if (now.sent == request.body_size) progress.Sent();
    progress.Received(now.received, now.answer_size);
  };
  HttpResponse response = client_.Exchange(request, write_body);
  progress.End();
  return response;
}

void TZRWinInetHTTPChannel::CheckTermination() const {
  if (terminated_ || Stop.stop_requested() || (ends_with_station_ && IsStationStopping()) ||
      (TerminateIfClientAborts && IsServedClientGone())) {
    throw ETransferTerminated("Transfer is terminated.");
  }
}

// Only a request that never arrived, or that the server itself wants again.
bool TZRWinInetHTTPChannel::Retry(const std::exception& failure, bool from_server) {
  const bool has_arrived = !dynamic_cast<const EZRWinHttpChannelFailureException*>(&failure);
  // Take comes last, so a failure that is turned down here uses up nothing of the budget.
  return (from_server || (!has_arrived && !was_silent_)) && retries_.Take(failure, from_server);
}

// Nobody is asked whether to go on: a "no" would end all exchanges of this process.
void TZRWinInetHTTPChannel::TestConnection() {
  terminated_ = false;
  // Any status counts as reached, as the answer isn't looked at.
  Exchange(
      {.url = target_url_, .verb = "OPTIONS"}, [](std::uint64_t, std::span<const std::byte>) {},
      nullptr);
}

void TZRWinInetHTTPChannel::IntDispatch(std::span<const std::byte> request, LocalBuffer& response) {
  const std::size_t start = response.size();
  const HttpResponse answer = Dispatch(
      {.url = target_url_,
       .verb = "POST",
       .headers = RequestHeaders,
       .body_size = request.size(),
       .read_body =
           [request](std::uint64_t offset, std::span<std::byte> buffer) {
             // Reads by offset, so a repeated exchange can fetch the body from the start again.
             std::ranges::copy(request.subspan(offset, buffer.size()), buffer.begin());
           }},
      [&](std::uint64_t offset, std::span<const std::byte> bytes) {
        // The offset counts from the start of the answer, behind what response already held: with
        // start at 16 and 100 bytes from a failed attempt, offset 0 cuts back to 16.
        response.Truncate(start + offset);  // an exchange may have begun anew
        response.Append(bytes);
      },
      true);
  // What went wrong in a service is told in a message, but what did in the web server on a page.
  const bool is_page = answer.Header("content-type").starts_with("text/html") &&
                       response.size() > start && response.data()[start] == std::byte{'<'};
  // Dispatch lets a 500 pass as a service's fault. Type and first byte must both point to a page,
  // so a message that is merely labelled text/html still gets through.
  if (answer.status == 500 && is_page) ThrowStatus(answer);
}

}  // namespace station
