#include "host/session_message.h"

#include <algorithm>

#include "foundation/crypt.h"

namespace station {

std::string SessionDigest(const Guid& session) {
  const std::vector<std::byte> hash = TZRCrypt::GetHashBytesFromString(session.Text(), "SHA256");
  Guid digest;
  std::ranges::transform(std::span(hash).first(digest.bytes.size()), digest.bytes.begin(),
                         [](std::byte byte) { return std::to_integer<std::uint8_t>(byte); });
  return digest.Text();
}

}  // namespace station
