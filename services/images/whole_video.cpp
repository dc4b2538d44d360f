#include "services/images/whole_video.h"

#include <cerrno>
#include <system_error>
#include <vector>

#include <fmt/format.h>
#include <sys/stat.h>

#include "data/dicomtypes/dicom_errors.h"
#include "foundation/files.h"
#include "quennic.h"

namespace station {
namespace {

namespace fs = std::filesystem;

// Another version of the object lies in another file.
fs::path PlaceFor(const fs::path& object_file) {
  struct stat file = {};
  if (::stat(object_file.c_str(), &file) != 0) {
    throw EZRDiskException("Cannot read " + object_file.string());
  }
  return TempBaseFolder() / fmt::format("ZRVIDEO{}-{}-{}-{}.mp4", file.st_dev, file.st_ino,
                                        file.st_mtim.tv_sec, file.st_mtim.tv_nsec);
}

}  // namespace

fs::path MakeWholeVideo(TZRDicomObject& object, const fs::path& object_file, std::uint64_t length) {
  const fs::path place = PlaceFor(object_file);
  if (ZRPathExists(place)) {
    fs::last_write_time(place, fs::file_time_type::clock::now());
    return place;
  }
  TZRTempFileStream video("ZRVIDEO", "TMP");
  std::vector<char> part(1 << 20);
  for (std::uint64_t position = 0; position < length;) {
    const std::uint64_t size = DCMReadVideo(object.Handle(), position, part.data(), part.size());
    if (size == 0) throw EInvalidDICOM("The video ends before its time");
    if (!video.write(part.data(), static_cast<std::streamsize>(size)).flush()) {
      ThrowFolderError("MakeWholeVideo", place.parent_path(), {errno, std::generic_category()});
    }
    position += size;
  }
  fs::rename(video.FileName(), place);
  return place;
}

}  // namespace station
