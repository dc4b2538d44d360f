#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <list>
#include <memory>
#include <string>
#include <unordered_map>

#include "imaging/image_frame.h"
#include "platform/lock.h"

namespace station {

// Identifies a file and its version: a file that replaces another gets a new text. Empty for a file
// that doesn't exist.
std::string FileVersion(const std::filesystem::path& file);

// Recently decoded frames. Front ends ask for the same image again and again, in another window or
// size, and decoding takes longer than all the rest. Threads share the frames.
class FrameStore {
 public:
  explicit FrameStore(std::size_t capacity_in_bytes) : capacity_(capacity_in_bytes) {}

  // The frame of a file, from 0; `read` decodes it when the store doesn't have it. The file's
  // version is the one from before it was opened: if it was replaced since, nobody gets the old
  // frame for the new file. Frames without a version aren't kept.
  using Read = std::function<std::shared_ptr<const ImageFrame>()>;
  std::shared_ptr<const ImageFrame> Get(const std::string& version, int frame, const Read& read);

  // Whether the frame is there, to be had without decoding.
  bool Has(const std::string& version, int frame);

  void Clear();

 private:
  struct Entry {
    std::string key;
    std::shared_ptr<const ImageFrame> frame;
  };
  void DropOldest() REQUIRES(mutex_);

  const std::size_t capacity_;
  Mutex mutex_;
  std::size_t size_ GUARDED_BY(mutex_) = 0;
  std::list<Entry> entries_ GUARDED_BY(mutex_);  // the one used last first
  std::unordered_map<std::string, std::list<Entry>::iterator> index_ GUARDED_BY(mutex_);
};

// The station's own.
FrameStore& GlobalFrameStore();

}  // namespace station
