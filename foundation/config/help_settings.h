#pragma once

#include "foundation/config/config_section.h"

namespace station {

// Where users find help and send their wishes.
// clang-format off
struct TConfigHelp : ConfigSection {
  using ConfigSection::ConfigSection;

  IZRString FeedbackURL{station, "Feedback URL"};
  IZRString EnhancementRequestURL{station, "Enhancement Request URL"};
  IZRString ELearningURL{station, "ELearning URL"};
};
// clang-format on

}  // namespace station
