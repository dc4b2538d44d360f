#pragma once

#include <string>

#include "foundation/config/registry.h"
#include "foundation/config/setting.h"

namespace station {

// Settings below one key of the registry. What is missing or out of bounds is filled in with the
// default, so that the administrator finds every setting that was ever read.
class RegistrySettings : public SettingStore {
 public:
  explicit RegistrySettings(TZRRegistry key) : key_(std::move(key)) {}

  SettingValue Read(const std::string& item, const SettingValue& fallback,
                    const SettingBounds& bounds) override;
  void Write(const std::string& item, const SettingValue& value) override;
  bool Exists(const std::string& item, const SettingValue& like) override;
  std::uint64_t Version() override { return key_.Version(); }

 protected:
  TZRRegistry key_;
};

// Settings of the user that begin with the machine's values: the first time a user reads one, it
// is copied, and from then on the user's own counts.
class SeededRegistrySettings : public RegistrySettings {
 public:
  using RegistrySettings::RegistrySettings;

  SettingValue Read(const std::string& item, const SettingValue& fallback,
                    const SettingBounds& bounds) override;
  bool Exists(const std::string& item, const SettingValue& like) override;

 private:
  std::optional<SettingValue> ReadMachine(const std::string& item, const SettingValue& like);
};

}  // namespace station
