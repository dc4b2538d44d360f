#pragma once

#include <cstddef>
#include <exception>
#include <span>
#include <string>

#include "platform/rpc/message.h"
#include "platform/rpc/operation.h"
#include "platform/rpc/value_reader.h"
#include "platform/rpc/value_writer.h"

namespace station {

// Calls in binary form. A message is a header of 28 bytes and a body:
//   "RO107"; 1 when the body is packed; 0 for a request, 1 for a response, 2 for a fault; 5 bytes
//   unused; the client's GUID
//   the service; the operation, with "Response" behind it in an answer; then the parameters, or for
//   a fault the class of the exception and its text
// A packed body is its plain size in 4 bytes and a zlib stream.
class VEXDRA_EXPORTED BinMessage : public Message {
 public:
  // Of requests; answers are never packed.
  bool UseCompression = false;
  std::size_t MinSizeForCompression = 4096;

  void WriteRequest(const Operation& operation, std::span<const void* const> in,
                    LocalBuffer& request) override;
  void ReadResponse(const Operation& operation, std::span<void* const> out,
                    std::span<const std::byte> response) override;
};

// A request as the server sees it. A packed one is unpacked as a whole only when its parameters are
// read: until the caller is known, a small message must not take much memory.
class BinRequest {
 public:
  // Throws EROException for what is no request. Needs the message until ReadParameters.
  explicit BinRequest(std::span<const std::byte> message);

  Guid client;
  std::string service;
  std::string operation;

  // Throws EROException for a packed request that takes `most` bytes or more.
  void ReadParameters(const Operation& operation, CallValues& values, std::size_t most);

 private:
  void Open(std::size_t most);

  const std::span<const std::byte> message_;
  LocalBuffer unpacked_;
  ValueReader body_;
  bool is_whole_ = false;
};

// What a message of `size` bytes takes besides these once it is unpacked, by its first bytes; 0
// when it isn't packed.
std::size_t UnpackedSize(std::span<const std::byte> beginning, std::size_t size);

// What the server answers. There may have been no request worth the name.
void WriteResponse(const BinRequest& request, const Operation& operation, const CallValues& values,
                   LocalBuffer& response);
void WriteFault(const BinRequest* request, std::string_view exception_class,
                std::string_view message, LocalBuffer& response);

}  // namespace station
