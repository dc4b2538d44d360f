#pragma once

#include <string_view>
#include <type_traits>
#include <variant>

#include "foundation/log_format.h"

namespace station {

// Writes one line into the station's log, on the calling thread. Never throws, and does nothing
// while no log file is open. Secrets and patient data don't belong into a message.
//   log_memory      ends the line with the memory that the process uses
//   execute_events  also hands the line to the listener of TZRSingletonLogger
void LogMsg(std::string_view message, bool log_memory = true, bool execute_events = true) noexcept;

using LogValue =
    std::variant<int, unsigned, long long, unsigned long long, double, std::string_view>;

template <typename T>
LogValue ToLogValue(const T& value) {
  if constexpr (std::is_convertible_v<const T&, std::string_view>) {
    return std::string_view(value);
  } else if constexpr (std::is_enum_v<T>) {
    return ToLogValue(static_cast<std::underlying_type_t<T>>(value));
  } else if constexpr (std::is_floating_point_v<T>) {
    return static_cast<double>(value);
  } else {
    static_assert(std::is_integral_v<T>, "A log line takes texts, numbers and enumerations");
    using Narrow = std::conditional_t<std::is_unsigned_v<T>, unsigned, int>;
    using Wide = std::conditional_t<std::is_unsigned_v<T>, unsigned long long, long long>;
    return static_cast<std::conditional_t<sizeof(T) <= sizeof(int), Narrow, Wide>>(value);
  }
}

// For formats that only the running program knows. One that doesn't fit its values is logged as it
// stands, behind "XXX/LogMsg:FormatInvalid/".
void LogMsgValues(std::string_view format, const LogValue* values, int count) noexcept;

// Formats as printf does and writes the result as LogMsg does. "%s" takes texts only, "%d" whole
// numbers of any size, "%x" gives upper-case digits.
template <typename... Values>
void LogMsgFmt(LogFormat<kLogConversion<Values>...> format, const Values&... values) noexcept {
  const LogValue list[] = {ToLogValue(values)..., 0};
  LogMsgValues(format, list, sizeof...(values));
}

}  // namespace station
