#pragma once

namespace station {

// What objects name as their creator when the station has made them from a user's film, photograph
// or document.
inline constexpr const char* kInstanceCreatorUID = "1.2.999.424242.1.6.4";

}  // namespace station
