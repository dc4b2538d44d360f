// The import of a disc is killed in its middle, and the next one completes it.

#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <random>
#include <set>
#include <thread>
#include <vector>

#include "foundation/files.h"
#include "foundation/process.h"
#include "foundation/text.h"
#include "gmock/gmock.h"
#include "tests/support/ct_image.h"
#include "tests/support/database_name.h"
#include "tests/support/eventually.h"
#include "tests/support/rows.h"
#include "tests/support/temp_folder.h"
#include "tests/support/test_database.h"

namespace station {
namespace {

constexpr int kSlices = 120;

class KilledImport : public ::testing::Test {
 protected:
  KilledImport() {
    setenv("STATION_REGISTRY", folder_.Path().c_str(), 1);
    setenv("STATION_PASSWORD", TestDatabase::kPassword, 1);
    std::filesystem::create_directories(folder_ / "volume");
    DbConnection connection({.login = database_.Login()});
    connection.Open();
    DbStatement(connection, "INSERT INTO VOLUMES (VOLUMEID, BASEPATH) VALUES ('V1', :PATH)")
        .Execute({{"PATH", (folder_ / "volume").native()}});
    for (int number = 1; number <= kSlices; ++number) {
      CTImage{.InstanceNumber = number, .Size = 256}.Make()->SaveToFile(folder_ / "disc" /
                                                                        std::to_string(number));
    }
  }

  // The front end's program with these words; its output goes to the file.
  pid_t Start(std::vector<std::string> words) const {
    words.insert(words.begin(), {GetProcessModuleFileName().parent_path() / "front_end",
                                 "--database", database_.Name()});
    std::vector<char*> arguments;
    for (std::string& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_addopen(&files, STDOUT_FILENO, output_.c_str(),
                                     O_WRONLY | O_CREAT | O_TRUNC, 0600);
    pid_t child;
    EXPECT_EQ(posix_spawn(&child, arguments[0], &files, nullptr, arguments.data(), environ), 0);
    posix_spawn_file_actions_destroy(&files);
    return child;
  }

  static int Wait(pid_t child) {
    int status;
    waitpid(child, &status, 0);
    return status;
  }

  std::string LogIn() const {
    EXPECT_EQ(Wait(Start({"login", TestDatabase::kAdministrator})), 0);
    return Trim(ReadWholeFile(output_));
  }

  std::set<std::string> StoredFiles() const {
    std::set<std::string> files;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder_ / "volume")) {
      if (entry.is_regular_file()) files.insert(entry.path());
    }
    return files;
  }

  // Begins an import, and kills it some time after that many files are there.
  void KillImport(const std::vector<std::string>& words, std::size_t enough) {
    const pid_t import = Start(words);
    EXPECT_TRUE(Eventually([&] { return StoredFiles().size() >= enough; }));
    std::this_thread::sleep_for(std::chrono::milliseconds(random_() % 50));
    kill(import, SIGKILL);
    Wait(import);
  }

  std::minstd_rand random_{std::random_device{}()};
  const TempFolder folder_;
  const TestDatabase database_;
  const std::string output_ = folder_ / "output";
};

TEST_F(KilledImport, IsCompletedByTheNextOne) {
  const std::vector<std::string> words = {"--session", LogIn(), "import", folder_ / "disc"};
  for (int round = 1; round <= 3; ++round) KillImport(words, random_() % (round * kSlices / 3));
  EXPECT_EQ(Wait(Start(words)), 0);

  DbConnection connection({.login = database_.Login()});
  connection.Open();
  EXPECT_EQ(ReadRows(connection,
                     "SELECT FILEEXISTS, VOLUMEID, COUNT(*) FROM SERIESOBJECTS"
                     " GROUP BY FILEEXISTS, VOLUMEID"),
            "Y V1 " + std::to_string(kSlices));
  DbStatement places(connection, "SELECT LOCALFILEID FROM SERIESOBJECTS");
  std::set<std::string> recorded;
  for (places.Open(); places.Fetch();) {
    recorded.insert(FileBelow(folder_ / "volume", places[0].AsString()));
  }
  EXPECT_EQ(StoredFiles(), recorded);
  for (const std::string& file : recorded) EXPECT_NO_THROW(ReadDicomObject(file));
}

TEST_F(KilledImport, LeavesNoImageThatNeverComes) {
  if (!DatabaseName("").empty()) GTEST_SKIP() << "Others may be importing on a shared database";
  KillImport({"--session", LogIn(), "import", folder_ / "disc"}, kSlices / 4);
  LogIn();
  DbConnection connection({.login = database_.Login()});
  connection.Open();
  EXPECT_EQ(ReadRows(connection, "SELECT DISTINCT FILEEXISTS, VOLUMEID FROM SERIESOBJECTS"),
            "Y V1");
  EXPECT_EQ(ReadRows(connection, "SELECT COUNT(*) FROM SERIESOBJECTS"),
            std::to_string(StoredFiles().size()));
}

}  // namespace
}  // namespace station
