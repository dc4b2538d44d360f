#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "data/storage/volume.h"
#include "foundation/dates.h"
#include "platform/http_client.h"
#include "platform/lock.h"

namespace station {

class TZRWinInetHTTPChannel;

// The storage account refused a request, or answered something else than was asked for.
class EAzureError : public EStationError {
  using EStationError::EStationError;
};

// It has too much to do just now, and wants to be asked again.
class EAzureBusy : public EAzureError {
  using EAzureError::EAzureError;
};

// An account refuses a request now and then while it moves its load about. No user shall miss an
// image for that, nor a list of all files end there.
template <typename Read>
auto ReadFromBusyAccount(const Read& read) {
  constexpr int kAttempts = 4;
  for (int attempt = 1;; ++attempt) {
    try {
      return read();
    } catch (const EAzureBusy&) {
      if (attempt == kAttempts) throw;
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(50 << attempt));
  }
}

enum TZRAzurePermissions { apRead, apWrite };

// The thread that waits for an operation, and what may end it.
struct BlobTransfer {
  TransferUrgency urgency = TransferUrgency::Foreground;
  std::stop_token stop;
};

// The blobs in one container of an Azure storage account; DownloadBlob and UploadBlob transfer
// them. Names are plain text, with "/" between folders. Any thread may call it. Besides
// EAzureError, operations throw EZRWinHttpException when the account can't be reached, and
// ETransferTerminated.
class TZRAzureBlobStorage {
 public:
  // The container's URL has no "/" at its end, the key is in Base64.
  TZRAzureBlobStorage(std::string container_url, std::string account_name,
                      std::string_view account_key);
  // For a single blob, whose name is empty here, by an address that somebody else has signed.
  explicit TZRAzureBlobStorage(std::string_view blob_sas_url);
  ~TZRAzureBlobStorage();

  // Whether a request might be answered: none has failed to reach the account for a minute, or
  // another one has reached it since.
  bool IsReachable() const;

  // 0 for a blob that isn't there.
  std::int64_t GetBlobSize(const std::string& blob, const BlobTransfer& transfer = {}) const;
  // An absent blob is no error.
  void DeleteBlob(const std::string& blob, const BlobTransfer& transfer = {}) const;

  struct Found {
    std::string name;  // that of a folder ends in "/"
    std::int64_t size = 0;
    TDateTime last_modified = 0;
  };
  // Everything whose name begins with the prefix; with `by_folder` what lies in folders below it is
  // left out, and the folders are found instead.
  void ListBlobs(const std::string& prefix, bool by_folder,
                 const std::function<void(const Found&)>& found,
                 const BlobTransfer& transfer = {}) const;

  // An address that lets anybody who has it read or write the blob for a day, or for ten years.
  std::string GetBlobSASURL(const std::string& blob, TZRAzurePermissions permission,
                            bool has_no_expiry) const;

  struct Request {
    std::string verb;
    std::string blob;  // empty for the container itself
    std::map<std::string, std::string> query = {};
    std::map<std::string, std::string> headers = {};
    std::uint64_t body_size = 0;
    std::function<void(std::uint64_t offset, std::span<std::byte> buffer)> read_body = {};
  };
  // Signs and sends a request. The caller judges the status. When one has waited for the account
  // in vain, the next ones fail at once for as long, up to some seconds, so that a caller with many
  // requests doesn't wait for each.
  HttpResponse Send(const Request& request, const HttpClient::BodyWriter& write_body,
                    const BlobTransfer& transfer) const;

  // Throws what the account said, unless it is the status that means success.
  static void Expect(int status, const HttpResponse& response, const Request& request);
  static bool IsNotFound(const HttpResponse& response);

 private:
  using Clock = std::chrono::steady_clock;

  HttpResponse Exchange(const HttpRequest& request, const HttpClient::BodyWriter& write_body,
                        const BlobTransfer& transfer) const;
  // Throws before the next attempt is due.
  std::unique_ptr<TZRWinInetHTTPChannel> TakeChannel() const;
  void Authorize(const Request& request, HttpRequest& http) const;
  std::string URL(const std::string& blob) const;
  std::string CanonicalResource(std::string_view path) const;
  std::string Sign(std::string_view text) const;

  const std::string container_url_;
  const std::string account_name_;
  const std::vector<std::byte> account_key_;
  const std::string sas_query_;  // instead of a key
  mutable Mutex mutex_;
  // Between requests, with their connections.
  mutable std::vector<std::unique_ptr<TZRWinInetHTTPChannel>> idle_channels_ GUARDED_BY(mutex_);
  mutable std::optional<Clock::time_point> unreachable_since_ GUARDED_BY(mutex_);
  mutable Clock::time_point next_attempt_ GUARDED_BY(mutex_);
};

}  // namespace station
