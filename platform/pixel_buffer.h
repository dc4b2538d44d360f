#pragma once

#include <cstddef>
#include <memory>
#include <utility>
#include <vector>

namespace station {

// Leaves new elements as they are. Pixels are written right after, and zeroing a mammogram first
// takes longer than showing it.
template <class T>
struct UninitializedAllocator : std::allocator<T> {
  template <class U>
  struct rebind {
    using other = UninitializedAllocator<U>;
  };
  template <class U>
  void construct(U* place) {
    ::new (static_cast<void*>(place)) U;
  }
  template <class U, class... Args>
  void construct(U* place, Args&&... args) {
    ::new (static_cast<void*>(place)) U(std::forward<Args>(args)...);
  }
};

// Pixels of undefined content until somebody writes them.
using PixelBuffer = std::vector<std::byte, UninitializedAllocator<std::byte>>;

}  // namespace station
