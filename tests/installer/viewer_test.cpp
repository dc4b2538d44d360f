#include <gmock/gmock.h>

#include <csignal>
#include <filesystem>
#include <functional>
#include <string>

#include "tests/front_end/run_program.h"
#include "tests/support/eventually.h"
#include "tests/support/temp_folder.h"

namespace station {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;

// For the shell. The path must not contain a single quote itself.
std::string Quoted(const fs::path& path) {
  return "'" + path.string() + "'";
}

// A folder that stands for a disc, and the home of the patient who starts its `viewer`. The front
// end of the disc is a script that leaves its arguments in the home.
class DiscInstaller : public testing::Test {
 protected:
  // The script writes to `new` and renames it to `started` when done, so that whoever sees
  // `started` can read all of it.
  DiscInstaller() {
    fs::create_directories(disc_);
    fs::copy(STATION_BUILD "/bin/viewer", disc_);
    Pack("tessview.cab", {{"TessViewer.exe",
                           "#!/bin/sh\nprintf '%s\\n' \"$PWD\" \"$@\" > \"$HOME/new\"\n"
                           "mv \"$HOME/new\" \"$HOME/started\"\n"}});
    Pack("pacs.cab", {{"PACS.fdb", "database"}, {"images/1/a.dcm", "image"}});
  }

  struct File {
    std::string name;
    std::string content;
  };

  // Replaces the cabinet if there is one. `gcab` runs within the content folder, so that the names
  // it stores are relative to it.
  void Pack(const std::string& cabinet, const std::vector<File>& files) {
    const fs::path content = folder_ / "content";
    std::string names;
    for (const File& file : files) {
      WriteWholeFile(content / file.name, file.content);
      names += " '" + file.name + "'";
    }
    const Outcome packed =
        RunProgram("cd " + content.string() + " && gcab -cz " + Quoted(disc_ / cabinet) + names);
    ASSERT_EQ(packed.exit_code, 0) << packed.output;
    // The next call may need a file where this one had a folder, as with `images`.
    fs::remove_all(content);
  }

  // OLD and REPLACEMENT need the same length, since a cabinet refers to its parts by their
  // offsets. Names are stored uncompressed and outside the checksums of the data, so the cabinet
  // still counts as undamaged.
  void Replace(const std::string& cabinet, const std::string& old, const std::string& replacement) {
    std::string bytes = ReadWholeFile(disc_ / cabinet);
    const std::size_t position = bytes.find(old);
    ASSERT_NE(position, bytes.npos);
    WriteWholeFile(disc_ / cabinet, bytes.replace(position, old.size(), replacement));
  }

  // BEFORE is shell text that runs in the same shell.
  Outcome Install(const std::string& before = {}) {
    // BEFORE either ends with a semicolon, as in "unset X;", or is a command that takes the quoted
    // program as its last argument, as `flock FILE` does. It comes after the exports and can undo
    // them. Without XDG_CACHE_HOME, the cache is the one in the home.
    return RunProgram("unset XDG_CACHE_HOME; export QT_QPA_PLATFORM=offscreen HOME=" +
                      home_.string() + "; " + before + " " + Quoted(disc_ / "viewer"));
  }

  // What the front end was started with, once it has been.
  std::string Started() const {
    // The front end may still be on its way when the installer has returned.
    EXPECT_TRUE(Eventually([&] { return fs::exists(home_ / "started"); }));
    return ReadWholeFile(home_ / "started");
  }

  // Declared first, since the paths below are built from it. The disc and the installed folder
  // have a space in their names, so shell text has to quote them.
  const TempFolder folder_;
  const fs::path disc_ = folder_ / "My disc";
  const fs::path home_ = folder_ / "home";
  const fs::path station_ = home_ / ".cache/tolvane-station";
  const fs::path installed_ = station_ / "Tessarondel Viewer";
};

TEST_F(DiscInstaller, UnpacksTheStationAndStartsItsFrontEnd) {
  // The cabinet has to be found whatever the case of its name, as on a disc written by Windows.
  fs::rename(disc_ / "pacs.cab", disc_ / "PACS.CAB");
  const Outcome outcome = Install();
  EXPECT_EQ(outcome.exit_code, 0) << outcome.output;
  // First the working folder, then the arguments: the database, the disc with a slash at its end,
  // and "False".
  EXPECT_EQ(Started(), installed_.string() + "\nPACS.fdb\n" + (disc_ / "").string() + "\nFalse\n");
  EXPECT_EQ(ReadWholeFile(installed_ / "images/1/a.dcm"), "image");
  // Patients' data lie here, so other users get no access.
  EXPECT_EQ(fs::status(station_).permissions(), fs::perms::owner_all);
  EXPECT_THAT(ReadWholeFile(station_ / "VODederoInstall.log"), HasSubstr("Extraction Time is "));
}

TEST_F(DiscInstaller, TellsTheBrowserHowToShowPages) {
  EXPECT_EQ(Install("export STATION_REGISTRY=\"$HOME/registry\";").exit_code, 0);
  const std::string values = ReadWholeFile(home_ / "registry/user.reg");
  const std::string key =
      "[HKEY_CURRENT_USER\\SOFTWARE\\Microsoft\\Internet Explorer\\Main\\FeatureControl\\";
  // Each value has to stand right below the line of its key. The numbers are hexadecimal: 2af9 is
  // 11001 and 80 is 128.
  for (const char* feature :
       {"FEATURE_BROWSER_EMULATION]\n\"TessViewer.exe\"=dword:00002af9\n",
        "FEATURE_GPU_RENDERING]\n\"TessViewer.exe\"=dword:00000001\n",
        "FEATURE_WEBOC_ENABLE_HTTP2]\n\"TessViewer.exe\"=dword:00000001\n",
        "FEATURE_MAXCONNECTIONSPER1_0SERVER]\n\"TessViewer.exe\"=dword:00000080\n",
        "FEATURE_MAXCONNECTIONSPERSERVER]\n\"TessViewer.exe\"=dword:00000080\n",
        "FEATURE_96DPI_PIXEL]\n\"TessViewer.exe\"=dword:00000080\n"}) {
    EXPECT_THAT(values, HasSubstr(key + feature));
  }
}

TEST_F(DiscInstaller, NeedsADisplay) {
  // Takes back the platform that `Install` has just exported, so that the display decides.
  const Outcome outcome = Install("unset QT_QPA_PLATFORM; export DISPLAY=:nowhere;");
  EXPECT_EQ(outcome.exit_code, 1);
  EXPECT_THAT(outcome.output, testing::MatchesRegex("[^\n]* needs a display[^\n]*\n"));
  // The display is checked before anything is written.
  EXPECT_FALSE(fs::exists(station_));
}

TEST_F(DiscInstaller, LeavesNothingOfAnotherPatientsDisc) {
  Install();
  // A file that came from no cabinet, so unpacking alone would not replace it.
  WriteWholeFile(installed_ / "pictures/jane.jpg", "made by the front end");
  // Here `images` is a file, which can only be written once the folder of the first disc is gone.
  Pack("pacs.cab", {{"PACS.fdb", "another"}, {"images", "a file, where there was a folder"}});
  const Outcome outcome = Install();
  EXPECT_EQ(outcome.exit_code, 0) << outcome.output;
  EXPECT_EQ(ReadWholeFile(installed_ / "PACS.fdb"), "another");
  EXPECT_TRUE(fs::is_regular_file(installed_ / "images"));
  EXPECT_FALSE(fs::exists(installed_ / "pictures"));
}

TEST_F(DiscInstaller, TakesTheFileOfTheLaterCabinet) {
  // A megabyte under the same name as the 8 bytes in pacs.cab. Comparing the whole file also shows
  // that nothing of the longer one is left behind the shorter.
  Pack("EMPTYDB.cab", {{"PACS.fdb", std::string(1 << 20, 'e')}});
  EXPECT_EQ(Install().exit_code, 0);
  EXPECT_EQ(ReadWholeFile(installed_ / "PACS.fdb"), "database");
}

TEST_F(DiscInstaller, SaysWhatIsWrongWithADisc) {
  // Noise hardly compresses, so the cabinet stays near 100,000 bytes. Cutting it to 60,000 then
  // really shortens it, and its middle byte lies in the packed data. The seed is fixed, so each
  // run gets the same bytes.
  const std::string noise = [] {
    std::string bytes(100'000, '\0');
    unsigned state = 1;
    for (char& byte : bytes) byte = static_cast<char>((state = state * 1103515245 + 12345) >> 16);
    return bytes;
  }();
  const fs::path cabinet = disc_ / "pacs.cab";
  const struct {
    const char* cause;
    std::function<void()> damage;
  } cases[] = {
      {"it is missing", [&] { fs::remove(cabinet); }},
      {"it is damaged",
       [&] {
         std::string bytes = ReadWholeFile(cabinet);
         // One flipped bit, which the checksum of its block has to reveal.
         bytes[bytes.size() / 2] ^= 1;
         WriteWholeFile(cabinet, bytes);
       }},
      {"it can't be read to its end", [&] { fs::resize_file(cabinet, 60'000); }},
      {"it is damaged", [&] { WriteWholeFile(cabinet, std::string(1000, 'x')); }},
      {"forbidden name \"../x/evil\"", [&] { Replace("pacs.cab", "in\\x\\evil", "..\\x\\evil"); }},
      {"forbidden name \"/n/x/evil\"", [&] { Replace("pacs.cab", "in\\x\\evil", "\\n\\x\\evil"); }},
  };
  for (const auto& [cause, damage] : cases) {
    SCOPED_TRACE(cause);
    // Packed anew in each round, as the damage of the last one is still there.
    Pack("pacs.cab", {{"PACS.fdb", noise}, {"in/x/evil", "evil"}});
    damage();
    const Outcome outcome = Install();
    EXPECT_EQ(outcome.exit_code, 1);
    EXPECT_THAT(outcome.output, HasSubstr("Could not extract " + cabinet.string() + " into "));
    EXPECT_THAT(outcome.output, HasSubstr(cause));
    EXPECT_FALSE(fs::exists(home_ / "started"));
    // From the installed folder, "../x/evil" would end up here.
    EXPECT_FALSE(fs::exists(station_ / "x"));
  }
}

TEST_F(DiscInstaller, SaysThatAFileCannotBeWritten) {
  // As on a full disk, writing ends in the middle of the file, or with its last bytes.
  for (const int size : {1 << 20, 9000}) {
    Pack("pacs.cab", {{"PACS.fdb", std::string(size, 'x')}});
    // Ignoring XFSZ is passed on to the installer, whose write then fails with an error instead of
    // killing it. Eight blocks are 4096 or 8192 bytes, depending on the shell, and 9000 exceeds
    // both, if only by its last bytes.
    const Outcome outcome = Install("trap '' XFSZ; ulimit -f 8;");
    EXPECT_EQ(outcome.exit_code, 1);
    EXPECT_THAT(outcome.output, HasSubstr("PACS.fdb can't be written: File too large"));
    EXPECT_FALSE(fs::exists(installed_ / "PACS.fdb"));
    // Neither the file nor the `.part` it is first written to may stay behind.
    EXPECT_FALSE(fs::exists(installed_ / "PACS.fdb.part"));
  }
}

TEST_F(DiscInstaller, CompletesWhatWasKilledInTheMiddle) {
  // 16 MiB take long enough to write for the loop below to notice the `.part` in time.
  const std::string old_content(16 << 20, 'o'), new_content(16 << 20, 'n');
  Pack("pacs.cab", {{"PACS.fdb", old_content}});
  ASSERT_EQ(Install().exit_code, 0);
  Pack("pacs.cab", {{"PACS.fdb", new_content}});
  // Starts the installer in the background and polls until the `.part` appears or the process
  // ends, then kills it. `wait` passes on its status.
  const Outcome killed = Install(R"(kill_amid() {
    "$@" &
    while kill -0 $! && ! [ -e "$HOME"/.cache/tolvane-station/*/PACS.fdb.part ]; do :; done
    kill -9 $!
    wait $!
  }; kill_amid)");
  // 128 + 9 = 137 proves that it was killed, not that it had finished before.
  EXPECT_EQ(killed.exit_code, 128 + SIGKILL) << killed.output;
  // The old file stays whole until the new one is complete. Compared with `==` so that a failure
  // doesn't print 16 MiB.
  EXPECT_TRUE(ReadWholeFile(installed_ / "PACS.fdb") == old_content);
  EXPECT_EQ(Install().exit_code, 0);
  EXPECT_TRUE(ReadWholeFile(installed_ / "PACS.fdb") == new_content);
  EXPECT_FALSE(fs::exists(installed_ / "PACS.fdb.part"));
}

TEST_F(DiscInstaller, KeepsOutOfTheWayOfARunningOne) {
  Install();
  // Only when the first front end has left its mark can the mark be removed for good; otherwise it
  // might turn up later and spoil the last check.
  Started();
  fs::remove(home_ / "started");
  // `flock` holds the lock for as long as the command it runs, here the installer itself. As
  // another one is at work already, this is no failure.
  const Outcome second = Install("flock \"$HOME/.cache/tolvane-station/VODEDERO_INSTALLER4.lck\"");
  EXPECT_EQ(second.exit_code, 0);
  EXPECT_THAT(second.output, HasSubstr("is being installed already"));

  // A shared lock on this file is the sign of a running front end. Its files must not be replaced,
  // so this time the exit code is 1.
  const Outcome in_use =
      Install("flock --shared \"$HOME/.cache/tolvane-station/Tessarondel Viewer/Viewer.lck\"");
  EXPECT_EQ(in_use.exit_code, 1);
  EXPECT_THAT(in_use.output, HasSubstr("is still running. Please close it"));
  EXPECT_FALSE(fs::exists(home_ / "started"));
}

TEST_F(DiscInstaller, SaysWhenAFileCannotBeLocked) {
  for (const fs::path& lock : {station_ / "VODEDERO_INSTALLER4.lck", installed_ / "Viewer.lck"}) {
    // The folder in place of the first lock would otherwise stop the second round too early.
    fs::remove_all(station_);
    fs::create_directories(lock);  // can't be opened for writing, not even by root
    const Outcome outcome = Install();
    EXPECT_EQ(outcome.exit_code, 1);
    EXPECT_THAT(outcome.output, HasSubstr("Could not lock " + lock.string() + ": Is a directory"));
  }
}

TEST_F(DiscInstaller, SparesTheFilesThatALinkLeadsTo) {
  WriteWholeFile(home_ / "Documents/thesis", "years of work");
  fs::create_directories(station_);
  // The installed folder is itself a link at first; clearing it must not empty what it points to.
  fs::create_directory_symlink(home_ / "Documents", installed_);
  for (int i = 0; i < 2; ++i) {
    const Outcome outcome = Install();
    EXPECT_EQ(outcome.exit_code, 0) << outcome.output;
    EXPECT_EQ(ReadWholeFile(installed_ / "PACS.fdb"), "database");
    EXPECT_EQ(ReadWholeFile(home_ / "Documents/thesis"), "years of work");
    // Lets the front end start before its folder is changed.
    Started();
    // Now a link lies deeper, where the second round has to remove it without following it. This
    // call throws if the link still exists, so the second round also proves that it was removed.
    fs::create_directory_symlink(home_ / "Documents", installed_ / "images/2");
  }
}

TEST_F(DiscInstaller, SaysWhyTheFrontEndDoesNotStart) {
  // Unpacked like the script of the fixture, but this text is no program. The error of the failed
  // start, 13 for EACCES, has to reach the installer's own output and exit code.
  Pack("tessview.cab", {{"TessViewer.exe", "no program"}});
  const Outcome outcome = Install();
  EXPECT_EQ(outcome.exit_code, 1);
  EXPECT_THAT(outcome.output, HasSubstr("Could not execute " + installed_.string() +
                                        "/TessViewer.exe, Error: 13 (Permission denied)"));
}

// The front end of real discs, over a program that breaks off.
TEST(DiscFrontEnd, SaysWhenTheImagesCannotBeDrawn) {
  const TempFolder home;
  const fs::path installed = home / "installed", page = home / "Tessarondel Viewer/index.html";
  fs::create_directories(installed);
  fs::copy(STATION_SOURCES "/installer/TessViewer.exe", installed);
  WriteWholeFile(installed / "password", "secret");
  // Waits until the browser has the page, whose lines are those that front_end writes.
  const std::string draw_one =
      "printf '%s\\n' '<p>The images appear as they are drawn.</p>' '<script>' 'reload()' "
      "'</script>' '<img src=\"1.jpg\">' > \"$HOME/Tessarondel Viewer/index.html\"\n"
      "until [ -e \"$HOME/opened\" ]; do sleep 0.1; done\n";
  // Found before the real `xdg-open`, as its folder comes first in PATH.
  WriteWholeFile(home / "bin/xdg-open", "#!/bin/sh\n: > \"$HOME/opened\"\n");
  for (const bool has_begun : {false, true}) {
    SCOPED_TRACE(has_begun);
    // The program writes its complaint to stderr and then kills itself, so it can't tidy up the
    // page.
    WriteWholeFile(installed / "front_end", "#!/bin/sh\n" + (has_begun ? draw_one : "") +
                                                "echo 'The disk <1> is full' >&2\nkill -9 $$\n");
    // `opened` is removed first, or the second round would not wait for the browser. The `chmod`
    // covers the scripts in `bin` and `installed`.
    RunProgram("export HOME=" + home.Path().string() + " PATH=\"" + (home / "bin").string() +
               ":$PATH\"; rm -f \"$HOME/opened\"; "
               "chmod +x \"$HOME\"/*/*; \"$HOME/installed/TessViewer.exe\" PACS.fdb /disc False");
    EXPECT_TRUE(fs::exists(home / "opened"));
    const std::string shown = ReadWholeFile(page);
    EXPECT_THAT(shown, HasSubstr("The disk &lt;1> is full"));
    // First and last position agree, so the message appears once.
    EXPECT_EQ(shown.find("The disk"), shown.rfind("The disk"));
    // A page that went on reloading would never come to rest on the message.
    EXPECT_THAT(shown, testing::Not(HasSubstr("reload()")));
    // Pictures that were drawn before the failure stay on the page.
    EXPECT_EQ(shown.find("1.jpg") != shown.npos, has_begun);
    EXPECT_TRUE(fs::exists(page.parent_path() / "drawn.js"));  // an open page looks for it
  }
}

}  // namespace
}  // namespace station
