#include "foundation/files.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include "foundation/guid.h"
#include "foundation/process.h"
#include "tests/support/temp_folder.h"

namespace station {
namespace {

namespace fs = std::filesystem;
using testing::EndsWith;
using testing::HasSubstr;
using testing::MatchesRegex;

mode_t Mode(const fs::path& path) {
  struct stat status;
  return ::stat(path.c_str(), &status) == 0 ? status.st_mode & 0777 : 0;
}

TEST(TempFiles, BelongToTheUserAlone) {
  EXPECT_EQ(Mode(GetTempDirectory()), 0700u);
  EXPECT_EQ(CDFilesFolder(), TempBaseFolder() / "CD Files");
  fs::path name;
  {
    TZRTempFileStream stream("PDF", "tmp");
    name = stream.FileName();
    EXPECT_EQ(Mode(name), 0600u);
    stream << "page" << std::flush;
    stream.seekg(1);
    std::string text;
    stream >> text;
    EXPECT_EQ(text, "age");
  }
  EXPECT_FALSE(ZRPathExists(name));
}

TEST(TempFiles, HaveNewNames) {
  EXPECT_THAT(ZRGetTempFileName("tmp").filename().string(), MatchesRegex("ZR1[0-9A-F]{32}\\.tmp"));
  EXPECT_THAT(ZRGetTempFileName(".tmp").string(), EndsWith(".tmp"));
  EXPECT_THAT(ZRGetTempFileNameWithPrefix("1.2.840", "").filename().string(),
              MatchesRegex("1\\.2\\.840[0-9A-F]{32}"));
  EXPECT_NE(ZRGetTempFileName("tmp"), ZRGetTempFileName("tmp"));
  EXPECT_EQ(ZRGetUniqueFileName("x", {}, "").parent_path(), TempBaseFolder());
  EXPECT_THAT(CreateGUIDStrWithDashes(),
              MatchesRegex("[0-9A-F]{8}-[0-9A-F]{4}-[0-9A-F]{4}-[0-9A-F]{4}-[0-9A-F]{12}"));

  TempFolder folder;
  const fs::path name = ZRGetUniqueFileName("x", folder / "new/folder", "dcm");
  EXPECT_TRUE(fs::is_directory(name.parent_path()));
}

TEST(Files, NamesAndSizes) {
  TempFolder folder;
  const fs::path file = folder / "größe.tar.gz";
  WriteWholeFile(file, "12345");
  EXPECT_EQ(GetFileExtUpper(file), "GZ");
  EXPECT_EQ(GetFileNameWithoutExtUpper(file), "GRÖßE.TAR");
  EXPECT_EQ(GetFileExtUpper(folder / "README"), "");
  EXPECT_EQ(GetFileExtUpper("\\data.old\\file"), "");
  EXPECT_EQ(GetFileNameWithoutExtUpper("\\data.old\\file.dcm"), "FILE");
  EXPECT_EQ(GetFileSize(file), 5u);
  fs::resize_file(file, 5ull << 30);
  EXPECT_EQ(ReadFileSize(file), 5ull << 30);
  EXPECT_EQ(ReadFileSize(folder / "missing"), 0u);
}

TEST(Files, DeletingAStoredFileClearsEmptyFolders) {
  TempFolder folder;
  const fs::path store = folder / "store";
  WriteWholeFile(folder / "store/P/S/f.dcm");
  WriteWholeFile(folder / "store/P/S/PatientWriteLock.lck");
  WriteWholeFile(folder / "store/P/T/g.dcm");
  WriteWholeFile(folder / "store/P/PatientWriteLock.lck");

  ZRDeleteFile(store, "\\P\\S\\f.dcm");
  EXPECT_FALSE(fs::exists(store / "P/S"));
  EXPECT_TRUE(fs::exists(store / "P/T/g.dcm"));
  EXPECT_TRUE(fs::exists(store / "P/PatientWriteLock.lck"))
      << "a lock in a folder that stays may be held";

  ZRDeleteFile(store / "", "./P/T/g.dcm");
  EXPECT_TRUE(fs::is_empty(store));
  ZRDeleteFile(store, "P/T/g.dcm");  // gone already
  EXPECT_TRUE(fs::exists(store));
}

TEST(Files, NothingOutsideTheStoreIsDeleted) {
  TempFolder folder;
  const fs::path outside = folder / "outside.dcm";
  WriteWholeFile(outside);
  fs::create_directory(folder / "store");
  for (const char* name : {"../outside.dcm", "P\\..\\..\\outside.dcm", ".."})
    EXPECT_THROW(ZRDeleteFile(folder / "store", name), EZRDiskException) << name;
  EXPECT_THROW(ZRDeleteFile("", outside.string()), EZRDiskException);
  EXPECT_THROW(ZRDeleteFile(folder / "store", ""), EZRDiskException) << "the store itself";
  EXPECT_TRUE(fs::exists(outside));
  EXPECT_TRUE(fs::exists(folder / "store"));
  EXPECT_EQ(FileBelow("/store/", "\\A\\b.dcm"), "/store/A/b.dcm");
}

TEST(Files, RemovesFoldersWithoutFiles) {
  TempFolder folder;
  fs::create_directories(folder / "a/b/c");
  fs::create_directories(folder / "d/e");
  WriteWholeFile(folder / "d/file");
  fs::create_directory_symlink(folder / "a", folder / "link");
  RemoveSubFolders(folder.Path());
  EXPECT_FALSE(fs::exists(folder / "a"));
  EXPECT_FALSE(fs::exists(folder / "d/e"));
  EXPECT_TRUE(fs::exists(folder / "d/file"));
}

TEST(Files, Base26) {
  const std::pair<const char*, std::uint32_t> cases[] = {
      {"AAAAAABA", 26},
      {"AAAAAAAZ", 25},
      {"AAAAABA", 0},
      {"AAAA1AAA", 0},
      {"aaaaaaab", 0},
      {"AAAAAAABxyz", 1},
      {"ZZZZZZZZ", static_cast<std::uint32_t>(208827064575)}};
  for (const auto& [text, value] : cases) EXPECT_EQ(Base26ToInt(text), value) << text;
}

TEST(Process, KnowsItselfAndItsMemory) {
  EXPECT_EQ(GetProcessModuleFileName().filename(), "test_foundation");
  EXPECT_EQ(GetThisModuleFileName(), GetProcessModuleFileName());
  const std::uint64_t before = GetProcessMemoryUsage();
  std::vector<char> block(64 << 20, 'x');
  EXPECT_GT(GetProcessMemoryUsage(), before + block.size() / 2);
}

}  // namespace
}  // namespace station
