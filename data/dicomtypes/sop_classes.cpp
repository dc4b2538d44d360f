#include "data/dicomtypes/sop_classes.h"

#include <algorithm>

namespace station {

bool IsProjectionRadiographySOPClass(std::string_view uid) {
  constexpr std::string_view kClasses[] = {
      "1.2.392.200036.9125.1.1.2",       // a maker's computed radiography
      "1.2.840.10008.5.1.4.1.1.1",       // computed radiography
      "1.2.840.10008.5.1.4.1.1.1.1",     // digital X-ray, for presentation and for processing
      "1.2.840.10008.5.1.4.1.1.1.1.1",   //
      "1.2.840.10008.5.1.4.1.1.1.2",     // mammography
      "1.2.840.10008.5.1.4.1.1.1.2.1",   //
      "1.2.840.10008.5.1.4.1.1.1.3",     // intra-oral
      "1.2.840.10008.5.1.4.1.1.1.3.1",   //
      "1.2.840.10008.5.1.4.1.1.12.2",    // radiofluoroscopy
      "1.2.840.10008.5.1.4.1.1.13.1.3",  // breast tomosynthesis
      "1.2.840.10008.5.1.4.1.1.13.1.4",  // breast projection
      "1.2.840.10008.5.1.4.1.1.13.1.5",
  };
  return std::ranges::find(kClasses, uid) != std::end(kClasses);
}

bool IsMammographySOPClass(std::string_view uid) {
  constexpr std::string_view kClasses[] = {
      "1.2.840.10008.5.1.4.1.1.1.2",     // for presentation
      "1.2.840.10008.5.1.4.1.1.1.2.1",   // for processing
      "1.2.840.10008.5.1.4.1.1.13.1.3",  // tomosynthesis
      "1.2.840.10008.5.1.4.1.1.13.1.4",  // its projections
      "1.2.840.10008.5.1.4.1.1.13.1.5",
  };
  return std::ranges::find(kClasses, uid) != std::end(kClasses);
}

bool IsUltrasoundSOPClass(std::string_view uid) {
  constexpr std::string_view kClasses[] = {
      "1.2.840.10008.5.1.4.1.1.3",    // several frames, retired
      "1.2.840.10008.5.1.4.1.1.3.1",  // several frames
      "1.2.840.10008.5.1.4.1.1.6",    // retired
      "1.2.840.10008.5.1.4.1.1.6.1",
  };
  return std::ranges::find(kClasses, uid) != std::end(kClasses);
}

bool IsAngiographySOPClass(std::string_view uid) {
  constexpr std::string_view kClasses[] = {
      "1.2.840.10008.5.1.4.1.1.12.1",   "1.2.840.10008.5.1.4.1.1.12.1.1",
      "1.2.840.10008.5.1.4.1.1.12.2",  // fluoroscopy
      "1.2.840.10008.5.1.4.1.1.12.2.1",
      "1.2.840.10008.5.1.4.1.1.12.3",  // two planes at once, retired
  };
  return std::ranges::find(kClasses, uid) != std::end(kClasses);
}

}  // namespace station
