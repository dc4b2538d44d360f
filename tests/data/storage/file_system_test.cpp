#include "data/storage/dicom_file_system.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <fstream>
#include <thread>

#include "data/storage/file_operations.h"
#include "data/storage/free_name.h"
#include "data/storage/local_volume.h"
#include "data/storage/mounts.h"
#include "foundation/encoding.h"
#include "foundation/files.h"
#include "tests/support/eventually.h"

namespace station {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Ne;
using testing::SizeIs;
using testing::StartsWith;
namespace fs = std::filesystem;

class FileSystemTest : public testing::Test {
 protected:
  FileSystemTest() {
    fs::create_directories(root_ / "a");
    fs::create_directories(root_ / "b");
  }
  ~FileSystemTest() override { fs::remove_all(root_); }

  std::vector<TVolumeRecord> Records(std::int64_t reserve_of_a = 0) const {
    return {{"A", root_ / "a", reserve_of_a, {}, {}, 0},
            {"B", (root_ / "b/").string(), 0, {}, {}, 0}};
  }
  static std::string Read(const TZRDICOMFileSystem& files, std::string_view volume,
                          std::string_view name) {
    std::vector<std::byte> bytes;
    files.GetFileBytes(volume, name, 0, 0, bytes);
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
  }

  const fs::path root_ = ZRGetUniqueFileName("volumes", TempBaseFolder(), "");
};

constexpr std::string_view kName = "\\AAAAAAAB\\AAAAAAAC\\1.2.3.dcm";

TEST_F(FileSystemTest, KeepsAnObjectWhereItLiesAndMovesItWhenTheVolumeIsFull) {
  TZRDICOMFileSystem files(Records());
  EXPECT_EQ(files.Save(AsBytes("one"), "UNASSIGNED", kName), "A");
  EXPECT_EQ(files.Save(AsBytes("two"), "A", kName), "A");
  EXPECT_EQ(Read(files, "A", kName), "two");

  files.Update(Records(/*reserve_of_a=*/100));
  EXPECT_EQ(files.Save(AsBytes("three"), "A", kName), "B");
  EXPECT_EQ(Read(files, "A", kName), "two") << "the old copy stays until its successor is recorded";
  EXPECT_TRUE(files.DeleteFile("A", kName));
  EXPECT_TRUE(fs::is_empty(root_ / "a"));
  EXPECT_EQ(Read(files, "B", kName), "three");
}

TEST_F(FileSystemTest, NamesEveryVolumeThatFailed) {
  fs::remove_all(root_ / "a");
  fs::remove_all(root_ / "b");
  TZRDICOMFileSystem files(Records());
  const auto missing = [&](const char* name) {
    return " - The specified path (" + (root_ / name).string() + ") does not exist.";
  };
  try {
    files.Save(AsBytes("x"), "A", kName);
    FAIL();
  } catch (const ENoFileSystemFreeSpace& e) {
    EXPECT_EQ(e.what(), missing("a") + missing("a") + missing("b/"));
  }
  EXPECT_THROW(TZRDICOMFileSystem().Save(AsBytes("x"), "", kName), ENoFileSystemFreeSpace);
}

// Something stands where the first volume needs a folder.
TEST_F(FileSystemTest, AVolumeThatRefusesAFileGivesWayToTheNext) {
  std::ofstream(root_ / "a/AAAAAAAB") << "x";
  TZRDICOMFileSystem files(Records());
  EXPECT_EQ(files.Save(AsBytes("one"), "A", kName), "B");

  std::ofstream(root_ / "a/P2") << "x";
  std::ofstream(root_ / "b/P2") << "x";
  try {
    files.Save(AsBytes("two"), "A", "\\P2\\x.dcm");
    FAIL();
  } catch (const ENoWritableVolume& e) {
    EXPECT_THAT(e.what(), HasSubstr("Not a directory"));
  }
}

TEST_F(FileSystemTest, AMoveOntoItselfByAnotherPathDeletesNothing) {
  fs::create_directory_symlink(root_ / "a", root_ / "link");
  fs::create_directory(root_ / "A");
  TZRDICOMFileSystem files({{.ID = "A", .BasePath = root_ / "a"},
                            {.ID = "LINK", .BasePath = root_ / "link"},
                            {.ID = "CAPITAL", .BasePath = root_ / "A"}});
  EXPECT_TRUE(files.HasSameBasePath("A", "LINK"));
  EXPECT_FALSE(files.HasSameBasePath("A", "CAPITAL"));
  EXPECT_EQ(files.GetVolumeFromBasePath((root_ / "A").string())->ID(), "CAPITAL");
  files.SaveToVolume(AsBytes("only copy"), "A", kName, false);
  const std::string name(kName);
  files.MoveFiles({{name, "A", name, "LINK"}});
  EXPECT_EQ(Read(files, "A", kName), "only copy");
  files.MoveFiles({{name, "A", name, "CAPITAL"}});
  EXPECT_FALSE(files.FileExists("A", kName));
  EXPECT_EQ(Read(files, "CAPITAL", kName), "only copy");
}

TEST_F(FileSystemTest, FindsOutThatADiskIsNotMounted) {
  const fs::path table = root_ / "fstab", mounted = root_ / "mounts";
  const fs::path disk = root_ / "a", folder = disk / "images";
  std::ofstream(table) << "/dev/sda1 / ext4 defaults 0 1\n/dev/sdb1 " << disk.string()
                       << "/ ext4 defaults 0 2\nnone none swap sw 0 0\n";
  std::ofstream(mounted) << "/dev/sda1 / ext4 rw 0 0\n";
  EXPECT_EQ(FindMissingMount(folder, table, mounted), disk);
  EXPECT_EQ(FindMissingMount(root_ / "b", table, mounted), "");
  std::ofstream(mounted, std::ios::app) << "/dev/sdb1 " << disk.string() << " ext4 rw 0 0\n";
  EXPECT_EQ(FindMissingMount(folder, table, mounted), "");
}

TEST_F(FileSystemTest, AFaultyRecordLeavesTheOldVolumes) {
  TZRDICOMFileSystem files(Records());
  auto faulty = Records();
  faulty[1].ID.clear();
  EXPECT_THROW(files.Update(faulty), std::invalid_argument);
  EXPECT_THAT(files.GetVolumeIDList(), ElementsAre("A", "B"));
}

TEST_F(FileSystemTest, RefusesNamesThatLeaveTheVolume) {
  TZRDICOMFileSystem files(Records());
  EXPECT_THROW(files.SaveToVolume(AsBytes("x"), "A", "\\..\\b\\x.dcm", false), ESaveDicom);
  EXPECT_THROW(files.FileExists("A", "../../etc/passwd"), EZRDiskException);
  EXPECT_TRUE(fs::is_empty(root_ / "b"));
}

TEST_F(FileSystemTest, ReadsPiecesAndNamesInAnotherCase) {
  TZRDICOMFileSystem files(Records());
  files.SaveToVolume(AsBytes("0123456789"), "A", "\\DICOM\\IM1", /*verification=*/true);
  const struct {
    std::int64_t offset, length;
    std::string expected;
  } cases[] = {{2, 3, "234"}, {8, 0, "89"}, {9, 2, ""},
               {10, 0, ""},   {-1, 2, ""},  {0, 10, "0123456789"}};
  for (const auto& c : cases) {
    std::vector<std::byte> bytes;
    EXPECT_EQ(files.GetFileBytes("A", "dicom/im1", c.offset, c.length, bytes), !c.expected.empty());
    EXPECT_EQ(std::string(reinterpret_cast<char*>(bytes.data()), bytes.size()), c.expected);
  }
}

// Somebody displays an image while it is sent again.
TEST_F(FileSystemTest, ReadersNeverSeeAHalfWrittenFile) {
  TZRDICOMFileSystem files(Records());
  const std::string contents[] = {std::string(300'000, 'a'), std::string(500'000, 'b')};
  files.Save(AsBytes(contents[0]), "A", kName);
  std::vector<std::jthread> writers;
  for (const std::string& content : contents) {
    writers.emplace_back([&] {
      for (int i = 0; i < 20; ++i) files.SaveToVolume(AsBytes(content), "A", kName, false);
    });
  }
  for (int i = 0; i < 200; ++i) {
    const std::vector<std::byte> bytes = files.ReadFileAndReturnStream("A", kName)->ReadAll();
    const std::string text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    ASSERT_TRUE(text == contents[0] || text == contents[1]) << text.size();
  }
  writers.clear();
  EXPECT_EQ(std::distance(fs::directory_iterator((root_ / "a/AAAAAAAB/AAAAAAAC")), {}), 1);
}

TEST_F(FileSystemTest, FilesComeWhileTheLastOnesOfTheirFolderGo) {
  TZRDICOMFileSystem files(Records());
  std::atomic<int> elsewhere = 0;
  std::vector<std::jthread> stations;
  for (const char* name : {"\\X\\Y\\1.dcm", "\\X\\Y\\2.dcm", "\\X\\Z\\3.dcm", "\\X\\Z\\4.dcm"}) {
    stations.emplace_back([&, name] {
      for (int i = 0; i < 500; ++i) {
        const std::string volume = files.Save(AsBytes("x"), "A", name);
        elsewhere += volume != "A";
        files.DeleteFile(volume, name);
      }
    });
  }
  stations.clear();
  EXPECT_EQ(elsewhere, 0) << "no volume refuses a file for that";
}

TEST_F(FileSystemTest, MovingAFolderTellsWhereEachFileWent) {
  TZRDICOMFileSystem files(Records());
  files.SaveToVolume(AsBytes("1"), "A", "\\P1\\S1\\x.dcm", false);
  files.SaveToVolume(AsBytes("2"), "B", "\\P1\\y.dcm", false);
  files.SaveToVolume(AsBytes("3"), "A", "\\P10\\z.dcm", false);
  TZRDICOMFileSystem::FileMoves done;
  files.MoveDirectory("\\P1", "\\P2", done);
  ASSERT_EQ(done.size(), 2u);
  EXPECT_EQ(done["\\P1\\S1\\x.dcm"].DstFileName, "\\P2\\S1\\x.dcm");
  EXPECT_EQ(done["\\P1\\y.dcm"].SrcVolumeID, "B");
  for (const auto& [name, move] : done) {
    EXPECT_TRUE(files.FileExists(move.DstVolumeID, move.DstFileName));
    EXPECT_FALSE(files.FileExists(move.SrcVolumeID, name));
  }
  EXPECT_TRUE(files.FileExists("A", "\\P10\\z.dcm"));

  for (const char* volume : {"A", "B"}) {
    files.SaveToVolume(AsBytes(volume), volume, "\\P3\\x.dcm", false);
  }
  files.MoveDirectory("\\P3", "\\P4", done);
  EXPECT_EQ(Read(files, "A", "\\P4\\x.dcm") + Read(files, "B", "\\P4\\x.dcm"), "AB");
  files.Update(Records(/*reserve_of_a=*/100));
  files.MoveDirectory("\\P4", "\\P5", done);
  EXPECT_EQ(Read(files, "A", "\\P5\\x.dcm") + Read(files, "B", "\\P5\\x.dcm"), "BA");
  files.Update(Records());

  EXPECT_EQ(files.MoveFile("\\P10\\z.dcm", "A", "\\P10\\z.dcm"), "A");
  EXPECT_EQ(Read(files, "A", "\\P10\\z.dcm"), "3") << "moved onto itself";
  EXPECT_THROW(files.MoveFile("\\none.dcm", "A", "\\other.dcm"), EZRFileOperation);
  EXPECT_THROW(files.MoveFile("\\none.dcm", "B", "\\none.dcm"), EZRFileOperation);
}

TEST_F(FileSystemTest, CopiesWithinAVolumeShareTheirBytesUntilOneIsReplaced) {
  TZRDICOMFileSystem files(Records());
  files.SaveToVolume(AsBytes("1"), "B", "\\P1\\S1\\x.dcm", false);
  TZRDICOMFileSystem::FileMoves done;
  files.CopyDirectory("\\P1", "\\P2", done);
  EXPECT_EQ(done["\\P1\\S1\\x.dcm"].DstVolumeID, "B");
  EXPECT_EQ(fs::hard_link_count(root_ / "b/P2/S1/x.dcm"), 2u);
  files.SaveToVolume(AsBytes("2"), "B", "\\P1\\S1\\x.dcm", false);
  EXPECT_EQ(Read(files, "B", "\\P2\\S1\\x.dcm"), "1");

  files.CopyDirectory("\\P2", "\\P3", done);
  files.MoveFiles({{"\\P2\\S1\\x.dcm", "B", "\\P3\\S1\\x.dcm", "B"}});
  EXPECT_FALSE(files.FileExists("B", "\\P2\\S1\\x.dcm")) << "moved over its own copy";
  EXPECT_EQ(Read(files, "B", "\\P3\\S1\\x.dcm"), "1");
}

TEST(FreeNameTest, NewNamesDifferAndDoNotGrow) {
  for (const auto& [stem, extension] :
       {std::pair<std::string, std::string>{"\\P1\\1_2", ".DCM"}, {"\\P1\\ward_A", ""}}) {
    const std::string once = NewFileName(stem + extension);
    EXPECT_THAT(NewFileName(once), AllOf(StartsWith(stem + "_"), EndsWith(extension), Ne(once),
                                         SizeIs(stem.size() + 33 + extension.size())));
  }
}

TEST_F(FileSystemTest, ListsWhatAVolumeHolds) {
  TZRDICOMFileSystem files(Records());
  for (const char* name : {"\\P1\\S1\\I1.dcm", "\\P1\\S1\\I2.dcm", "\\P2\\S2\\I3.dcm"}) {
    files.SaveToVolume(AsBytes("x"), "A", name, false);
  }
  std::ofstream(root_ / "a/P1/S1/I4.dcm.tmp") << "unfinished";
  const auto volume = files.GetVolumeByID("A");
  std::vector<std::string> names;
  const auto list = [&](const std::string& name, TDateTime) { names.push_back(name); };
  volume->RegenerateVolume(list, "\\P1");
  EXPECT_THAT(names, testing::UnorderedElementsAre("\\P1\\S1\\I1.dcm", "\\P1\\S1\\I2.dcm"));
  volume->RegenerateVolume(list);
  EXPECT_EQ(names.size(), 5u);

  std::vector<std::string> folders;
  const auto folder = [&](const std::string& parent, const std::string& name) {
    folders.push_back(parent + '/' + name);
  };
  volume->RegenerateInit(folder, folder);
  EXPECT_THAT(folders, testing::UnorderedElementsAre("a/P1", "a/P2", "P1/S1", "P2/S2"));
}

// Each volume's reserve and 50 MiB are held back; the answers of the system itself are not cut.
TEST_F(FileSystemTest, HoldsTheReserveBack) {
  const LocalVolume without({"A", (root_ / "a").string()});
  const LocalVolume with({"A", (root_ / "a").string(), 1});
  const double total = without.RefreshInfo().TotalBytes;
  // Others write and delete meanwhile.
  const auto differ_by = [](double difference, const auto& more, const auto& less) {
    return Eventually([&] { return std::abs(more() - less() - difference) < 10 << 20; });
  };
  const auto free = [&] { return double(without.RefreshInfo().BytesFree); };
  EXPECT_TRUE(differ_by(total * 0.01, free, [&] { return double(with.RefreshInfo().BytesFree); }));
  EXPECT_TRUE(differ_by(
      50 << 20, [&] { return double(without.GetFreeSpace()); }, free));
  EXPECT_FALSE(without.HasRoom(total));
}

TEST_F(FileSystemTest, CleanupDeletesOnlyOldTemporaryFiles) {
  const fs::path old_file = ZRGetTempFileName("dcm");
  const fs::path unfinished = ZRGetTempFileName("dcm.1-1.new");
  const fs::path new_file = ZRGetTempFileName("dcm");
  for (const fs::path& file : {old_file, unfinished, new_file}) std::ofstream(file) << "x";
  for (const fs::path& file : {old_file, unfinished}) {
    fs::last_write_time(file, fs::file_time_type::clock::now() - std::chrono::hours(25));
  }

  TZRDICOMFileSystem files(Records());
  files.StartCleanup();
  EXPECT_TRUE(Eventually([&] { return !fs::exists(old_file) && !fs::exists(unfinished); }));
  files.DisableCleanup();
  EXPECT_TRUE(fs::remove(new_file));
}

}  // namespace
}  // namespace station
