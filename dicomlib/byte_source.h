#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "dcmtk/config/osconfig.h"
#include "dcmtk/dcmdata/dcistrma.h"

class DcmElement;

namespace quennic {

// Bytes that stay where they are until they are asked for: a file, which is kept open and so
// remains readable when it is replaced or deleted, or a block of memory. Any thread may read.
class ByteSource {
 public:
  virtual ~ByteSource() = default;
  virtual std::uint64_t size() const = 0;

  // Copies up to `length` bytes from `position` on; returns how many there were.
  virtual std::size_t read(std::uint64_t position, void* target, std::size_t length) const = 0;

  // Tells one state of a file, or one block of memory, from all others.
  using Identity = std::array<std::uint64_t, 3>;
  virtual Identity identity() const = 0;

  // Throws std::system_error with the path when the file cannot be opened.
  static std::shared_ptr<const ByteSource> open_file(const std::string& path);
  static std::shared_ptr<const ByteSource> of_file(int descriptor);  // which it closes
  static std::shared_ptr<const ByteSource> of(std::vector<std::uint8_t> bytes);
};

// Where the value of an element lies that was left in its source.
struct StoredValue {
  const ByteSource* source = nullptr;  // null for a value in memory
  std::uint64_t position = 0;

  static StoredValue of(const DcmElement& element);

  // Bytes that the source holds from the value's position on.
  std::uint64_t available() const { return source->size() - position; }
};

// Lets DCMTK read from a source. Values longer than its limit stay there; each keeps the source
// alive. Deflated datasets are inflated first, and what comes out then is their source.
class SourceStream final : public DcmInputStream {
 public:
  explicit SourceStream(std::shared_ptr<const ByteSource> source, std::uint64_t start = 0);

  OFBool good() const override { return status_.good(); }
  OFCondition status() const override;
  OFBool eos() override { return position_ >= source_->size(); }
  offile_off_t avail() override { return static_cast<offile_off_t>(source_->size() - position_); }
  offile_off_t read(void* target, offile_off_t length) override;
  offile_off_t skip(offile_off_t length) override;
  offile_off_t tell() const override { return static_cast<offile_off_t>(position_ - start_); }
  void mark() override { mark_ = position_; }
  void putback() override { position_ = mark_; }
  OFCondition installCompressionFilter(E_StreamCompression filter) override;
  DcmInputStreamFactory* newFactory() const override;

 private:
  std::shared_ptr<const ByteSource> source_;
  std::uint64_t start_;  // where tell() counts from
  std::uint64_t position_;
  std::uint64_t mark_;
  OFCondition status_;
  const char* stack_;         // where the call stack stood when reading began
  std::vector<char> buffer_;  // for the small pieces of which headers consist
  std::uint64_t buffer_position_ = 0;
  std::size_t buffered_ = 0;
};

}  // namespace quennic
