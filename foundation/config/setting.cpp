#include "foundation/config/setting.h"

namespace station {

bool SettingBounds::Admit(const SettingValue& value) const {
  return std::visit(
      [this]<class T>(const T& number) {
        if constexpr (std::is_arithmetic_v<T> && !std::is_same_v<T, bool>) {
          return number >= least && number <= most;
        } else {
          return true;
        }
      },
      value);
}

template class Setting<std::string>;
template class Setting<std::vector<std::string>>;
template class Setting<std::int32_t>;
template class Setting<std::int64_t>;
template class Setting<bool>;
template class Setting<double>;
template class Setting<TRect>;
template class Setting<TPoint>;
template class Setting<std::vector<std::uint8_t>>;

}  // namespace station
