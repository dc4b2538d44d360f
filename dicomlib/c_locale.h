#pragma once

#include <locale.h>

namespace quennic {

// Gives its thread the "C" locale as long as it lives. A host program may have set another for
// itself, whose decimal comma or Turkish "i" must not reach what is read, written or looked up.
class CLocale {
 public:
  CLocale() : before_(::uselocale(c_locale())) {}
  ~CLocale() { ::uselocale(before_); }
  CLocale(const CLocale&) = delete;
  CLocale& operator=(const CLocale&) = delete;

 private:
  static locale_t c_locale() {
    static const locale_t locale = ::newlocale(LC_ALL_MASK, "C", nullptr);
    return locale;
  }

  const locale_t before_;
};

}  // namespace quennic
