#include "services/documents/html_page.h"

#include <algorithm>

#include "foundation/text.h"
#include "platform/unicode.h"
#include "services/base/rows.h"

namespace station {
namespace {

constexpr std::size_t kHead = 2000;

bool IsPage(const std::string& text) {
  const std::string head = ZRUpperCase(text.substr(0, kHead));
  return head.find("<HTML") != head.npos || head.find("<!DOCTYPE HTML") != head.npos;
}

// Other sets use other bytes for their letters, or none beyond ASCII.
bool HasLettersInUtf8(const std::string& text) {
  const bool is_ascii = std::ranges::all_of(text, [](char c) { return (c & 0x80) == 0; });
  return !is_ascii && Utf16ToUtf8(Utf8ToUtf16(text)) == text;
}

}  // namespace

Binary WholePage(const Binary& html) {
  std::string text(reinterpret_cast<const char*>(html.data()), html.size());
  if (text.find('\0') != text.npos) return html;  // UTF-16
  if (HasLettersInUtf8(text)) text = ForgetCharset(text);
  return ToBinary(IsPage(text) ? text : "<html><body>" + text + "</body></html>");
}

std::string ForgetCharset(std::string file) {
  if (file.starts_with("<?xml")) {
    const std::size_t end = file.find("?>");
    if (end != file.npos) file.erase(0, end + 2);
    if (!IsPage(file)) return file;
  }
  constexpr std::string_view kName = "charset";
  const auto end = file.begin() + std::min<std::ptrdiff_t>(std::ssize(file), kHead);
  const auto is_same = [](char a, char b) { return (a | 0x20) == b; };
  for (auto place = file.begin();
       (place = std::search(place, end, kName.begin(), kName.end(), is_same)) != end;) {
    *place = '-';
  }
  return file;
}

}  // namespace station
