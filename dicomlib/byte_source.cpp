#include "dicomlib/byte_source.h"

#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <system_error>

#include "dcmtk/dcmdata/dcelem.h"
#include "dcmtk/dcmdata/dcerror.h"
#include "dicomlib/inflate.h"

namespace quennic {
namespace {

constexpr std::size_t kWindow = 16 * 1024;

// Nested sequences are read by recursion, so a crafted file could exhaust the call stack. This is
// enough for some hundred levels.
constexpr std::ptrdiff_t kMostStack = 512 * 1024;

class FileSource final : public ByteSource {
 public:
  explicit FileSource(const std::string& path) : FileSource(open_readable(path), path) {}
  FileSource(int descriptor, const std::string& name) : descriptor_(descriptor) {
    struct stat status {};
    const int failure = descriptor_ < 0 || ::fstat(descriptor_, &status) != 0 ? errno
                        : !S_ISREG(status.st_mode)                            ? EINVAL
                                                                              : 0;
    if (failure) {
      if (descriptor_ >= 0) ::close(descriptor_);
      throw std::system_error(failure, std::generic_category(), name);
    }
    size_ = static_cast<std::uint64_t>(status.st_size);
  }
  ~FileSource() override { ::close(descriptor_); }
  FileSource(const FileSource&) = delete;
  FileSource& operator=(const FileSource&) = delete;

  std::uint64_t size() const override { return size_; }

  std::size_t read(std::uint64_t position, void* target, std::size_t length) const override {
    std::size_t done = 0;
    while (done < length) {
      const ssize_t count = ::pread(descriptor_, static_cast<char*>(target) + done, length - done,
                                    static_cast<off_t>(position + done));
      if (count < 0 && errno == EINTR) continue;
      // A scratched disc, say. What is missing would look like the end of the file.
      if (count < 0) throw std::system_error(errno, std::generic_category(), "cannot read a file");
      if (count == 0) break;
      done += static_cast<std::size_t>(count);
    }
    return done;
  }

  Identity identity() const override {
    struct stat status {};
    ::fstat(descriptor_, &status);
    constexpr std::uint64_t kSecond = 1'000'000'000;  // in ns
    return {status.st_dev, status.st_ino,
            status.st_mtim.tv_sec * kSecond + static_cast<std::uint64_t>(status.st_mtim.tv_nsec)};
  }

 private:
  // Every object that is open keeps its file open: the usual limit of 1024 files is soon reached.
  static int open_readable(const std::string& path) {
    const int descriptor = ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (descriptor >= 0 || errno != EMFILE) return descriptor;
    rlimit limit{};
    if (::getrlimit(RLIMIT_NOFILE, &limit) != 0 || limit.rlim_cur >= limit.rlim_max) {
      errno = EMFILE;
      return -1;
    }
    limit.rlim_cur = limit.rlim_max;
    ::setrlimit(RLIMIT_NOFILE, &limit);
    return ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
  }

  int descriptor_;
  std::uint64_t size_ = 0;
};

class MemorySource final : public ByteSource {
 public:
  explicit MemorySource(std::vector<std::uint8_t> bytes) : bytes_(std::move(bytes)) {}
  std::uint64_t size() const override { return bytes_.size(); }
  std::size_t read(std::uint64_t position, void* target, std::size_t length) const override {
    if (position >= bytes_.size()) return 0;
    const std::size_t count = std::min<std::size_t>(length, bytes_.size() - position);
    std::memcpy(target, bytes_.data() + position, count);
    return count;
  }
  Identity identity() const override { return {0, 0, number_}; }

 private:
  static inline std::atomic<std::uint64_t> blocks_ = 0;

  std::vector<std::uint8_t> bytes_;
  const std::uint64_t number_ = ++blocks_;
};

class SourceFactory final : public DcmInputStreamFactory {
 public:
  SourceFactory(std::shared_ptr<const ByteSource> source, std::uint64_t position)
      : source_(std::move(source)), position_(position) {}
  DcmInputStream* create() const override { return new SourceStream(source_, position_); }
  DcmInputStreamFactory* clone() const override { return new SourceFactory(*this); }
  DcmInputStreamFactoryType ident() const override { return DFT_DcmInputFileStreamFactory; }
  StoredValue value() const { return {source_.get(), position_}; }

 private:
  std::shared_ptr<const ByteSource> source_;
  std::uint64_t position_;
};

OFCondition failure(const char* text) {
  return OFCondition(OFM_dcmdata, 0x7001, OF_error, text);
}

const char* stack_position() {
  return static_cast<const char*>(__builtin_frame_address(0));
}

}  // namespace

std::shared_ptr<const ByteSource> ByteSource::open_file(const std::string& path) {
  return std::make_shared<FileSource>(path);
}

std::shared_ptr<const ByteSource> ByteSource::of_file(int descriptor) {
  return std::make_shared<FileSource>(descriptor, "an open file");
}

std::shared_ptr<const ByteSource> ByteSource::of(std::vector<std::uint8_t> bytes) {
  return std::make_shared<MemorySource>(std::move(bytes));
}

StoredValue StoredValue::of(const DcmElement& element) {
  const auto* factory = dynamic_cast<const SourceFactory*>(element.getInputStream());
  return factory ? factory->value() : StoredValue{};
}

SourceStream::SourceStream(std::shared_ptr<const ByteSource> source, std::uint64_t start)
    : DcmInputStream(nullptr),  // all that would use a producer is overridden
      source_(std::move(source)),
      start_(start),
      position_(start),
      mark_(start),
      status_(EC_Normal),
      stack_(stack_position()) {}

OFCondition SourceStream::status() const {
  if (stack_ - stack_position() > kMostStack) return failure("Sequences are nested too deeply");
  return status_;
}

offile_off_t SourceStream::read(void* target, offile_off_t length) {
  const auto wanted = static_cast<std::size_t>(std::max<offile_off_t>(length, 0));
  std::size_t count = 0;
  if (wanted > kWindow / 4) {
    count = source_->read(position_, target, wanted);
  } else {
    if (position_ < buffer_position_ || position_ + wanted > buffer_position_ + buffered_) {
      buffer_.resize(kWindow);
      buffer_position_ = position_;
      buffered_ = source_->read(position_, buffer_.data(), kWindow);
    }
    const std::size_t offset = position_ - buffer_position_;
    count = std::min(wanted, buffered_ - offset);
    std::memcpy(target, buffer_.data() + offset, count);
  }
  position_ += count;
  return static_cast<offile_off_t>(count);
}

offile_off_t SourceStream::skip(offile_off_t length) {
  const offile_off_t count = std::min(length, avail());
  position_ += static_cast<std::uint64_t>(count);
  return count;
}

OFCondition SourceStream::installCompressionFilter(E_StreamCompression filter) {
  if (filter != ESC_zlib) return EC_UnsupportedEncoding;
  try {
    source_ = InflateRest(*source_, position_);
  } catch (const std::exception& error) {
    return status_ = failure(error.what());
  }
  start_ = position_ = mark_ = 0;
  buffered_ = 0;
  buffer_position_ = 0;
  return EC_Normal;
}

DcmInputStreamFactory* SourceStream::newFactory() const {
  return new SourceFactory(source_, position_);
}

}  // namespace quennic
