#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <tuple>

#include "dicom/factory.h"
#include "dicom/image/mammography.h"
#include "foundation/config/config_main.h"
#include "foundation/config/drawing_settings.h"
#include "imaging/layers/edge_painters.h"
#include "imaging/layers/image_annotations.h"
#include "imaging/layers/us_calibration.h"
#include "imaging/picture/picture_texts.h"
#include "imaging/picture/settings.h"
#include "tests/foundation/config/memory_source.h"
#include "tests/support/ct_image.h"

namespace station {
namespace {

using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsSupersetOf;
using testing::Not;
using testing::SizeIs;
using testing::StartsWith;

TEST(Annotations, WriteValuesAsTheirTemplateSays) {
  const struct {
    const char *value, *format, *expected;
  } kCases[] = {
      {"1.5\\2.5", "%.1f%VM2", "2.5"},
      {"1.5\\2.5", "%VM9", "2"},
      {"A\\B\\C", "%2v", "B"},
      {"1\\2\\3", "%2v", "2"},
      {"A\\B\\C", "%5v", ""},
      {"A\\B", "%s", "A\\B"},
      {"1\\2", "%s%VM2", "1\\2"},
      {"12.34", "%.1f mm", "12.3 mm"},
      {"1.25", "%.1f mm", "1.3 mm"},
      {"-0.3", "%.0f", "0"},
      {"-0.3", "", "0"},
      {"99.5", "%.1f%%", "99.5%"},
      {"400.6", "", "401"},
      {"00123", "", "00123"},
      {"2E5", "", "200000"},
      {"2e5", "", "200000"},
      {"5", "%6d|", "     5|"},
      {"5", "%", ""},
      {"nan", "%.1f", "nan"},
      {"", "%.1f mm", ""},
  };
  for (const auto& c : kCases)
    EXPECT_EQ(GetAnnotationStr(c.value, c.format), c.expected) << c.format;
  EXPECT_LT(GetAnnotationStr("5", "%999999999.999999999f").size(), 100)
      << "a template from outside";
}

TEST(Annotations, FillInTemplates) {
  const auto object = CTImage().Make();
  auto& image = dynamic_cast<TZRDicomImage&>(*object);
  Presentation shown{.WindowCenter = 40, .WindowWidth = 400};
  const auto expand = [&](const char* text, int frame = 0) {
    return ExpandAnnotation(text, {.Image = image, .Frame = frame, .Shown = shown});
  };
  EXPECT_EQ(expand("ID @00100020%s@, C @00281050@ W @00281051%.1f@"), "ID P1, C 40 W 400.0");
  shown.SharpnessDegree = 0.4;
  shown.UnsharpMaskDegree = 0.25;
  EXPECT_EQ(expand("@310D1010%.1f@ and @310D1020%.2f@"), "0.4 and 0.25");
  EXPECT_EQ(expand("a@b, @0010, @00100020"), "ab, 0010, 00100020");
  EXPECT_EQ(expand("@00081140>00081155%s@|"), "|") << "no such sequence";
  EXPECT_EQ(expand("@00200013@[ (%FrameNumber%)]"), "1");
  EXPECT_EQ(expand("1\r\n[Frame: %FRAMENUMBER%]\r\n2"), "1\r\n2");
  image.DicomInfo().SetTagStr({0x0010, 0x0020}, "1234.56");
  image.DicomInfo().SetTagStr({0x0018, 0x0050}, "1.25");
  EXPECT_EQ(expand("@00100020@ @00180050@"), "1234.56 1") << "only numbers are rounded";
  EXPECT_EQ(expand("@00180010@"), "C-");
  image.DicomInfo().SetTagStr({0x0018, 0x0010}, "Iodine");
  EXPECT_EQ(expand("@00180010@"), "C+ Iodine");

  image.DicomInfo().SetTagStr({0x0008, 0x0023}, "20240203");
  image.DicomInfo().SetTagStr({0x0008, 0x0033}, "150000");
  const std::string content = expand("@0008002A@");
  for (const char* time : {"20240131123000.5", "20240131123000.5+0900"}) {
    image.DicomInfo().SetTagStr({0x0008, 0x002A}, time);
    EXPECT_NE(expand("@0008002A@"), content);
    EXPECT_EQ(expand("@00080022@ @00080032@"), expand("@0008002A@")) << "not the content's";
    EXPECT_THAT(expand("@0008002A@"), HasSubstr("12:30")) << "by its own clock";
  }

  image.ImageAttribute.SetTagInt({0x0028, 0x0008}, 20);
  EXPECT_EQ(expand("@00200013@[ (%FrameNumber%)] [x]", 4), "1 (5) [x]");
  EXPECT_EQ(expand("Frame: %FRAMENUMBER%", 4), "Slice: 5");
  shown.ClampedWindow = true;
  EXPECT_EQ(expand("C@00281050@ W@00281051@"), "L0 U400");
  EXPECT_EQ(expand("C: @00281050%.0f@ W: @00281051%.0f@"), "L: 0 U: 400");
}

TEST(Annotations, TellWhereASliceLiesInItsStack) {
  const auto object = CTImage().Make();
  const auto& slice = dynamic_cast<const TZRDicomImage&>(*object);
  TDicomInfo& dataset = object->DicomInfo();
  dataset.SetTagStr({0x0020, 0x0052}, "1.2.3.7");
  const auto expand = [](const TZRDicomImage& image, double location,
                         const char* text = "@00201041%.1f mm@") {
    return ExpandAnnotation(text, {.Image = image, .Shown = {}, .Slice = {location}});
  };
  EXPECT_EQ(expand(slice, 0), "5.0 mm");
  EXPECT_EQ(expand(slice, 12), "H12.0 mm");
  EXPECT_EQ(expand(slice, -12), "F12.0 mm");
  EXPECT_EQ(expand(slice, 12.5, "@00201041@"), "H12.5") << "thin slices lie closer than 1 mm";

  dataset.SetTagStr({0x0020, 0x0062}, "R");
  TZRDicomMGImage breast(object->File());
  breast.SetViewCode({.Code = "R-10226"}, {});
  EXPECT_EQ(expand(breast, 12), "M12.0 mm");
  EXPECT_EQ(expand(breast, -12), "R12.0 mm");
  dataset.RemoveTag({0x0020, 0x0062});
  EXPECT_EQ(expand(breast, -12), "F12.0 mm") << "nobody says which breast it is";

  dataset.SetTagStr({0x0020, 0x1041}, "-100");
  EXPECT_EQ(expand(slice, 12), "-100.0 mm") << "counted from elsewhere";
}

TEST(Annotations, TellWhereThePlanesOfADoseLie) {
  const auto dose = CTImage().Make();
  TDicomInfo& dataset = dose->DicomInfo();
  dataset.SetTagStr({0x0020, 0x0052}, "1.2.3.7");
  dataset.SetTagStr({0x0028, 0x0008}, "2");
  for (const auto& [offsets, orientation, expected] :
       {std::tuple("0\\2.5", "1\\0\\0\\0\\1\\0", "7.5 mm"),
        {"5\\7.5", "1\\0\\0\\0\\1\\0", "7.5 mm"},
        {"0\\2.5", "-1\\0\\0\\0\\1\\0", "-2.5 mm"},
        {"5\\7.5", "-1\\0\\0\\0\\1\\0", "-7.5 mm"}}) {
    dataset.SetTagStr({0x3004, 0x000C}, offsets);
    dataset.SetTagStr({0x0020, 0x0037}, orientation);
    EXPECT_EQ(
        ExpandAnnotation("@00201041%.1f mm@",
                         {.Image = dynamic_cast<TZRDicomImage&>(*dose), .Frame = 1, .Shown = {}}),
        expected)
        << offsets << " along " << orientation;
  }
}

TAnnotations Template(const char* modality, int level, std::array<std::string, 8> texts) {
  return {modality, level, std::move(texts)};
}

TEST(Annotations, ComeFromTheClosestTemplate) {
  const std::vector<TAnnotations> templates = {
      Template("CT", 1, {"ct"}),
      Template("%", 1, {"1", "", "", "", "a@00200020%s@b", "", "ABC", ""}),
      Template("%", 2, {"2"})};
  EXPECT_THAT(ChooseAnnotations(templates, "CT", false), SizeIs(1));
  EXPECT_EQ(ChooseAnnotations(templates, "MR", false)[0].List[0], "1") << "not those of a CT";
  EXPECT_EQ(
      ChooseAnnotations({Template("%", 1, {"all"}), Template("_%R", 1, {"CR, DR"})}, "CR", false)[0]
          .List[0],
      "CR, DR");
  const auto levels = ChooseAnnotations({templates.begin() + 1, templates.end()}, "MR", true);
  ASSERT_THAT(levels, SizeIs(2));
  EXPECT_EQ(levels[0].List[4], "ab");
  EXPECT_EQ(levels[0].List[6], "ABC\r\n@00082111@");
  EXPECT_EQ(levels[1].List[6], "@00082111@") << "also where the first texts don't fit";
  EXPECT_THAT(ChooseAnnotations({}, "CT", false), SizeIs(0));
  EXPECT_THAT(ChooseAnnotations({}, "CT", true), SizeIs(1));
}

TEST(Annotations, AHangingProtocolDecidesBeforeTheUsersSettings) {
  MemoryTable table;
  OpenPictureSettings(std::make_unique<MemorySource>(table), "reader");
  auto& drawing = Configuration().Drawing();
  for (const bool by_user : {false, true}) {
    drawing.DisplayTopLeftAnnotations.SetValue(by_user);
    drawing.DisplayAnnotations.SetValue(!by_user);
    for (const auto& [protocol, patient, image] :
         {std::tuple(0, by_user, !by_user), {1, true, true}, {2, false, false}}) {
      const PictureTexts shown =
          BySettings({.DisplayPatientAnnotations = protocol, .DisplayImageAnnotations = protocol});
      EXPECT_EQ(shown.Wanted.Patient, patient) << protocol;
      EXPECT_EQ(shown.Wanted.Image, image) << protocol;
    }
  }
  ClosePictureSettings();
}

class AnnotationLayout : public testing::Test {
 protected:
  std::vector<std::string> Shown(const TAnnotationCalc& calc) const {
    std::vector<std::string> texts;
    for (const TDispSize& text : calc.Texts()) texts.push_back(text.Text);
    return texts;
  }

  static constexpr TPoint kPicture{400, 501};
  Bitmap bitmap_{1, 1, Bitmap::Format::Color};
  Canvas canvas_{bitmap_};
  const TextFont font_;
  TAnnotationCalc calc_{canvas_, font_, kPicture};
};

TEST_F(AnnotationLayout, ShowsTheFullestTextsThatFit) {
  const auto object = CTImage().Make();
  const Presentation shown;
  const AnnotatedImage image{.Image = dynamic_cast<TZRDicomImage&>(*object), .Shown = shown};
  const std::string wide(60, 'W');
  const std::vector<TAnnotations> levels = {Template("%", 1, {wide, "", wide}),
                                            Template("%", 2, {"left", "top", "right"})};
  AddImageAnnotations(levels, {}, image, plCenter, calc_);
  ASSERT_THAT(Shown(calc_), IsSupersetOf({"left", "top", "right"}));
  const auto& texts = calc_.Texts();
  EXPECT_EQ(texts[0].Rect.Left, 1);
  EXPECT_EQ(texts[2].Rect.Right, kPicture.X - 1);

  AddImageAnnotations(levels, {.Patient = false}, image, plLeftJustify, calc_);
  for (const TDispSize& text : texts) EXPECT_EQ(text.Rect.Right, kPicture.X - 1) << text.Text;
}

TEST_F(AnnotationLayout, ANameThatIsTooWideHidesNoOtherText) {
  const auto object = CTImage().Make();
  const Presentation shown;
  const AnnotatedImage image{.Image = dynamic_cast<TZRDicomImage&>(*object), .Shown = shown};
  const std::string name(60, 'W');
  AddImageAnnotations({Template("%", 1, {name + "\r\nID", "", "date"}), Template("%", 2, {name})},
                      {}, image, plCenter, calc_);
  EXPECT_THAT(Shown(calc_), IsSupersetOf({"ID", "date"}));
  EXPECT_THAT(Shown(calc_), Contains(StartsWith("WWW"))) << "nothing of the name";
  AddImageAnnotations({Template("%", 1, {name})}, {}, image, plRightJustify, calc_);
  EXPECT_THAT(Shown(calc_), Contains(StartsWith("WWW"))) << "beside a mammogram";
  const std::string hospital(25, 'W');  // beside the name
  AddImageAnnotations(
      {Template("%", 1, {name + "\r\nID", "", hospital + "\r\ndate"}), Template("%", 2, {name})},
      {}, image, plCenter, calc_);
  EXPECT_THAT(Shown(calc_), IsSupersetOf({"ID", "date"}));
  TAnnotationCalc small(canvas_, font_, {128, 128});  // such as a slice of PET
  std::string lines;
  for (int i = 0; i < 6; ++i) lines += "\r\nSeries";
  AddImageAnnotations({Template("%", 1, {name + lines, "", hospital}), Template("%", 2, {name})},
                      {}, image, plCenter, small);
  EXPECT_THAT(Shown(small), AllOf(Contains(StartsWith("WW")), Not(Contains("Series"))))
      << "hardly anything is seen of the image";
  TAnnotationCalc tiny(canvas_, font_, {30, 100});
  AddImageAnnotations({Template("%", 1, {name})}, {}, image, plCenter, tiny);
  EXPECT_THAT(Shown(tiny), SizeIs(0)) << "points on the picture, which tell no name";
}

// Also where users want to see nothing else.
TEST_F(AnnotationLayout, ALossyImageSaysSoWithoutTemplates) {
  const auto object = CTImage().Make();
  const Presentation shown;
  const AnnotatedImage image{.Image = dynamic_cast<TZRDicomImage&>(*object),
                             .Shown = shown,
                             .LossyNotice = "JPEG Lossy 8:1"};
  object->DicomInfo().SetTagStr({0x0020, 0x0052}, "1.2.3.7");
  for (const auto alignment : {plCenter, plLeftJustify}) {
    AddImageAnnotations(ChooseAnnotations({}, "CT", true), {.Other = false, .CADLine = true}, image,
                        alignment, calc_);
    EXPECT_THAT(Shown(calc_), ElementsAre("JPEG Lossy 8:1"));
  }
}

// Nobody shall take an old image for that of today.
TEST_F(AnnotationLayout, DatesOfPriorStudiesCatchTheEye) {
  const auto object = CTImage().Make();
  const Presentation shown;
  AnnotatedImage image{.Image = dynamic_cast<TZRDicomImage&>(*object), .Shown = shown};
  const std::vector<TAnnotations> levels = {
      Template("%", 1, {"ID @00100020%s@ of @00080020@ and @00080020@\r\nlast"})};
  Bitmap drawn[2] = {{200, 40, Bitmap::Format::Color}, {200, 40, Bitmap::Format::Color}};
  int bright[2] = {};
  double ink[2] = {};  // of the letters of a date
  std::string text;
  for (const bool is_prior : {false, true}) {
    image.IsPrior = is_prior;
    AddImageAnnotations(levels, {}, image, plCenter, calc_);
    const TDispSize& line = calc_.Texts().front();
    if (!is_prior) text = line.Text;
    EXPECT_EQ(line.Text, text);
    const std::size_t length = (text.size() - std::strlen("ID P1 of  and ")) / 2;
    ASSERT_GT(length, 5u);
    EXPECT_THAT(line.Reversed, SizeIs(is_prior ? 2 : 0));
    if (is_prior) {
      EXPECT_EQ(line.Reversed[0], std::pair(std::size_t(9), 9 + length));
      EXPECT_EQ(line.Reversed[1], std::pair(text.size() - length, text.size()));
    }
    Bitmap& bitmap = drawn[is_prior];
    bitmap.Fill(0);
    Canvas canvas(bitmap);
    DrawTexts(canvas, {&line, 1}, font_, 0xFFFFFF);
    for (int i = 0; i < 200 * 40; ++i)
      bright[is_prior] += (bitmap.Pixel(i % 200, i / 200) & 0xFF) > 200;
    const int left = line.Rect.Left + canvas.Measure(text.substr(0, 9), font_).X;
    const int right = left + canvas.Measure(text.substr(9, length), font_).X;
    for (int y = line.Rect.Top; y < line.Rect.Bottom; ++y) {
      for (int x = left; x < right; ++x) {
        const double gray = bitmap.Pixel(x, y) & 0xFF;
        ink[is_prior] += (is_prior ? 255 - gray : gray) / 255;
      }
    }
  }
  EXPECT_GT(bright[1], 2 * bright[0]);
  EXPECT_NEAR(ink[1], ink[0], ink[0] / 10) << "the letters are as thin as others";
}

TEST_F(AnnotationLayout, FrontEndsTellOfFindingsBesideAMammogram) {
  const auto object = CTImage().Make();
  const Presentation shown;
  const AnnotatedImage image{.Image = dynamic_cast<TZRDicomImage&>(*object), .Shown = shown};
  const std::vector<TAnnotations> levels = {
      Template("%", 1, {"first", "", "", "", "", "sixth", "", "last"})};
  const WantedAnnotations wanted{.CADLine = true};
  for (const auto alignment : {plLeftJustify, plRightJustify}) {
    AddImageAnnotations(levels, wanted, image, alignment, calc_);
    const auto texts = Shown(calc_);
    const auto line = std::ranges::find(texts, "%CAD%");
    ASSERT_NE(line, texts.end());
    EXPECT_EQ(*std::next(line), "sixth");
  }
  AddImageAnnotations(levels, wanted, image, plCenter, calc_);
  EXPECT_EQ(std::ranges::count(Shown(calc_), "%CAD%"), 0);
}

TEST_F(AnnotationLayout, LettersKeepAwayFromTexts) {
  calc_.AddToTDispSizes("one\r\ntwo", alTop, atOther, alTop);
  calc_.AddToTDispSizes("last", alBottomRight, atOther, alBottomRight);
  PlaceDirections({.Right = "L", .Bottom = "P", .Left = "R", .Top = "A"}, plLeftJustify, calc_);
  EXPECT_THAT(Shown(calc_), ElementsAre("one", "two", "last", "A", "L", "P"));
  EXPECT_TRUE(calc_.Fits(50));
  EXPECT_FALSE(calc_.Fits(0));
  EXPECT_GE(calc_.Texts()[3].Rect.Top, calc_.Texts()[1].Rect.Bottom);

  for (int width = 100; width < 180; ++width) {
    TAnnotationCalc calc(canvas_, font_, {width, 200});
    calc.AddToTDispSizes("DOE^JANE", alTopRight, atPatient, alTopRight);
    PlaceDirections({.Top = "L"}, plCenter, calc);
    const TRect &name = calc.Texts()[0].Rect, &letter = calc.Texts()[1].Rect;
    EXPECT_TRUE(letter.Top >= name.Bottom || letter.Right + 4 <= name.Left)
        << "the patient isn't called LDOE, " << width;
  }
}

TEST_F(AnnotationLayout, LettersStayAtTheirSideOfAWholeSpine) {
  TAnnotationCalc calc(canvas_, font_, {400, 400});
  const TRect names{190, 0, 210, 400};
  calc.Reserve(names);
  PlaceDirections({.Bottom = "F", .Top = "H"}, plCenter, calc);
  const TRect &head = calc.Texts()[0].Rect, &feet = calc.Texts()[1].Rect;
  EXPECT_LT(head.Bottom, 200);
  EXPECT_GT(feet.Top, 200);
  EXPECT_GT(std::min(head.Left, feet.Left), names.Right);
}

TEST_F(AnnotationLayout, AScoutInTheCornerHidesNoText) {
  calc_.Reserve({kPicture.X - 80, kPicture.Y - 60, kPicture.X, kPicture.Y});
  for (const auto place : {alBottomLeft, alBottomRight}) {
    calc_.AddToTDispSizes("first\nlast", place, atOther, place);
  }
  EXPECT_THAT(Shown(calc_), ElementsAre("first", "last", "first", "last"));
  EXPECT_EQ(calc_.Texts()[1].Rect.Bottom, kPicture.Y - 1);
  EXPECT_EQ(calc_.Texts()[3].Rect.Bottom, kPicture.Y - 61);
}

TEST_F(AnnotationLayout, RulersMeasureCentimeters) {
  const auto ruler = PlaceRuler(38, /*is_left=*/false, calc_);
  ASSERT_TRUE(ruler);
  EXPECT_EQ(ruler->TextAnnotation.Text, "4 cm");
  EXPECT_EQ(ruler->Rect.Height(), 152);
  EXPECT_EQ(ruler->Rect.Right, 368);
  const auto second = PlaceRuler(38, /*is_left=*/false, calc_);
  EXPECT_TRUE(!second || second->Rect.Top >= ruler->TextAnnotation.Rect.Bottom);
  for (const double scale : {0.0, 1e-9, 1e9, std::nan("")}) {
    EXPECT_FALSE(PlaceRuler(scale, true, calc_)) << scale;
  }
  const auto exact = PlaceRuler(std::nextafter(50, 0), /*is_left=*/true, calc_);
  ASSERT_TRUE(exact);
  EXPECT_EQ(exact->TextAnnotation.Text, "3 cm");
  EXPECT_EQ(exact->Rect.Height(), 150);
}

TEST_F(AnnotationLayout, ARulerFindsItsPlaceBesideAnyText) {
  for (const auto place : {alLeft, alRight}) {
    for (std::size_t length = 1; length < 20; ++length) {
      for (int width = 400; width < 410; ++width) {
        TAnnotationCalc calc(canvas_, font_, {width, 500});
        calc.AddToTDispSizes(std::string(length, 'i'), place, atOther, place);
        EXPECT_TRUE(PlaceRuler(38, place == alLeft, calc)) << length << ' ' << width;
      }
    }
  }
}

// Turned by 90 degrees, the columns of the image stand upright.
TEST(Ruler, FollowsTheTurnedImage) {
  const Float64Pair spacing{.Row = 0.5, .Column = 2};
  for (const auto& [angle, expected] : {std::pair(0, 40.0), std::pair(90, 10.0)}) {
    const auto geometry = ComputeGeometry(100, 100, {.RotationAngle = angle}, {200, 200});
    EXPECT_NEAR(PixelsByCentimeter({geometry, {100, 100}, {100, 100}}, spacing), expected, 1e-6);
  }
  EXPECT_EQ(PixelsByCentimeter({}, {}), 0);
}

TEST(Ruler, ServesAnUltrasoundImageWhoseRegionsAgree) {
  using Region = TZRUSRegionCalibration;
  const Region body{.PhysicalUnitsXDirection = 3,
                    .PhysicalUnitsYDirection = 3,
                    .PhysicalDeltaX = 0.02,
                    .PhysicalDeltaY = -0.02,
                    .RegionSpatialFormat = 1};
  Region deeper = body, spectrum = body;
  deeper.PhysicalDeltaY = 0.05;
  spectrum.PhysicalUnitsXDirection = 4;  // seconds
  spectrum.PhysicalUnitsYDirection = 7;
  spectrum.RegionSpatialFormat = 3;
  EXPECT_EQ(USPixelSize(std::vector{spectrum, body, body}), TFloat64Point(0.02, 0.02));
  EXPECT_EQ(USPixelSize(std::vector{body, deeper}), TFloat64Point()) << "no ruler fits both";
  EXPECT_EQ(USPixelSize(std::vector{spectrum}), std::nullopt);

  CTImage slice;
  const auto object = slice.Make();
  TDicomInfo& dataset = object->DicomInfo();
  dataset.SetTagStr({0x0008, 0x0016}, "1.2.840.10008.5.1.4.1.1.6.1");
  dataset.RemoveTag({0x0028, 0x0030});
  TDicomInfo item(object->File(), dataset.AppendItem({0x0018, 0x6011}));
  item.SetTagUint16({0x0018, 0x6012}, 1);
  item.SetTagUint16({0x0018, 0x6024}, 3);
  item.SetTagUint16({0x0018, 0x6026}, 3);
  for (const std::uint16_t element : {0x602C, 0x602E}) {
    DCMSetDICOMTagFloat64(item.Dataset(), 0x0018, element, 0.1);
  }
  const auto image = std::dynamic_pointer_cast<TZRDicomImage>(ReadDicomObject(object->ToBytes()));
  const Presentation shown;
  const OutputArea output{640, 640};
  const Viewport viewport =
      ViewportOf(ComputeGeometry(64, 64, shown, output), {}, {64, 64}, {64, 64}, output);
  Bitmap bitmap{1, 1, Bitmap::Format::Color};
  Canvas canvas{bitmap};
  TAnnotationCalc texts{canvas, {}, {640, 640}};
  const auto ruler = PlaceRulerAndDirections({*image, 0, shown, plCenter}, {}, viewport, texts);
  ASSERT_TRUE(ruler);
  EXPECT_EQ(ruler->TextAnnotation.Text, "2 cm");
  EXPECT_EQ(ruler->Rect.Height(), 200);
}

}  // namespace
}  // namespace station
