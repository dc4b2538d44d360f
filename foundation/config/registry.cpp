#include "foundation/config/registry.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <limits>
#include <type_traits>
#include <utility>

#include "foundation/log.h"
#include "foundation/text.h"
#include "platform/registry_store.h"

namespace station {

namespace {

static_assert(std::endian::native == std::endian::little,
              "Stored numbers have the lowest byte first");

template <class T>
std::optional<T> FromBytes(const RegistryValue& value, RegistryType type) {
  if (value.type != type || value.data.size() != sizeof(T)) return std::nullopt;
  T result;
  std::memcpy(&result, value.data.data(), sizeof result);
  return result;
}

template <class T>
RegistryValue ToBytes(RegistryType type, const T& value) {
  return {type, std::string(reinterpret_cast<const char*>(&value), sizeof value)};
}

bool IsText(const RegistryValue& value) {
  return value.type == RegistryType::Text || value.type == RegistryType::ExpandText ||
         value.type == RegistryType::Lines;
}

// Reads one kind of value from its stored form; nothing when the form is another's.
template <class T>
std::optional<T> Decode(const std::string& name, const RegistryValue& value) {
  if constexpr (std::is_same_v<T, std::string>) {
    return IsText(value) ? std::optional(value.data) : std::nullopt;
  } else if constexpr (std::is_same_v<T, std::vector<std::string>>) {
    if (value.type != RegistryType::Lines) return std::nullopt;
    std::vector<std::string> lines;
    for (std::string_view rest = value.data; !rest.empty();) {
      const std::string_view line = rest.substr(0, rest.find('\0'));
      lines.emplace_back(line);
      rest.remove_prefix(std::min(line.size() + 1, rest.size()));
    }
    return lines;
  } else if constexpr (std::is_same_v<T, std::vector<std::uint8_t>>) {
    if (IsText(value) || value.type == RegistryType::Integer) return std::nullopt;
    return T(value.data.begin(), value.data.end());
  } else if constexpr (std::is_same_v<T, std::int64_t>) {
    if (const auto number = FromBytes<std::uint32_t>(value, RegistryType::Integer)) return *number;
    return FromBytes<std::int64_t>(value, RegistryType::Int64);
  } else if constexpr (std::is_same_v<T, std::int32_t>) {
    const auto number = Decode<std::int64_t>(name, value);
    if (number && *number > std::numeric_limits<std::uint32_t>::max()) {
      LogMsgFmt("TZRCustomRegistry.ReadInteger - value of %s is > DWord range", name);
      return std::nullopt;
    }
    return number ? std::optional(static_cast<std::int32_t>(*number)) : std::nullopt;
  } else if constexpr (std::is_same_v<T, bool>) {
    const auto number = Decode<std::int32_t>(name, value);
    return number ? std::optional(*number != 0) : std::nullopt;
  } else {
    return FromBytes<T>(value, RegistryType::Binary);
  }
}

template <class T>
RegistryValue Encode(const T& value) {
  if constexpr (std::is_same_v<T, std::string>) {
    return {RegistryType::Text, value};
  } else if constexpr (std::is_same_v<T, std::vector<std::string>>) {
    // An empty line would end the list when it is read.
    RegistryValue lines{RegistryType::Lines, {}};
    for (const std::string& line : value) {
      if (!Trim(line).empty()) lines.data.append(line).push_back('\0');
    }
    return lines;
  } else if constexpr (std::is_same_v<T, std::vector<std::uint8_t>>) {
    return {RegistryType::Binary, std::string(value.begin(), value.end())};
  } else if constexpr (std::is_same_v<T, std::int64_t>) {
    return ToBytes(RegistryType::Int64, value);
  } else if constexpr (std::is_same_v<T, std::int32_t> || std::is_same_v<T, bool>) {
    return ToBytes(RegistryType::Integer, static_cast<std::int32_t>(value));
  } else {
    return ToBytes(RegistryType::Binary, value);
  }
}

RegistryValue Encode(const SettingValue& value) {
  return std::visit([](const auto& held) { return Encode(held); }, value);
}

std::string FullKey(RegistryRoot root, std::string_view path, TZRRegistryView view) {
  if (root == RegistryRoot::User) return "HKEY_CURRENT_USER\\" + std::string(path);
  constexpr std::string_view kSoftware = "SOFTWARE\\";
  std::string key = "HKEY_LOCAL_MACHINE\\" + std::string(path);
  if (view == rv32Bit && path.starts_with(kSoftware)) {
    key.insert(key.size() - path.size() + kSoftware.size(), "WOW6432Node\\");
  }
  return key;
}

}  // namespace

TZRRegistry::TZRRegistry(std::shared_ptr<RegistryStore> store, RegistryRoot root,
                         std::string_view path, TZRRegistryView view)
    : store_(std::move(store)),
      root_(root),
      path_(path.substr(path.starts_with('\\'))),
      view_(view),
      key_(FullKey(root, path_, view)),
      hive_(&store_->HiveOf(key_)) {}

std::optional<SettingValue> TZRRegistry::Read(const std::string& name,
                                              const SettingValue& like) const {
  const auto stored = hive_->Find(key_, name);
  if (!stored) return std::nullopt;
  return std::visit(
      [&]<class T>(const T&) -> SettingValue {
        auto value = Decode<T>(name, *stored);
        if (!value) throw ERegistryException("Invalid data type for '" + name + "'");
        return std::move(*value);
      },
      like);
}

void TZRRegistry::Write(const std::string& name, const SettingValue& value) {
  hive_->Set(key_, name, Encode(value));
}

void TZRRegistry::WriteDefault(const std::string& name, const SettingValue& value) {
  hive_->SetDefault(key_, name, Encode(value));
}

void TZRRegistry::Flush() {
  hive_->Flush();
}

bool TZRRegistry::KeyExists() const {
  return hive_->KeyExists(key_);
}

std::vector<std::string> TZRRegistry::GetKeyNames() const {
  return hive_->KeyNames(key_);
}

std::vector<std::string> TZRRegistry::GetValueNames() const {
  return hive_->ValueNames(key_);
}

void TZRRegistry::DeleteValue(const std::string& name) {
  hive_->DeleteValue(key_, name);
}

void TZRRegistry::DeleteKey() {
  hive_->DeleteKey(key_);
}

TZRRegistry TZRRegistry::At(RegistryRoot root, std::string_view path, TZRRegistryView view) const {
  return {store_, root, path, view};
}

TZRRegistry TZRRegistry::SubKey(std::string_view name) const {
  return At(root_, path_ + '\\' + std::string(name), view_);
}

TZRRegistry TZRRegistry::OfMachine(TZRRegistryView view) const {
  return At(RegistryRoot::Machine, path_, view);
}

std::uint64_t TZRRegistry::Version() const {
  return store_->Version();
}

}  // namespace station
