#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "platform/exceptions.h"

namespace station {

class TransferPace;

// An exchange that did not come to an answer.
class HttpError : public EStationError {
 public:
  // By the numbers that the station's logs and settings have always known.
  enum Code {
    Timeout = 12002,
    InvalidUrl = 12005,
    NameNotResolved = 12007,
    Cancelled = 12017,
    CannotConnect = 12029,
    ConnectionAborted = 12030,
    InvalidCertificate = 12045,
    Other = 12152,
  };

  HttpError(Code code, const std::string& message, bool may_have_arrived, bool was_kept = false)
      : EStationError(message),
        code_(code),
        may_have_arrived_(may_have_arrived),
        was_kept_(was_kept) {}
  Code code() const { return code_; }
  // Whether the server may have the whole request, and have done what it asks for.
  bool MayHaveArrived() const { return may_have_arrived_; }
  // Whether the connection was one that former exchanges had left. That it is silent tells nothing
  // of the server: this computer may be in another network by now.
  bool WasKept() const { return was_kept_; }

 private:
  Code code_;
  bool may_have_arrived_;
  bool was_kept_;
};

struct HttpRequest {
  std::string url;
  std::string verb = "GET";
  // Whether it does no harm when the server gets the request twice.
  bool IsRepeatable() const;
  std::map<std::string, std::string> headers;
  std::uint64_t body_size = 0;
  // Fills the buffer with the body's bytes from `offset` on.
  std::function<void(std::uint64_t offset, std::span<std::byte> buffer)> read_body;
};

struct HttpResponse {
  int status = 0;
  std::string status_text;
  std::map<std::string, std::string> headers;  // names in small letters

  // Empty when the answer has none of that name.
  std::string Header(const std::string& name) const;
};

// Of the bodies, in bytes.
struct HttpProgress {
  std::uint64_t sent = 0;
  std::uint64_t received = 0;
  std::uint64_t answer_size = 0;  // 0 as long as it isn't known
};

// The time in a header such as "Last-Modified"; nothing for a text that is none.
std::optional<std::chrono::system_clock::time_point> ParseHttpDate(const std::string& text);

// Exchanges requests and answers by HTTP and HTTPS, one at a time, with HTTP/2 where the server has
// it. Servers must prove who they are. Connections are kept for the next exchange.
class HttpClient {
 public:
  // Takes the answer's body as it arrives.
  using BodyWriter = std::function<void(std::uint64_t offset, std::span<const std::byte> bytes)>;

  HttpClient();
  ~HttpClient();

  std::string user_agent;
  std::chrono::milliseconds connect_timeout{30000};
  std::chrono::milliseconds idle_timeout{300000};  // without a byte in either direction
  TransferPace* upload_pace = nullptr;
  TransferPace* download_pace = nullptr;
  // Called with the headers of an answer, before the first bytes of its body.
  std::function<void(const HttpResponse&)> on_content;
  // Called now and then while the exchange goes on. What it throws ends it.
  std::function<void(const HttpProgress&)> on_progress;

  // Throws HttpError, and what the functions of the request and the writer throw.
  HttpResponse Exchange(const HttpRequest& request, const BodyWriter& write_body);

 private:
  struct Transfer;
  const std::unique_ptr<void, void (*)(void*)> curl_;
};

}  // namespace station
