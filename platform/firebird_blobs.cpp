/*
 * Keeps a chain of allowances for each thread: Spend charges the innermost one alone, its end
 * brings back the one around it, and without any, reading has no limit.
 */
#include "platform/firebird_blobs.h"

#include <stdexcept>
#include <utility>

namespace station {
namespace {

thread_local BlobAllowance* blob_allowance = nullptr;

}  // namespace

BlobAllowance::BlobAllowance(std::size_t bytes)
    : left_(bytes), outer_(std::exchange(blob_allowance, this)) {}

BlobAllowance::~BlobAllowance() {
  blob_allowance = outer_;
}

void BlobAllowance::Spend(std::size_t bytes) {
  if (!blob_allowance) return;
  if (bytes > blob_allowance->left_) throw std::runtime_error("The answer's texts are too long");
  blob_allowance->left_ -= bytes;
}

}  // namespace station
