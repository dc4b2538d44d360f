#include "dicom/documents/spine.h"
#include "tests/services/images/render_test.h"
#include "tests/support/documents.h"

namespace station {
namespace {

class SpineLabelsTest : public RenderTest {
 protected:
  SpineLabelsTest() {
    const auto object = image_.Make();
    object->DicomInfo().SetTagStr({0x0020, 0x0052}, "1.2.3.7");
    object->DicomInfo().SetTagFloatArray({0x0020, 0x0037}, {0, 1, 0, 0, 0, -1});
    object->DicomInfo().SetTagFloatArray({0x0020, 0x0032}, {0, 0, 0});
    ProcessObject(*object);
  }

  // Marks a place of the image that is given in pixels.
  void Label(const std::string& uid, const std::string& time, TFloat64Point pixel,
             const std::string& frame_of_reference = "1.2.3.7") const {
    const auto labels =
        Identify(CreateNewSpineLabeling({.StudyInstanceUID = "1.2.3.1"}, frame_of_reference), uid);
    labels->SeriesAttribute.SeriesInstanceUID = "1.2.3.1." + uid;
    labels->DicomInfo().SetTagStr({0x0008, 0x0023}, "20240201");
    labels->DicomInfo().SetTagStr({0x0008, 0x0033}, time);
    labels->SetVertebrae({{{"L4", Float64Triple{0, pixel.X * 0.7, -pixel.Y * 0.7}, {}}}});
    ProcessObject(*labels);
  }

  const CTImage image_;
};

TEST_F(SpineLabelsTest, AreDrawnWhereTheRequestWantsAnnotations) {
  TImageRequestInfo request = Request(image_);
  request.Invert = true;  // a dark body
  const Answer plain = GetImage(request);
  request.ShowAnnotations = true;
  EXPECT_EQ(GetImage(request).Pixels, plain.Pixels) << "nobody has labeled it";

  const auto is_marked = [&](int x, int y) {
    return GetImage(request).Gray(x, y) > plain.Gray(x, y) + 60;
  };
  Label("1.9.1", "120000", {20, 30}, "1.2.3.8");
  EXPECT_FALSE(is_marked(20, 30)) << "of other images";
  Label("1.9.2", "110000", {20, 30});
  EXPECT_TRUE(is_marked(20, 30));
  Label("1.9.3", "130000", {45, 30});
  EXPECT_TRUE(is_marked(45, 30));
  EXPECT_FALSE(is_marked(20, 30)) << "labeled anew";
  request.ShowAnnotations = false;
  EXPECT_EQ(GetImage(request).Pixels, plain.Pixels);

  request.ShowAnnotations = true;
  Execute("UPDATE SERIESOBJECTS SET LOCALFILEID = 'lost' WHERE SOPINSTANCEUID = '1.9.3'");
  const Answer without = GetImage(request);
  EXPECT_EQ(without.error.ErrorString, "");
  EXPECT_TRUE(is_marked(20, 30));
}

}  // namespace
}  // namespace station
