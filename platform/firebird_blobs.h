#pragma once

#include <cstddef>

namespace station {

// While it lives, its thread reads no more than these bytes of blobs. A query that somebody else
// has written may put together longer ones than there is memory.
class BlobAllowance {
 public:
  explicit BlobAllowance(std::size_t bytes);
  ~BlobAllowance();
  BlobAllowance(const BlobAllowance&) = delete;
  BlobAllowance& operator=(const BlobAllowance&) = delete;

  // Throws std::runtime_error when less is left.
  static void Spend(std::size_t bytes);

 private:
  std::size_t left_;
  BlobAllowance* const outer_;
};

}  // namespace station
