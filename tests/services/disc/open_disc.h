#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <string>
#include <thread>

#include "foundation/process.h"
#include "tests/front_end/run_program.h"
#include "tests/support/temp_folder.h"

namespace station {

// Makes a disc of a patient's DICOM files, which every other station can read, too, and opens it as
// at the patient's home. Returns the page that the browser shows, once all is drawn.
inline std::string OpenDisc(const std::filesystem::path& files) {
  const TempFolder folder;
  const std::string disc = folder / "disc", home = folder / "home";
  const std::string tool = GetProcessModuleFileName().parent_path() / "../../../tools/make_disc";
  const Outcome made = RunProgram(tool + " " + files.string() + " " + disc);
  EXPECT_EQ(made.exit_code, 0) << made.output;
  const std::string explicit_little_endian("1.2.840.10008.1.2.1\0", 20);
  for (const auto& entry : std::filesystem::recursive_directory_iterator(disc + "/IMAGES")) {
    if (!entry.is_regular_file()) continue;
    EXPECT_NE(ReadWholeFile(entry).find(explicit_little_endian), std::string::npos) << entry;
  }

  WriteWholeFile(home + "/bin/xdg-open", "#!/bin/sh\n");
  const Outcome opened =
      RunProgram("unset XDG_CACHE_HOME; export QT_QPA_PLATFORM=offscreen HOME=" + home +
                 "; PATH=$HOME/bin:$PATH; chmod +x $HOME/bin/*; " + disc + "/viewer");
  EXPECT_EQ(opened.exit_code, 0) << opened.output;
  const std::string page = home + "/Tessarondel Viewer";
  for (int i = 0; i < 300 && !std::filesystem::exists(page + "/drawn.js"); ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
  }
  return ReadWholeFile(page + "/index.html");
}

}  // namespace station
