#pragma once

#include <functional>
#include <type_traits>

#include "dicomlib/call.h"
#include "dicomlib/pstate/image_references.h"

namespace quennic {

// Carries an operation out, or reads a member. Without an object the result is 0, false or null; an
// operation without a result always succeeds.
template <class Handle, class Operation, class... Arguments>
auto ask(Handle* handle, Operation operation, Arguments... arguments) {
  const auto apply = [&](auto& object) { return std::invoke(operation, object, arguments...); };
  using Result = decltype(apply(open(*handle)));
  if constexpr (std::is_void_v<Result>)
    return call(
        false, [&](auto& object) { return apply(object), true; }, handle);
  else if constexpr (std::is_same_v<Result, OFCondition>)
    return call(false, apply, handle);
  else
    return call(Result{}, apply, handle);
}

// Asks for a change that is meant for a frame, an image or all of them; a number for none of these
// is refused.
template <class Handle, class Change>
auto change(Handle* handle, std::int32_t applicability, Change change) {
  const auto apply = [&](auto& object) {
    return std::invoke(change, object, static_cast<Applicability>(applicability));
  };
  using Result = decltype(ask(handle, apply));
  return applicability >= 0 && applicability <= 2 ? ask(handle, apply) : Result{};
}

}  // namespace quennic
