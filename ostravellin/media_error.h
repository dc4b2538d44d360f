#pragma once

#include <exception>
#include <string>

namespace ostravellin {

// What DCMGetMediaError tells this thread.
std::string& MediaError();

// Does the work of an exported function, out of which nothing is thrown. Whether it succeeded.
template <class Work>
bool Try(const Work& work) {
  try {
    work();
    return true;
  } catch (const std::exception& failure) {
    MediaError() = failure.what();
    return false;
  }
}

}  // namespace ostravellin
