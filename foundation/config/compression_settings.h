/*
 * Declares how strongly images are compressed, with separate values for still and cine images, and
 * how image workers and the connection are set up. The settings are spread over three stores.
 * Those in the station store are common to all users, the preset belongs to the user who is logged
 * in, and the last group lies in the registry.
 */
#pragma once

#include "foundation/config/config_section.h"

namespace station {

// How images are compressed for storage and for the way to the viewer.
// clang-format off
struct TConfigCompression : ConfigSection {
  using ConfigSection::ConfigSection;

  IZRInteger CompressionStill{station, "Compression", 3, {0, 3}};
  IZRInteger CompressionCine{station, "Cine Compression", 2, {0, 3}};
  IZRInteger JPEGQuality{station, "JPEG Quality", 75, {10, 100}};
  IZRInteger JPEGCompRatio{station, "JPEG Compression Ratio", 20, {1, 100}};
  IZRInteger JP2CompRatio{station, "JP2 Compression Ratio", 30, {1, 200}};
  IZRInteger CineJPEGQuality{station, "Cine JPEG Quality", 50, {10, 100}};
  IZRInteger CineJPEGCompRatio{station, "Cine JPEG Compression Ratio", 30, {1, 100}};
  IZRInteger Comp1{station, "Compression 1", 2, {0, 3}};
  IZRInteger Comp2{station, "Compression 2", 1, {0, 3}};
  IZRInteger Comp3{station, "Compression 3", 3, {0, 3}};
  IZRBoolean CompDisable{station, "Disable DICOM compression", false};

  IZRString UserPreset{user, "User Compression Preset", "High"};

  // These lie in the user's registry key, so they can be read before the CONFIG table has been
  // fetched.
  IZRBoolean IsLan{seeded_key, "Is LAN", false};
  IZRBoolean AutoDetectLanConnection{seeded_key, "Auto Detect LAN Connection", true};
  IZRInteger NumOfImageWorkers{seeded_key, "Number of Image Workers", 8, {1, 16}};
  IZRBoolean UseMultipleImageWorkers{seeded_key, "Use Multiple Image Workers", true};
};
// clang-format on

}  // namespace station
