#include "data/storage/azure_transfer.h"

#include <algorithm>
#include <atomic>
#include <charconv>
#include <exception>
#include <optional>
#include <semaphore>
#include <system_error>
#include <thread>
#include <vector>

#include "foundation/digest.h"
#include "foundation/encoding.h"
#include "foundation/exceptions.h"
#include "foundation/guid.h"
#include "foundation/log.h"

namespace station {
namespace {

using Request = TZRAzureBlobStorage::Request;

// What is larger is worth several threads. It's also the most whose MD5 an account tells.
constexpr std::uint64_t kPart = 4 << 20;
constexpr std::uint64_t kMostParts = 20;
constexpr std::uint64_t kLargestBlock = 100 << 20;
constexpr std::uint64_t kLargestSinglePut = 256 << 20;
constexpr std::uint64_t kLargestRefusal = 64 << 10;  // which comes with a text of its own

// Threads that help with transfers, in the whole process. A transfer goes on without them.
std::counting_semaphore<256> helpers(256);

std::uint64_t DivideUp(std::uint64_t size, std::uint64_t part) {
  return (size + part - 1) / part;
}

// A transfer in parts of equal size, but for the last one.
class Parts {
 public:
  Parts(std::uint64_t size, TransferUrgency urgency, std::uint64_t largest)
      : size_(size),
        threads_(urgency == TransferUrgency::Foreground
                     ? std::clamp<std::uint64_t>(DivideUp(size, kPart), 1, kMostParts)
                     : 1),
        length_(std::clamp<std::uint64_t>(DivideUp(size, threads_), 1, largest)) {}

  std::uint64_t Count() const { return DivideUp(size_, length_); }

  // Transfers all parts. The first failure ends the others and is thrown.
  using Work = std::function<void(std::uint64_t part, std::uint64_t offset, std::uint64_t length,
                                  const BlobTransfer& transfer)>;
  void Run(const BlobTransfer& transfer, const Work& work) const {
    std::stop_source stop;
    const std::stop_callback forward(transfer.stop, [&] { stop.request_stop(); });
    std::exception_ptr failure;
    std::atomic<std::uint64_t> next = 0;
    const auto serve = [&] {
      for (std::uint64_t part; !stop.stop_requested() && (part = next++) < Count();) {
        const std::uint64_t offset = part * length_;
        try {
          work(part, offset, std::min(length_, size_ - offset),
               {transfer.urgency, stop.get_token()});
        } catch (...) {
          if (stop.request_stop()) failure = std::current_exception();
        }
      }
    };
    {
      std::vector<std::jthread> threads;
      while (threads.size() + 1 < threads_ && helpers.try_acquire()) {
        try {
          threads.emplace_back([&] {
            serve();
            helpers.release();
          });
        } catch (const std::system_error& e) {
          helpers.release();
          LogMsgFmt("TZRAzureBlobStorage - No thread for a part: %s", e.what());
          break;
        }
      }
      serve();
    }
    if (failure) std::rethrow_exception(failure);
    if (transfer.stop.stop_requested()) throw ETransferTerminated("Transfer is terminated.");
  }

 private:
  const std::uint64_t size_;
  const std::uint64_t threads_;
  const std::uint64_t length_;
};

// Another version has taken the blob's place while it was read.
class EBlobReplaced : public EAzureError {
  using EAzureError::EAzureError;
};

void AskForRange(Request& request, std::uint64_t offset, std::uint64_t length) {
  request.headers["Range"] =
      "bytes=" + std::to_string(offset) + "-" + std::to_string(offset + length - 1);
  request.headers["x-ms-range-get-content-md5"] = "true";
}

// What a proxy has answered may lack the MD5.
void CheckMD5(const HttpResponse& response, Digest& received, const std::string& blob) {
  const std::string expected = response.Header("content-md5");
  if (!expected.empty() && EncodeBase64(received.Finish()) != expected) {
    throw EAzureError(blob + " has arrived with other content");
  }
}

// The size of the blob, from a header such as "bytes 0-99/4711".
std::uint64_t WholeSize(const HttpResponse& response, const std::string& blob) {
  const std::string range = response.Header("content-range");
  const char* const end = range.data() + range.size();
  const char* const size = range.data() + std::min(range.find('/'), range.size() - 1) + 1;
  std::uint64_t whole = 0;
  if (range.empty() || std::from_chars(size, end, whole).ptr != end || size == end) {
    throw EAzureError("The answer for " + blob + " doesn't tell its size");
  }
  return whole;
}

// Hands on what belongs to the part, and nothing else that a server might send.
void DownloadPart(const TZRAzureBlobStorage& storage, Request request, std::uint64_t offset,
                  std::uint64_t length, const HttpClient::BodyWriter& write,
                  const BlobTransfer& transfer) {
  AskForRange(request, offset, length);
  std::uint64_t received = 0;
  std::optional<Digest> digest;
  const auto write_within = [&](std::uint64_t at, std::span<const std::byte> bytes) {
    if (at == 0) digest.emplace("MD5");  // an exchange may have begun anew
    digest->Update(bytes);
    received = at + bytes.size();
    if (received <= length) write(at, bytes);
  };
  const HttpResponse response = storage.Send(request, write_within, transfer);
  if (response.status == 412) throw EBlobReplaced(request.blob + " is being replaced");
  TZRAzureBlobStorage::Expect(206, response, request);
  if (received != length) throw EAzureError("Not all of " + request.blob + " has arrived");
  CheckMD5(response, *digest, request.blob);
}

BlobDownload DownloadOneVersion(const TZRAzureBlobStorage& storage, const std::string& blob,
                                std::uint64_t offset, std::uint64_t length, const BlobSink& sink,
                                const BlobTransfer& transfer, const std::string& known_version) {
  // The answer to the first part tells how many there are.
  const std::uint64_t wanted = length > 0 ? std::min(length, kPart) : kPart;
  Request request{.verb = "GET", .blob = blob};
  AskForRange(request, offset, wanted);
  if (!known_version.empty()) request.headers["If-None-Match"] = known_version;
  std::vector<std::byte> first;
  const auto write_first = [&](std::uint64_t at, std::span<const std::byte> bytes) {
    if (at + bytes.size() > wanted + kLargestRefusal) {
      throw EAzureError("More of " + blob + " came than asked for");
    }
    first.resize(at);  // an exchange may have begun anew
    first.insert(first.end(), bytes.begin(), bytes.end());
  };
  const HttpResponse response = storage.Send(request, write_first, transfer);
  if (response.status == 304) return {BlobDownload::Unchanged, known_version};
  const bool begins_behind_end = response.status == 416;  // as everything does in an empty blob
  if (begins_behind_end || TZRAzureBlobStorage::IsNotFound(response)) return {};
  TZRAzureBlobStorage::Expect(206, response, request);

  const std::uint64_t whole = WholeSize(response, blob);
  const std::uint64_t available = whole - std::min(offset, whole);
  if (available == 0 || length > available) return {};  // some accounts refuse neither
  if (length == 0) length = available;
  if (first.size() != std::min(length, kPart)) {
    throw EAzureError("Not all of " + blob + " has arrived");
  }
  Digest digest("MD5");
  digest.Update(first);
  CheckMD5(response, digest, blob);
  const std::string version = response.Header("etag");
  sink.begin(length);
  sink.write(0, first);

  const std::uint64_t done = first.size();
  if (done == length) return {BlobDownload::Complete, version};
  if (version.empty()) throw EAzureError("The answer for " + blob + " doesn't tell its version");
  request.headers = {{"If-Match", version}};
  Parts(length - done, transfer.urgency, kPart)
      .Run(transfer, [&](std::uint64_t, std::uint64_t start, std::uint64_t size,
                         const BlobTransfer& part_transfer) {
        const std::uint64_t position = done + start;
        DownloadPart(
            storage, request, offset + position, size,
            [&](std::uint64_t at, std::span<const std::byte> bytes) {
              sink.write(position + at, bytes);
            },
            part_transfer);
      });
  return {BlobDownload::Complete, version};
}

std::string MD5Of(const BlobSource& source, std::uint64_t offset, std::uint64_t length) {
  Digest digest("MD5");
  std::vector<std::byte> buffer(std::min<std::uint64_t>(length, 1 << 20));
  for (std::uint64_t done = 0; done < length;) {
    const auto piece =
        std::span(buffer).first(std::min<std::uint64_t>(buffer.size(), length - done));
    source.read(offset + done, piece);
    digest.Update(piece);
    done += piece.size();
  }
  return EncodeBase64(digest.Finish());
}

void Put(const TZRAzureBlobStorage& storage, Request request, const BlobSource& source,
         std::uint64_t offset, std::uint64_t length, bool verification,
         const BlobTransfer& transfer) {
  request.verb = "PUT";
  if (verification) request.headers["Content-MD5"] = MD5Of(source, offset, length);
  request.body_size = length;
  request.read_body = [&](std::uint64_t at, std::span<std::byte> buffer) {
    source.read(offset + at, buffer);
  };
  TZRAzureBlobStorage::Expect(201, storage.Send(request, {}, transfer), request);
}

void PutBlocks(const TZRAzureBlobStorage& storage, const std::string& blob,
               const BlobSource& source, bool verification, const BlobTransfer& transfer) {
  const Parts parts(source.size, transfer.urgency, kLargestBlock);
  std::vector<std::string> ids(parts.Count());
  std::ranges::generate(ids, CreateGUIDStr);  // which is Base64, too
  parts.Run(transfer, [&](std::uint64_t part, std::uint64_t offset, std::uint64_t length,
                          const BlobTransfer& part_transfer) {
    Put(storage, {.blob = blob, .query = {{"comp", "block"}, {"blockid", ids[part]}}}, source,
        offset, length, verification, part_transfer);
  });

  // "Latest" and not "Uncommitted", so that the request can be repeated when its answer is lost.
  std::string list = R"(<?xml version="1.0" encoding="utf-8"?><BlockList>)";
  for (const std::string& id : ids) list += "<Latest>" + id + "</Latest>";
  list += "</BlockList>";
  Request commit{.blob = blob, .query = {{"comp", "blocklist"}}};
  if (verification) commit.headers["x-ms-blob-content-md5"] = MD5Of(source, 0, source.size);
  const BlobSource list_source{list.size(), [&](std::uint64_t offset, std::span<std::byte> buffer) {
                                 std::ranges::copy(AsBytes(list).subspan(offset, buffer.size()),
                                                   buffer.begin());
                               }};
  Put(storage, commit, list_source, 0, list.size(), verification, transfer);
}

// What comes with a refusal differs, too, but then the download fails or begins anew.
void CompareWithStored(const TZRAzureBlobStorage& storage, const std::string& blob,
                       const BlobSource& source, const BlobTransfer& transfer) {
  std::atomic<bool> is_same = false;
  const BlobSink compare{[&](std::uint64_t size) { is_same = size == source.size; },
                         [&](std::uint64_t offset, std::span<const std::byte> stored) {
                           if (!is_same) return;
                           std::vector<std::byte> expected(stored.size());
                           source.read(offset, expected);
                           if (!std::ranges::equal(stored, expected)) is_same = false;
                         }};
  const BlobDownload download =
      ReadFromBusyAccount([&] { return DownloadBlob(storage, blob, 0, 0, compare, transfer); });
  if (download.outcome != BlobDownload::Complete || !is_same) {
    throw EAzureError(blob + " was read back with other content");
  }
}

}  // namespace

BlobDownload DownloadBlob(const TZRAzureBlobStorage& storage, const std::string& blob,
                          std::uint64_t offset, std::uint64_t length, const BlobSink& sink,
                          const BlobTransfer& transfer, const std::string& known_version) {
  constexpr int kAttempts = 3;
  for (int attempt = 1;; ++attempt) {
    try {
      return DownloadOneVersion(storage, blob, offset, length, sink, transfer, known_version);
    } catch (const EBlobReplaced&) {
      if (attempt == kAttempts) throw;
    }
  }
}

void UploadBlob(const TZRAzureBlobStorage& storage, const std::string& blob,
                const BlobSource& source, bool verification, const BlobTransfer& transfer) {
  const bool is_urgent = transfer.urgency == TransferUrgency::Foreground;
  if (source.size <= (is_urgent ? kPart : kLargestSinglePut)) {
    Put(storage, {.blob = blob, .headers = {{"x-ms-blob-type", "BlockBlob"}}}, source, 0,
        source.size, verification, transfer);
  } else {
    PutBlocks(storage, blob, source, verification, transfer);
  }
  // Of an empty blob there is nothing to read back.
  if (verification && source.size > 0) CompareWithStored(storage, blob, source, transfer);
}

}  // namespace station
