#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace quennic {

// Pixels of one bit. DICOM lets them follow each other without regard to rows and frames, the first
// one in the lowest bit; a bitmap begins every row with a new byte.

// Copies rows out of such a run of bits, beginning with `first_bit`, into rows of whole bytes. Rows
// that the run does not hold become zero.
void AlignRows(std::span<const std::uint8_t> run, std::size_t first_bit, std::size_t rows,
               std::size_t columns, std::uint8_t* output);

// Puts the first `count` bits into such a run, which holds zeros from `first_bit` on.
void AppendBits(std::span<const std::uint8_t> bits, std::size_t count, std::size_t first_bit,
                std::span<std::uint8_t> run);

// Exchanges the lowest and the highest bit of each byte, and so on inwards.
void ReverseBits(std::span<std::uint8_t> bytes);

}  // namespace quennic
