#pragma once

#include <cstring>
#include <string_view>

#include "dicomlib/charset.h"

namespace quennic {

// Texts of reports go into the caller's buffers, whose size the interface doesn't tell.
inline constexpr std::size_t kBufferSize = 256;

inline void copy_text(std::string_view text, char* buffer) {
  if (!buffer) return;
  const std::string_view copied = beginning(text, kBufferSize - 1);
  std::memcpy(buffer, copied.data(), copied.size());
  buffer[copied.size()] = 0;
}

// The same by way of a pointer to the buffer.
inline void copy_text(std::string_view text, char** buffer) {
  copy_text(text, buffer ? *buffer : nullptr);
}

}  // namespace quennic
