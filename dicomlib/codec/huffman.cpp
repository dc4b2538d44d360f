#include "dicomlib/codec/huffman.h"

#include <algorithm>

#include "dicomlib/codec/frame_shape.h"

namespace quennic {

std::array<HuffmanCode::Word, 256> HuffmanCode::words() const {
  std::array<Word, 256> result{};
  std::uint32_t code = 0;
  std::size_t next = 0;
  for (std::uint8_t length = 1; length <= 16; ++length, code <<= 1) {
    for (int i = 0; i < count[length]; ++i, ++code, ++next) {
      if (next >= symbols.size() || code >= (1u << length)) throw CodecError("Bogus DHT counts");
      result[symbols[next]] = {code, length};
    }
  }
  return result;
}

HuffmanCode optimal_huffman_code(std::span<const std::uint64_t> frequencies) {
  // One more symbol, which the code never uses, keeps the word of all ones free: padding at the end
  // of the data cannot be taken for a code.
  const std::size_t reserved = frequencies.size();
  std::vector<std::uint64_t> weight(frequencies.begin(), frequencies.end());
  weight.push_back(1);

  // Symbols that share a subtree carry the same number in `tree`; merging two trees moves all of
  // their symbols one level down.
  std::vector<std::size_t> tree(weight.size());
  for (std::size_t i = 0; i < tree.size(); ++i) tree[i] = i;
  std::vector<int> depth(weight.size());
  const auto lightest = [&](std::size_t other) {
    std::size_t found = weight.size();
    for (std::size_t i = 0; i < weight.size(); ++i)
      if (i != other && weight[i] && (found == weight.size() || weight[i] <= weight[found]))
        found = i;
    return found;
  };
  for (;;) {
    const std::size_t a = lightest(weight.size());
    const std::size_t b = lightest(a);
    if (b == weight.size()) break;
    weight[a] += weight[b];
    weight[b] = 0;
    for (std::size_t i = 0; i < tree.size(); ++i) {
      if (tree[i] != a && tree[i] != b) continue;
      tree[i] = a;
      ++depth[i];
    }
  }

  std::vector<int> count(std::max<std::size_t>(weight.size(), 17) + 1);
  for (int d : depth) ++count[d];
  count[0] = 0;
  // Fold codes longer than 16 bits: a pair of leaves moves up, and a shorter leaf becomes the
  // parent of one of them.
  for (std::size_t length = count.size() - 1; length > 16; --length) {
    while (count[length] > 0) {
      std::size_t shorter = length - 2;
      while (count[shorter] == 0) --shorter;
      count[length] -= 2;
      ++count[length - 1];
      count[shorter + 1] += 2;
      --count[shorter];
    }
  }
  std::size_t longest = 16;
  while (count[longest] == 0) --longest;
  --count[longest];

  HuffmanCode result;
  for (int length = 1; length <= 16; ++length) result.count[length] = count[length];
  for (int d = 1; d <= static_cast<int>(weight.size()); ++d)
    for (std::size_t i = 0; i < reserved; ++i)
      if (depth[i] == d) result.symbols.push_back(static_cast<std::uint8_t>(i));
  return result;
}

}  // namespace quennic
