/*
 * Puts a registry hive kept in a file through competing threads, a killed process, file limits,
 * permissions and links, each test in its own temporary folder. Most tests change values through
 * one hive object and read them back through Stored, which opens another one on the same path, so
 * a value counts as stored only when a fresh reader finds it. Where the file changes from outside,
 * a test calls Look before it reads and compares Version to see that the change was noticed. The
 * RegistryStore tests work one level higher, where HiveOf gives the hive for a key.
 */
#include "platform/registry_hive.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <system_error>
#include <thread>

#include "platform/registry_store.h"
#include "platform/save_together.h"
#include "tests/support/no_file_handles.h"
#include "tests/support/temp_folder.h"

namespace station {
namespace {

constexpr const char* kKey = R"(HKEY_CURRENT_USER\SOFTWARE\Tolvane)";

RegistryValue Text(std::string text) {
  return {RegistryType::Text, std::move(text)};
}

class RegistryHiveTest : public testing::Test {
 protected:
  // Each call makes a new object, so a value that another hive holds only in memory doesn't show
  // up here.
  RegistryHive Hive() const { return RegistryHive(file, 0600); }
  std::string Stored(const std::string& name) const {
    const auto value = Hive().Find(kKey, name);
    return value ? value->data : "(none)";
  }

  TempFolder folder;
  // The parent folder doesn't exist when a test starts, so the first write has to create it. The
  // initializer uses folder, which must therefore stay declared first.
  const std::filesystem::path file = folder / "new folder/user.reg";
};

TEST_F(RegistryHiveTest, WritersDoNotLoseEachOthersValues) {
  constexpr int kWriters = 8, kValues = 20;
  std::vector<std::thread> writers;
  for (int writer = 0; writer < kWriters; ++writer) {
    writers.emplace_back([this, writer] {
      RegistryHive own = Hive();  // As another process has it.
      for (int i = 0; i < kValues; ++i) {
        own.Set(kKey, std::to_string(writer) + '.' + std::to_string(i), Text("x"));
      }
    });
  }
  for (std::thread& writer : writers) writer.join();
  // The names run from 0.0 to 7.19, all different, so 8 * 20 = 160 must remain. A Set that wrote
  // back a stale copy of the file would drop names that other writers had just added.
  EXPECT_EQ(Hive().ValueNames(kKey).size(), kWriters * kValues);
}

// The child stores without end and reports each round through the pipe after both Sets have
// returned. The parent kills it at an arbitrary moment, then checks that no reported round was
// lost and that the file still works.
TEST_F(RegistryHiveTest, SurvivesBeingKilled) {
  int confirmed[2];
  ASSERT_EQ(pipe(confirmed), 0);
  const pid_t writer = fork();
  if (writer == 0) {
    RegistryHive own = Hive();
    for (int i = 1;; ++i) {
      own.Set(kKey, "Count", Text(std::to_string(i)));
      // The length changes with each round, from 0 to 60,000 characters: round 6 writes 60,000 and
      // round 7 none. The kill can thus hit a file that is growing or shrinking.
      own.Set(kKey, "Ballast", Text(std::string(i % 7 * 10'000, 'x')));
      // _exit skips the exit handlers and buffered output that the child has inherited from the
      // test program.
      if (write(confirmed[1], &i, sizeof i) < 0) _exit(1);
    }
  }
  int count = 0;
  while (count < 50) ASSERT_EQ(read(confirmed[0], &count, sizeof count), sizeof count);
  kill(writer, SIGKILL);
  waitpid(writer, nullptr, 0);
  // The parent's own writing end has to go first. While it is open, the loop below would never see
  // the end of the pipe. That loop empties the pipe, so count ends as the last round reported.
  close(confirmed[1]);
  while (read(confirmed[0], &count, sizeof count) > 0) {
  }
  close(confirmed[0]);
  // The stored number may be ahead: if the child dies after storing 58 but before reporting it,
  // count is 57.
  EXPECT_GE(std::stoi(Stored("Count")), count);
  RegistryHive own = Hive();
  own.Set(kKey, "After", Text("works"));
  EXPECT_EQ(Stored("After"), "works");
}

TEST_F(RegistryHiveTest, KeepsAValueThatCannotBeWrittenYet) {
  // A plain file with the folder's name makes it impossible to create the folder, and so to write
  // the hive.
  WriteWholeFile(folder / "new folder", "stands in the way");
  RegistryHive hive = Hive();
  try {
    hive.Set(kKey, "a", Text("1"));
    ADD_FAILURE() << "A lost value was reported as stored";
  } catch (const std::system_error& e) {
    EXPECT_THAT(e.what(), testing::HasSubstr(file.string()));
  }
  // The failed Set still leaves its value in the hive's memory. The next Set that gets through
  // writes it too, which is why "a" and "b" are both in the file below.
  EXPECT_EQ(hive.Find(kKey, "a"), Text("1"));

  std::filesystem::remove(folder / "new folder");
  hive.Set(kKey, "b", Text("2"));
  EXPECT_EQ(Stored("a") + Stored("b"), "12");
}

TEST_F(RegistryHiveTest, FullDiskLeavesTheOldFile) {
  RegistryHive hive = Hive();
  hive.Set(kKey, "a", Text("1"));
  const std::string before = ReadWholeFile(file);

  // Writing past the size limit raises SIGXFSZ, which ends the process by default. When it is
  // ignored, the write fails with an error that Set can report.
  const auto old_handler = signal(SIGXFSZ, SIG_IGN);
  rlimit old_limit;
  getrlimit(RLIMIT_FSIZE, &old_limit);
  // The old content would fit with 10 bytes to spare, but the new value alone has 19. The hard
  // limit stays as it was, so that the soft one can be raised again afterwards.
  const rlimit full{before.size() + 10, old_limit.rlim_max};
  setrlimit(RLIMIT_FSIZE, &full);
  EXPECT_THROW(hive.Set(kKey, "b", Text("more than ten bytes")), std::system_error);
  setrlimit(RLIMIT_FSIZE, &old_limit);
  signal(SIGXFSZ, old_handler);

  EXPECT_EQ(ReadWholeFile(file), before);
  // With the limit lifted, Flush alone stores the value that the failed Set left in memory.
  hive.Flush();
  EXPECT_EQ(Stored("b"), "more than ten bytes");
}

TEST_F(RegistryHiveTest, DefaultsWaitAndGiveWayToOthers) {
  RegistryHive hive = Hive();
  hive.SetDefault(kKey, "mine", Text("default"));
  hive.SetDefault(kKey, "theirs", Text("default"));
  EXPECT_EQ(hive.Find(kKey, "mine"), Text("default"));
  // A default can be found at once but doesn't cause a write by itself.
  EXPECT_FALSE(std::filesystem::exists(file));

  // Another hive stores a real value for a name that has only a default here. After Look it wins
  // over the default, and Flush must add "mine" without putting the default back over "theirs".
  Hive().Set(kKey, "theirs", Text("set"));
  hive.Look();
  EXPECT_EQ(hive.Find(kKey, "theirs"), Text("set"));
  hive.Flush();
  EXPECT_EQ(Stored("mine"), "default");
  EXPECT_EQ(Stored("theirs"), "set");
}

TEST_F(RegistryHiveTest, OneImpossibleNameDoesNotStopTheOthers) {
  RegistryHive hive = Hive();
  // A refused name or key must not stay behind as a pending change, or the valid Set that follows
  // would fail as well.
  EXPECT_THROW(hive.Set(kKey, "a\nb", Text("1")), std::invalid_argument);
  EXPECT_THROW(hive.SetDefault(std::string(kKey) + "\n", "a", Text("1")), std::invalid_argument);
  hive.Set(kKey, "a", Text("2"));
  EXPECT_EQ(Stored("a"), "2");
}

// Permissions don't stop the administrator, so a folder stands in for a closed file.
TEST_F(RegistryHiveTest, ReadsAgainOnceTheFileIsReadable) {
  // This creates a folder at the path of the file itself, not just its parents.
  std::filesystem::create_directories(file);
  RegistryHive hive = Hive();
  EXPECT_THROW(hive.Find(kKey, "a"), std::system_error);
  EXPECT_THROW(hive.Set(kKey, "b", Text("1")), std::system_error);
  const std::uint64_t version = hive.Version();
  std::filesystem::remove(file);
  WriteWholeFile(file, "[" + std::string(kKey) + "]\n\"a\"=\"2\"\n");
  hive.Look();
  // The version has to change although this hive never read the file before, because its callers
  // may have gone on without the values. "b", whose Set failed, is still there beside the "a" from
  // the file.
  EXPECT_NE(hive.Version(), version);
  EXPECT_EQ(hive.Find(kKey, "a"), Text("2"));
  EXPECT_EQ(hive.Find(kKey, "b"), Text("1"));
}

TEST_F(RegistryHiveTest, ReadsAgainOnceThereAreFileHandles) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "The sanitizers need file handles of their own";
#endif
  Hive().Set(kKey, "a", Text("1"));
  RegistryHive hive = Hive();
  {
    // The handles come back at the end of this block, before Look. The file is the same
    // throughout, so Look has to remember that reading failed; comparing the file's state would
    // show no change.
    const NoFileHandles none;
    EXPECT_THROW(hive.Find(kKey, "a"), std::system_error);
  }
  const std::uint64_t version = hive.Version();
  hive.Look();
  EXPECT_NE(hive.Version(), version) << "or settings go on with their defaults";
  EXPECT_EQ(hive.Find(kKey, "a"), Text("1"));
}

TEST_F(RegistryHiveTest, SeesWhatAnEditorChanged) {
  RegistryHive hive = Hive();
  hive.Set(kKey, "a", Text("1"));
  const std::uint64_t version = hive.Version();
  std::string content = ReadWholeFile(file);
  // The new text is as long as the old, so the size of the file doesn't give the change away.
  content.replace(content.find("\"1\""), 3, "\"2\"");
  WriteWholeFile(file, content);
  hive.Look();
  EXPECT_NE(hive.Version(), version);
  EXPECT_EQ(hive.Find(kKey, "a"), Text("2"));
}

TEST_F(RegistryHiveTest, IsClosedToOthersAndKeepsItsPermissions) {
  // A file that can't be examined gives 0, which matches none of the expected permissions.
  const auto permissions = [this](const char* end = "") {
    struct stat status;
    return stat((file.string() + end).c_str(), &status) == 0 ? status.st_mode & 0777 : 0;
  };
  RegistryHive hive = Hive();
  hive.Set(kKey, "a", Text("1"));
  EXPECT_EQ(permissions(), 0600u);
  EXPECT_EQ(permissions(".lock"), 0600u);
  // The group may now write and others may only read. The next Set must keep that for the file,
  // while the lock file opens to the group alone.
  chmod(file.c_str(), 0664);
  hive.Set(kKey, "a", Text("2"));
  EXPECT_EQ(permissions(), 0664u);
  EXPECT_EQ(permissions(".lock"), 0660u);  // who may not write can't hold writers up
}

TEST_F(RegistryHiveTest, ALinkStaysALink) {
  std::filesystem::create_directories(file.parent_path());
  // A relative target counts from the folder of the link, so this one lies directly in the
  // temporary folder. It doesn't exist yet: the first Set has to create it through the link, the
  // second to change it without replacing the link by a plain file.
  std::filesystem::create_symlink("../kept elsewhere.reg", file);
  Hive().Set(kKey, "a", Text("1"));
  Hive().Set(kKey, "b", Text("2"));
  EXPECT_TRUE(std::filesystem::is_symlink(file));
  EXPECT_EQ(RegistryHive(folder / "kept elsewhere.reg", 0600).ValueNames(kKey).size(), 2u);
}

TEST_F(RegistryHiveTest, SavesManyValuesAtOnce) {
  RegistryHive hive = Hive();
  const auto save = [&] {
    hive.Set(kKey, "a", Text("1"));
    hive.Set(kKey, "b", Text("2"));
    // Inside SaveTogether both Sets stay in memory. The exception reaches the caller, yet the
    // values set before it are saved.
    EXPECT_FALSE(std::filesystem::exists(file));
    throw std::runtime_error("stops half-way");
  };
  EXPECT_THROW(SaveTogether(save), std::runtime_error);
  EXPECT_EQ(Stored("a") + Stored("b"), "12");
}

TEST(RegistryStore, ImportsIntoBothHivesOrNotAtAll) {
  const TempFolder folder;
  RegistryStore store(folder.Path());
  const auto file = folder / "export.reg";
  const std::string both =
      "Windows Registry Editor Version 5.00\r\n\r\n"
      "[HKEY_LOCAL_MACHINE\\SOFTWARE\\A]\r\n\"x\"=\"machine\"\r\n\r\n"
      "[HKEY_CURRENT_USER\\SOFTWARE\\A]\r\n\"x\"=\"user\"\r\n";

  // The root that fits neither hive comes last, after two good sections. The import must therefore
  // check everything before it stores anything, which the missing machine.reg shows below.
  WriteWholeFile(file, both + "[HKEY_USERS\\S-1-5-21\\A]\r\n\"x\"=\"1\"\r\n");
  EXPECT_THROW(store.Import(file), std::invalid_argument);
  WriteWholeFile(file, "no export");
  EXPECT_THROW(store.Import(file), std::invalid_argument);
  EXPECT_THROW(store.Import(folder / "missing.reg"), std::system_error);
  EXPECT_FALSE(std::filesystem::exists(folder / "machine.reg"));

  WriteWholeFile(file, both);
  store.Import(file);
  // A second store on the same folder shows that the values reached the files.
  RegistryStore other(folder.Path());
  for (const auto& [key, value] : {std::pair(R"(HKEY_LOCAL_MACHINE\SOFTWARE\A)", "machine"),
                                   std::pair(R"(HKEY_CURRENT_USER\SOFTWARE\A)", "user")}) {
    EXPECT_EQ(other.HiveOf(key).Find(key, "x"), Text(value));
  }
}

TEST(RegistryStore, StaysInItsFolderWhenTheProgramChangesItsOwn) {
  const TempFolder folder;
  const std::filesystem::path before = std::filesystem::current_path();
  std::filesystem::current_path(folder.Path());
  // The path is relative, so the store has to settle its folder when it is constructed. By the
  // time of the first Set, both the current folder and the variable are back to what they were.
  setenv("STATION_REGISTRY", "registry", 1);
  RegistryStore store;
  std::filesystem::current_path(before);
  unsetenv("STATION_REGISTRY");
  store.HiveOf(kKey).Set(kKey, "x", Text("1"));
  EXPECT_EQ(RegistryStore(folder / "registry").HiveOf(kKey).Find(kKey, "x"), Text("1"));
}

}  // namespace
}  // namespace station
