#pragma once

#include <stdlib.h>
#include <time.h>

#include <optional>
#include <string>

namespace station {

// The station's time zone as long as this lives.
class TimeZone {
 public:
  explicit TimeZone(const char* name) {
    if (const char* zone = getenv("TZ")) old_ = zone;
    setenv("TZ", name, 1);
    tzset();
  }
  ~TimeZone() {
    old_ ? setenv("TZ", old_->c_str(), 1) : unsetenv("TZ");
    tzset();
  }

 private:
  std::optional<std::string> old_;
};

// The time zone of a station and its database. A Firebird server keeps its own, so then the station
// stays there, too.
class TimeZoneOfBoth {
 public:
  explicit TimeZoneOfBoth(const char* name) {
    if (!getenv("STATION_TEST_SERVER")) zone_.emplace(name);
  }

 private:
  std::optional<TimeZone> zone_;
};

}  // namespace station
