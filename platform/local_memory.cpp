#include "platform/local_memory.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <new>

#include "platform/handed_out.h"

namespace station {
namespace {

// Stands before every block, and keeps it aligned for any type.
struct alignas(std::max_align_t) BlockHeader {
  std::size_t size;
};

BlockHeader* HeaderOf(const void* block) {
  return static_cast<BlockHeader*>(const_cast<void*>(block)) - 1;
}

HandedOut& Blocks() {
  static HandedOut& blocks = *new HandedOut;  // front ends free blocks until the very end
  return blocks;
}

// Gives `block`, which may be null, a new size.
void* Reallocate(void* block, std::size_t size) {
  if (size > SIZE_MAX - sizeof(BlockHeader)) return nullptr;
  // First, as another thread may get the same address next.
  if (block) Blocks().Remove(block);
  void* memory = std::realloc(block ? HeaderOf(block) : nullptr, sizeof(BlockHeader) + size);
  if (memory) block = new (memory) BlockHeader{size} + 1;
  if (block) Blocks().Add(block);
  return memory ? block : nullptr;
}

}  // namespace

void* AllocateLocal(std::size_t size) {
  return Reallocate(nullptr, size);
}

// Front ends free twice, or what is another's: that must not bring the station down.
void FreeLocal(void* block) {
  if (block && Blocks().Remove(block)) std::free(HeaderOf(block));
}

std::size_t LocalBlockSize(const void* block) {
  return block && Blocks().Has(block) ? HeaderOf(block)->size : 0;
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
