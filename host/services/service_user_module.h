#pragma once

#include <string_view>

namespace station {

// The user on whose behalf the station itself works, for code that needs a user's name and
// rights.
class TServiceUserModule {
 public:
  // The name in changed rows and logs. This user has no other names and no number.
  static constexpr std::string_view UserName = "SYSTEM";

  // Whether this user has the right, for example "CanDeleteStudies". False for unknown rights.
  static bool HasRight(std::string_view right);
};

}  // namespace station
