#include "data/storage/fetched_files.h"

#include <algorithm>

#include "data/storage/atomic_file.h"
#include "foundation/files.h"

namespace station {

FetchedFiles::~FetchedFiles() {
  const MutexLock lock(mutex_);
  while (!copies_.empty()) Drop(copies_.begin());
}

bool FetchedFiles::Get(const std::string& name, const std::filesystem::path& path,
                       const Fetch& fetch) {
  MutexLock lock(mutex_);
  std::string known = LinkCopy(name, path);
  if (known.empty() && on_their_way_.contains(name)) {
    fetched_.wait(lock, [&]() REQUIRES(mutex_) { return !on_their_way_.contains(name); });
    known = LinkCopy(name, path);
  }
  const bool lets_wait = known.empty() && on_their_way_.insert(name).second;
  lock.unlock();

  std::optional<std::string> version;
  std::exception_ptr failure;
  try {
    version = fetch(known);
  } catch (...) {
    failure = std::current_exception();
  }

  lock.lock();
  if (!failure && version != known) {
    DropNamed(name);
    if (version) Keep(name, *version, path);
  }
  if (lets_wait) {
    on_their_way_.erase(name);
    fetched_.notify_all();
  }
  if (failure) std::rethrow_exception(failure);
  return version.has_value();
}

void FetchedFiles::Forget(const std::string& name) {
  const MutexLock lock(mutex_);
  DropNamed(name);
}

std::string FetchedFiles::LinkCopy(const std::string& name, const std::filesystem::path& path) {
  const auto copy = std::ranges::find(copies_, name, &Copy::name);
  if (copy == copies_.end()) return {};
  if (!LinkFile(copy->path, path)) {  // temporary files are tidied up, too
    Drop(copy);
    return {};
  }
  copies_.splice(copies_.begin(), copies_, copy);
  return copy->version;
}

void FetchedFiles::Keep(const std::string& name, const std::string& version,
                        const std::filesystem::path& path) {
  Copy copy{name, version, ZRGetTempFileNameWithPrefix("ZRKEPTDICOM", "DCM"), ReadFileSize(path)};
  if (!LinkFile(path, copy.path)) return;
  size_ += copy.size;
  copies_.push_front(std::move(copy));

  std::error_code unknown;
  const std::uintmax_t free = std::filesystem::space(path, unknown).available;
  const std::uintmax_t most = unknown ? capacity_ : std::min(capacity_, (free + size_) / 10);
  while (size_ > most) Drop(std::prev(copies_.end()));
}

void FetchedFiles::DropNamed(const std::string& name) {
  const auto copy = std::ranges::find(copies_, name, &Copy::name);
  if (copy != copies_.end()) Drop(copy);
}

void FetchedFiles::Drop(std::list<Copy>::iterator copy) {
  std::error_code gone;
  std::filesystem::remove(copy->path, gone);
  size_ -= copy->size;
  copies_.erase(copy);
}

}  // namespace station
