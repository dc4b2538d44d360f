#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <vector>

struct mscab_decompressor;
struct mscabd_cabinet;
struct mscabd_file;

namespace station {

// An archive of the disc. Its names come from the maker of the disc, so a name that would leave the
// folder it is unpacked into is refused together with its cabinet. All functions throw
// std::runtime_error, which says what is wrong with the cabinet or with the file to be written.
//
// Several threads may unpack different cabinets at the same time.
class Cabinet {
 public:
  struct Entry {
    std::filesystem::path name;  // with its folders, relative
    std::uint64_t size;
    mscabd_file* packed;
  };

  // Reads the list of files. Cabinets that go on in another one are refused.
  explicit Cabinet(std::filesystem::path file);

  const std::filesystem::path& File() const { return file_; }

  // In the order in which they unpack fastest.
  const std::vector<Entry>& Entries() const { return entries_; }

  // Writes the file below the folder. At any moment the file there is the old or the new one, never
  // a part of it. Programs and scripts become executable, which cabinets don't record.
  void Extract(const Entry& entry, const std::filesystem::path& folder);

 private:
  struct Destroy {
    void operator()(mscab_decompressor* decompressor) const;
  };
  struct Close {
    mscab_decompressor* decompressor;
    void operator()(mscabd_cabinet* cabinet) const;
  };

  std::filesystem::path file_;
  std::unique_ptr<mscab_decompressor, Destroy> decompressor_;
  std::unique_ptr<mscabd_cabinet, Close> cabinet_;
  std::vector<Entry> entries_;
};

}  // namespace station
