#include "host/channels/multipart_scan.h"

#include <algorithm>

#include "gmock/gmock.h"

namespace station {
namespace {

const std::string kBody =
    "--b x\r\n"  // not the delimiter, which is longer
    "ignored\r\n--b1\r\nA: 1\r\n\r\none\r\n--b12 is "
    "text\r\n--b1\r\n\r\ntwo\r\n--b1--\r\n\r\n--b1\r\n";

// "headers|content" of each part, read in pieces of `size` bytes.
std::vector<std::string> Parts(std::size_t size) {
  MultipartScan scan("b1");
  std::vector<std::string> parts;
  for (std::size_t at = 0; at < kBody.size(); at += size) {
    scan.Scan(std::as_bytes(std::span(kBody).subspan(at, std::min(size, kBody.size() - at))));
    if (!scan.HasWholePart()) continue;
    const auto& found = scan.Positions();
    for (std::size_t i = 0; i + 1 < found.size(); ++i) {
      const auto& part = found[i];
      const std::int64_t content = part.ContentHeaderEnd + 1;
      parts.push_back(kBody.substr(part.ContentHeaderStart, content - part.ContentHeaderStart) +
                      "|" + kBody.substr(content, found[i + 1].BoundaryStart - content));
    }
    scan.DropWholeParts();
  }
  EXPECT_EQ(scan.Positions().size(), 1u);
  EXPECT_EQ(scan.Positions().back().ContentHeaderStart, -1) << "closed";
  EXPECT_EQ(kBody[scan.Positions().back().BoundaryEnd], '\n');
  return parts;
}

TEST(MultipartScan, FindsPartsHoweverTheyArrive) {
  for (std::size_t size = 1; size <= kBody.size(); ++size) {
    EXPECT_THAT(Parts(size),
                ::testing::ElementsAre("A: 1\r\n\r\n|one\r\n--b12 is text", "\r\n|two"))
        << "in pieces of " << size;
  }
}

TEST(MultipartScan, TheContentTypeNamesTheBoundary) {
  EXPECT_EQ(MultipartBoundary("multipart/related; type=a; boundary=\"x y\""), "x y");
  EXPECT_EQ(MultipartBoundary("Multipart/mixed;boundary=x"), "x");
  EXPECT_EQ(MultipartBoundary("multipart/mixed"), "");
  EXPECT_EQ(MultipartBoundary("text/plain; boundary=x"), "");
}

}  // namespace
}  // namespace station
