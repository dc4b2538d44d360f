#pragma once

#include "foundation/config/config_section.h"

namespace station {

// How the station deals with its connections to the database.
// clang-format off
struct ConnectionSettings : ConfigSection {
  using ConfigSection::ConfigSection;

  IZRBoolean DBUsePool{machine_key, "Use Database Pool", true};
  IZRBoolean DBRecycleConnection{machine_key, "Recycle Unused Database Connection", false};
  IZRInteger DBCloseTimeOut{machine_key, "Database Close TimeOut(s)", 300, {0}};
  IZRInteger DBConnectionActiveTimeOut{machine_key, "Database Connection Active timeout(s)", 600, {0}};
  IZRInteger DBConnectionRetryTimeOut{machine_key, "Database Connection Retry timeout(s)", 300, {0}};
  IZRInteger DBConnectionRetrySleep{machine_key, "Database Connection Retry Sleep(s)", 2, {0}};
  IZRInteger TransactionCommitInterval{machine_key, "Transaction Commit Interval", 60, {1}};
  IZRBoolean UseQueryTimer{machine_key, "Use Query Timer", false};
};
// clang-format on

}  // namespace station
