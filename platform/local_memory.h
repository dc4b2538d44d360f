#pragma once

#include <cstddef>
#include <span>
#include <utility>

namespace station {

// Blocks that pass between the service library and a front end, each owned by its receiver.
// A block knows its exact size: an answer must not grow by what an allocator rounds up to.
// AllocateLocal gives null when memory is short, never for a size of 0.
void* AllocateLocal(std::size_t size);
void FreeLocal(void* block);

// Size as asked for; 0 for null and for what AllocateLocal did not give.
std::size_t LocalBlockSize(const void* block);

// Bytes that grow at their end and leave as a local block without being copied. An answer is
// written into one.
class LocalBuffer {
 public:
  LocalBuffer() = default;
  LocalBuffer(LocalBuffer&& other) noexcept { swap(other); }
  LocalBuffer& operator=(LocalBuffer&& other) noexcept {
    swap(other);
    return *this;
  }
  ~LocalBuffer() { FreeLocal(block_); }

  // Appends `count` bytes of undefined content and returns the first, for the caller to fill.
  // Throws std::bad_alloc.
  std::byte* Extend(std::size_t count) {
    if (count > capacity_ - size_) Grow(count);
    std::byte* first = block_ + size_;
    size_ += count;
    return first;
  }
  void Append(std::span<const std::byte> bytes);

  // Keeps the first `size` bytes, and the memory for more.
  void Truncate(std::size_t size) { size_ = size < size_ ? size : size_; }

  std::byte* data() { return block_; }
  const std::byte* data() const { return block_; }
  std::size_t size() const { return size_; }

  // The bytes as a local block of exactly their size; the buffer is empty afterwards.
  // Throws std::bad_alloc.
  void* Release();

 private:
  void Grow(std::size_t count);
  void swap(LocalBuffer& other) noexcept {
    std::swap(block_, other.block_);
    std::swap(size_, other.size_);
    std::swap(capacity_, other.capacity_);
  }

  std::byte* block_ = nullptr;
  std::size_t size_ = 0;
  std::size_t capacity_ = 0;
};

}  // namespace station
