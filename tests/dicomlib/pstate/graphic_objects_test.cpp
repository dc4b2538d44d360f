#include "dicomlib/pstate/graphic_objects.h"

#include <string>

#include "tests/dicomlib/pstate/datasets.h"

namespace quennic {
namespace {

constexpr E_TransferSyntax kSyntaxes[] = {EXS_LittleEndianImplicit, EXS_LittleEndianExplicit};

// Reads into `read` what `object` wrote into an item of a file.
template <class Object>
void reread(const Object& object, E_TransferSyntax syntax, Object& read) {
  DcmDataset dataset;
  dataset.putAndInsertString(DCM_SpecificCharacterSet, "ISO_IR 192");
  EXPECT_TRUE(object.write(new_item(dataset, DCM_GraphicObjectSequence)).good());
  const auto file = stored(dataset, syntax);
  DcmItem* item = nullptr;
  ASSERT_TRUE(file->findAndGetSequenceItem(DCM_GraphicObjectSequence, item).good());
  EXPECT_TRUE(read.read(*item).good());
}

TEST(GraphicObject, KeepsAllItHoldsInFilesOfAnySyntax) {
  DVPSGraphicObject line;
  const float points[] = {1.5f, 2, 30, 40.25f, 500, 600};
  EXPECT_TRUE(line.setData(3, points, QUENNIC_UNITS_DISPLAY).good());
  line.setGraphicType(QUENNIC_FIGURE_COBB_ANGLE);
  line.setFilled(true);
  line.setGraphicDetail("ZR_CARDIOTHORACICRATIO");
  line.setGraphicAnnotationIdentifier("Kind of measurement");
  line.setGraphicAnnotationInstanceUID("1.2.3.4");
  line.setGraphicShowAnnotation(false);
  for (E_TransferSyntax syntax : kSyntaxes) {
    SCOPED_TRACE(syntax);
    DVPSGraphicObject read;
    reread(line, syntax, read);
    EXPECT_EQ(read.getNumberOfPoints(), 3u);
    float x = 0, y = 0;
    EXPECT_TRUE(read.getPoint(1, x, y).good());
    EXPECT_EQ(x, 30);
    EXPECT_EQ(y, 40.25f);
    EXPECT_TRUE(read.getPoint(3, x, y).bad());
    EXPECT_EQ(x, 0);
    EXPECT_EQ(read.getAnnotationUnits(), QUENNIC_UNITS_DISPLAY);
    EXPECT_EQ(read.getGraphicType(), QUENNIC_FIGURE_COBB_ANGLE);
    EXPECT_TRUE(read.isFilled());
    EXPECT_STREQ(read.getGraphicDetail(), "ZR_CARDIOTHORACICRATIO");
    EXPECT_STREQ(read.getGraphicAnnotationIdentifier(), "Kind of measurement");
    EXPECT_STREQ(read.getGraphicAnnotationInstanceUID(), "1.2.3.4");
    EXPECT_FALSE(read.getGraphicShowAnnotation());
  }
}

// Archives that do not know an attribute pass it on as bytes.
TEST(GraphicObject, ReadsValuesWhoseRepresentationWasLost) {
  const float points[] = {1.5f, 2};
  DcmItem item;
  auto* data = new DcmOtherByteOtherWord(DcmTag(DCM_GraphicData, EVR_UN));
  data->putUint8Array(reinterpret_cast<const Uint8*>(points), sizeof(points));
  item.insert(data);
  DVPSGraphicObject figure;
  figure.read(item);
  float x = 0, y = 0;
  EXPECT_TRUE(figure.getPoint(0, x, y).good());
  EXPECT_EQ(x, 1.5f);
}

TEST(GraphicObject, TellsItsTypeByTheExactKeyword) {
  using namespace std::string_view_literals;
  for (const auto& [keyword, type] :
       {std::pair{"POINT"sv, 0}, std::pair{"POLYLINE"sv, 1}, std::pair{"INTERPOLATED"sv, 2},
        std::pair{"CIRCLE"sv, 3}, std::pair{"ELLIPSE "sv, 4}, std::pair{"ELLIPSE\0"sv, 4},
        std::pair{"ZR_COBBANGLE"sv, 5}, std::pair{"point"sv, 1}, std::pair{""sv, 1}}) {
    DcmItem item;
    item.putAndInsertString(DCM_GraphicType, keyword.data(), static_cast<Uint32>(keyword.size()));
    DVPSGraphicObject figure;
    figure.read(item);
    EXPECT_EQ(figure.getGraphicType(), type) << keyword;
  }
}

TEST(GraphicObject, RefusesPointsThatItCannotCount) {
  DVPSGraphicObject figure;
  const std::vector<float> points(2 * 65536);
  EXPECT_TRUE(figure.setData(65535, points.data(), 0).good());
  EXPECT_TRUE(figure.setData(65536, points.data(), 0).bad());
  EXPECT_TRUE(figure.setData(0, points.data(), 0).bad());
  EXPECT_TRUE(figure.setData(1, nullptr, 0).bad());
  EXPECT_EQ(figure.getNumberOfPoints(), 65535u);
}

TEST(GraphicObject, WritesNoFillingForAPoint) {
  DcmItem item;
  item.putAndInsertString(DCM_GraphicFilled, "Y");
  DVPSGraphicObject figure;
  figure.setGraphicType(QUENNIC_FIGURE_POINT);
  figure.setFilled(true);
  EXPECT_TRUE(figure.write(item).good());
  EXPECT_FALSE(item.tagExists(DCM_GraphicFilled));
  figure.setGraphicType(QUENNIC_FIGURE_CIRCLE);
  EXPECT_TRUE(figure.write(item).good());
  EXPECT_TRUE(item.tagExistsWithValue(DCM_GraphicFilled));
}

TEST(GraphicObject, ShowsTheValueOfMeasurementsUnlessToldOtherwise) {
  for (const char* uid : {"1.2.3", ""}) {
    DVPSGraphicObject figure;
    figure.setGraphicAnnotationInstanceUID(uid);
    EXPECT_EQ(figure.getGraphicShowAnnotation(), *uid != 0);
    DcmItem item;
    figure.write(item);
    EXPECT_FALSE(item.tagExistsWithValue({0x3123, 0x1010})) << "drawing asks, and changes nothing";

    auto* handle = reinterpret_cast<::DVPSGraphicObject*>(&figure);
    EXPECT_EQ(DVPSGraphicObject_getGraphicShowAnnotation(handle), *uid != 0);
    figure.write(item);
    OFString written;
    item.findAndGetOFString({0x3123, 0x1010}, written);
    EXPECT_EQ(written, *uid ? "Y" : "N");
  }
}

TEST(Copies, AreAnnotationsOfTheirOwn) {
  DVPSGraphicObject figure;
  figure.setGraphicDetail("PLUMBLINE");
  figure.setGraphicAnnotationIdentifier("Kind");
  figure.setGraphicAnnotationInstanceUID("1.2.3");
  figure.new_drawing = true;
  const DVPSGraphicObject copy(figure);
  EXPECT_STREQ(copy.getGraphicDetail(), "PLUMBLINE");
  EXPECT_FALSE(copy.getGraphicAnnotationIdentifier());
  EXPECT_FALSE(copy.getGraphicAnnotationInstanceUID());
  EXPECT_FALSE(copy.new_drawing);

  DVPSTextObject label;
  label.setText("12 mm");
  label.setReferencedGraphicAnnotationInstanceUID("1.2.3");
  label.setShowText(false);
  const DVPSTextObject other(label);
  EXPECT_STREQ(other.getText(), "12 mm");
  EXPECT_FALSE(other.getReferencedGraphicAnnotationInstanceUID());
  EXPECT_TRUE(other.getShowText());
}

TEST(TextObject, KeepsAllItHoldsInFilesOfAnySyntax) {
  DVPSTextObject label;
  EXPECT_TRUE(label.setText("L\xC3\xA4sion \xE2\x89\x88 12 mm").good());
  label.setBoundingBox({1, 2}, {30.5f, 40}, QUENNIC_UNITS_PIXEL, QUENNIC_TEXT_CENTER);
  label.setAnchorPoint({0.25f, 0.75f}, QUENNIC_UNITS_DISPLAY, true);
  label.setTextAnnotationIdentifier("Kind of text");
  label.setReferencedGraphicAnnotationInstanceUID("1.2.3");
  label.setShowText(false);
  for (E_TransferSyntax syntax : kSyntaxes) {
    SCOPED_TRACE(syntax);
    DVPSTextObject read;
    reread(label, syntax, read);
    EXPECT_STREQ(read.getText(), "L\xC3\xA4sion \xE2\x89\x88 12 mm");
    EXPECT_EQ(read.getBoundingBoxBRHC().x, 30.5f);
    EXPECT_EQ(read.getBoundingBoxHorizontalJustification(), QUENNIC_TEXT_CENTER);
    EXPECT_EQ(read.getBoundingBoxAnnotationUnits(), QUENNIC_UNITS_PIXEL);
    EXPECT_EQ(read.getAnchorPoint().y, 0.75f);
    EXPECT_EQ(read.getAnchorPointAnnotationUnits(), QUENNIC_UNITS_DISPLAY);
    EXPECT_TRUE(read.anchorPointIsVisible());
    EXPECT_STREQ(read.getTextAnnotationIdentifier(), "Kind of text");
    EXPECT_STREQ(read.getReferencedGraphicAnnotationInstanceUID(), "1.2.3");
    EXPECT_FALSE(read.getShowText());
  }
}

TEST(TextObject, ReadsTheCharacterSetOfTheDataset) {
  DcmDataset dataset;
  dataset.putAndInsertString(DCM_SpecificCharacterSet, "ISO_IR 100");
  DcmItem& item = new_item(dataset, DCM_TextObjectSequence);
  item.putAndInsertString(DCM_UnformattedTextValue, "L\xE4sion");
  DVPSTextObject label;
  label.read(item);
  EXPECT_STREQ(label.getText(), "L\xC3\xA4sion");
}

TEST(TextObject, LeavesNothingOfAnEarlierPlaceBehind) {
  DcmItem item;
  DVPSTextObject label;
  label.setText("x");
  label.setBoundingBox({1, 2}, {3, 4}, QUENNIC_UNITS_PIXEL, QUENNIC_TEXT_RIGHT);
  label.setAnchorPoint({1, 2}, QUENNIC_UNITS_PIXEL, false);
  label.write(item);
  label.removeBoundingBox();
  label.removeAnchorPoint();
  EXPECT_TRUE(label.setText("").bad());
  label.write(item);
  for (Uint16 element : {0x0003, 0x0004, 0x0010, 0x0011, 0x0012, 0x0014, 0x0015})
    EXPECT_FALSE(item.tagExists({0x0070, element})) << element;
  EXPECT_TRUE(item.tagExistsWithValue(DCM_UnformattedTextValue));
  EXPECT_EQ(label.getBoundingBoxHorizontalJustification(), QUENNIC_TEXT_RIGHT);
}

TEST(TextObject, HasNoPlaceWhereAPointIsDamaged) {
  DcmItem item;
  const Float32 three[] = {1, 2, 3};
  item.putAndInsertFloat32Array(DCM_AnchorPoint, three, 3);
  DVPSTextObject label;
  label.read(item);
  EXPECT_TRUE(label.haveAnchorPoint());
  EXPECT_EQ(label.getAnchorPoint().x, 0);
}

}  // namespace
}  // namespace quennic
