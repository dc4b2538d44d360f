#pragma once

#include <cstdint>
#include <memory>

namespace quennic {

class ByteSource;

// Inflates the rest of a source, with or without a zlib header: both are around. A stream that ends
// too early gives what it holds. A long result lies in a file without a name. Throws
// std::runtime_error when it is longer than a dataset can be or finds no room on the disk.
std::shared_ptr<const ByteSource> InflateRest(const ByteSource& source, std::uint64_t position);

}  // namespace quennic
