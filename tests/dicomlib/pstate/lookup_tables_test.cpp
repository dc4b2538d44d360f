#include "dicomlib/pstate/presentation_lut.h"
#include "tests/dicomlib/pstate/state_images.h"

namespace quennic {
namespace {

// Tables of 8 bits may be packed, two entries a word.
TEST(LookupTable, TurnsRoundHoweverItIsStored) {
  struct Case {
    LookupTable table;
    std::vector<std::uint16_t> reversed;
  };
  const Case cases[] = {
      {{{3, 0, 12}, "", {0, 100, 200}}, {200, 100, 0}},
      {{{4, 0, 8}, "", {0x0201, 0x0403}}, {0x0304, 0x0102}},
      {{{3, 0, 8}, "", {0x0201, 0x0003}}, {0x0203, 0x0001}},
      {{{3, 0, 8}, "", {1, 2, 3}}, {3, 2, 1}},
      {{{0, 0, 16}, "", {1, 2}}, {2, 1}},  // shorter than it says
  };
  for (const Case& c : cases) {
    LookupTable table = c.table;
    EXPECT_FALSE(table.falls());
    table.reverse();
    EXPECT_EQ(table.data, c.reversed);
    EXPECT_TRUE(table.falls());
  }
  EXPECT_FALSE((LookupTable{{1, 2}, "", {5}}).falls());
}

// The length of US has 16 bits only.
TEST(LookupTable, IsStoredWhateverItsLength) {
  for (const std::size_t entries : {std::size_t{256}, std::size_t{65536}}) {
    LookupTable table{{static_cast<std::uint16_t>(entries), 0, 16}, "a table", {}};
    for (std::size_t i = 0; i < entries; ++i) table.data.push_back(static_cast<std::uint16_t>(i));
    DcmDataset dataset;
    table.write(dataset);
    LookupTable read;
    read.read(*stored(dataset, EXS_LittleEndianExplicit));
    EXPECT_EQ(read, table);
  }
}

// Its reader would go on beyond its end.
TEST(LookupTable, IsNotHandedOutWithFewerEntriesThanItTells) {
  const ObjectOwner image = make_image("1.2.3.1"), object(DCMNewDDO());
  LookupTable{{3, 0, 12}, "", {100, 200}}.write(new_item(dataset_of(image), DCM_VOILUTSequence));
  const PresentationStateOwner state = make_state(image, object);
  ASSERT_TRUE(TPresentationState_attachImage(state.get(), image.get(), 1));
  ASSERT_TRUE(TPresentationState_haveActiveVOILUT(state.get()));
  uint16_t entries = 9, first_mapped = 0, bits = 0;
  const uint16_t* data = nullptr;
  EXPECT_TRUE(TPresentationState_getVOILUT(state.get(), &entries, &first_mapped, &bits, &data));
  EXPECT_EQ(entries, 0);
  EXPECT_EQ(data, nullptr);
}

TEST(PresentationLUT, IsReadFromWhatThereIs) {
  using Type = DVPSPresentationLUT::Type;
  const LookupTable falling{{3, 0, 16}, "", {300, 200, 100}};
  struct Case {
    const char* shape;
    int tables;
    bool good;
    Type type;
    bool inverse;
  };
  for (const Case& c :
       {Case{"IDENTITY", 0, true, Type::Identity, false},
        Case{"INVERSE", 0, true, Type::Inverse, true},
        Case{"LIN OD", 0, true, Type::LinearOpticalDensity, false},
        Case{"identity", 0, false, Type::Identity, false},
        Case{nullptr, 1, true, Type::Table, true}, Case{nullptr, 2, false, Type::Identity, false},
        Case{nullptr, 0, true, Type::Identity, false}}) {
    SCOPED_TRACE(c.shape ? c.shape : std::to_string(c.tables));
    DcmItem dataset;
    if (c.shape) dataset.putAndInsertString(DCM_PresentationLUTShape, c.shape);
    for (int i = 0; i < c.tables; ++i)
      falling.write(new_item(dataset, DCM_PresentationLUTSequence));
    DVPSPresentationLUT lut;
    EXPECT_EQ(lut.read(dataset).good(), c.good);
    EXPECT_EQ(lut.getType(), c.type);
    EXPECT_EQ(lut.isInverse(), c.inverse);

    // Never an empty table.
    EXPECT_TRUE(lut.write(dataset).good());
    EXPECT_EQ(dataset.tagExists(DCM_PresentationLUTShape), c.type != Type::Table);
    EXPECT_EQ(dataset.tagExists(DCM_PresentationLUTSequence), c.type == Type::Table);
  }
}

// Inverting what has no inverse fails, and the image stays as it is.
TEST(PresentationLUT, KeepsTheLookOfTheImage) {
  const PresentationStateOwner state(TPresentationState_new());
  const uint16_t falling[] = {300, 200, 100};
  EXPECT_TRUE(TPresentationState_setPresentationLookupTable_1(state.get(), 3, 0, 16, falling, "f"));
  EXPECT_FALSE(TPresentationState_isInverse(state.get()));
  uint16_t entries = 0, first = 0, bits = 0;
  const uint16_t* data = nullptr;
  EXPECT_TRUE(
      TPresentationState_getPresentationLookupTable(state.get(), &entries, &first, &bits, &data));
  ASSERT_EQ(entries, 3);
  EXPECT_EQ(data[0], 100);
  EXPECT_STREQ(TPresentationState_getCurrentPresentationLUTExplanation(state.get()), "f");

  EXPECT_TRUE(TPresentationState_setCurrentPresentationLUT(state.get(), 3));
  EXPECT_FALSE(TPresentationState_invertImage(state.get()));
  EXPECT_FALSE(TPresentationState_isInverse(state.get()));
}

TEST(PresentationLUT, OfAnUnknownTypeIsTheIdentity) {
  DVPSPresentationLUT lut;
  EXPECT_TRUE(lut.setType(static_cast<DVPSPresentationLUT::Type>(7)).good());
  EXPECT_EQ(lut.getCurrentExplanation(), nullptr);
  EXPECT_FALSE(lut.isInverse());
  DcmItem dataset;
  lut.write(dataset);
  OFString shape;
  dataset.findAndGetOFString(DCM_PresentationLUTShape, shape);
  EXPECT_EQ(shape, "IDENTITY");
}

}  // namespace
}  // namespace quennic
