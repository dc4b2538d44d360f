// Imports side by side, and imports that can't go on.

#include "dicom/import/bulk_import.h"

#include <gmock/gmock.h>
#include <sys/resource.h>

#include <atomic>
#include <csignal>
#include <cstdlib>
#include <thread>

#include "dicom/import/folder_import.h"
#include "tests/dicom/import/import_station.h"

namespace station {
namespace {

using testing::AllOf;
using testing::Contains;
using testing::HasSubstr;
using testing::SizeIs;

class BulkImportTest : public ImportStation {
 protected:
  static constexpr int kSlices = 30;

  // A series in a folder of its own.
  std::filesystem::path WriteSeries(int number) const {
    CTImage slice{.PatientID = "P" + std::to_string(number),
                  .StudyInstanceUID = "1.2.3." + std::to_string(number),
                  .SeriesInstanceUID = "1.2.3." + std::to_string(number) + ".1",
                  .Size = 16};
    const std::filesystem::path folder = disc_ / std::to_string(number);
    for (slice.InstanceNumber = 1; slice.InstanceNumber <= kSlices; ++slice.InstanceNumber) {
      slice.Make()->SaveToFile(folder / std::to_string(slice.InstanceNumber));
    }
    return folder;
  }

  // Start returns before the import is through, so tests wait here before they look at its
  // results. There is no time limit: an import that never stops hangs the test.
  static void WaitFor(const TZRFolderImportMgr& imports) {
    while (!imports.IsStopped()) std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }

  static std::string CountRows() {
    // RDB$DATABASE has exactly one row, so the three counts come as one line: patients, studies
    // and objects, such as "1 1 30".
    return Rows(
        "SELECT (SELECT COUNT(*) FROM PATIENTMODULE), (SELECT COUNT(*) FROM PATIENTSTUDY),"
        " (SELECT COUNT(*) FROM SERIESOBJECTS) FROM RDB$DATABASE");
  }

  const TempFolder journals_;
};

TEST_F(BulkImportTest, ImportsSideBySideTellOfTheirOwnFiles) {
  constexpr int kImports = 4;
  std::atomic<int> done[kImports] = {}, foreign = 0;
  std::vector<std::jthread> threads;
  for (int i = 0; i < kImports; ++i) {
    // The capture calls WriteSeries in this thread, before the new one starts, so the files of an
    // import are complete when it lists them.
    threads.emplace_back([&, i, folder = WriteSeries(i)] {
      BulkImport import({}, [&](const std::filesystem::path& file, const ImportResult& result) {
        if (result.status == TStoreStatus::ssSuccess) ++done[i];
        if (file.parent_path() != folder) ++foreign;
      });
      for (const auto& file : std::filesystem::directory_iterator(folder)) import.Add(file);
      // How many files the first import has stored by now is open, so its successes are counted
      // and not compared with a fixed number.
      if (i == 0) import.Cancel();
      import.Finish();
    });
  }
  // Destroying a jthread joins it. The counters are final only after that.
  threads.clear();
  EXPECT_EQ(foreign, 0);
  for (int i = 1; i < kImports; ++i) EXPECT_EQ(done[i], kSlices) << "the first was cancelled alone";
  // The three others add 90 rows to those of the cancelled import: a reported success without a
  // row would show here, and so would a row without a report.
  EXPECT_EQ(Rows("SELECT COUNT(*) FROM SERIESOBJECTS WHERE FILEEXISTS = 'Y'"),
            std::to_string(done[0] + (kImports - 1) * kSlices));
}

TEST_F(BulkImportTest, EndsWithItsCauseWhenNoVolumeTakesAnything) {
  const std::filesystem::path folder = WriteSeries(1);
  // The volume goes after the files are written and before the import starts, so it finds nowhere
  // to store them.
  std::filesystem::remove_all(volume_.Path());
  TZRFolderImportMgr imports(journals_.Path());
  imports.Start(folder);
  WaitFor(imports);
  // The log has to name the folder along with the cause, and nothing may count as processed or
  // leave a row behind.
  EXPECT_THAT(imports.GetErrorLog(), Contains(AllOf(HasSubstr('\'' + folder.native() + '\''),
                                                    HasSubstr("does not exist"))));
  EXPECT_EQ(imports.GetStatus().ProcessedCount, 0);
  EXPECT_EQ(CountRows(), "0 0 0");
}

TEST_F(BulkImportTest, EndsWithItsCauseWhenTheDatabaseIsGone) {
  const std::filesystem::path folder = WriteSeries(1);
  ReleaseADODBPool();
  const DbPoolOptions gone{.login = {.database = disc_ / "none.fdb"},
                           .retry_timeout = std::chrono::seconds(1)};
  // Init fails as there is no such database, and the import below then has to work with this pool.
  // The short retry_timeout keeps the waiting down.
  EXPECT_ANY_THROW(GetADODBPool()->Init(gone));
  TZRFolderImportMgr imports(journals_.Path());
  imports.Start(folder);
  WaitFor(imports);
  EXPECT_THAT(imports.GetErrorLog(), Contains(HasSubstr('\'' + folder.native() + '\'')));
  EXPECT_EQ(imports.GetStatus().ProcessedCount, 0);
}

// Trying each of thousands of files alone would take hours, and look like files with a fault.
TEST_F(BulkImportTest, EndsWithItsCauseWhenTheDatabaseIsFullAndGoesOnWhenItHasRoom) {
  if (std::getenv("STATION_TEST_SERVER")) GTEST_SKIP() << "the server writes, not this process";
  const std::filesystem::path folder = WriteSeries(1);
  TZRFolderImportMgr imports(journals_.Path());

  // Files of this test are smaller, those of databases aren't.
  const auto old_handler = signal(SIGXFSZ, SIG_IGN);
  rlimit old_limit;
  getrlimit(RLIMIT_FSIZE, &old_limit);
  // Just the soft limit is lowered, to 1 MiB. The hard one stays, otherwise the old limit couldn't
  // be set again below.
  const rlimit full{1 << 20, old_limit.rlim_max};
  setrlimit(RLIMIT_FSIZE, &full);
  imports.Start(folder);
  WaitFor(imports);
  // The limit is lifted before the handler comes back, so that no late write can end the process.
  setrlimit(RLIMIT_FSIZE, &old_limit);
  signal(SIGXFSZ, old_handler);
  EXPECT_THAT(imports.GetErrorLog(),
              Contains(AllOf(HasSubstr('\'' + folder.native() + '\''), HasSubstr("write"))));
  EXPECT_EQ(imports.GetStatus().ProcessedCount, 0);

  // The same manager takes the same folder once more, and all 30 files must arrive: the failed run
  // may not have marked one of them as done.
  imports.Start(folder);
  WaitFor(imports);
  EXPECT_EQ(CountRows(), "1 1 " + std::to_string(kSlices));
}

// A station runs for months.
TEST_F(BulkImportTest, EndedImportsKeepNoFilesOpenAndDontSpeakForLaterOnes) {
  const std::filesystem::path first = WriteSeries(1), second = WriteSeries(2);
  // With 29 files here and 30 in the first folder, a count left over from the first import would
  // be noticed.
  std::filesystem::remove(second / "1");
  TZRFolderImportMgr imports(journals_.Path());
  for (const auto& [folder, count] : {std::pair(first, kSlices), std::pair(second, kSlices - 1)}) {
    imports.Start(folder);
    WaitFor(imports);
    EXPECT_EQ(imports.GetStatus().ProcessedCount, count);
  }
  std::vector<std::string> open;
  // Linux shows each open descriptor of the process as a link to its file here.
  for (const auto& file : std::filesystem::directory_iterator("/proc/self/fd")) {
    std::error_code closed;
    // A descriptor can be closed between listing and reading. With the error code this gives an
    // empty name, not an exception.
    const std::string name = std::filesystem::read_symlink(file, closed);
    if (name.starts_with(journals_.Path().native())) open.push_back(name);
  }
  EXPECT_THAT(open, SizeIs(0));
}

}  // namespace
}  // namespace station
