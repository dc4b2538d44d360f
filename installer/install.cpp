/*
 * Installs the station from the cabinets of a disc into a folder. All cabinets are opened first,
 * then each file name is assigned to one cabinet, and that table decides both what is cleared from
 * the target and what is unpacked. Up to eight threads share the unpacking, one cabinet to a
 * thread at a time, and report their progress under a lock. Failures are kept per cabinet and
 * thrown only after the threads have ended.
 */
#include "installer/install.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <exception>
#include <map>
#include <optional>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "foundation/text.h"
#include "installer/cabinet.h"
#include "installer/install_log.h"
#include "platform/lock.h"

namespace station {
namespace {

namespace fs = std::filesystem;

constexpr std::size_t kWorkers = 8;

struct CabinetName {
  const char* name;
  bool is_required = false;
};

// The order counts: where two cabinets hold the same name, the later one provides the file, so
// pacs.cab prevails over all others. A missing cabinet is skipped unless it is required.
constexpr CabinetName kCabinets[] = {
    {"tessview.cab", true}, {"Quennic.cab"}, {"vexdra.cab"}, {"tessviewdb.cab"}, {"tessvdoc.cab"},
    {"EMPTYDB.cab"},        {"ippmin.cab"},  {"ipp.cab"},    {"pacs.cab", true},
};

std::runtime_error SetupFailure(const fs::path& cabinet, const fs::path& target,
                                const std::string& cause) {
  return std::runtime_error("Tessarondel Disc Viewer Setup Failure: Could not extract " +
                            cabinet.string() + " into " + target.string() +
                            ". Please ensure that Tessarondel Disc Viewer has been closed and "
                            "retry.\nThe cause: " +
                            cause);
}

// Discs are written and mounted with names in capitals, too.
std::optional<fs::path> FindIgnoringCase(const fs::path& folder, const char* name) {
  for (const fs::directory_entry& entry : fs::directory_iterator(folder)) {
    if (CompareTextInvariant(entry.path().filename().string(), name) == 0) return entry.path();
  }
  return std::nullopt;
}

std::vector<Cabinet> OpenCabinets(const fs::path& disc, const fs::path& target) {
  std::vector<Cabinet> cabinets;
  for (const auto& [name, is_required] : kCabinets) {
    const std::optional<fs::path> file = FindIgnoringCase(disc, name);
    if (!file && !is_required) continue;
    if (!file) throw SetupFailure(disc / name, target, "it is missing");
    try {
      cabinets.emplace_back(*file);
    } catch (const std::exception& error) {
      throw SetupFailure(*file, target, error.what());
    }
  }
  return cabinets;
}

// Which cabinet each file comes from.
using Sources = std::map<fs::path, const Cabinet*>;

// Stores addresses of the vector's elements, which IsWanted compares later, so the vector must not
// grow once this has run.
Sources FindSources(const std::vector<Cabinet>& cabinets) {
  Sources sources;
  for (const Cabinet& cabinet : cabinets) {
    for (const Cabinet::Entry& entry : cabinet.Entries()) sources[entry.name] = &cabinet;
  }
  return sources;
}

// The lock file stays: a lock on one that is gone would keep nobody out.
void RemoveOtherFiles(const fs::path& target, const Sources& sources) {
  // Paths are collected first and removed afterwards, so the folder doesn't change under the
  // iterator.
  std::vector<fs::path> unknown;
  for (const fs::directory_entry& entry : fs::recursive_directory_iterator(target)) {
    const fs::path name = entry.path().lexically_relative(target);
    // The status is that of a link itself, so a link goes even if it has the name of a wanted
    // file.
    const bool stays = name == kViewerLock ||
                       (fs::is_regular_file(entry.symlink_status()) && sources.contains(name));
    if (!stays) unknown.push_back(entry.path());
  }
  // Folders come before what is in them, and those that keep something stay.
  for (auto path = unknown.rbegin(); path != unknown.rend(); ++path) {
    // Walking backwards, "a/b" is removed before "a", which is then empty and can go as well.
    if (fs::is_directory(fs::symlink_status(*path)) && !fs::is_empty(*path)) continue;
    fs::remove(*path);
  }
}

// Unpacks every wanted file once the target has been cleared. Each name belongs to one cabinet and
// each cabinet to one worker, so no two threads write the same file or share a decompressor. It
// keeps references only, so the arguments must outlive it.
class Unpacking {
 public:
  Unpacking(std::vector<Cabinet>& cabinets, const Sources& sources, const fs::path& target,
            const std::function<void(double)>& report_progress)
      : cabinets_(cabinets),
        sources_(sources),
        target_(target),
        report_progress_(report_progress),
        failures_(cabinets.size()) {
    for (const Cabinet& cabinet : cabinets) {
      for (const Cabinet::Entry& entry : cabinet.Entries()) {
        if (IsWanted(cabinet, entry)) total_ += entry.size;
      }
    }
  }

  // Files that are replaced make room, but only one after the other.
  void CheckSpace() const {
    // Apart from the lock file, what RemoveOtherFiles left is going to be replaced, so its size
    // counts as room: 300 MB free and 200 MB of old files admit 500 MB.
    std::uintmax_t room = fs::space(target_).available;
    for (const fs::directory_entry& entry : fs::recursive_directory_iterator(target_)) {
      if (entry.is_regular_file()) room += entry.file_size();
    }
    if (total_ <= room) return;
    constexpr std::uintmax_t kMegabyte = 1'000'000;
    throw std::runtime_error("Tessarondel Disc Viewer needs " +
                             std::to_string(total_ / kMegabyte + 1) + " MB in " + target_.string() +
                             ", where only " + std::to_string(room / kMegabyte) +
                             " MB are free. Please make room and retry.");
  }

  void Run() {
    {
      // The threads are joined at the end of this block, so the failures are read below only when
      // nobody writes them any more.
      std::vector<std::jthread> workers;
      for (std::size_t i = 0; i < std::min(kWorkers, cabinets_.size()); ++i) {
        workers.emplace_back([this] { Work(); });
      }
    }
    for (std::size_t i = 0; i < cabinets_.size(); ++i) {
      const fs::path& file = cabinets_[i].File();
      LogInstall(file.string() + ": " + failures_[i].value_or("unpacked"));
      if (failures_[i]) throw SetupFailure(file, target_, *failures_[i]);
    }
  }

 private:
  bool IsWanted(const Cabinet& cabinet, const Cabinet::Entry& entry) const {
    return sources_.at(entry.name) == &cabinet;
  }

  void Work() {
    // The atomic counter hands each index to one worker; whoever finishes early takes the next
    // cabinet, until the index reaches the count.
    for (std::size_t i; (i = next_++) < cabinets_.size();) {
      try {
        Unpack(cabinets_[i]);
      } catch (const std::exception& error) {
        // An exception that left the thread's function would end the process, so its text is kept
        // for Run.
        failures_[i] = error.what();
      }
    }
  }

  void Unpack(Cabinet& cabinet) {
    for (const Cabinet::Entry& entry : cabinet.Entries()) {
      if (!IsWanted(cabinet, entry)) continue;
      cabinet.Extract(entry, target_);
      // Held during the callback too, so reports come one at a time and never go backwards. The
      // callback runs on a worker's thread, and a slow one holds up the others.
      const MutexLock lock(reporting_);
      done_ += entry.size;
      // 50 of 200 bytes give 0.25. The lower bound of 1 avoids dividing by zero when all files are
      // empty.
      report_progress_(static_cast<double>(done_) / std::max<std::uintmax_t>(total_, 1));
    }
  }

  std::vector<Cabinet>& cabinets_;
  const Sources& sources_;
  const fs::path& target_;
  const std::function<void(double)>& report_progress_;
  std::vector<std::optional<std::string>> failures_;  // of each cabinet, by one worker
  std::uintmax_t total_ = 0;
  std::atomic<std::size_t> next_ = 0;
  Mutex reporting_;
  std::uintmax_t done_ GUARDED_BY(reporting_) = 0;
};

}  // namespace

void InstallStation(const fs::path& disc, const fs::path& target,
                    const std::function<void(double)>& report_progress) {
  const auto start = std::chrono::steady_clock::now();
  // Comes before anything in the target is touched, so a missing or damaged required cabinet
  // leaves the old installation as it was.
  std::vector<Cabinet> cabinets = OpenCabinets(disc, target);
  const Sources sources = FindSources(cabinets);
  // Goes before the check of space, which counts on the removed files' room being free already.
  RemoveOtherFiles(target, sources);
  Unpacking unpacking(cabinets, sources, target, report_progress);
  unpacking.CheckSpace();
  unpacking.Run();
  const auto time = std::chrono::steady_clock::now() - start;
  LogInstall("Extraction Time is " +
             std::to_string(std::chrono::duration_cast<std::chrono::milliseconds>(time).count()) +
             " ms");
}

}  // namespace station
