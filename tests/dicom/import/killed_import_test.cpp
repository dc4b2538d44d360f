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
#include <system_error>
#include <thread>
#include <vector>

#include "foundation/files.h"
#include "foundation/process.h"
#include "foundation/text.h"
#include "gmock/gmock.h"
#include "tests/support/ct_image.h"
#include "tests/support/database_name.h"
#include "tests/support/eventually.h"
#include "tests/support/own_locks.h"
#include "tests/support/rows.h"
#include "tests/support/temp_folder.h"
#include "tests/support/test_database.h"

namespace station {
namespace {

constexpr int kSlices = 120;

// Runs the real front_end program in child processes against the test's database and a volume in a
// temporary folder. A test logs in, starts imports with Start or KillImport, and then compares the
// rows with the files on the volume.
class KilledImport : public ::testing::Test {
 protected:
  KilledImport() {
    // Children get this process's environment through environ in Start, so both variables have to
    // be set before the first child starts.
    setenv("STATION_REGISTRY", folder_.Path().c_str(), 1);
    setenv("STATION_PASSWORD", TestDatabase::kPassword, 1);
    std::filesystem::create_directories(folder_ / "volume");
    DbConnection connection({.login = database_.Login()});
    connection.Open();
    DbStatement(connection, "INSERT INTO VOLUMES (VOLUMEID, BASEPATH) VALUES ('V1', :PATH)")
        .Execute({{"PATH", (folder_ / "volume").native()}});
    Write("disc", 256, "20240201");
  }

  // The slices as a disc has them that was written on this day.
  void Write(const char* disc, int size, const char* day) const {
    for (int number = 1; number <= kSlices; ++number) {
      const auto slice = CTImage{.InstanceNumber = number, .Size = size}.Make();
      // The day is what sets the versions apart as older and newer: the tests write 20240201 and
      // 20990101.
      slice->SeriesObjectAttribute.InstanceCreationDate = day;
      slice->SaveToFile(folder_ / disc / std::to_string(number));
    }
  }

  // The front end's program with these words; its output goes to the file.
  pid_t Start(std::vector<std::string> words) const {
    // words is a copy, so the program's path and the database can go in front of what the caller
    // passed: login x becomes front_end --database name login x.
    words.insert(words.begin(), {GetProcessModuleFileName().parent_path() / "front_end",
                                 "--database", database_.Name()});
    std::vector<char*> arguments;
    // The pointers lead into the strings of words, which therefore must neither grow nor go away
    // before posix_spawn has returned. The null pointer after them ends the list.
    for (std::string& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    // O_TRUNC empties the file with each start, so what a child printed has to be read before the
    // next one is started.
    posix_spawn_file_actions_addopen(&files, STDOUT_FILENO, output_.c_str(),
                                     O_WRONLY | O_CREAT | O_TRUNC, 0600);
    pid_t child;
    const int error = posix_spawn(&child, arguments[0], &files, nullptr, arguments.data(), environ);
    posix_spawn_file_actions_destroy(&files);
    // Else the test would kill whatever has the number.
    if (error != 0) throw std::system_error(error, std::generic_category(), words[0]);
    return child;
  }

  // Gives the raw status of waitpid, which is 0 only for a child that exited with code 0; one that
  // was ended by a signal gives another value.
  static int Wait(pid_t child) {
    int status;
    waitpid(child, &status, 0);
    return status;
  }

  // The program prints the session, which later calls pass behind --session. A failed login is
  // reported but doesn't end the test.
  std::string LogIn() const {
    EXPECT_EQ(Wait(Start({"login", TestDatabase::kAdministrator})), 0);
    return Trim(ReadWholeFile(output_));
  }

  using Time = std::filesystem::file_time_type;

  std::set<std::string> StoredFiles(Time written_since = Time::min()) const {
    std::set<std::string> files;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder_ / "volume")) {
      // A file may go away between the listing and these questions, so errors go to gone instead
      // of being thrown. A failed last_write_time gives Time::min(), which would pass the default
      // bound; hence the last condition.
      std::error_code gone;
      if (entry.is_regular_file(gone) && entry.last_write_time(gone) >= written_since && !gone) {
        files.insert(entry.path());
      }
    }
    return files;
  }

  std::set<std::string> RecordedFiles(DbConnection& connection) const {
    return FilesIn(connection, "SELECT LOCALFILEID FROM SERIESOBJECTS");
  }
  // Without those that were written but couldn't be recorded, which wait to be deleted.
  std::set<std::string> KeptFiles(DbConnection& connection) const {
    const std::set<std::string> recorded = RecordedFiles(connection);
    std::set<std::string> kept = StoredFiles();
    for (const std::string& file : FilesIn(connection, "SELECT FILENAME FROM FILEDELETEQUEUE")) {
      if (!recorded.contains(file)) kept.erase(file);
    }
    return kept;
  }
  std::set<std::string> FilesIn(DbConnection& connection, const char* sql) const {
    std::set<std::string> files;
    DbStatement names(connection, sql);
    for (names.Open(); names.Fetch();) {
      files.insert(FileBelow(folder_ / "volume", names[0].AsString()));
    }
    return files;
  }

  // Images of this size that the database knows and that can be read.
  int CountStored(int size) const {
    DbConnection connection({.login = database_.Login()});
    connection.Open();
    DbStatement places(connection, "SELECT LOCALFILEID FROM SERIESOBJECTS WHERE FILEEXISTS = 'Y'");
    int count = 0;
    for (places.Open(); places.Fetch();) {
      const auto image = ReadDicomObject(FileBelow(folder_ / "volume", places[0].AsString()));
      // Tag 0028,0010 is the number of pixel rows, which tells the 256 version from the 128 one.
      // The comparison adds 1 or 0.
      count += image->DicomInfo().GetTagUint16({0x0028, 0x0010}) == size;
    }
    return count;
  }

  // Begins an import, and kills it some time after that many files are there.
  void KillImport(const std::vector<std::string>& words, std::size_t enough,
                  Time written_since = Time::min()) {
    const pid_t import = Start(words);
    // With enough at 0 the condition holds at once, and the kill may come before the first file.
    // If the expectation fails, the child is still killed and waited for.
    EXPECT_TRUE(Eventually([&] { return StoredFiles(written_since).size() >= enough; }));
    std::this_thread::sleep_for(std::chrono::milliseconds(random_() % 50));
    kill(import, SIGKILL);
    Wait(import);
  }

  std::minstd_rand random_{std::random_device{}()};
  const OwnLocks locks_;
  const TempFolder folder_;
  const TestDatabase database_;
  const std::string output_ = folder_ / "output";
};

TEST_F(KilledImport, IsCompletedByTheNextOne) {
  const std::vector<std::string> words = {"--session", LogIn(), "import", folder_ / "disc"};
  // The limits are 40, 80 and 120, so the rounds wait for at most 39, 79 and 119 files.
  for (int round = 1; round <= 3; ++round) KillImport(words, random_() % (round * kSlices / 3));
  EXPECT_EQ(Wait(Start(words)), 0);

  DbConnection connection({.login = database_.Login()});
  connection.Open();
  EXPECT_EQ(ReadRows(connection,
                     "SELECT FILEEXISTS, VOLUMEID, COUNT(*) FROM SERIESOBJECTS"
                     " GROUP BY FILEEXISTS, VOLUMEID"),
            "Y V1 " + std::to_string(kSlices));
  const std::set<std::string> recorded = RecordedFiles(connection);
  EXPECT_EQ(KeptFiles(connection), recorded);
  for (const std::string& file : recorded) EXPECT_NO_THROW(ReadDicomObject(file));
}

// Each either is replaced or comes again with the next try; nothing of the old ones counts as new.
TEST_F(KilledImport, ReplacesEveryImageByItsNewerVersion) {
  const std::string session = LogIn();
  EXPECT_EQ(Wait(Start({"--session", session, "import", folder_ / "disc"})), 0);
  Write("corrected", 128, "20990101");
  const std::vector<std::string> words = {"--session", session, "import", folder_ / "corrected"};
  // Taken after the first import has ended, so that KillImport counts files of the corrected
  // version and not the 120 old ones.
  const Time start = Time::clock::now();
  for (int round = 1; round <= 3; ++round) {
    KillImport(words, random_() % (round * kSlices / 3), start);
  }
  EXPECT_EQ(Wait(Start(words)), 0);
  EXPECT_EQ(CountStored(128), kSlices);
}

TEST_F(KilledImport, OfTwoVersionsThatTwoStationsStoreAtOnceTheNewerStands) {
  if (DatabaseName("").empty()) GTEST_SKIP() << "Only a server lets two stations in";
  const std::string session = LogIn();
  Write("corrected", 128, "20990101");
  const pid_t one = Start({"--session", session, "import", folder_ / "disc"});
  EXPECT_EQ(Wait(Start({"--session", session, "import", folder_ / "corrected"})), 0);
  EXPECT_EQ(Wait(one), 0);
  EXPECT_EQ(CountStored(128), kSlices);
}

TEST_F(KilledImport, LeavesNoImageThatNeverComes) {
  if (!DatabaseName("").empty()) GTEST_SKIP() << "Others may be importing on a shared database";
  KillImport({"--session", LogIn(), "import", folder_ / "disc"}, kSlices / 4);
  // The session isn't needed here: this is the one start of the program between the kill and the
  // look at the tables, and after it no row may still wait for its file.
  LogIn();
  DbConnection connection({.login = database_.Login()});
  connection.Open();
  EXPECT_EQ(ReadRows(connection, "SELECT DISTINCT FILEEXISTS, VOLUMEID FROM SERIESOBJECTS"),
            "Y V1");
  EXPECT_EQ(KeptFiles(connection), RecordedFiles(connection));
}

}  // namespace
}  // namespace station
