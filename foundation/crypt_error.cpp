#include "foundation/crypt_error.h"

#include <openssl/err.h>

#include <stdexcept>

namespace station {

void RequireCrypt(bool success, const std::string& step) {
  if (success) return;
  // A wrong authentication tag leaves no reason behind.
  const unsigned long error = ERR_peek_last_error();
  ERR_clear_error();
  throw std::runtime_error(step + " - " + std::to_string(error ? ERR_GET_REASON(error) : -1));
}

}  // namespace station
