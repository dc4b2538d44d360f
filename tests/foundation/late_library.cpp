#include "foundation/late_library.h"

#include <dlfcn.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <zlib.h>

#include <filesystem>
#include <fstream>

#include "foundation/process.h"

namespace station {
namespace {

namespace fs = std::filesystem;

fs::path LibraryOf(const void* function) {
  Dl_info library;
  return ::dladdr(function, &library) ? library.dli_fname : "";
}

TEST(LateLibrary, ComesFromTheFolderOfTheProgram) {
  const fs::path copy = GetProcessModuleFileName().replace_filename("libLateTest.so");
  fs::copy_file(LibraryOf(reinterpret_cast<const void*>(&::zlibVersion)), copy,
                fs::copy_options::overwrite_existing);
  LateLibrary library("libLateTest.so");
  const auto version = library.GetFunction<const char*()>("zlibVersion");
  EXPECT_STREQ(version(), ::zlibVersion());
  EXPECT_EQ(LibraryOf(reinterpret_cast<const void*>(version)), copy);
  EXPECT_THROW(library.GetFunction<void()>("DCMReadVideoFrame"), EZRDelayLoadFailure);
  fs::remove(copy);
}

TEST(LateLibrary, ComesFromTheSystemWhenTheCopyBesideTheProgramIsForAnotherProcessor) {
  const char* const name = "libutil.so.1";
  const fs::path copy = GetProcessModuleFileName().replace_filename(name);
  fs::copy_file(LibraryOf(reinterpret_cast<const void*>(&::zlibVersion)), copy,
                fs::copy_options::overwrite_existing);
  constexpr int kPlaceOfProcessor = 18;
  std::fstream(copy, std::ios::in | std::ios::out).seekp(kPlaceOfProcessor).put(2);
  EXPECT_TRUE(LateLibrary(name).GetFunction<int()>("forkpty"));
  fs::remove(copy);
}

TEST(LateLibrary, IsLookedForAgainWhenItWasMissing) {
  LateLibrary library("libNotInstalled.so");
  for (int attempt = 0; attempt < 2; ++attempt) {
    try {
      library.GetFunction<void()>("Anything");
      FAIL();
    } catch (const EZRDelayLoadFailure& error) {
      EXPECT_STREQ(error.what(), "Failed to load \"libNotInstalled.so\" DLL");
    }
  }
}

}  // namespace
}  // namespace station
