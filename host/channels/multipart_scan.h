#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace station {

// A delimiter between the parts of a multipart body, as byte offsets in the body.
struct TMultipartPosition {
  std::int64_t BoundaryStart = 0;  // the CR before its text; the text itself where the body begins
  std::int64_t BoundaryEnd = 0;    // the LF that ends its line
  // The headers of the part that follows, up to the LF of their empty line, which is 0 until it has
  // arrived. -1 behind the last part.
  std::int64_t ContentHeaderStart = 0;
  std::int64_t ContentHeaderEnd = 0;

  bool operator==(const TMultipartPosition&) const = default;
};

// Finds the parts of a multipart body as it arrives, in pieces of any size.
class MultipartScan {
 public:
  // Takes the boundary that the content type names.
  explicit MultipartScan(std::string_view boundary) : delimiter_("--" + std::string(boundary)) {}

  void Scan(std::span<const std::byte> bytes);

  // The delimiters found so far. Between the first two lies a complete part.
  const std::vector<TMultipartPosition>& Positions() const { return positions_; }
  bool HasWholePart() const { return positions_.size() > 1; }
  // The last delimiter opens the next part.
  void DropWholeParts();

 private:
  enum class Looking { ForFirstDelimiter, ForHeaderEnd, ForDelimiter, ForNothing };

  bool Step();
  bool FindDelimiter();
  bool FindHeaderEnd();
  void Forget(std::size_t count);

  const std::string delimiter_;
  std::vector<TMultipartPosition> positions_;
  Looking looking_ = Looking::ForFirstDelimiter;
  std::string pending_;      // bytes that may belong to what is looked for
  std::int64_t offset_ = 0;  // of them in the body
};

// The boundary of a content type such as `multipart/related; boundary="x"`; empty for others.
std::string MultipartBoundary(std::string_view content_type);

}  // namespace station
