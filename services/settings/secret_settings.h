#pragma once

#include <string_view>

namespace station {

// What opens something else lies among the other settings: passwords, and the keys of encryption
// and of outside services.
inline bool IsSecretSetting(std::string_view item) {
  return item.ends_with("Password") || item.ends_with("Key");
}
// The others, as a condition on CONFIG.
inline constexpr const char* kIsNoSecretSetting =
    " ITEM NOT LIKE '%Password' AND ITEM NOT LIKE '%Key' ";

}  // namespace station
