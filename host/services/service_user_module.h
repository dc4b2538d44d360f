#pragma once

#include <string_view>

namespace station {

// The user on whose behalf the station itself works, for code that asks who that is and what he
// may do.
class TServiceUserModule {
 public:
  // What he is called in changed rows and logs. He has no other names and no number.
  static constexpr std::string_view UserName = "SYSTEM";

  // Whether he has the right, "CanDeleteStudies" for example. Rights that nobody knows nobody has.
  static bool HasRight(std::string_view right);
};

}  // namespace station
