#pragma once

#include "foundation/config/setting.h"

namespace station {

// The stores that settings lie in. In the CONFIG table a station setting and a user's setting
// of one name are two rows, and neither stands in for the other.
struct ConfigStores {
  SettingStore& station;         // CONFIG table, one value for all users
  SettingStore& station_memo;    // likewise, for long texts
  SettingStore& station_secret;  // likewise, enciphered
  SettingStore& user;            // CONFIG table, the row of the user who is logged in
  SettingStore& user_memo;       // likewise, for long texts
  SettingStore& machine_key;     // registry, the machine's key
  SettingStore& user_key;        // registry, the user's key
  SettingStore& seeded_key;      // registry, the user's key, filled from the machine's at first
};

// The base of every section of the configuration: names its stores for the settings below it.
struct ConfigSection : protected ConfigStores {
  explicit ConfigSection(const ConfigStores& stores) : ConfigStores(stores) {}
  ConfigSection(const ConfigSection&) = delete;
  ConfigSection& operator=(const ConfigSection&) = delete;
};

}  // namespace station
