/*
 * Checks that presentation states made by DCMTK's command line tools are rendered as they specify,
 * and that they remain valid after this program has edited them. A test stores an image with one
 * bright square, lets dcmpsmk derive a state from the stored file and dcmodify change it, then
 * stores the state and requests the image with it. The position of what is bright in the answer
 * shows which geometry was applied. Import() has to come first, and image_file_ has to be set
 * before a state is made.
 */
#include <cstdlib>

#include "platform/vcl_types.h"
#include "tests/services/images/render_test.h"
#include "tests/support/documents.h"

namespace station {
namespace {

// Presentation states that DCMTK's tools make of a stored image, and check once we changed them.
class ForeignStatesTest : public RenderTest {
 protected:
  // A bright square in the dark, from column 40 and row 20 to 47 and 27.
  void Import() const {
    const auto object = image_.Make();
    std::vector<std::int16_t> pixels(64 * 64);
    // i / 8 is the row and i % 8 the column within the square, so 64 steps fill its 8 by 8 pixels.
    for (int i = 0; i < 64; ++i) pixels[(20 + i / 8) * 64 + 40 + i % 8] = 2000;
    DCMSetImagePixel(object->Handle(), 1, 1, "MONOCHROME2", 64, 64, 16, 12, 11, 0, 1, 0,
                     pixels.data(), pixels.size() * sizeof pixels[0], nullptr, 75, 30, false);
    // Center 1000 and width 2000 show 0 as black and 2000 as white, on either side of the
    // threshold in Bright().
    object->DicomInfo().SetTagFloatArray({0x0028, 0x1050}, {1000});
    object->DicomInfo().SetTagFloatArray({0x0028, 0x1051}, {2000});
    ProcessObject(*object);
  }

  // The exit status is dropped. Callers judge by the returned text, which holds standard output
  // and errors together; each call overwrites the last report.
  std::string Run(const std::string& command) const {
    const std::string report = files_ / "report";
    std::system((command + " >" + report + " 2>&1").c_str());
    return ReadWholeFile(report);
  }

  // Each edit is quoted because its parentheses, brackets and backslashes mean something to the
  // shell. A successful dcmodify prints nothing, so any text counts as a failure. The state file
  // is overwritten by the next call.
  std::shared_ptr<TZRDicomPS> MakeState(const std::vector<std::string>& edits) const {
    const std::string path = files_ / "state";
    Run("dcmpsmk " + image_file_ + ' ' + path);
    std::string command = "dcmodify -nb";
    for (const std::string& edit : edits) command += " -i '" + edit + '\'';
    EXPECT_EQ(edits.empty() ? "" : Run(command + ' ' + path), "");
    return ReadState();
  }
  std::shared_ptr<TZRDicomPS> ReadState() const {
    return std::dynamic_pointer_cast<TZRDicomPS>(ReadDicomObject(files_ / "state"));
  }

  // What is bright in a picture.
  static TRect Bright(const Answer& answer) {
    // Starts inside out, so that the first bright pixel sets all four sides. Right and bottom are
    // one past the last bright pixel. If nothing is bright, it stays inside out.
    TRect bright{answer.Width, answer.Height, 0, 0};
    for (int y = 0; y < answer.Height; ++y) {
      for (int x = 0; x < answer.Width; ++x) {
        if (answer.Gray(x, y) < 128) continue;
        bright = {std::min(bright.Left, x), std::min(bright.Top, y), std::max(bright.Right, x + 1),
                  std::max(bright.Bottom, y + 1)};
      }
    }
    return bright;
  }

  const CTImage image_;
  const TempFolder files_;
  std::string image_file_;
};

// Paths for dcmodify to the first item of the Displayed Area Selection Sequence, and to the first
// graphic object of the first annotation.
const std::string kArea = "(0070,005A)[0].", kMark = "(0070,0001)[0].(0070,0009)[0].";

TEST_F(ForeignStatesTest, AreShownAsTheySayAndStayValid) {
  Import();
  image_file_ = StoredFile();
  const struct {
    const char* name;
    // The order of turning and mirroring matters. A quarter turn takes the square to columns 36 to
    // 43 and rows 40 to 47, and mirroring then takes it to columns 20 to 27. Mirrored first, it
    // would end at columns 36 to 43 and rows 16 to 23.
    std::vector<std::string> edits;
    // Areas count from 1. For "a part", 33\17 to 64\48 is 32 pixels wide and fills 64, so left is
    // (40 - 32) * 2 = 16 and top (20 - 16) * 2 = 8. Magnified by 2, the whole image takes 128
    // pixels around the same center, so left is 40 * 2 - 32 = 48. The mark starts at 0.375 * 128 -
    // 32 = 16; a window center of 9000 keeps the square itself dark.
    TRect bright;
  } cases[] = {
      {"as it was made", {}, {40, 20, 48, 28}},
      {"a part", {kArea + "(0070,0052)=33\\17", kArea + "(0070,0053)=64\\48"}, {16, 8, 32, 24}},
      {"magnified", {kArea + "(0070,0100)=MAGNIFY", kArea + "(0070,0103)=2"}, {48, 8, 64, 24}},
      {"a corner, magnified less than it fits",
       {kArea + "(0070,0052)=41\\21", kArea + "(0070,0053)=48\\28", kArea + "(0070,0100)=MAGNIFY",
        kArea + "(0070,0103)=4"},
       {16, 16, 48, 48}},
      {"in true size, which no file has",
       {kArea + "(0070,0052)=33\\17", kArea + "(0070,0053)=64\\48",
        kArea + "(0070,0100)=TRUE SIZE"},
       {40, 20, 48, 28}},
      {"turned, then mirrored", {"(0070,0042)=90", "(0070,0041)=Y"}, {20, 40, 28, 48}},
      {"behind a shutter",
       {"(0018,1600)=RECTANGULAR", "(0018,1602)=1", "(0018,1604)=44", "(0018,1606)=1",
        "(0018,1608)=64", "(0018,1622)=0"},
       {40, 20, 44, 28}},
      {"a mark in fractions of the area, magnified",
       {"(0028,3110)[0].(0028,1050)=9000", kArea + "(0070,0100)=MAGNIFY", kArea + "(0070,0103)=2",
        "(0070,0060)[0].(0070,0002)=MARKS", "(0070,0060)[0].(0070,0062)=1",
        "(0070,0001)[0].(0070,0002)=MARKS", kMark + "(0070,0005)=DISPLAY", kMark + "(0070,0020)=2",
        kMark + "(0070,0021)=5",
        kMark + "(0070,0022)=0.375\\0.5\\0.5\\0.5\\0.5\\0.75\\0.375\\0.75\\0.375\\0.5",
        kMark + "(0070,0023)=POLYLINE", kMark + "(0070,0024)=Y"},
       {16, 32, 32, 64}},
  };
  for (const auto& [name, edits, bright] : cases) {
    SCOPED_TRACE(name);
    const auto state = MakeState(edits);
    ASSERT_TRUE(state);
    // A second copy is read from the file, so that inverting it and adding a layer do not reach
    // the state that is stored and rendered below.
    const auto changed = ReadState();
    changed->PSAttribute.AttachImage(
        std::dynamic_pointer_cast<TZRDicomImage>(ReadDicomObject(image_file_)), 0);
    changed->PSAttribute.InvertImage();
    changed->PSAttribute.AddGraphicLayer("OURS", "");
    changed->SaveToFile(files_ / "changed");
    const std::string report = Run("dcmpschk " + (files_ / "changed").string());
    EXPECT_NE(report.find("Test passed."), report.npos) << report;

    ProcessObject(*state);
    TImageRequestInfo request = Request(image_);
    request.PSSOPInstanceUID = state->SeriesObjectAttribute.SOPInstanceUID();
    request.PSSeriesUID = state->SeriesAttribute.SeriesInstanceUID();
    request.DoCacheImageOutput = false;
    request.ShowAnnotations = true;
    const TRect found = Bright(GetImage(request));
    EXPECT_NEAR(found.Left, bright.Left, 1);
    EXPECT_NEAR(found.Top, bright.Top, 1);
    EXPECT_NEAR(found.Right, bright.Right, 1);
    EXPECT_NEAR(found.Bottom, bright.Bottom, 1);
  }
}

TEST_F(ForeignStatesTest, ACalibrationCountsAndTheWindowOfTheImageComesBack) {
  Import();
  image_file_ = StoredFile();
  // The state brings its own window and a pixel spacing of 1.5. Both must win over the values of
  // the image.
  const auto state = MakeState({"(0028,3110)[0].(0028,1050)=300", "(0028,3110)[0].(0028,1051)=200",
                                kArea + "(0070,0101)=1.5\\1.5"});
  ASSERT_TRUE(state);
  ProcessObject(*state);
  TImageRequestInfo request = Request(image_);
  request.PSSOPInstanceUID = state->SeriesObjectAttribute.SOPInstanceUID();
  request.PSSeriesUID = state->SeriesAttribute.SeriesInstanceUID();
  const Answer calibrated = GetImage(request);
  EXPECT_EQ(calibrated.SpacingX, 1.5) << "the image says 0.7";
  EXPECT_EQ(calibrated.WindowCenter, 300);
  request.UseDefaultWindowLevelValues = false;
  // The state is still requested here, but the preset named "Default" must bring back the center
  // of 1000 that Import() wrote.
  request.ApplyDefaultPreset = true;
  request.DefaultPresetName = "Default";
  EXPECT_EQ(GetImage(request).WindowCenter, 1000);

  request.PSSOPInstanceUID.clear();
  request.AnnotationWidth = request.AnnotationHeight = 512;
  // Captures the request by reference, so each call renders with the state set at that moment. The
  // ruler's height must change with the spacing the state gives.
  const auto ruler = [&] { return GetImage(request).Ruler->Rect; };
  request.GenerateAnnotationList = request.GenerateRuler = true;
  const auto plain = ruler();
  request.PSSOPInstanceUID = state->SeriesObjectAttribute.SOPInstanceUID();
  EXPECT_NE(ruler()->Bottom - ruler()->Top, plain->Bottom - plain->Top);
}

}  // namespace
}  // namespace station
