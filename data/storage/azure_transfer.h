#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <string>

#include "data/storage/azure_client.h"

namespace station {

// Where a downloaded blob goes.
struct BlobSink {
  // Called first, with the number of bytes to come; once more when the blob was replaced meanwhile.
  std::function<void(std::uint64_t size)> begin;
  // Called for parts in any order, by several threads at once.
  std::function<void(std::uint64_t offset, std::span<const std::byte> bytes)> write;
};

struct BlobDownload {
  enum Outcome {
    Complete,
    Unchanged,  // the blob is still the version that the caller has
    Nothing     // there is no such blob, or it ends before the bytes that are wanted
  } outcome = Nothing;
  std::string version;
};

// Reads `length` bytes of a blob from `offset` on; length 0 means up to the end. All of them are of
// one version of the blob, and as the account has them. Large transfers that somebody waits for go
// in parts side by side.
BlobDownload DownloadBlob(const TZRAzureBlobStorage& storage, const std::string& blob,
                          std::uint64_t offset, std::uint64_t length, const BlobSink& sink,
                          const BlobTransfer& transfer, const std::string& known_version = {});

// What is uploaded. Any thread may read it.
struct BlobSource {
  std::uint64_t size = 0;
  std::function<void(std::uint64_t offset, std::span<std::byte> buffer)> read;
};

// Stores a blob; an earlier one of the name stays until the new one is complete. With
// `verification` the account checks what arrives, and the blob is read back and compared.
void UploadBlob(const TZRAzureBlobStorage& storage, const std::string& blob,
                const BlobSource& source, bool verification, const BlobTransfer& transfer);

}  // namespace station
