/*
 * Carries out HTTP exchanges with libcurl, one at a time on a handle that keeps its connections.
 * Exchange sets up the handle and a Transfer, whose static callbacks libcurl then calls to fetch
 * the request's body, to take headers and answer, and to report progress. Where the client has a
 * pace for a direction, it decides how much moves in one piece and learns how long each chunk
 * took. What a callback throws is kept in the Transfer and thrown again by Exchange; failures of
 * libcurl itself become an HttpError.
 */
#include "platform/http_client.h"

#include <curl/curl.h>

#include <algorithm>
#include <cerrno>
#include <exception>
#include <string_view>

#include "platform/transfer_pace.h"

namespace station {
namespace {

// libcurl moves bytes in pieces of its own size; a pace thinks in chunks of many pieces.
class PacedPieces {
 public:
  explicit PacedPieces(TransferPace* pace) : pace_(pace) {}

  // How much of `most` may move now.
  std::size_t Next(std::size_t most, std::size_t left) {
    // Without a pace nothing is counted either, so End finds `moved_` at 0 and doesn't touch the
    // null pointer.
    if (!pace_) return most;
    // The chunk is used up: report it, then ask for another. With a chunk of 100 and `most` at 60
    // the pieces are 60 and 40, and the third call reports 100. A chunk has to be above 0, or
    // Write's loop would not get on.
    if (budget_ == 0) {
      End();
      budget_ = pace_->NextChunk(left);
      start_ = std::chrono::steady_clock::now();
    }
    const std::size_t piece = std::min(most, budget_);
    budget_ -= piece;
    moved_ += piece;
    return piece;
  }

  // Reports a chunk even if it isn't used up and drops the rest of it. Calling it again right away
  // does nothing.
  void End() {
    if (moved_ > 0) pace_->Moved(moved_, std::chrono::steady_clock::now() - start_);
    moved_ = budget_ = 0;
  }

 private:
  TransferPace* const pace_;
  std::size_t budget_ = 0;
  std::size_t moved_ = 0;
  std::chrono::steady_clock::time_point start_;
};

// A first guess from the result alone. Exchange corrects it in two cases where it knows more.
HttpError::Code CodeOf(CURLcode result) {
  switch (result) {
    case CURLE_OPERATION_TIMEDOUT:
      return HttpError::Timeout;
    case CURLE_URL_MALFORMAT:
    case CURLE_UNSUPPORTED_PROTOCOL:
      return HttpError::InvalidUrl;
    case CURLE_COULDNT_RESOLVE_HOST:
    case CURLE_COULDNT_RESOLVE_PROXY:
      return HttpError::NameNotResolved;
    case CURLE_COULDNT_CONNECT:
      return HttpError::CannotConnect;
    case CURLE_SEND_ERROR:
    case CURLE_SEND_FAIL_REWIND:
    case CURLE_RECV_ERROR:
    case CURLE_GOT_NOTHING:
    case CURLE_PARTIAL_FILE:
      return HttpError::ConnectionAborted;
    case CURLE_PEER_FAILED_VERIFICATION:
    case CURLE_SSL_CACERT_BADFILE:
    case CURLE_SSL_ISSUER_ERROR:
      return HttpError::InvalidCertificate;
    default:
      return HttpError::Other;
  }
}

std::string SmallLetters(std::string_view name) {
  std::string small(name);
  std::ranges::transform(small, small.begin(), [](char c) {
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 'a' - 'A') : c;
  });
  return small;
}

std::string_view TrimBlanks(std::string_view text) {
  const std::size_t first = text.find_first_not_of(" \t\r\n");
  if (first == text.npos) return {};
  return text.substr(first, text.find_last_not_of(" \t\r\n") - first + 1);
}

}  // namespace

// Whether sending the request twice does no more than sending it once. Seek and the age limit for
// kept connections depend on it.
bool HttpRequest::IsRepeatable() const {
  return verb != "POST" && verb != "PATCH";
}

// The name has to be in small letters, as Transfer::Header stores them. A missing header gives an
// empty text, like one without a value.
std::string HttpResponse::Header(const std::string& name) const {
  const auto found = headers.find(name);
  return found == headers.end() ? std::string() : found->second;
}

std::optional<std::chrono::system_clock::time_point> ParseHttpDate(const std::string& text) {
  const std::time_t time = curl_getdate(text.c_str(), nullptr);
  if (time == -1) return std::nullopt;
  return std::chrono::system_clock::from_time_t(time);
}

// One exchange, as libcurl's callbacks see it. What they throw waits until libcurl has returned.
struct HttpClient::Transfer {
  Transfer(HttpClient& client, const HttpRequest& request, const BodyWriter& write_body)
      : client(client),
        request(request),
        write_body(write_body),
        upload(client.upload_pace),
        download(client.download_pace) {}

  // An exception must not pass through libcurl, which is C. `failed` is the value with which the
  // callback in question makes libcurl give up.
  template <typename Result, typename Work>
  Result Keep(Result failed, Work&& work) noexcept {
    try {
      return work();
    } catch (...) {
      thrown = std::current_exception();
      return failed;
    }
  }

  static std::size_t Read(char* buffer, std::size_t, std::size_t size, void* self) {
    auto& transfer = *static_cast<Transfer*>(self);
    return transfer.Keep<std::size_t>(CURL_READFUNC_ABORT, [&]() -> std::size_t {
      const std::uint64_t left = transfer.request.body_size - transfer.sent;
      // Returning 0 tells libcurl that the body is complete.
      if (left == 0) return 0;
      const std::size_t count = transfer.upload.Next(std::min<std::uint64_t>(size, left), left);
      transfer.request.read_body(transfer.sent, {reinterpret_cast<std::byte*>(buffer), count});
      transfer.sent += count;
      return count;
    });
  }

  // libcurl sends again by itself when a kept connection ends without an answer.
  static int Seek(void* self, curl_off_t offset, int) {
    auto& transfer = *static_cast<Transfer*>(self);
    // Once the whole body is out, the server may have acted on it. A POST of 100 bytes can be
    // begun again after 40, but not after 100.
    if (transfer.IsSent() && !transfer.request.IsRepeatable()) return CURL_SEEKFUNC_FAIL;
    // Read goes on from here. The origin can be ignored because libcurl passes only SEEK_SET.
    transfer.sent = offset;
    return CURL_SEEKFUNC_OK;
  }
  bool IsSent() const { return sent == request.body_size; }

  // The item size that is ignored here is 1 by libcurl's definition. Returning anything but `size`
  // for data ends the transfer.
  static std::size_t Write(char* data, std::size_t, std::size_t size, void* self) {
    auto& transfer = *static_cast<Transfer*>(self);
    return transfer.Keep<std::size_t>(0, [&] {
      std::span bytes(reinterpret_cast<const std::byte*>(data), size);
      // Before the first byte of the answer is passed on; its headers have been read by then.
      if (transfer.received == 0 && transfer.client.on_content) {
        transfer.client.on_content(transfer.response);
      }
      while (!bytes.empty()) {
        // How much is still to come isn't known here, so the pace is told the largest number.
        const std::size_t count = transfer.download.Next(bytes.size(), SIZE_MAX);
        transfer.write_body(transfer.received, bytes.first(count));
        transfer.received += count;
        bytes = bytes.subspan(count);
      }
      return size;
    });
  }

  static std::size_t Header(char* data, std::size_t, std::size_t size, void* self) {
    auto& transfer = *static_cast<Transfer*>(self);
    return transfer.Keep<std::size_t>(0, [&] {
      const std::string_view line = TrimBlanks({data, size});
      if (line.starts_with("HTTP/")) {  // of this answer, not of a redirection before it
        transfer.response.headers.clear();
        // In "HTTP/1.1 404 Not Found" the blank is at 8, and the text begins behind 8 + 4. "HTTP/2
        // 200" has no text; the limits keep substr from throwing on such a line or a shorter one.
        const std::size_t status = std::min(line.find(' '), line.size());
        transfer.response.status_text = TrimBlanks(line.substr(std::min(status + 4, line.size())));
      } else if (const std::size_t colon = line.find(':'); colon != line.npos) {
        // Cut at the first colon, so a value may contain more of them. When a name comes twice,
        // the later value replaces the earlier.
        transfer.response.headers[SmallLetters(line.substr(0, colon))] =
            TrimBlanks(line.substr(colon + 1));
      }
      return size;
    });
  }

  static int Progress(void* self, curl_off_t answer_size, curl_off_t received, curl_off_t,
                      curl_off_t sent) {
    auto& transfer = *static_cast<Transfer*>(self);
    return transfer.Keep(1, [&] {
      // `sent` is what libcurl has sent, while the Transfer's own count is what Read has handed
      // over and may run ahead. The answer's size is 0 as long as it is unknown.
      const HttpProgress now{static_cast<std::uint64_t>(sent), static_cast<std::uint64_t>(received),
                             static_cast<std::uint64_t>(answer_size)};
      // From here on it is the server that takes its time, not the link.
      if (now.sent == transfer.request.body_size) transfer.upload.End();
      // An exception from here ends the exchange, since Keep then returns 1 and libcurl stops at
      // anything but 0.
      if (transfer.client.on_progress) transfer.client.on_progress(now);
      return 0;
    });
  }

  HttpClient& client;
  const HttpRequest& request;
  const BodyWriter& write_body;
  HttpResponse response;
  std::uint64_t sent = 0;
  std::uint64_t received = 0;
  PacedPieces upload;
  PacedPieces download;
  std::exception_ptr thrown;
};

HttpClient::HttpClient() : curl_(curl_easy_init(), curl_easy_cleanup) {
  if (!curl_) throw std::bad_alloc();
}

HttpClient::~HttpClient() = default;

HttpResponse HttpClient::Exchange(const HttpRequest& request, const BodyWriter& write_body) {
  Transfer transfer(*this, request, write_body);
  CURL* curl = curl_.get();
  // It also clears the options, among them pointers to the previous Transfer, which is gone. So
  // everything has to be set anew for each exchange.
  curl_easy_reset(curl);  // keeps connections

  curl_easy_setopt(curl, CURLOPT_URL, request.url.c_str());
  curl_easy_setopt(curl, CURLOPT_PROTOCOLS_STR, "http,https");
  // HTTP/2 is negotiated over TLS only; plain connections stay with HTTP/1.1.
  curl_easy_setopt(curl, CURLOPT_HTTP_VERSION, CURL_HTTP_VERSION_2TLS);
  // Keeps libcurl from using signals for its timeouts, which doesn't go together with several
  // threads.
  curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L);
  curl_easy_setopt(curl, CURLOPT_USERAGENT, user_agent.c_str());
  curl_easy_setopt(curl, CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(connect_timeout.count()));
  // Less than a byte per second for the idle time counts as a timeout. There is no limit for the
  // whole exchange, however long it takes.
  curl_easy_setopt(curl, CURLOPT_LOW_SPEED_LIMIT, 1L);
  // Rounded up because libcurl takes whole seconds: 300 ms becomes 1, where cutting off would give
  // 0 and switch the check off.
  curl_easy_setopt(
      curl, CURLOPT_LOW_SPEED_TIME,
      static_cast<long>(std::chrono::ceil<std::chrono::seconds>(idle_timeout).count()));
  // After some seconds the server may be closing a connection, and what isn't repeatable is lost.
  if (!request.IsRepeatable()) curl_easy_setopt(curl, CURLOPT_MAXAGE_CONN, 1L);
  curl_easy_setopt(curl, CURLOPT_BUFFERSIZE, 512L * 1024);
  curl_easy_setopt(curl, CURLOPT_UPLOAD_BUFFERSIZE, 512L * 1024);

  // The answer to HEAD may state a length without a body following. As a mere custom verb, libcurl
  // would wait for that body.
  if (request.verb == "HEAD") {
    curl_easy_setopt(curl, CURLOPT_NOBODY, 1L);
  } else {
    // POST and PUT announce a length even if it is 0; other verbs do so only with a body.
    if (request.body_size > 0 || request.verb == "POST" || request.verb == "PUT") {
      curl_easy_setopt(curl, CURLOPT_POST, 1L);
      curl_easy_setopt(curl, CURLOPT_POSTFIELDSIZE_LARGE,
                       static_cast<curl_off_t>(request.body_size));
    }
    // Replaces just the word in the request line. A PUT with a body is handled like a POST, with
    // the body coming from Read, as no data is set.
    curl_easy_setopt(curl, CURLOPT_CUSTOMREQUEST, request.verb.c_str());
  }
  // No pause before a body to ask whether the server wants it.
  curl_slist* lines = curl_slist_append(nullptr, "Expect:");
  // Otherwise libcurl would add the type of a web form to each body by itself.
  if (!request.headers.contains("Content-Type")) lines = curl_slist_append(lines, "Content-Type:");
  // An empty value turns "X-A" into "X-A;", which libcurl sends as "X-A:" with nothing behind it.
  for (const auto& [name, value] : request.headers) {
    // libcurl takes "name:" for a header that is not to be sent.
    lines = curl_slist_append(lines, (value.empty() ? name + ";" : name + ": " + value).c_str());
  }
  // libcurl doesn't copy the list, so it has to live until the exchange is over.
  const std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)> headers(lines,
                                                                            curl_slist_free_all);
  curl_easy_setopt(curl, CURLOPT_HTTPHEADER, lines);

  curl_easy_setopt(curl, CURLOPT_READFUNCTION, &Transfer::Read);
  curl_easy_setopt(curl, CURLOPT_READDATA, &transfer);
  curl_easy_setopt(curl, CURLOPT_SEEKFUNCTION, &Transfer::Seek);
  curl_easy_setopt(curl, CURLOPT_SEEKDATA, &transfer);
  curl_easy_setopt(curl, CURLOPT_WRITEFUNCTION, &Transfer::Write);
  curl_easy_setopt(curl, CURLOPT_WRITEDATA, &transfer);
  curl_easy_setopt(curl, CURLOPT_HEADERFUNCTION, &Transfer::Header);
  curl_easy_setopt(curl, CURLOPT_HEADERDATA, &transfer);
  curl_easy_setopt(curl, CURLOPT_XFERINFOFUNCTION, &Transfer::Progress);
  curl_easy_setopt(curl, CURLOPT_XFERINFODATA, &transfer);
  // Without this, libcurl doesn't call Progress at all.
  curl_easy_setopt(curl, CURLOPT_NOPROGRESS, 0L);

  char details[CURL_ERROR_SIZE] = "";
  curl_easy_setopt(curl, CURLOPT_ERRORBUFFER, details);
  const CURLcode result = curl_easy_perform(curl);
  // The handle outlives this buffer on the stack.
  curl_easy_setopt(curl, CURLOPT_ERRORBUFFER, nullptr);
  // The last chunk is rarely used up, so it is reported here, after a failure too. For the upload,
  // Progress does this.
  transfer.download.End();
  // Comes before the look at `result`, which in this case only says that a callback gave up.
  if (transfer.thrown) std::rethrow_exception(transfer.thrown);
  if (result != CURLE_OK) {
    // Stays 0 unless the connection was ready for the request, TLS included.
    curl_off_t begun = 0;
    curl_easy_getinfo(curl, CURLINFO_PRETRANSFER_TIME_T, &begun);
    long new_connections = 0;
    curl_easy_getinfo(curl, CURLINFO_NUM_CONNECTS, &new_connections);
    long system_error = 0;
    curl_easy_getinfo(curl, CURLINFO_OS_ERRNO, &system_error);
    HttpError::Code code = CodeOf(result);
    // An answer that isn't HTTP, as that of a port for HTTPS, is an unsupported protocol as well.
    if (code == HttpError::InvalidUrl && begun > 0) code = HttpError::Other;
    // In its own network the system finds out by itself that a computer is off.
    if (code == HttpError::CannotConnect && system_error == EHOSTUNREACH) code = HttpError::Timeout;
    // A request without a body counts as sent from the start, hence the check of `begun`. No new
    // connection means that a kept one failed, which the server may have closed in the meantime.
    throw HttpError(code, *details ? details : curl_easy_strerror(result),
                    begun > 0 && transfer.IsSent(), begun > 0 && new_connections == 0);
  }
  long status = 0;
  curl_easy_getinfo(curl, CURLINFO_RESPONSE_CODE, &status);
  transfer.response.status = static_cast<int>(status);
  return std::move(transfer.response);
}

}  // namespace station
