#include "services/images/frame_store.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cassert>

#include <fmt/format.h>

namespace station {
namespace {

std::string Key(const std::string& version, int frame) {
  return version + '/' + std::to_string(frame);
}

// A tenth of the memory, for a machine that does more than show images.
std::size_t DefaultCapacity() {
  const std::size_t memory = std::size_t(::sysconf(_SC_PHYS_PAGES)) * ::sysconf(_SC_PAGESIZE);
  return std::max<std::size_t>(memory / 10, 256u << 20);
}

}  // namespace

std::string FileVersion(const std::filesystem::path& file) {
  struct stat s {};
  if (::stat(file.c_str(), &s) != 0) return {};
  return fmt::format("{}/{}/{}/{}.{}", s.st_dev, s.st_ino, s.st_size, s.st_mtim.tv_sec,
                     s.st_mtim.tv_nsec);
}

std::shared_ptr<const ImageFrame> FrameStore::Get(const std::string& version, int frame,
                                                  const Read& read) {
  if (version.empty()) return read();
  const std::string key = Key(version, frame);
  {
    const MutexLock lock(mutex_);
    if (const auto found = index_.find(key); found != index_.end()) {
      entries_.splice(entries_.begin(), entries_, found->second);
      return found->second->frame;
    }
  }
  // Two threads may decode the same frame at the same time; one result stays.
  std::shared_ptr<const ImageFrame> decoded = read();
  const MutexLock lock(mutex_);
  if (!index_.contains(key)) {
    entries_.push_front({key, decoded});
    index_[key] = entries_.begin();
    size_ += decoded->Pixels.size();
    DropOldest();
  }
  return decoded;
}

bool FrameStore::Has(const std::string& version, int frame) {
  const std::string key = Key(version, frame);
  const MutexLock lock(mutex_);
  return index_.contains(key);
}

void FrameStore::DropOldest() {
  while (size_ > capacity_ && !entries_.empty()) {
    assert(size_ >= entries_.back().frame->Pixels.size() && index_.size() == entries_.size());
    size_ -= entries_.back().frame->Pixels.size();
    index_.erase(entries_.back().key);
    entries_.pop_back();
  }
}

void FrameStore::Clear() {
  const MutexLock lock(mutex_);
  entries_.clear();
  index_.clear();
  size_ = 0;
}

FrameStore& GlobalFrameStore() {
  static FrameStore store(DefaultCapacity());
  return store;
}

}  // namespace station
