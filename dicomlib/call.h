#pragma once

#include <type_traits>

#include "dcmtk/config/osconfig.h"
#include "dcmtk/ofstd/ofcond.h"

namespace quennic {

// Writes the exception being handled to the log.
void log_exception() noexcept;

// Body of every flat function: a null handle or an exception gives `empty`; a DCMTK condition
// becomes true or false.
template <class R, class F, class... H>
R call(R empty, F&& body, H*... handles) noexcept {
  if ((... || !handles)) return empty;
  try {
    auto result = body(*handles...);
    if constexpr (std::is_same_v<decltype(result), OFCondition>)
      return result.good();
    else
      return result;
  } catch (...) {
    log_exception();
    return empty;
  }
}

}  // namespace quennic
