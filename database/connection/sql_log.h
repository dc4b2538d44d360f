#pragma once

namespace station {

// As long as it lives, SQL of this thread is logged without the values that its text holds: for
// texts that somebody else has put together.
class SqlLogWithoutValues {
 public:
  SqlLogWithoutValues();
  ~SqlLogWithoutValues();
  SqlLogWithoutValues(const SqlLogWithoutValues&) = delete;
  SqlLogWithoutValues& operator=(const SqlLogWithoutValues&) = delete;

  // Whether there is one.
  static bool IsOn();
};

}  // namespace station
