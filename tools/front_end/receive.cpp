#include "tools/front_end/receive.h"

#include <algorithm>
#include <atomic>
#include <fstream>
#include <iostream>
#include <mutex>
#include <string_view>
#include <thread>
#include <vector>

#include <fmt/format.h>

#include "contract/object_storage_service.h"

namespace station {
namespace {

namespace fs = std::filesystem;

Binary ReadBytes(const fs::path& path) {
  Binary bytes;
  bytes.resize(fs::file_size(path));
  if (!std::ifstream(path, std::ios::binary)
           .read(reinterpret_cast<char*>(bytes.data()), std::ssize(bytes))) {
    throw std::runtime_error("The file can't be read");
  }
  return bytes;
}

constexpr std::size_t kObjectUID = 0x0003, kSender = 0x0016;

// A text from the header of the file; empty without one.
std::string ReadHeader(const Binary& file, std::size_t element) {
  constexpr std::size_t kHeader = 132;  // with "DICM" at its end
  const auto number = [&](std::size_t at, int bytes) {
    std::size_t value = 0;
    for (int i = bytes; i-- > 0;) value = value << 8 | std::to_integer<std::size_t>(file[at + i]);
    return value;
  };
  for (std::size_t at = kHeader; at + 12 <= file.size() && number(at, 2) == 0x0002;) {
    const char kind[] = {static_cast<char>(file[at + 4]), static_cast<char>(file[at + 5])};
    const bool is_long = std::string_view(kind, 2) == "OB" || std::string_view(kind, 2) == "UN";
    const std::size_t begin = at + (is_long ? 12 : 8);
    const std::size_t length = is_long ? number(at + 8, 4) : number(at + 6, 2);
    if (length > file.size() - begin) break;
    if (number(at + 2, 2) == element) {
      const std::string text(reinterpret_cast<const char*>(&file[begin]), length);
      return text.substr(0, text.find('\0'));  // which makes the length of a UID even
    }
    at = begin + length;
  }
  return {};
}

}  // namespace

void ReceiveFolder(const Station& station, const Guid& session, const fs::path& folder) {
  std::vector<fs::path> files;
  for (const fs::directory_entry& entry : fs::recursive_directory_iterator(folder)) {
    if (entry.is_regular_file()) files.push_back(entry.path());
  }
  std::vector<TStoreResult> results(files.size());
  std::atomic<std::size_t> next = 0;
  // The station needs some times their size for each.
  constexpr std::uintmax_t kLarge = 50'000'000;
  std::mutex one_large;
  const auto hand_over = [&] {
    CoObjectStorageService storage(station.Connect(session));
    for (std::size_t i; (i = next++) < files.size();) {
      try {
        std::unique_lock turn(one_large, std::defer_lock);
        if (fs::file_size(files[i]) > kLarge) turn.lock();
        const Binary object = ReadBytes(files[i]);
        results[i] = storage.StoreObjectWithOption(
            object, /*UserName=*/"", /*NeedToUpdateHeader=*/true, /*BlockDBUpdate=*/false,
            ReadHeader(object, kSender), /*DstAETitle=*/"", /*HostIP=*/"");
        const bool was_passed_over =
            results[i].StoreStatus == TStoreStatus::ssSuccess && !results[i].Message.empty();
        if (was_passed_over && storage.FindObject(ReadHeader(object, kObjectUID)))
          results[i].Message.clear();  // it was there already
      } catch (const std::exception& failure) {
        results[i].StoreStatus = TStoreStatus::ssError;
        results[i].Message = failure.what();
      }
    }
  };
  {
    std::vector<std::jthread> callers;
    const auto cores = std::max(std::thread::hardware_concurrency(), 1U);
    for (unsigned i = 0; i < cores; ++i) callers.emplace_back(hand_over);
  }

  std::size_t stored = 0, refused = 0;
  for (std::size_t i = 0; i < files.size(); ++i) {
    const bool is_refused = results[i].StoreStatus != TStoreStatus::ssSuccess;
    if (is_refused) ++refused;
    // What the settings of its sender pass over isn't stored either, and says so.
    if (is_refused || !results[i].Message.empty()) {
      std::cout << "  " << files[i].string() << ": " << results[i].Message << '\n';
    } else {
      ++stored;
    }
  }
  std::cout << fmt::format("Received {}: {} objects are stored\n", folder.string(), stored);
  if (refused > 0) throw std::runtime_error(fmt::format("{} files were refused", refused));
}

}  // namespace station
