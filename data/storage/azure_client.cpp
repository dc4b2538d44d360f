#include "data/storage/azure_client.h"

#include <algorithm>
#include <utility>

#include <fmt/format.h>

#include "foundation/digest.h"
#include "foundation/encoding.h"
#include "foundation/guid.h"
#include "foundation/log.h"
#include "host/channels/http_channel.h"
#include "host/exceptions.h"
#include "platform/xml.h"

namespace station {
namespace {

constexpr char kVersion[] = "2019-02-02";
constexpr int kTenYears = 3653;  // in days
constexpr std::size_t kIdleChannels = 32;
constexpr std::chrono::steady_clock::duration kLongestPause = std::chrono::seconds(5);
constexpr std::size_t kLargestPage = 64 << 20;  // 5000 blobs take some 5 MB

bool IsOneOf(char c, std::string_view characters) {
  return characters.find(c) != characters.npos;
}

std::string URLEncode(std::string_view text, std::string_view unchanged = {}) {
  std::string encoded;
  for (const char c : text) {
    const bool is_plain = (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') ||
                          (c >= '0' && c <= '9') || IsOneOf(c, "!'()*-._~") ||
                          IsOneOf(c, unchanged);
    if (is_plain) {
      encoded += c;
    } else {
      encoded += '%' + EncodeHex(AsBytes({&c, 1}));
    }
  }
  return encoded;
}

std::string AppendQueryParams(std::string url, const std::map<std::string, std::string>& query) {
  char separator = url.find('?') == url.npos ? '?' : '&';
  for (const auto& [name, value] : query) {
    url += std::exchange(separator, '&') + name + '=' + URLEncode(value);
  }
  return url;
}

std::string_view SchemeOf(std::string_view url) {
  return url.substr(0, url.find("://"));
}

std::string_view HostOf(std::string_view url) {
  const std::size_t host = url.find("://") + 3;
  return url.substr(host, url.find('/', host) - host);
}

// From the "/" behind the host on.
std::string_view PathOf(std::string_view url) {
  return url.substr(std::min(url.find('/', url.find("://") + 3), url.size()));
}

std::string FormatSASDateTime(TDateTime utc) {
  return FormatDateTime("yyyy'-'mm'-'dd'T'hh':'nn':'ss'Z'", utc);
}

}  // namespace

TZRAzureBlobStorage::TZRAzureBlobStorage(std::string container_url, std::string account_name,
                                         std::string_view account_key)
    : container_url_(std::move(container_url)),
      account_name_(std::move(account_name)),
      account_key_(DecodeBase64(account_key)) {}

TZRAzureBlobStorage::TZRAzureBlobStorage(std::string_view blob_sas_url)
    : container_url_(blob_sas_url.substr(0, blob_sas_url.find('?'))),
      sas_query_(blob_sas_url.substr(container_url_.size())) {}

TZRAzureBlobStorage::~TZRAzureBlobStorage() = default;

std::int64_t TZRAzureBlobStorage::GetBlobSize(const std::string& blob,
                                              const BlobTransfer& transfer) const {
  const Request request{.verb = "HEAD", .blob = blob};
  const HttpResponse response = Send(request, {}, transfer);
  if (IsNotFound(response)) return 0;
  Expect(200, response, request);
  return std::stoll("0" + response.Header("content-length"));
}

void TZRAzureBlobStorage::DeleteBlob(const std::string& blob, const BlobTransfer& transfer) const {
  const Request request{.verb = "DELETE", .blob = blob};
  const HttpResponse response = Send(request, {}, transfer);
  if (!IsNotFound(response)) Expect(202, response, request);
}

void TZRAzureBlobStorage::ListBlobs(const std::string& prefix, bool by_folder,
                                    const std::function<void(const Found&)>& found,
                                    const BlobTransfer& transfer) const {
  Request request{
      .verb = "GET",
      .query = {
          {"restype", "container"}, {"comp", "list"}, {"prefix", prefix}, {"maxresults", "5000"}}};
  if (by_folder) request.query["delimiter"] = "/";
  do {
    std::string page;
    const auto write = [&](std::uint64_t offset, std::span<const std::byte> bytes) {
      page.resize(offset);  // an exchange may have begun anew
      page.append(reinterpret_cast<const char*>(bytes.data()), bytes.size());
      if (page.size() > kLargestPage) throw EAzureError("A list of blobs has no end");
    };
    ReadFromBusyAccount([&] { Expect(200, Send(request, write, transfer), request); });
    const XMLDocument document = XMLDocument::Parse(page);
    const XMLNode blobs = document.Root().Child("Blobs");
    if (!blobs) throw EAzureError("The list of blobs in " + container_url_ + " can't be read");
    for (const XMLNode& item : blobs.Children()) {
      Found blob{.name = item.ChildText("Name")};
      if (const XMLNode properties = item.Child("Properties")) {
        blob.size = std::stoll("0" + properties.ChildText("Content-Length"));
        const auto time = ParseHttpDate(properties.ChildText("Last-Modified"));
        if (time) blob.last_modified = LocalDateTime(*time);
      }
      found(blob);
    }
    request.query["marker"] = document.Root().ChildText("NextMarker");
  } while (!request.query["marker"].empty());
}

std::string TZRAzureBlobStorage::GetBlobSASURL(const std::string& blob,
                                               TZRAzurePermissions permission,
                                               bool has_no_expiry) const {
  const TDateTime now = NowUTC();
  std::map<std::string, std::string> query{
      {"sv", kVersion},
      {"st", FormatSASDateTime(IncMinutes(now, -15))},  // clocks differ
      {"se", FormatSASDateTime(now + (has_no_expiry ? kTenYears : 1))},
      {"sr", "b"},
      {"sp", permission == apWrite ? "w" : "r"},
      {"spr", SchemeOf(container_url_) == "http" ? "https,http" : "https"}};
  // Unlike a request's, this signature is for the name as it is before encoding.
  const std::string resource =
      "/blob" + CanonicalResource(std::string(PathOf(container_url_)) + "/" + blob);
  constexpr char kNoIdentifierNoAddress[] = "\n\n", kNoSnapshotNoHeaders[] = "\n\n\n\n\n\n";
  query["sig"] = Sign(query["sp"] + "\n" + query["st"] + "\n" + query["se"] + "\n" + resource +
                      "\n" + kNoIdentifierNoAddress + query["spr"] + "\n" + query["sv"] + "\n" +
                      query["sr"] + kNoSnapshotNoHeaders);
  return AppendQueryParams(URL(blob), query);
}

HttpResponse TZRAzureBlobStorage::Send(const Request& request,
                                       const HttpClient::BodyWriter& write_body,
                                       const BlobTransfer& transfer) const {
  const std::string url = URL(request.blob);
  HttpRequest http{.url = AppendQueryParams(url + sas_query_, request.query),
                   .verb = request.verb,
                   .headers = request.headers,
                   .body_size = request.body_size,
                   .read_body = request.read_body};
  http.headers["x-ms-date"] = GetCurrentHTTPDate();
  http.headers["x-ms-client-request-id"] = CreateGUIDStrWithDashes();
  if (sas_query_.empty()) Authorize(request, http);

  HttpResponse response = Exchange(http, write_body, transfer);
  LogMsgFmt("TZRAzureBlobStorage.Send - %s %s, RequestID %s, Status %d %s", request.verb, url,
            http.headers["x-ms-client-request-id"], response.status,
            response.Header("x-ms-error-code"));
  return response;
}

void TZRAzureBlobStorage::Authorize(const Request& request, HttpRequest& http) const {
  http.headers["x-ms-version"] = kVersion;
  std::string text = request.verb + "\n\n\n";  // no Content-Encoding, no Content-Language
  if (request.body_size > 0) text += std::to_string(request.body_size);
  for (const char* name : {"Content-MD5", "Content-Type", "Date", "If-Modified-Since", "If-Match",
                           "If-None-Match", "If-Unmodified-Since", "Range"}) {
    const auto header = request.headers.find(name);
    text += '\n' + (header == request.headers.end() ? std::string() : header->second);
  }
  text += '\n';
  for (const auto& [name, value] : http.headers) {
    if (name.starts_with("x-ms-")) text += name + ':' + value + '\n';
  }
  text += CanonicalResource(PathOf(URL(request.blob)));
  for (const auto& [name, value] : request.query) text += '\n' + name + ':' + value;
  http.headers["Authorization"] = "SharedKey " + account_name_ + ":" + Sign(text);
}

HttpResponse TZRAzureBlobStorage::Exchange(const HttpRequest& request,
                                           const HttpClient::BodyWriter& write_body,
                                           const BlobTransfer& transfer) const {
  const auto start = Clock::now();
  std::unique_ptr<TZRWinInetHTTPChannel> channel = TakeChannel();
  channel->ServerName = HostOf(request.url);
  channel->Stop = transfer.stop;
  channel->Priority = transfer.urgency == TransferUrgency::Foreground
                          ? TZRNetworkTransferPriority::ZRTransferPriorityForeground
                          : TZRNetworkTransferPriority::ZRTransferPriorityBackgroundHigh;
  // Other volumes and users are waiting. Only what was uploaded may take the account a while.
  channel->ConnectTimeout = std::chrono::seconds(10);
  channel->SendReceiveTimeout = std::chrono::seconds(request.body_size > 0 ? 60 : 15);
  try {
    HttpResponse response = channel->Dispatch(
        request, write_body ? write_body : [](std::uint64_t, std::span<const std::byte>) {},
        /*abort_on_error=*/false);
    const MutexLock lock(mutex_);
    unreachable_since_.reset();
    if (idle_channels_.size() < kIdleChannels) idle_channels_.push_back(std::move(channel));
    return response;
  } catch (const EZRWinHttpChannelFailureException&) {
    const MutexLock lock(mutex_);
    unreachable_since_ = Clock::now();
    next_attempt_ = *unreachable_since_ + std::min(*unreachable_since_ - start, kLongestPause);
    throw;
  }
}

std::unique_ptr<TZRWinInetHTTPChannel> TZRAzureBlobStorage::TakeChannel() const {
  const MutexLock lock(mutex_);
  if (unreachable_since_ && Clock::now() < next_attempt_) {
    throw EZRWinHttpChannelFailureException("Could not connect to " +
                                            std::string(HostOf(container_url_)) + " just now");
  }
  if (idle_channels_.empty()) return std::make_unique<TZRWinInetHTTPChannel>();
  std::unique_ptr<TZRWinInetHTTPChannel> channel = std::move(idle_channels_.back());
  idle_channels_.pop_back();
  return channel;
}

bool TZRAzureBlobStorage::IsReachable() const {
  const MutexLock lock(mutex_);
  return !unreachable_since_ || Clock::now() - *unreachable_since_ > std::chrono::minutes(1);
}

void TZRAzureBlobStorage::Expect(int status, const HttpResponse& response, const Request& request) {
  if (response.status == status) return;
  const std::string code = response.Header("x-ms-error-code");
  const std::string message =
      fmt::format("{} of {} was answered with {} {}{}", request.verb,
                  request.blob.empty() ? "the container" : request.blob, response.status,
                  response.status_text, code.empty() ? code : " (" + code + ")");
  const bool is_busy = response.status == 429 || response.status == 500 || response.status == 503;
  if (is_busy) throw EAzureBusy(message);
  throw EAzureError(message);
}

// A container that isn't there, or a proxy that knows nothing of it, says nothing about its blobs.
bool TZRAzureBlobStorage::IsNotFound(const HttpResponse& response) {
  return response.status == 404 && response.Header("x-ms-error-code") == "BlobNotFound";
}

std::string TZRAzureBlobStorage::URL(const std::string& blob) const {
  return blob.empty() ? container_url_ : container_url_ + "/" + URLEncode(blob, "/");
}

std::string TZRAzureBlobStorage::CanonicalResource(std::string_view path) const {
  return "/" + account_name_ + std::string(path);
}

std::string TZRAzureBlobStorage::Sign(std::string_view text) const {
  Digest digest("SHA256", account_key_);
  digest.Update(AsBytes(text));
  return EncodeBase64(digest.Finish());
}

}  // namespace station
