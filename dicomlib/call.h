#pragma once

#include <type_traits>

#include "dcmtk/config/osconfig.h"
#include "dcmtk/ofstd/ofcond.h"
#include "dicomlib/c_locale.h"

namespace quennic {

// The class behind an opaque handle of the public headers.
template <class Handle>
struct Behind {
  using type = Handle;
};

template <class Handle>
auto& open(Handle& handle) {
  return reinterpret_cast<typename Behind<Handle>::type&>(handle);
}

// Frees what the caller owns; null is nothing to free.
template <class Handle>
void destroy(Handle* handle) noexcept {
  if (handle) delete &open(*handle);
}

// Writes the exception being handled to the log.
void log_exception() noexcept;

// Body of every flat function: a null handle or an exception gives `empty`; a DCMTK condition
// becomes true or false.
template <class R, class F, class... H>
R call(R empty, F&& body, H*... handles) noexcept {
  if ((... || !handles)) return empty;
  const CLocale locale;
  try {
    if constexpr (std::is_same_v<decltype(body(open(*handles)...)), OFCondition>)
      return body(open(*handles)...).good();
    else
      return body(open(*handles)...);
  } catch (...) {
    log_exception();
    return empty;
  }
}

}  // namespace quennic
