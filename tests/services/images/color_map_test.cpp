/*
 * Renders a nuclear medicine scan and a CT with a palette of two entries in the database. The scan
 * must take on color when the request names the map, and must stay gray when the name is empty, as
 * the CT does in any case.
 */
#include "tests/services/images/render_test.h"

namespace station {
namespace {

using ColorMapTest = RenderTest;

TEST_F(ColorMapTest, NuclearMedicineIsShownInTheColorsAskedFor) {
  Execute("INSERT INTO COLORMAPPING (PALETTEID, NAME) VALUES (7, 'Hot iron')");
  const std::string insert =
      "INSERT INTO COLORPALETTE (PALETTEID, GRAYVALUE, RED, GREEN, BLUE) VALUES ";
  Execute(insert + "(7, 0, 0, 0, 0)");
  // Grays between the two entries are blended: gray 100 comes out near (100, 50, 0), so red is
  // well above blue, while a gray pixel has a difference of 0.
  Execute(insert + "(7, 255, 255, 128, 0)");
  const CTImage ct, scan{.StudyInstanceUID = "1.2.4", .SeriesInstanceUID = "1.2.4.1"};
  ProcessObject(*ct.Make());
  const auto nuclear = scan.Make();
  nuclear->SeriesAttribute.Modality = "NM";
  ProcessObject(*nuclear);

  const auto is_colored = [this](const CTImage& image, const std::string& color_map) {
    TImageRequestInfo request = Request(image);
    request.ColorMapName = color_map;
    request.ColorMapID = 7;
    const Pixel middle = GetImage(request).At(32, 32);
    return middle.red - middle.blue > 20;
  };
  EXPECT_TRUE(is_colored(scan, "Hot iron"));
  EXPECT_FALSE(is_colored(scan, ""));
  EXPECT_FALSE(is_colored(ct, "Hot iron"));

  // One entry leaves nothing to blend with, and the answer must then be the gray image, without an
  // error.
  Execute("DELETE FROM COLORPALETTE WHERE GRAYVALUE = 255");
  TImageRequestInfo request = Request(scan);
  const Pixel gray = GetImage(request).At(32, 32);
  request.ColorMapName = "Hot iron";
  request.ColorMapID = 7;
  const Answer unfinished = GetImage(request);
  EXPECT_EQ(unfinished.error.ErrorString, "");
  EXPECT_EQ(unfinished.At(32, 32).red, gray.red) << "nothing to blend";
}

}  // namespace
}  // namespace station
