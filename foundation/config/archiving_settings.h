/*
 * Declares the settings of the archiving service, each with its name, its default and, for
 * numbers, its bounds. All lie in the station store, so every user shares them.
 */
#pragma once

#include "foundation/config/config_section.h"

namespace station {

// The archiving service.
// clang-format off
struct TConfigArchiving : ConfigSection {
  using ConfigSection::ConfigSection;

  // The bounds hold a single number here, where the other numeric settings give a pair.
  IZRInteger ArchiveMinSpace{station, "Archival Minimum Free Space", 50, {10}};
  IZRStream Institutions{station, "Archiving Institutions"};
  IZRInteger ArchiveServiceTimer{station, "Archival Service Interval", 30000, {5000, 300000}};
  IZRInteger ArchiveServiceNumOfCoordinator{station, "Archival Service number of Coordinator", 4, {1, 100}};
  IZRInteger ArchiveServiceNumOfWorker{station, "Archival Service number of Worker", 1, {1, 100}};
  IZRInteger ArchiveServiceNumOfRecordPerDeleteTry{station, "Number of records per Archive deletion", 10, {1, 100}};
  IZRString ArchiveLog{station, "Archival Log"};
};
// clang-format on

}  // namespace station
