#include "dicomlib/pstate/overlays.h"

#include <fmt/format.h>

#include "dicomlib/pstate/activation_layers.h"
#include "dicomlib/pstate/graphic_layers.h"
#include "tests/dicomlib/pstate/datasets.h"

namespace quennic {
namespace {

void put_overlay(DcmItem& item, Uint16 group, const char* type = "G") {
  const Sint16 origin[] = {1, 1};
  const Uint16 bits[] = {0xFF0F, 0x1234};
  item.putAndInsertUint16({group, 0x0010}, 4);
  item.putAndInsertUint16({group, 0x0011}, 8);
  item.putAndInsertString({group, 0x0040}, type);
  item.putAndInsertSint16Array({group, 0x0050}, origin, 2);
  item.putAndInsertUint16({group, 0x0100}, 1);
  item.putAndInsertUint16({group, 0x0102}, 0);
  item.putAndInsertUint16Array(DcmTag(group, 0x3000, EVR_OW), bits, 2);
  item.putAndInsertString({group, 0x1500}, "Edges");
  item.putAndInsertString({group, 0x0045}, "AUTOMATED");
}

void put_curve(DcmItem& item, Uint16 group, const char* type, Uint16 dimensions = 2) {
  const Uint16 points[] = {1, 2, 3, 4};
  item.putAndInsertUint16({group, 0x0005}, dimensions);
  item.putAndInsertUint16({group, 0x0010}, 2);
  item.putAndInsertString({group, 0x0020}, type);
  item.putAndInsertUint16({group, 0x0103}, 0);
  item.putAndInsertUint16Array(DcmTag(group, 0x3000, EVR_OW), points, 4);
}

TEST(Overlays, AreCopiedIntoAnyGroupAndStored) {
  DcmDataset image;
  put_overlay(image, 0x6002);
  DVPSOverlay_PList overlays;
  EXPECT_EQ(overlays.addOverlay(image, 0x6000, 0x6000), EC_TagNotFound);
  EXPECT_TRUE(overlays.addOverlay(image, 0x6002, 0x601E).good());
  EXPECT_TRUE(overlays.addOverlay(image, 0x6002, 0x601E).bad());
  EXPECT_TRUE(overlays.addOverlay(image, 0x6002, 0x6020).bad());
  EXPECT_TRUE(overlays.addOverlay(image, 0x6002, 0x6000).good());

  DcmDataset state;
  put_overlay(state, 0x6010);  // of an earlier state
  EXPECT_TRUE(overlays.write(state).good());
  EXPECT_FALSE(state.tagExists({0x6010, 0x3000}));
  EXPECT_FALSE(state.tagExists({0x6010, 0x0045}));
  DVPSOverlay_PList read;
  EXPECT_TRUE(read.read(*stored(state, EXS_LittleEndianImplicit)).good());
  ASSERT_EQ(read.size(), 2u);
  EXPECT_EQ(read.at(1)->group, 0x601E);
  EXPECT_STREQ(read.at(1)->getLabel(), "Edges");
  EXPECT_TRUE(read.at(1)->isSuitableAsBitmapShutter(8, 4));
  EXPECT_FALSE(read.at(1)->isSuitableAsBitmapShutter(4, 8));
  const Uint16* bits = nullptr;
  DcmDataset again;
  EXPECT_TRUE(read.write(again).good());
  EXPECT_TRUE(again.findAndGetUint16Array({0x601E, 0x3000}, bits).good());
  EXPECT_EQ(bits[1], 0x1234);
  EXPECT_TRUE(again.tagExists({0x601E, 0x0045}));
}

TEST(Overlays, KeepGroupsOfTheirOwnThatCanBeReadAgain) {
  DcmDataset image;
  put_overlay(image, 0x6000, "R");
  DVPSOverlay_PList overlays;
  overlays.addOverlay(image, 0x6000, 0x6000);
  overlays.addOverlay(image, 0x6000, 0x6002);
  EXPECT_TRUE(overlays.at(0)->isROI());
  EXPECT_FALSE(overlays.at(0)->isSuitableAsBitmapShutter(8, 4));
  for (const auto& [group, good] :
       {std::pair{0x6002, false}, std::pair{0x6005, false}, std::pair{0x5002, false},
        std::pair{0x6020, false}, std::pair{0x6000, true}, std::pair{0x6012, true}})
    EXPECT_EQ(overlays.changeOverlayGroup(0, group).good(), good) << std::hex << group;
  EXPECT_TRUE(overlays.findGroup(0x6012));
  EXPECT_FALSE(overlays.findGroup(0x6000));
}

TEST(Overlays, ThatAreDamagedDoNotHideTheOthers) {
  DcmDataset state;
  put_overlay(state, 0x6000);
  delete state.remove(DcmTagKey(0x6000, 0x0050));
  put_overlay(state, 0x6004);
  DVPSOverlay_PList overlays;
  EXPECT_TRUE(overlays.read(state).bad());
  EXPECT_EQ(overlays.size(), 2u);
  EXPECT_FALSE(overlays.at(0)->isSuitableAsBitmapShutter(8, 4));
}

TEST(Activations, BeginWithWhatTheImageHas) {
  struct Case {
    GraphicLayering layering;
    const char* layers;
    const char* activations;
  };
  for (const Case& c :
       {Case{GraphicLayering::SingleLayer, "LAYER 1 Overlays and Curves;",
             "6000 LAYER;6002 LAYER;5000 LAYER;"},
        Case{GraphicLayering::LayerPerKind, "OVERLAY 1 Overlays;CURVE 1 Curves;",
             "6000 OVERLAY;6002 OVERLAY;5000 CURVE;"},
        Case{GraphicLayering::LayerPerGroup,
             "OVERLAY0001 1 Overlay Layer 1;OVERLAY0002 2 Overlay Layer 2;CURVE0001 3 Curve Layer "
             "1;",
             "6000 OVERLAY0001;6002 OVERLAY0002;5000 CURVE0001;"}}) {
    DcmDataset image;
    put_overlay(image, 0x6000);
    put_curve(image, 0x5000, "POLY");
    put_curve(image, 0x5002, "TAC");
    put_curve(image, 0x5004, "ROI", 3);
    DVPSOverlay_PList overlays;  // one more, of the state
    overlays.addOverlay(image, 0x6000, 0x6002);

    DVPSGraphicLayer_PList layers;
    DVPSOverlayCurveActivationLayer_PList activations;
    EXPECT_TRUE(activations
                    .createFromImage(image, layers, overlays, OverlayActivation::ActivateInImage,
                                     true, c.layering)
                    .good());
    std::string made;
    for (const DVPSGraphicLayer& layer : layers)
      made += fmt::format("{} {} {};", layer.getName(), layer.getOrder(), layer.getDescription());
    EXPECT_EQ(made, c.layers);
    made.clear();
    for (const auto& activation : activations)
      made += fmt::format("{:x} {};", activation.group, activation.layer);
    EXPECT_EQ(made, c.activations);
  }
}

TEST(Activations, AreStoredAndCountedByLayer) {
  DVPSOverlayCurveActivationLayer_PList activations;
  EXPECT_TRUE(activations.setLayerForGroup(0x6001, "A").bad());
  EXPECT_TRUE(activations.setLayerForGroup(0x5020, "A").bad());
  for (const auto& [group, layer] : {std::pair{0x6002, "A"}, std::pair{0x501E, "A"},
                                     std::pair{0x601E, "B"}, std::pair{0x601E, "A"}})
    EXPECT_TRUE(activations.setLayerForGroup(group, layer).good());
  DcmDataset state;
  state.putAndInsertString({0x5000, 0x1001}, "A");  // of an earlier state
  EXPECT_TRUE(activations.write(state).good());
  state.putAndInsertString({0x6004, 0x1001}, "A\\B");

  DVPSOverlayCurveActivationLayer_PList read;
  EXPECT_TRUE(read.read(*stored(state, EXS_LittleEndianImplicit)).bad());  // two layers for 6004
  EXPECT_EQ(read.size(), 4u);
  EXPECT_EQ(read.countActivations("A", false), 2u);
  EXPECT_EQ(read.countActivations("A", true), 1u);
  EXPECT_EQ(read.getActivationGroup("A", 1, false), 0x601E);
  EXPECT_EQ(read.getActivationGroup("A", 2, false), 0);
  read.replaceLayerName("A", "C");
  read.removeGroup(0x501E);
  EXPECT_STREQ(read.getLayerForGroup(0x6002), "C");
  EXPECT_FALSE(read.getLayerForGroup(0x501E));
  read.removeActivationsOfLayer("C");
  EXPECT_EQ(read.size(), 1u);
}

}  // namespace
}  // namespace quennic
