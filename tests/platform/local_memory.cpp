/*
 * Checks that a local block reports exactly the size asked for, and that a buffer hands over what
 * was appended as such a block, which the caller then frees.
 */
#include "platform/local_memory.h"

#include <cstdint>
#include <string>

#include "gtest/gtest.h"

namespace station {
namespace {

TEST(LocalMemory, BlocksKnowTheirExactSize) {
  for (std::size_t size : {0, 1, 24, 25, 200000}) {
    void* block = AllocateLocal(size);
    ASSERT_NE(block, nullptr) << size;
    EXPECT_EQ(LocalBlockSize(block), size);
    FreeLocal(block);
  }
  // Null and the tiny address 16 both count as no block, with size 0, and freeing them must do
  // nothing.
  for (const std::uintptr_t address : {0, 16}) {
    void* const no_block = reinterpret_cast<void*>(address);
    EXPECT_EQ(LocalBlockSize(no_block), 0u);
    FreeLocal(no_block);
  }
  // Adding more than three bytes to this size would wrap around to a tiny request.
  EXPECT_EQ(AllocateLocal(SIZE_MAX - 3), nullptr);
}

TEST(LocalMemory, BufferLeavesAsBlockOfWhatWasWritten) {
  LocalBuffer buffer;
  std::string expected;
  for (int i = 0; i < 1000; ++i) {
    const std::string text = std::to_string(i);
    buffer.Append(std::as_bytes(std::span(text)));
    expected += text;
  }
  void* block = buffer.Release();
  EXPECT_EQ(std::string(static_cast<char*>(block), LocalBlockSize(block)), expected);
  FreeLocal(block);

  // Release leaves the buffer empty, so a second one yields size 0.
  void* empty = buffer.Release();
  EXPECT_EQ(LocalBlockSize(empty), 0u);
  FreeLocal(empty);
}

}  // namespace
}  // namespace station
