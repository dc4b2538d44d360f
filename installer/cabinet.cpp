/*
 * Opens a cabinet with libmspack and unpacks its files one at a time. The constructor turns the
 * library's linked list into entries, whose `packed` pointers belong to the open cabinet. Extract
 * takes such an entry, writes it under a temporary name next to its target and renames it once its
 * size is right. Error codes become exceptions that tell an unreadable cabinet from an unwritable
 * target.
 */
#include "installer/cabinet.h"

#include <mspack.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <fstream>
#include <stdexcept>
#include <string>
#include <string_view>

namespace station {
namespace {

namespace fs = std::filesystem;

// Cabinets separate folders with "\".
fs::path SafeName(std::string name) {
  // Must come before the path is split: "bin\..\x" becomes the parts bin, .. and x and is refused,
  // while "bin\x" passes. An absolute name is refused because joining it to a folder would discard
  // the folder.
  std::ranges::replace(name, '\\', '/');
  const fs::path path = name;
  const bool stays =
      path.is_relative() && path.has_filename() &&
      std::ranges::none_of(path, [](const fs::path& part) { return part == ".." || part == "."; });
  if (!stays) throw std::runtime_error("it holds a file with the forbidden name \"" + name + '"');
  return path;
}

std::string WhyUnreadable(int error) {
  switch (error) {
    case MSPACK_ERR_OPEN:
    case MSPACK_ERR_READ:
    case MSPACK_ERR_SEEK:
      return "it can't be read to its end";
    case MSPACK_ERR_NOMEMORY:
      return "there is not enough memory";
    default:
      return "it is damaged";
  }
}

std::runtime_error CannotWrite(const fs::path& file, int system_error) {
  return std::runtime_error(file.string() + " can't be written: " + std::strerror(system_error));
}

bool IsProgram(const fs::path& file) {
  // The zeros stay where a file has fewer than four bytes, so short files compare without a
  // special case.
  std::array<char, 4> start{};
  std::ifstream(file, std::ios::binary).read(start.data(), start.size());
  const std::string_view mark(start.data(), start.size());
  return mark == "\177ELF" || mark.starts_with("#!");
}

}  // namespace

void Cabinet::Destroy::operator()(mscab_decompressor* decompressor) const {
  mspack_destroy_cab_decompressor(decompressor);
}

void Cabinet::Close::operator()(mscabd_cabinet* cabinet) const {
  decompressor->close(decompressor, cabinet);
}

// The decompressor is initialised first because Close keeps its pointer, and members are destroyed
// in reverse, so the cabinet is closed while its decompressor still exists.
Cabinet::Cabinet(fs::path file)
    : file_(std::move(file)),
      decompressor_(mspack_create_cab_decompressor(nullptr)),
      cabinet_(nullptr, Close{decompressor_.get()}) {
  if (!decompressor_) throw std::runtime_error("there is not enough memory");
  cabinet_.reset(decompressor_->open(decompressor_.get(), file_.c_str()));
  if (!cabinet_) {
    throw std::runtime_error(WhyUnreadable(decompressor_->last_error(decompressor_.get())));
  }
  if (cabinet_->flags & (MSCAB_HDR_PREVCAB | MSCAB_HDR_NEXTCAB)) {
    throw std::runtime_error("it is only a part of a larger cabinet");
  }
  for (mscabd_file* packed = cabinet_->files; packed; packed = packed->next) {
    entries_.push_back({SafeName(packed->filename), packed->length, packed});
  }
}

void Cabinet::Extract(const Entry& entry, const fs::path& folder) {
  const fs::path target = folder / entry.name;
  const fs::path part = target.string() + ".part";
  fs::create_directories(target.parent_path());
  fs::remove(part);

  // The library's code doesn't say why writing failed, so errno is cleared here and saved right
  // after the call, before the file functions below can change it.
  errno = 0;
  const int error = decompressor_->extract(decompressor_.get(), entry.packed, part.c_str());
  const int system_error = errno;
  std::error_code ignored;
  // If the size can't be read, file_size gives the largest number, which no entry has, so a
  // missing file isn't whole either.
  const bool is_whole = error == MSPACK_ERR_OK && fs::file_size(part, ignored) == entry.size;
  if (!is_whole) {
    const bool was_created = fs::remove(part, ignored);
    // An open error can concern either side; if there was no part file to remove, it is put down
    // to the target.
    if (error == MSPACK_ERR_WRITE || (error == MSPACK_ERR_OPEN && !was_created)) {
      throw CannotWrite(target, system_error);
    }
    if (error != MSPACK_ERR_OK) throw std::runtime_error(WhyUnreadable(error));
    // The last bytes leave the library's buffer when it closes the file, which it doesn't check.
    throw CannotWrite(target, system_error ? system_error : ENOSPC);
  }

  // Set before the rename, so that a program never appears under its own name without the
  // permission.
  if (IsProgram(part)) fs::permissions(part, fs::perms::owner_exec, fs::perm_options::add);
  fs::rename(part, target);
}

}  // namespace station
