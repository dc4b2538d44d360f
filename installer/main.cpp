// Installs the station from the disc that the program lies on, for the user who starts it, and
// starts the front end on the disc's database.

#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <exception>
#include <filesystem>
#include <stdexcept>

#include "installer/install.h"
#include "installer/install_log.h"
#include "installer/start_program.h"
#include "installer/write_lock.h"

namespace fs = std::filesystem;
using namespace station;

namespace {

// Not the temporary folder: that may lie in memory, or forbid programs.
fs::path StationFolder() {
  const char* cache = std::getenv("XDG_CACHE_HOME");
  const char* home = std::getenv("HOME");
  if (cache && fs::path(cache).is_absolute()) return fs::path(cache) / "tolvane-station";
  if (home && fs::path(home).is_absolute()) return fs::path(home) / ".cache/tolvane-station";
  throw std::runtime_error("The environment variable HOME names no folder to install into.");
}

void ShowProgress(double done) {
  static const bool is_terminal = isatty(STDERR_FILENO);
  if (is_terminal) std::fprintf(stderr, "\r%3.0f %%%s", done * 100, done < 1 ? "" : "\n");
}

void Run() {
  const fs::path disc = fs::read_symlink("/proc/self/exe").parent_path();
  const fs::path folder = StationFolder();
  const fs::path target = folder / "Tessarondel Viewer";
  fs::create_directories(target);
  fs::permissions(folder, fs::perms::owner_all);  // pictures and records are the user's alone
  StartInstallLog(folder / "VODederoInstall.log");

  TZRWriteLock installer_lock(folder / "VODEDERO_INSTALLER4.lck");
  if (!installer_lock.LockForWrite()) {
    LogInstall("Exiting - CD Viewer Installer already running");
    std::fputs("Tessarondel CD Viewer is being installed already.\n", stderr);
    return;
  }
  LogInstall("Starting CD Viewer Installation from " + disc.string());
  TZRWriteLock viewer_lock(target / kViewerLock);
  if (!viewer_lock.LockForWrite()) {
    throw std::runtime_error(
        "Tessarondel Disc Viewer is still running. Please close it and retry.");
  }

  std::fputs("Tessarondel CD Viewer is installing ...\n", stderr);
  InstallStation(disc, target, ShowProgress);
  viewer_lock.UnLock();  // the front end locks it for itself

  const fs::path front_end = target / "TessViewer.exe";
  LogInstall("Starting " + front_end.string());
  ShellExecuteApp(front_end, {"PACS.fdb", disc / "", "False"}, target);
}

}  // namespace

int main() {
  try {
    Run();
    return EXIT_SUCCESS;
  } catch (const std::exception& error) {
    LogInstall(error.what());
    std::fprintf(stderr, "%s\n", error.what());
    return EXIT_FAILURE;
  }
}
