#include "host/channels/multipart_scan.h"

#include <algorithm>

#include <boost/algorithm/string/predicate.hpp>

namespace station {

void MultipartScan::Scan(std::span<const std::byte> bytes) {
  if (looking_ == Looking::ForNothing) return;
  pending_.append(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  while (Step()) {
  }
}

void MultipartScan::DropWholeParts() {
  if (HasWholePart()) positions_.erase(positions_.begin(), positions_.end() - 1);
}

// False when more bytes are needed.
bool MultipartScan::Step() {
  switch (looking_) {
    case Looking::ForFirstDelimiter:
    case Looking::ForDelimiter:
      return FindDelimiter();
    case Looking::ForHeaderEnd:
      return FindHeaderEnd();
    case Looking::ForNothing:
      pending_.clear();
  }
  return false;
}

bool MultipartScan::FindDelimiter() {
  const std::string line_end = "\r\n";
  const bool is_first = looking_ == Looking::ForFirstDelimiter;
  const std::size_t found = is_first && offset_ == 0 && pending_.starts_with(delimiter_)
                                ? 0
                                : pending_.find(line_end + delimiter_);
  if (found == pending_.npos) {
    // It may have begun. The beginning of the body must stay until it is long enough to tell.
    const std::size_t kept = delimiter_.size() + line_end.size();
    if (pending_.size() > kept) Forget(pending_.size() - kept);
    return false;
  }
  const std::size_t text = pending_.find(delimiter_, found);
  const std::size_t after = text + delimiter_.size();
  if (pending_.size() < after + 2) return false;

  TMultipartPosition position;
  position.BoundaryStart = offset_ + static_cast<std::int64_t>(is_first ? text : found);
  if (pending_.compare(after, 2, "--") == 0) {
    position.BoundaryEnd = offset_ + static_cast<std::int64_t>(after) + 3;
    position.ContentHeaderStart = position.ContentHeaderEnd = -1;
    positions_.push_back(position);
    looking_ = Looking::ForNothing;
    return true;
  }
  if (std::string_view("\r \t").find(pending_[after]) == std::string_view::npos) {
    Forget(after);  // a longer word that begins like the delimiter
    return true;
  }
  const std::size_t end = pending_.find(line_end, after);
  if (end == pending_.npos) return false;
  position.BoundaryEnd = offset_ + static_cast<std::int64_t>(end) + 1;
  position.ContentHeaderStart = position.BoundaryEnd + 1;
  positions_.push_back(position);
  looking_ = Looking::ForHeaderEnd;
  Forget(end);  // without headers the empty line comes at once
  return true;
}

bool MultipartScan::FindHeaderEnd() {
  const std::size_t found = pending_.find("\r\n\r\n");
  if (found == pending_.npos) {
    if (pending_.size() > 3) Forget(pending_.size() - 3);
    return false;
  }
  positions_.back().ContentHeaderEnd = offset_ + static_cast<std::int64_t>(found) + 3;
  looking_ = Looking::ForDelimiter;
  Forget(found + 2);  // an empty part has its delimiter there
  return true;
}

void MultipartScan::Forget(std::size_t count) {
  pending_.erase(0, count);
  offset_ += static_cast<std::int64_t>(count);
}

std::string MultipartBoundary(std::string_view content_type) {
  constexpr std::string_view kName = "boundary=";
  if (!boost::istarts_with(content_type, "multipart/")) return {};
  while (!content_type.empty()) {
    std::string_view item = content_type.substr(0, content_type.find(';'));
    content_type.remove_prefix(std::min(item.size() + 1, content_type.size()));
    item.remove_prefix(std::min(item.find_first_not_of(' '), item.size()));
    if (!boost::istarts_with(item, kName)) continue;
    std::string boundary(item.substr(kName.size()));
    std::erase(boundary, '"');
    return boundary;
  }
  return {};
}

}  // namespace station
