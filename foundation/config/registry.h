#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/config/setting.h"
#include "platform/exceptions.h"

namespace station {

class RegistryHive;
class RegistryStore;

class ERegistryException : public EStationError {
 public:
  using EStationError::EStationError;
};

enum class RegistryRoot { Machine, User };

// Keys of the machine that come from a 32-bit program lie apart, below "WOW6432Node".
enum TZRRegistryView { rv64Bit, rv32Bit };

// One key of the registry and its values. Values are stored in these forms: texts as texts;
// Booleans and 32-bit numbers as numbers of 4 bytes, 64-bit ones of 8; all else as bytes: doubles
// (days for dates), points and rectangles as 4-byte numbers in the order of their fields.
class TZRRegistry {
 public:
  TZRRegistry(std::shared_ptr<RegistryStore> store, RegistryRoot root, std::string_view path,
              TZRRegistryView view = rv32Bit);

  // The value as the kind of `like`, or none. Throws ERegistryException when it is stored in a
  // form of another kind.
  std::optional<SettingValue> Read(const std::string& name, const SettingValue& like) const;

  // Holds at once; throws std::system_error when it could not reach the file yet.
  void Write(const std::string& name, const SettingValue& value);
  // Reaches the file with the next write or Flush; for defaults in place of what Read gave.
  void WriteDefault(const std::string& name, const SettingValue& value);
  void Flush();

  bool KeyExists() const;
  std::vector<std::string> GetKeyNames() const;
  std::vector<std::string> GetValueNames() const;
  void DeleteValue(const std::string& name);
  // With all keys below it.
  void DeleteKey();

  // Another key of the same registry; a key below this one; the machine's key of this path.
  TZRRegistry At(RegistryRoot root, std::string_view path, TZRRegistryView view = rv32Bit) const;
  TZRRegistry SubKey(std::string_view name) const;
  TZRRegistry OfMachine(TZRRegistryView view) const;
  TZRRegistryView RegistryView() const { return view_; }

  // Changes when a value of the registry may have changed.
  std::uint64_t Version() const;

 private:
  std::shared_ptr<RegistryStore> store_;
  RegistryRoot root_;
  std::string path_;
  TZRRegistryView view_;
  std::string key_;     // From the root on, in this view.
  RegistryHive* hive_;  // Where the key lies.
};

}  // namespace station
