#pragma once

#include <array>
#include <string>

namespace station {

// A template of the texts around a picture, as a row of VIEWPORTANNOTATIONS has it: from the top
// left to the bottom right, line by line.
struct TAnnotations {
  std::string Modality;  // or a pattern: "%" for all
  int Level = 0;         // from 1, which tells most; 0 only tells that the image is lossy
  std::array<std::string, 8> List;
};

}  // namespace station
