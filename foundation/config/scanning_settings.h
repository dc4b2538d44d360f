#pragma once

#include "foundation/config/config_section.h"

namespace station {

// Paper scanner and film digitizer.
// clang-format off
struct TConfigScanning : ConfigSection {
  using ConfigSection::ConfigSection;

  IZRInteger ScanDPI{seeded_key, "Scan DPI", 150, {0}};
  IZRInteger ScanColors{seeded_key, "Scan Colors", 0, {0}};
  IZRString FilmDigitizer{seeded_key, "Film Digitizer"};
  IZRBoolean AutoCrop{seeded_key, "Auto Crop", true};
  IZRBoolean ShowScanningUI{seeded_key, "Show Scanning UI", true};
  IZRString TWAINPreset{seeded_key, "TWAIN Preset"};
  IZRString DigitizerPreset{seeded_key, "Digitizer Preset"};
  IZRString ScanningSourceName{seeded_key, "Scanner Source Name"};
};
// clang-format on

}  // namespace station
