#include "foundation/config/table_settings.h"

#include <algorithm>
#include <charconv>
#include <exception>
#include <iterator>
#include <stdexcept>
#include <string_view>
#include <type_traits>

#include "foundation/convert_error.h"
#include "foundation/crypt.h"
#include "foundation/log.h"

namespace station {

namespace {

// These were stored as they are once, and some front ends write them so still.
constexpr std::string_view kOncePlain[] = {
    "NewCrop Pre-Production User Password", "NewCrop Production User Password",
    "QliqSOFT Messaging API Key", "Visage Integration Password"};

// Only our cipher puts its marker in front.
bool IsEnciphered(const std::string& text) {
  try {
    return TZRCrypt().GetFIPSCompliantDecryptedStr(text).starts_with(CurrentCryptSettings().marker);
  } catch (const std::exception&) {
    return false;
  }
}

std::string ReadSecret(const std::string& item, const std::string& stored) {
  const bool is_plain =
      std::ranges::find(kOncePlain, item) != std::end(kOncePlain) && !IsEnciphered(stored);
  return is_plain ? stored : TryDecryptStoredText(stored).value_or(stored);
}

TPoint ParsePoint(const std::string& text) {
  TPoint point;
  const char* const end = text.data() + text.size();
  const auto x = std::from_chars(text.data(), end, point.X);
  if (x.ec != std::errc{} || x.ptr == end || *x.ptr != ',') throw EConvertError("No point");
  const auto y = std::from_chars(x.ptr + 1, end, point.Y);
  if (y.ec != std::errc{} || y.ptr != end) throw EConvertError("No point");
  return point;
}

[[noreturn]] void RefuseKind() {
  throw std::logic_error("The CONFIG table has no column for this kind of setting");
}

}  // namespace

SettingValue TableSettings::Read(const std::string& item, const SettingValue& fallback,
                                 const SettingBounds& bounds) {
  try {
    auto value = Find(item, fallback);
    if (!value && installation_) value = installation_->Read(item, fallback);
    return value && bounds.Admit(*value) ? *value : fallback;
  } catch (const std::exception& e) {
    LogMsgFmt("TDBConfigObject.GetValue - %s: Exception %s", item, e.what());
    return fallback;
  }
}

// A row that has nothing in the column of this kind holds an empty text, 0 or false.
std::optional<SettingValue> TableSettings::Find(const std::string& item,
                                                const SettingValue& like) const {
  const auto row = table_.Find(user_, item);
  if (!row) return std::nullopt;
  // Other programs put a long text into the column for those, whatever the setting.
  const std::string text = row->StrValue.value_or(row->BlobString.value_or(""));
  return std::visit(
      [&]<class T>(const T&) -> std::optional<SettingValue> {
        if constexpr (std::is_same_v<T, std::string>) {
          if (text_ == ConfigText::Memo) return row->BlobString.value_or(text);
          if (text_ == ConfigText::Short) return text;
          if (text.empty()) return std::nullopt;
          return ReadSecret(item, text);
        } else if constexpr (std::is_same_v<T, std::int32_t>) {
          return row->IntValue.value_or(0);
        } else if constexpr (std::is_same_v<T, double>) {
          return row->FloatValue.value_or(0);
        } else if constexpr (std::is_same_v<T, bool>) {
          return row->BoolValue.value_or(false);
        } else if constexpr (std::is_same_v<T, TPoint>) {
          if (text.empty()) return std::nullopt;
          return ParsePoint(text);
        } else if constexpr (std::is_same_v<T, std::vector<std::uint8_t>>) {
          return row->BlobValue.value_or(T{});
        } else {
          RefuseKind();
        }
      },
      like);
}

std::int32_t TableSettings::ValueType(const SettingValue& value) const {
  constexpr int kText = 1, kInteger = 2, kDouble = 3, kBoolean = 4, kMemo = 5;
  if (std::holds_alternative<std::string>(value)) {
    return text_ == ConfigText::Memo ? kMemo : kText;
  }
  if (std::holds_alternative<TPoint>(value)) return kText;
  if (std::holds_alternative<std::int32_t>(value)) return kInteger;
  if (std::holds_alternative<double>(value)) return kDouble;
  return std::holds_alternative<bool>(value) ? kBoolean : 0;
}

void TableSettings::Write(const std::string& item, const SettingValue& value) {
  ConfigRow change;
  change.Item = item;
  if (const std::int32_t type = ValueType(value)) change.ValueType = type;
  std::visit(
      [&]<class T>(const T& held) {
        if constexpr (std::is_same_v<T, std::string>) {
          (text_ == ConfigText::Memo ? change.BlobString : change.StrValue) =
              text_ == ConfigText::Secret ? EncryptStoredText(held) : held;
        } else if constexpr (std::is_same_v<T, std::int32_t>) {
          change.IntValue = held;
        } else if constexpr (std::is_same_v<T, double>) {
          change.FloatValue = held;
        } else if constexpr (std::is_same_v<T, bool>) {
          change.BoolValue = held;
        } else if constexpr (std::is_same_v<T, TPoint>) {
          change.StrValue = std::to_string(held.X) + ',' + std::to_string(held.Y);
        } else if constexpr (std::is_same_v<T, std::vector<std::uint8_t>>) {
          change.BlobValue = held;
        } else {
          RefuseKind();
        }
      },
      value);
  table_.Change(user_, std::move(change));
}

bool TableSettings::Exists(const std::string& item, const SettingValue&) {
  return table_.Find(user_, item).has_value();
}

}  // namespace station
