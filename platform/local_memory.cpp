#include "platform/local_memory.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <new>

namespace station {
namespace {

// Stands before every block, and keeps it aligned for any type.
struct alignas(std::max_align_t) BlockHeader {
  std::size_t size;
  std::uint64_t mark;
};

constexpr std::uint64_t kAllocated = 0x6b636f6c42616353;

BlockHeader* HeaderOf(const void* block) {
  return static_cast<BlockHeader*>(const_cast<void*>(block)) - 1;
}

// Gives `block`, which may be null, a new size.
void* Reallocate(void* block, std::size_t size) {
  if (size > SIZE_MAX - sizeof(BlockHeader)) return nullptr;
  void* memory = std::realloc(block ? HeaderOf(block) : nullptr, sizeof(BlockHeader) + size);
  if (!memory) return nullptr;
  auto* header = new (memory) BlockHeader{size, kAllocated};
  return header + 1;
}

}  // namespace

void* AllocateLocal(std::size_t size) {
  return Reallocate(nullptr, size);
}

void FreeLocal(void* block) {
  if (!block) return;
  HeaderOf(block)->mark = 0;
  std::free(HeaderOf(block));
}

std::size_t LocalBlockSize(const void* block) {
  return block && HeaderOf(block)->mark == kAllocated ? HeaderOf(block)->size : 0;
}

void LocalBuffer::Append(std::span<const std::byte> bytes) {
  if (!bytes.empty()) std::memcpy(Extend(bytes.size()), bytes.data(), bytes.size());
}

void LocalBuffer::Grow(std::size_t count) {
  if (count > SIZE_MAX / 2 - size_) throw std::bad_alloc();
  const std::size_t capacity = std::max({size_ + count, capacity_ * 2, std::size_t{256}});
  void* block = Reallocate(block_, capacity);
  if (!block) throw std::bad_alloc();
  block_ = static_cast<std::byte*>(block);
  capacity_ = capacity;
}

void* LocalBuffer::Release() {
  void* block = Reallocate(block_, size_);
  if (!block) throw std::bad_alloc();
  block_ = nullptr;
  size_ = capacity_ = 0;
  return block;
}

}  // namespace station
