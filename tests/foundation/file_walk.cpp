#include "foundation/file_walk.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include "foundation/files.h"
#include "tests/support/temp_folder.h"

namespace station {
namespace {

namespace fs = std::filesystem;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

class FileWalkTest : public testing::Test {
 protected:
  FileWalkTest() {
    WriteWholeFile(folder / "one.dcm");
    WriteWholeFile(folder / "ZR2.TMP");
    WriteWholeFile(folder / ".hidden");
    WriteWholeFile(folder / "A/B/three");
    WriteWholeFile(folder / "A/B/C/four");
    WriteWholeFile(folder / ".trash/five");
    WriteWholeFile(folder / "$Recycle.Bin/S-1-5-21/six.dcm");
    fs::create_directory_symlink(folder.Path(), folder / "circle");
    fs::create_directory_symlink(folder / "A/B", folder / "again");
    // Moved to another disk, with a link back.
    WriteWholeFile(other_disk / "D/seven");
    fs::create_directory_symlink(other_disk / "D", folder / "A/D");
    fs::create_directory_symlink(folder / "A", other_disk / "D/back");
    fs::create_symlink(folder / "one.dcm", folder / "A/link.dcm");
    fs::create_symlink(folder / "nowhere", folder / "A/broken");
    ::mkfifo((folder / "pipe").c_str(), 0600);
  }

  FoundEntry Collect() {
    return [this](const fs::directory_entry& entry) {
      found.push_back(entry.path().lexically_relative(folder.Path()));
    };
  }

  TempFolder folder, other_disk;
  std::vector<std::string> found;
};

TEST_F(FileWalkTest, FindsFilesAtEveryDepth) {
  FindFiles(folder.Path(), Collect());
  EXPECT_THAT(found, UnorderedElementsAre("one.dcm", "ZR2.TMP", "A/link.dcm", "A/broken",
                                          "A/B/three", "A/B/C/four", "A/D/seven"));
  found.clear();
  FindFiles(folder.Path(), Collect(), false);
  EXPECT_THAT(found, UnorderedElementsAre("one.dcm", "ZR2.TMP"));
}

TEST_F(FileWalkTest, FindsFilesOfOneFolderByMask) {
  const std::pair<const char*, std::vector<std::string>> cases[] = {
      {"*.*", {"one.dcm", "ZR2.TMP", ".hidden"}}, {"zr*.tmp", {"ZR2.TMP"}}, {"ZR?.dcm", {}}};
  for (const auto& [mask, names] : cases) {
    found.clear();
    FindSingleDepthFiles(folder.Path(), Collect(), mask);
    EXPECT_THAT(found, testing::UnorderedElementsAreArray(names)) << mask;
  }
}

TEST_F(FileWalkTest, FindsFoldersAtOneDepth) {
  const std::pair<int, std::vector<std::string>> cases[] = {
      {1, {"A"}}, {2, {"A/B", "A/D"}}, {3, {"A/B/C"}}, {4, {}}};
  for (const auto& [depth, names] : cases) {
    found.clear();
    FindSingleDepthFolders(folder.Path(), depth, Collect());
    EXPECT_THAT(found, testing::UnorderedElementsAreArray(names)) << depth;
  }
}

TEST_F(FileWalkTest, CountsFailedFilesForEachFolder) {
  std::vector<std::string> completed;
  FileProcessing processing;
  processing.process_file = [](const fs::directory_entry& file) {
    return file.path().filename() != "three" && file.path().filename() != "one.dcm";
  };
  processing.can_process_dir = [](const fs::path& dir) { return dir.filename() != "C"; };
  processing.on_process_dir_completed = [&](const fs::path& dir, int errors) {
    completed.push_back(dir.filename().string() + " " + std::to_string(errors));
  };
  EXPECT_EQ(ProcessFiles(folder.Path(), processing), 2);
  EXPECT_THAT(completed, UnorderedElementsAre("B 1", "D 0", "A 1"));

  processing.can_process_dir = [](const fs::path&) { return false; };
  EXPECT_EQ(ProcessFiles(folder.Path(), processing), 0);
}

TEST_F(FileWalkTest, NamesTheFolderThatCannotBeRead) {
  FindFiles("", Collect());
  EXPECT_THAT(found, IsEmpty());
  try {
    FindFiles(folder / "missing", Collect());
    FAIL();
  } catch (const EZRDiskException& error) {
    EXPECT_THAT(error.what(), testing::HasSubstr("missing"));
  }
}

}  // namespace
}  // namespace station
