// The station as others build on it: installed, and as part of their own project.

#include <cstdlib>
#include <string>

#include "dicom/documents/audio.h"
#include "dicom/documents/spine.h"
#include "foundation/wave_file.h"
#include "gmock/gmock.h"
#include "tests/front_end/run_program.h"
#include "tests/support/ct_image.h"
#include "tests/support/temp_folder.h"
#include "tests/support/test_database.h"

namespace station {
namespace {

using ::testing::HasSubstr;
using ::testing::StartsWith;

class InstalledTest : public ::testing::Test {
 protected:
  InstalledTest() {
    setenv("STATION_REGISTRY", folder_.Path().c_str(), 1);
    setenv("STATION_PASSWORD", TestDatabase::kPassword, 1);
    const Outcome install =
        RunProgram("cmake --install " STATION_BUILD " --prefix " + prefix_ + " >/dev/null");
    EXPECT_EQ(install.exit_code, 0) << install.output;
  }

  const TempFolder folder_;
  const std::string prefix_ = folder_ / "prefix";
};

TEST_F(InstalledTest, TheExamplesShowAnImageInTheWindowAskedFor) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "Programs without the sanitizers can't load libraries with them";
#endif
  const TestDatabase database;
  const CTImage image;
  const auto file = image.Make()->ToBytes();
  WriteWholeFile(folder_ / "disc/ct.dcm",
                 {reinterpret_cast<const char*>(file.data()), file.size()});
  std::filesystem::create_directories(folder_ / "images");
  const std::string front_end = prefix_ + "/bin/front_end --database " + database.Name();
  const Outcome import = RunProgram(
      front_end + " call VolumeProviderService.Add ID=IMAGES BasePath=" +
      (folder_ / "images").string() + " && session=$(" + front_end + " login admin) && " +
      front_end + " --session $session import " + (folder_ / "disc").string());
  ASSERT_EQ(import.exit_code, 0) << import.output;

  const std::string viewers[] = {
      prefix_ + "/share/tolvane-station/examples/viewer.py " + prefix_ + "/lib/libVexdra.so",
      STATION_BUILD "/bin/example_viewer",
  };
  const std::string picture = image.SOPInstanceUID() + ".jpg";
  for (const std::string& viewer : viewers) {
    std::string soft_tissue;
    for (const char* window : {"40 400", "1000 2000"}) {
      const Outcome outcome = RunProgram("cd " + folder_.Path().string() + " && " + viewer + " " +
                                         database.Name() + " doe " + window);
      EXPECT_EQ(outcome.exit_code, 0);
      EXPECT_THAT(outcome.output, StartsWith("DOE^JANE: Chest\n")) << viewer;
      EXPECT_THAT(outcome.output, HasSubstr(picture));
      const std::string jpeg = ReadWholeFile(folder_ / picture);
      EXPECT_THAT(jpeg, StartsWith("\xFF\xD8"));
      EXPECT_NE(jpeg, soft_tissue);
      soft_tissue = jpeg;
    }
  }
}

TEST_F(InstalledTest, ProgramsFindTheDicomLibraryWhereItWasInstalled) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "Programs without the sanitizers can't load libraries with them";
#endif
  WriteWholeFile(folder_ / "program.c",
                 "#include <quennic.h>\n#include <vexdra.h>\n"
                 "int main(void) {\n"
                 "  uint32_t count;\n"
                 "  return DCMGetLengthAndOffsetPixelsData(\"\", 0, 0, 0, &count);\n"
                 "}\n");
  const Outcome outcome =
      RunProgram("cd " + folder_.Path().string() + " && export PKG_CONFIG_PATH=" + prefix_ +
                 "/lib/pkgconfig && cc program.c $(pkg-config --cflags --libs quennic)" +
                 " -o program && LD_LIBRARY_PATH=" + prefix_ + "/lib ./program");
  EXPECT_EQ(outcome.exit_code, 0) << outcome.output;
}

TEST_F(InstalledTest, FormsAreBuiltAgainstTheirHeadersAlone) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "Programs without the sanitizers can't load libraries with them";
#endif
  const Outcome outcome = RunProgram(
      "cd " + folder_.Path().string() + " && export PKG_CONFIG_PATH=" + prefix_ +
      "/lib/pkgconfig && (cd " + prefix_ + "/include/vexdra-forms && ls */*.h) |" +
      " sed 's/.*/#include \"&\"/' > every_header.cpp && c++ -std=c++20 -fPIC every_header.cpp " +
      STATION_SOURCES "/examples/form.cpp $(pkg-config --cflags --libs vexdra-forms) -o form" +
      " && QT_QPA_PLATFORM=offscreen LD_LIBRARY_PATH=" + prefix_ + "/lib ./form form.png");
  EXPECT_EQ(outcome.exit_code, 0) << outcome.output;
  EXPECT_THAT(ReadWholeFile(folder_ / "form.png"), StartsWith("\x89PNG"));
}

TEST_F(InstalledTest, PicturesAreBuiltAgainstTheirHeadersAlone) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "Programs without the sanitizers can't load libraries with them";
#endif
  CTImage().Make()->SaveToFile(folder_ / "ct.dcm");
  const Outcome outcome = RunProgram(
      "cd " + folder_.Path().string() + " && export PKG_CONFIG_PATH=" + prefix_ +
      "/lib/pkgconfig:$PKG_CONFIG_PATH && c++ -std=c++20 -fPIC " STATION_SOURCES
      "/examples/picture.cpp $(pkg-config --cflags --libs vexdra-pictures Qt6Widgets) -o picture" +
      " && QT_QPA_PLATFORM=offscreen LD_LIBRARY_PATH=" + prefix_ + "/lib ./picture ct.dcm ct.png");
  EXPECT_EQ(outcome.exit_code, 0) << outcome.output;
  EXPECT_THAT(ReadWholeFile(folder_ / "ct.png"), StartsWith("\x89PNG"));
  const auto state = ReadDicomObject(folder_ / "ct.dcm.state");
  EXPECT_EQ(state->DicomInfo().ListTagSQ({0x0070, 0x0001}).size(), 1u) << "the second was undone";
}

TEST_F(InstalledTest, WhatUsersAddToAStudyIsMadeWithThoseHeaders) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "Programs without the sanitizers can't load libraries with them";
#endif
  const auto image = CTImage().Make();
  image->DicomInfo().SetTagStr({0x0020, 0x0052}, "1.2.3.7");  // where spines are labeled
  image->SaveToFile(folder_ / "ct.dcm");
  const std::vector<std::byte> samples(4000, std::byte{7});
  const std::vector<std::byte> sound = MakeWaveFile({{1, 8000, 16}, samples});
  WriteWholeFile(folder_ / "sound.wav",
                 {reinterpret_cast<const char*>(sound.data()), sound.size()});
  const Outcome outcome =
      RunProgram("cd " + folder_.Path().string() + " && export PKG_CONFIG_PATH=" + prefix_ +
                 "/lib/pkgconfig && c++ -std=c++20 " STATION_SOURCES "/examples/findings.cpp" +
                 " $(pkg-config --cflags --libs vexdra-pictures) -o findings" +
                 " && LD_LIBRARY_PATH=" + prefix_ + "/lib ./findings ct.dcm sound.wav .");
  ASSERT_EQ(outcome.exit_code, 0) << outcome.output;

  const auto dictation =
      std::dynamic_pointer_cast<TZRDicomAU>(ReadDicomObject(folder_ / "dictation.dcm"));
  ASSERT_TRUE(dictation);
  EXPECT_EQ(dictation->WaveformAttribute.ToWaveFile(), sound);
  const auto selection =
      std::dynamic_pointer_cast<TZRDicomKO>(ReadDicomObject(folder_ / "key_images.dcm"));
  ASSERT_TRUE(selection);
  const auto evidence =
      selection->SRAttribute.References(ReferenceList::CurrentRequestedProcedureEvidence);
  ASSERT_EQ(evidence.size(), 1u);
  EXPECT_EQ(evidence[0].SOPInstanceUID, image->SeriesObjectAttribute.SOPInstanceUID());
  const TZRDicomSpineLabeling spine(ReadDicomObject(folder_ / "spine.dcm")->File());
  ASSERT_EQ(spine.Vertebrae().size(), 1u);
  EXPECT_EQ(spine.Vertebrae()[0].VertebraID, "C2");
}

TEST(SubprojectTest, AFrontEndCanHaveTheStationInItsOwnProject) {
  const TempFolder build;
  const Outcome outcome =
      RunProgram("cmake -G Ninja -S " STATION_SOURCES "/examples -B " + build.Path().string() +
                 " && ninja -n -C " + build.Path().string() + " example_viewer");
  EXPECT_EQ(outcome.exit_code, 0) << outcome.output;
}

}  // namespace
}  // namespace station
