/*
 * Tests the reading of image curves and the storing of image filters in private elements. The
 * curve tests start from a Curve whose defaults describe a readable one, change a field or a few,
 * write it into a dataset and look at the last value that comes back. The filter tests write a
 * list into a dataset and read it into a second list, in some cases with an element altered in
 * between. Values collects what a single filter hands out.
 */
#include <array>
#include <string>

#include "dicomlib/pstate/curves.h"
#include "dicomlib/pstate/filter_objects.h"
#include "quennic.h"
#include "tests/dicomlib/pstate/datasets.h"

namespace quennic {
namespace {

// The curves of an image are read through the flat functions.
struct Curve {
  // The defaults fit together: 2 dimensions x 3 points are 6 values of 16 bits, just what words
  // holds. Changing dimensions, points or representation changes how much data the curve needs.
  const char* type = "POLY";
  Uint16 dimensions = 2;
  Uint16 points = 3;
  Uint16 representation = 0;
  DcmEVR vr = EVR_OW;
  std::vector<Uint16> words = {1, 2, 3, 4, 5, 65535};
  bool has_descriptor = false;

  void write(DcmItem& image, Uint16 group) const {
    image.putAndInsertUint16({group, 0x0005}, dimensions);
    image.putAndInsertUint16({group, 0x0010}, points);
    image.putAndInsertString({group, 0x0020}, type);
    image.putAndInsertString({group, 0x0030}, "mm\\HU");
    image.putAndInsertUint16({group, 0x0103}, representation);
    if (has_descriptor) image.putAndInsertUint16({group, 0x0110}, 0);
    const DcmTag data(group, 0x3000, vr);
    // OW data goes in as 16-bit words, any other VR as the same memory seen as bytes, hence twice
    // the count.
    if (vr == EVR_OW)
      image.putAndInsertUint16Array(data, words.data(), words.size());
    else
      image.putAndInsertUint8Array(data, reinterpret_cast<const Uint8*>(words.data()),
                                   2 * words.size());
  }

  // The last value read, as text; empty when the curve is refused.
  std::string last_y() const {
    DcmItem image;
    write(image, 0x5010);
    ::DVPSCurve* curve = DVPSCurve_new();
    double x = 0, y = 0;
    std::string result;
    // The curve is asked for by the low part of its group, 0x10 for 0x5010, and getCurveGroup
    // gives back that same number.
    if (DVPSCurve_read(curve, &image, 0x10)) {
      EXPECT_EQ(DVPSCurve_getCurveGroup(curve), 0x10);
      EXPECT_STREQ(DVPSCurve_getCurveAxisUnitsY(curve), "HU");
      EXPECT_TRUE(DVPSCurve_getPoint(curve, points - 1u, &x, &y));
      // Index points is one past the last and must be refused. Both outputs go to x, so y keeps
      // the value read above.
      EXPECT_FALSE(DVPSCurve_getPoint(curve, points, &x, &x));
      result = std::to_string(y);
    }
    // Checked for refused curves too: a missing label is an empty string, not null.
    EXPECT_STREQ(DVPSCurve_getCurveLabel(curve), "");
    DVPSCurve_delete(curve);
    return result;
  }
};

TEST(Curves, HoldNumbersOfSeveralKinds) {
  EXPECT_EQ(Curve{}.last_y(), "65535.000000");
  // The last word has all 16 bits set, which is 65535 unsigned and -1 signed.
  EXPECT_EQ(Curve{.representation = 1}.last_y(), "-1.000000");
  EXPECT_EQ((Curve{.representation = 1, .vr = EVR_OB}.last_y()), "-1.000000");
  // With 32-bit values one point takes four words, low word first. Here y is 0x3FC00000, which is
  // 1.5 as a float; below it is the integer 0x00010000, or 65536.
  EXPECT_EQ((Curve{.points = 1, .representation = 2, .words = {0, 0, 0, 0x3FC0}}.last_y()),
            "1.500000");
  EXPECT_EQ((Curve{.points = 1, .representation = 4, .words = {0, 0, 0, 1}}.last_y()),
            "65536.000000");
}

TEST(Curves, ThatAreDamagedOrUnknownAreRefused) {
  EXPECT_EQ(Curve{.type = "TAC"}.last_y(), "");
  EXPECT_EQ(Curve{.dimensions = 3}.last_y(), "");
  // Four points need 8 values, and words has only 6.
  EXPECT_EQ(Curve{.points = 4}.last_y(), "");
  EXPECT_EQ(Curve{.points = 0}.last_y(), "");
  // Values of 64 bits would take 6 x 8 = 48 bytes, but there are 12.
  EXPECT_EQ(Curve{.representation = 3}.last_y(), "");
  EXPECT_EQ(Curve{.representation = 5}.last_y(), "");
  EXPECT_EQ(Curve{.has_descriptor = true}.last_y(), "");
}

TEST(Curves, OfAnImageLieInTheFirstEightGroups) {
  DcmItem image;
  // The even groups 0x5000 to 0x500E are the eight that count, so 0x5010 is left out. Group 0x5002
  // drops out because its 4 points need more data than it has. Two curves remain, and the spaces
  // around POLY do not matter.
  for (Uint16 group : {0x5000, 0x500E, 0x5010}) Curve{.type = " POLY "}.write(image, group);
  Curve{.points = 4}.write(image, 0x5002);
  DVPSCurve_PList curves;
  curves.read(image);
  ASSERT_EQ(curves.size(), 2u);
  EXPECT_EQ(curves.at(1)->group, 0x500E);
}

constexpr std::int32_t kBlur[] = {1, 2, 1, 2, 4, 2, 1, 2, 1};

struct Values {
  std::int32_t type = -1;
  const char* name = nullptr;
  std::int32_t sum = 0;
  std::int16_t size = 0;
  const std::int32_t* kernel = nullptr;

  // Only pointers are kept for name and kernel; what they point to is not copied here.
  bool get(const PSFilterObject& filter) {
    return filter.getFilter(type, name, sum, size, kernel).good();
  }
};

TEST(Filters, AreStoredInOrder) {
  PSFilterObject_PList filters;
  EXPECT_TRUE(filters.append().setFilter(0, "BLUR", 16, 3, kBlur).good());
  EXPECT_TRUE(filters.append().setFilter(2, "MEDIAN", 9, 5, nullptr).good());
  DcmDataset state;
  EXPECT_TRUE(filters.write(state).good());
  // Implicit syntax stores no value representations, so the types of private elements must be
  // known on reading; explicit syntax carries them.
  for (E_TransferSyntax syntax : {EXS_LittleEndianImplicit, EXS_LittleEndianExplicit}) {
    SCOPED_TRACE(syntax);
    PSFilterObject_PList read;
    EXPECT_TRUE(read.read(*stored(state, syntax)).good());
    ASSERT_EQ(read.size(), 2u);
    Values blur;
    ASSERT_TRUE(blur.get(*read.at(0)));
    EXPECT_EQ(blur.type, 0);
    EXPECT_STREQ(blur.name, "BLUR");
    EXPECT_EQ(blur.sum, 16);
    EXPECT_EQ(blur.size, 3);
    EXPECT_TRUE(std::equal(std::begin(kBlur), std::end(kBlur), blur.kernel));
    Values median;
    ASSERT_TRUE(median.get(*read.at(1)));
    EXPECT_EQ(median.type, 2);
    EXPECT_EQ(median.size, 5);
    // The 9 passed to setFilter does not come back: this filter has no kernel and reports a sum of
    // 1.
    EXPECT_EQ(median.sum, 1);
    EXPECT_FALSE(median.kernel);
  }
  // Writing an empty list removes the filters written to the dataset before, so no element is
  // left.
  filters.clear();
  EXPECT_TRUE(filters.write(state).good());
  EXPECT_EQ(state.card(), 0u);
}

TEST(Filters, RefuseWhatCannotBeUsed) {
  PSFilterObject filter;
  EXPECT_TRUE(filter.setFilter(0, "BLUR", 16, 3, nullptr).bad());
  EXPECT_TRUE(filter.setFilter(0, "BLUR", 16, -3, kBlur).bad());
  EXPECT_TRUE(filter.setFilter(0, "", 16, 3, kBlur).bad());
  // A backslash separates values in DICOM strings, so this would be two names.
  EXPECT_TRUE(filter.setFilter(0, "A\\B", 16, 3, kBlur).bad());
  EXPECT_FALSE(Values().get(filter));
}

// Callers read size x size weights.
TEST(Filters, GiveNoKernelThatIsShorterThanItsSize) {
  PSFilterObject_PList filters;
  filters.append().setFilter(0, "BLUR", 16, 3, kBlur);
  DcmDataset state;
  filters.write(state);
  DcmStack found;
  ASSERT_TRUE(state.search({0x310B, 0x1030}, found).good());
  // The stored size goes from 3 to 5, which calls for 25 weights where 9 are stored. Reading the
  // list still succeeds; getFilter is what fails.
  static_cast<DcmElement*>(found.top())->putSint16(5);
  PSFilterObject_PList read;
  EXPECT_TRUE(read.read(state).good());
  EXPECT_FALSE(Values().get(*read.at(0)));
}

TEST(Filters, OfOtherOwnersAreNotRead) {
  PSFilterObject_PList filters;
  filters.append().setFilter(1, "MINIMUM", 1, 3, nullptr);
  DcmDataset state;
  filters.write(state);
  // Another private creator now owns these elements. That is no error: read succeeds and the list
  // stays empty.
  state.putAndInsertString(DcmTag(0x3109, 0x0010, EVR_LO), "Tolvane Filter");
  PSFilterObject_PList read;
  EXPECT_TRUE(read.read(state).good());
  EXPECT_TRUE(read.empty());
}

}  // namespace
}  // namespace quennic
