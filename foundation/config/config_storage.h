/*
 * Owns the registry keys and the table of one configuration, and the stores that give settings
 * access to them. Stores() hands these out as references, so the object has to stay in place and
 * outlive every section built on it.
 */
#pragma once

#include <utility>

#include "foundation/config/config_section.h"
#include "foundation/config/config_table.h"
#include "foundation/config/registry.h"
#include "foundation/config/registry_settings.h"
#include "foundation/config/table_settings.h"

namespace station {

// What the settings of one configuration lie in: two keys of the registry and the CONFIG table.
struct ConfigStorage {
  ConfigStorage(TZRRegistry machine, TZRRegistry user)
      : machine_registry(std::move(machine)), user_registry(std::move(user)) {}

  ConfigStores Stores() {
    return {station,   station_memo, station_secret, user,
            user_memo, machine_key,  user_key,       seeded_key};
  }

  // The keys and the table come before the stores because members are initialised in this order
  // and the stores below are built from them.
  TZRRegistry machine_registry;
  TZRRegistry user_registry;
  TConfigModule table;

 private:
  // Always in the 64-bit view, even when machine_registry was found in the 32-bit one.
  TZRRegistry installation{machine_registry.At(RegistryRoot::Machine,
                                               R"(\SOFTWARE\Tolvane\PACS\Installation)", rv64Bit)};
  TableSettings station{table, ConfigUser::System, ConfigText::Short, installation};
  TableSettings station_memo{table, ConfigUser::System, ConfigText::Memo, installation};
  TableSettings station_secret{table, ConfigUser::System, ConfigText::Secret, installation};
  // Unlike the station stores, the user stores are built without the installation key.
  TableSettings user{table, ConfigUser::Current};
  TableSettings user_memo{table, ConfigUser::Current, ConfigText::Memo};
  RegistrySettings machine_key{machine_registry};
  RegistrySettings user_key{user_registry};
  SeededRegistrySettings seeded_key{user_registry};
};

}  // namespace station
