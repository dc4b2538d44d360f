#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace station {

// A password as the database keeps and compares it. The user's account note is its salt.
struct PasswordForm {
  std::string current;
  // What rows from before the digest covered the whole password hold. Accept it, never store it.
  std::optional<std::string> old;
};

// Accounts without a note hold the password in the legacy cipher.
PasswordForm MakePasswordForm(std::string_view password, std::string_view account_note);

}  // namespace station
