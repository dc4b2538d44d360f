// Installs the station from the disc that the program lies on, for the user who starts it, and
// starts the front end on the disc's database.

#include <xcb/xcb.h>

#include <QApplication>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <filesystem>
#include <stdexcept>
#include <system_error>

#include "installer/browser_features.h"
#include "installer/install.h"
#include "installer/install_log.h"
#include "installer/setup_form.h"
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

// Qt ends a program that finds no display with advice to install it again.
bool HasDisplay() {
  xcb_connection_t* display = xcb_connect(nullptr, nullptr);
  const bool is_there = !xcb_connection_has_error(display);
  xcb_disconnect(display);
  return is_there;
}

// False when another process holds the lock. A file that can't be opened says nothing about others.
bool LockUnlessInUse(TZRWriteLock& lock) {
  if (lock.LockForWrite()) return true;
  if (lock.Failure() == std::errc::operation_would_block) return false;
  throw std::system_error(lock.Failure(), "Could not lock " + lock.FileName().string());
}

void Install(TSetupForm& form) {
  const fs::path disc = fs::read_symlink("/proc/self/exe").parent_path();
  const fs::path folder = StationFolder();
  const fs::path target = folder / "Tessarondel Viewer";
  // The installation empties the folder, and a link may lead to the user's own files.
  if (fs::is_symlink(target)) fs::remove(target);
  fs::create_directories(target);
  fs::permissions(folder, fs::perms::owner_all);  // pictures and records are the user's alone
  StartInstallLog(folder / "VODederoInstall.log");

  TZRWriteLock installer_lock(folder / "VODEDERO_INSTALLER4.lck");
  if (!LockUnlessInUse(installer_lock)) {
    LogInstall("Exiting - CD Viewer Installer already running");
    std::fputs("Tessarondel CD Viewer is being installed already.\n", stderr);
    return;
  }
  LogInstall("Starting CD Viewer Installation from " + disc.string());
  TZRWriteLock viewer_lock(target / kViewerLock);
  if (!LockUnlessInUse(viewer_lock)) {
    throw std::runtime_error(
        "Tessarondel Disc Viewer is still running. Please close it and retry.");
  }

  form.ShowDuring([&] {
    WriteBrowserFeatures();
    InstallStation(disc, target, [&](double done) { form.ShowProgress(done); });
  });
  viewer_lock.UnLock();  // the front end locks it for itself

  const fs::path front_end = target / "TessViewer.exe";
  LogInstall("Starting " + front_end.string());
  ShellExecuteApp(front_end, {"PACS.fdb", disc / "", "False"}, target);
}

}  // namespace

int main(int count, char** arguments) {
  // For installing without anybody who looks on.
  const bool is_unseen = qgetenv("QT_QPA_PLATFORM").startsWith("offscreen");
  if (!is_unseen && !HasDisplay()) {
    std::fputs("Tessarondel CD Viewer needs a display, and none answers at DISPLAY.\n", stderr);
    return EXIT_FAILURE;
  }
  if (!is_unseen) qputenv("QT_QPA_PLATFORM", "xcb");

  const QApplication application(count, arguments);
  QGuiApplication::setApplicationDisplayName("Tessarondel CD Viewer Installer");
  TSetupForm form;
  try {
    Install(form);
    return EXIT_SUCCESS;
  } catch (const std::exception& error) {
    LogInstall(error.what());
    std::fprintf(stderr, "%s\n", error.what());
    if (!is_unseen) form.ShowFailure(error.what());
    return EXIT_FAILURE;
  }
}
