#include "services/base/form_text.h"

#include <boost/algorithm/string/replace.hpp>
#include <filesystem>
#include <fstream>
#include <iterator>

#include "foundation/config/system_settings.h"
#include "foundation/encoding.h"
#include "foundation/text.h"
#include "host/config_viewer.h"
#include "platform/unicode.h"

namespace station {
namespace {

std::string DecodeUtf16(std::string_view bytes, bool high_byte_first) {
  std::u16string units;
  for (std::size_t i = 0; i + 1 < bytes.size(); i += 2) {
    const auto first = static_cast<unsigned char>(bytes[i]);
    const auto second = static_cast<unsigned char>(bytes[i + 1]);
    units += static_cast<char16_t>(high_byte_first ? first << 8 | second : second << 8 | first);
  }
  return Utf16ToUtf8(units);
}

std::string Decode(std::string_view bytes) {
  const bool high_byte_first = bytes.starts_with("\xFE\xFF");
  if (high_byte_first || bytes.starts_with("\xFF\xFE")) {
    return DecodeUtf16(bytes.substr(2), high_byte_first);
  }
  return UTF8BytesToString(AsBytes(bytes));
}

}  // namespace

std::string FormText(const std::string& name) {
  const std::string folder = ViewerConfiguration().System().FormConfigDirectory.GetValue();
  const bool is_bare = name.find_first_of("/\\:") == name.npos && name != "..";
  if (folder.empty() || name.empty() || !is_bare) return {};
  const std::filesystem::path path = std::filesystem::path(folder) / name;
  std::error_code unreadable;
  if (!std::filesystem::is_regular_file(path, unreadable)) return {};

  std::ifstream file(path, std::ios::binary);
  std::string text = Decode(std::string(std::istreambuf_iterator<char>(file), {}));
  boost::replace_all(text, "\r\n", "\n");
  if (!text.empty() && !text.ends_with('\n')) text += '\n';
  boost::replace_all(text, "\n", "\r\n");
  return text;
}

}  // namespace station
