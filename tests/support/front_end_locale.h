#pragma once

#include <clocale>
#include <cstdlib>
#include <string>

#include "tests/support/temp_folder.h"

namespace station {

// The locale that a front end sets for the whole process, such as "de_DE". It is compiled on the
// spot, since machines have their own at most.
class FrontEndLocale {
 public:
  explicit FrontEndLocale(std::string name) {
    const std::string compiled = name + ".UTF-8";
    const std::string command =
        "localedef -i " + name + " -f UTF-8 " + (folder_ / compiled).string() + " >/dev/null 2>&1";
    is_set_ = std::system(command.c_str()) == 0 &&
              ::setenv("LOCPATH", folder_.Path().c_str(), 1) == 0 &&
              std::setlocale(LC_ALL, compiled.c_str());
  }
  ~FrontEndLocale() {
    std::setlocale(LC_ALL, "C");
    ::unsetenv("LOCPATH");
  }

  // False on machines without the sources of locales.
  bool IsSet() const { return is_set_; }

 private:
  const TempFolder folder_;
  bool is_set_;
};

}  // namespace station
