#pragma once

#include <exception>
#include <string>

namespace station {

// For exceptions whose users have to read a value that has no business in the log, where what()
// ends up.
class HasFullMessage {
 public:
  virtual std::string FullMessage() const = 0;

 protected:
  ~HasFullMessage() = default;
};

// What to tell a user of an exception.
inline std::string FullMessage(const std::exception& exception) {
  const auto* fuller = dynamic_cast<const HasFullMessage*>(&exception);
  return fuller ? fuller->FullMessage() : exception.what();
}

}  // namespace station
