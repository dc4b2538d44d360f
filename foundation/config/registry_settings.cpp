#include "foundation/config/registry_settings.h"

#include <exception>

#include "foundation/log.h"

namespace station {

namespace {

// Runs one access to the registry. What goes wrong is logged, and answered with `otherwise`.
template <class Result, class Access>
Result Guarded(const char* operation, const std::string& item, Result otherwise, Access access) {
  try {
    return access();
  } catch (const std::exception& e) {
    LogMsgFmt("TZRRegistry.%s Name=%s, Exception=%s", operation, item, e.what());
    return otherwise;
  }
}

bool IsEmptyText(const SettingValue& value) {
  const auto* text = std::get_if<std::string>(&value);
  return text && text->empty();
}

}  // namespace

SettingValue RegistrySettings::Read(const std::string& item, const SettingValue& fallback,
                                    const SettingBounds& bounds) {
  return Guarded("Read", item, fallback, [&] {
    if (const auto value = key_.Read(item, fallback); value && bounds.Admit(*value)) return *value;
    key_.WriteDefault(item, fallback);
    return fallback;
  });
}

void RegistrySettings::Write(const std::string& item, const SettingValue& value) {
  Guarded("Write", item, false, [&] {
    key_.Write(item, value);
    return true;
  });
}

bool RegistrySettings::Exists(const std::string& item, const SettingValue& like) {
  return Guarded("Exists", item, false, [&] { return key_.Read(item, like).has_value(); });
}

SettingValue SeededRegistrySettings::Read(const std::string& item, const SettingValue& fallback,
                                          const SettingBounds& bounds) {
  return Guarded("Read", item, fallback, [&] {
    auto value = key_.Read(item, fallback);
    // An empty text of the user's own stands for the default, but stays.
    if (value && IsEmptyText(*value)) return fallback;
    if (value && bounds.Admit(*value)) return *value;
    if (!value) value = ReadMachine(item, fallback);
    if (!value || IsEmptyText(*value) || !bounds.Admit(*value)) value = fallback;
    key_.WriteDefault(item, *value);
    return *value;
  });
}

bool SeededRegistrySettings::Exists(const std::string& item, const SettingValue& like) {
  return RegistrySettings::Exists(item, like) ||
         Guarded("Exists", item, false, [&] { return ReadMachine(item, like).has_value(); });
}

std::optional<SettingValue> SeededRegistrySettings::ReadMachine(const std::string& item,
                                                                const SettingValue& like) {
  const TZRRegistryView view = key_.RegistryView();
  const auto value = key_.OfMachine(view).Read(item, like);
  return value ? value : key_.OfMachine(view == rv64Bit ? rv32Bit : rv64Bit).Read(item, like);
}

}  // namespace station
