#pragma once

#include <span>
#include <string_view>

namespace station {

// A file of the source tree that the program carries with it (cmake/embed_texts.cmake).
struct EmbeddedText {
  std::string_view name;
  std::string_view text;
};

}  // namespace station
