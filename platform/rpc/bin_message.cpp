#include "platform/rpc/bin_message.h"

#include <fmt/format.h>
#include <zlib.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "platform/rpc/exceptions.h"

namespace station {
namespace {

enum class Kind : std::uint8_t { Request, Response, Fault };

struct Header {
  char signature[5] = {'R', 'O', '1', '0', '7'};
  std::uint8_t packed = 0;
  Kind kind = Kind::Request;
  std::uint8_t unused[5] = {};
  Guid client;

  bool IsValid() const { return std::memcmp(signature, Header().signature, 5) == 0; }
};
static_assert(sizeof(Header) == 28);

constexpr std::string_view kAnswer = "Response";

// What zlib can shrink a text to, at most. A larger promise is a trick to exhaust the memory.
constexpr std::size_t kBestPacking = 1032;

// The names of a service and its operation take less.
constexpr std::size_t kNames = 4096;

// Starts a message; its values follow.
ValueWriter Begin(Kind kind, const Guid& client, std::string_view service,
                  std::string_view operation, LocalBuffer& message) {
  Header header;
  header.kind = kind;
  header.client = client;
  message.Append(std::as_bytes(std::span(&header, 1)));
  ValueWriter writer(message);
  writer.WriteName(service);
  writer.WriteName(operation);
  return writer;
}

// Packs the body of the message that begins at `start` and ends the buffer.
void Pack(LocalBuffer& message, std::size_t start) {
  const std::size_t body = start + sizeof(Header);
  const auto plain_size = static_cast<std::uint32_t>(message.size() - body);
  LocalBuffer packed;
  uLong size = compressBound(plain_size);
  auto* out = reinterpret_cast<Bytef*>(packed.Extend(size));
  if (compress(out, &size, reinterpret_cast<Bytef*>(message.data() + body), plain_size) != Z_OK) {
    throw EROException("The message cannot be packed");
  }
  message.Truncate(body);
  message.Append(std::as_bytes(std::span(&plain_size, 1)));
  message.Append({packed.data(), size});
  message.data()[start + offsetof(Header, packed)] = std::byte{1};
}

// The size that a packed body begins with.
std::uint32_t PlainSize(std::span<const std::byte> packed) {
  std::uint32_t size = 0;
  if (packed.size() >= sizeof size) std::memcpy(&size, packed.data(), sizeof size);
  return size;
}

// Unpacks the first `most` bytes, or all where there are fewer.
void Unpack(std::span<const std::byte> packed, std::size_t most, LocalBuffer& body) {
  const std::uint32_t plain_size = PlainSize(packed);
  packed = packed.subspan(std::min(packed.size(), sizeof plain_size));
  const uLong wanted = std::min<std::size_t>(plain_size, most);
  if (wanted / kBestPacking <= packed.size()) {
    uLong size = wanted;
    auto* out = reinterpret_cast<Bytef*>(body.Extend(wanted));
    const auto* in = reinterpret_cast<const Bytef*>(packed.data());
    const int end = wanted < plain_size ? Z_BUF_ERROR : Z_OK;
    if (uncompress(out, &size, in, packed.size()) == end && size == wanted) return;
  }
  throw EROException("The message cannot be unpacked");
}

// Reads the header and gives the body, which lies in `unpacked` when it came packed, and then ends
// after `most` bytes.
std::span<const std::byte> OpenMessage(std::span<const std::byte> message, Header& header,
                                       LocalBuffer& unpacked, std::size_t most = SIZE_MAX) {
  if (message.size() >= sizeof header) std::memcpy(&header, message.data(), sizeof header);
  if (message.size() < sizeof header || !header.IsValid()) {
    throw EROException("This is no binary message");
  }
  message = message.subspan(sizeof header);
  if (!header.packed) return message;
  Unpack(message, most, unpacked);
  return {unpacked.data(), unpacked.size()};
}

void ReadParameter(ValueReader& reader, const Member& parameter, void* value) {
  try {
    reader.Read(parameter, value);
  } catch (const std::exception& failure) {
    ThrowParameterFailure(parameter.name, failure);
  }
}

}  // namespace

void BinMessage::WriteRequest(const Operation& operation, std::span<const void* const> in,
                              LocalBuffer& request) {
  const std::size_t start = request.size();
  ValueWriter writer = Begin(Kind::Request, ClientID, InterfaceName, operation.name, request);
  for (std::size_t i = 0; i < in.size(); ++i) writer.Write(operation.in[i], in[i]);
  if (UseCompression && request.size() - start >= MinSizeForCompression) Pack(request, start);
}

void BinMessage::ReadResponse(const Operation& operation, std::span<void* const> out,
                              std::span<const std::byte> response) {
  Header header;
  LocalBuffer unpacked;
  ValueReader reader(OpenMessage(response, header, unpacked));
  reader.ReadName();
  const std::string answered = reader.ReadName();
  if (header.kind == Kind::Fault) {
    const std::string exception_class = reader.ReadName();
    RaiseFault(exception_class, reader.ReadName());
  }
  if (header.kind != Kind::Response || answered != fmt::format("{}{}", operation.name, kAnswer)) {
    throw EROException(fmt::format("The server answered {} with {}", operation.name, answered));
  }
  for (std::size_t i = 0; i < out.size(); ++i) ReadParameter(reader, operation.out[i], out[i]);
}

BinRequest::BinRequest(std::span<const std::byte> message) : message_(message), body_({}) {
  Open(kNames);
}

void BinRequest::Open(std::size_t most) {
  Header header;
  unpacked_.Truncate(0);
  body_ = ValueReader(OpenMessage(message_, header, unpacked_, most));
  is_whole_ = unpacked_.size() < most;
  if (header.kind != Kind::Request) throw EROException("This is no request");
  client = header.client;
  service = body_.ReadName();
  operation = body_.ReadName();
}

void BinRequest::ReadParameters(const Operation& operation, CallValues& values, std::size_t most) {
  if (!is_whole_) Open(most);
  if (!is_whole_) throw EROException("The request is too large for a caller without a session");
  for (const Member& parameter : operation.in) {
    ReadParameter(body_, parameter, parameter.In(&values));
  }
  body_ = ValueReader({});
  unpacked_ = LocalBuffer();
}

std::size_t UnpackedSize(std::span<const std::byte> beginning, std::size_t size) {
  Header header;
  if (beginning.size() < sizeof header) return 0;
  std::memcpy(&header, beginning.data(), sizeof header);
  // A larger promise will be refused.
  return header.packed ? std::min<std::size_t>(PlainSize(beginning.subspan(sizeof header)),
                                               size * kBestPacking)
                       : 0;
}

void WriteResponse(const BinRequest& request, const Operation& operation, const CallValues& values,
                   LocalBuffer& response) {
  ValueWriter writer = Begin(Kind::Response, request.client, request.service,
                             request.operation + std::string(kAnswer), response);
  for (const Member& parameter : operation.out) writer.Write(parameter, parameter.In(&values));
}

void WriteFault(const BinRequest* request, std::string_view exception_class,
                std::string_view message, LocalBuffer& response) {
  ValueWriter writer = request ? Begin(Kind::Fault, request->client, request->service,
                                       request->operation + std::string(kAnswer), response)
                               : Begin(Kind::Fault, {}, {}, {}, response);
  writer.WriteName(exception_class);
  writer.WriteName(message);
}

}  // namespace station
