#pragma once

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <filesystem>
#include <string>

#include "database/station_database.h"
#include "database/station_schema.h"
#include "platform/file_handle.h"
#include "tests/support/database_name.h"
#include "tests/support/temp_folder.h"

namespace station {

// A station database of its own for a test, with the schema of this build, its first rows and one
// administrator. The first test that needs one makes a template; the others copy it.
class TestDatabase {
 public:
  static constexpr const char* kAdministrator = "admin";
  static constexpr const char* kPassword = "Admin-1234";

  TestDatabase() {
    const std::filesystem::path folder =
        std::filesystem::read_symlink("/proc/self/exe").parent_path() / "test_databases";
    const std::string version = SchemaVersion();
    const std::filesystem::path file = folder / (version.substr(version.rfind(' ') + 1) + ".fdb");
    std::filesystem::create_directories(folder);
    const FileHandle lock(open((folder / "lock").c_str(), O_RDWR | O_CREAT, 0600));
    flock(lock.Get(), LOCK_SH);  // tests run side by side
    if (!std::filesystem::exists(file)) {
      flock(lock.Get(), LOCK_EX);
      if (!std::filesystem::exists(file)) MakeTemplate(file);
    }
    std::filesystem::copy_file(file, File());
  }

  // What a station is started with.
  std::string Name() const { return DatabaseName(File()); }
  std::filesystem::path File() const { return folder_ / name_; }
  FirebirdLogin Login() const { return {.database = Name()}; }

  // Takes a copy's state for this one, under a new name: a server may still write to the former
  // file for clients that were killed.
  void Restore(const std::filesystem::path& copy) {
    name_.insert(0, "restored_");
    std::filesystem::copy_file(copy, File());
  }

 private:
  // In place of those of other versions.
  static void MakeTemplate(const std::filesystem::path& file) {
    for (const auto& old : std::filesystem::directory_iterator(file.parent_path())) {
      if (old.path().extension() != "") std::filesystem::remove(old);
    }
    const std::string unfinished = file.string() + ".new";
    CreateStationDatabase({.database = unfinished}, {kAdministrator, kPassword});
    FirebirdAttachment::SetDurable({.database = unfinished}, false);
    std::filesystem::rename(unfinished, file);
  }

  TempFolder folder_;
  std::string name_ = "station.fdb";
};

}  // namespace station
