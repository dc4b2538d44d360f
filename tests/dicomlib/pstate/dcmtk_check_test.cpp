/*
 * Checks written layers, annotations and filters with DCMTK's own programs dcmpsmk and dcmpschk,
 * which the shell must be able to find. The test saves an image, has dcmpsmk make a presentation
 * state of it, adds drawings and a filter to that state and searches the report of dcmpschk. Each
 * step needs the file left by the one before.
 */
#include <cstdlib>
#include <fstream>

#include "dicomlib/pstate/activation_layers.h"
#include "dicomlib/pstate/filter_objects.h"
#include "dicomlib/pstate/graphic_annotations.h"
#include "dicomlib/pstate/graphic_layers.h"
#include "tests/dicomlib/images.h"
#include "tests/dicomlib/pstate/datasets.h"

namespace quennic {
namespace {

// DCMTK makes a presentation state of an image and checks it with all that is drawn here.
TEST(Drawings, AreWhatDcmtkExpectsOfPresentationStates) {
  const station::TempFolder folder;
  const std::string image = folder / "image";
  const std::string state = folder / "state";
  {
    const Image shape{.rows = 32, .columns = 64};
    const ObjectOwner object = shape.holding(shape.counting());
    DcmItem* dataset = DCMGetDICOMDataset(object.get());
    DCMSetDICOMTagStr(dataset, 0x0008, 0x0060, "OT");
    DCMSetDICOMTagStr(dataset, 0x0010, 0x0020, "4711");
    DCMSetDICOMTagStr(dataset, 0x0020, 0x000D, "1.2.3.1");
    DCMSetDICOMTagStr(dataset, 0x0020, 0x000E, "1.2.3.2");
    ASSERT_TRUE(DCMSaveDDO(object.get(), image.c_str()));
  }
  ASSERT_EQ(std::system(("dcmpsmk " + image + " " + state).c_str()), 0);

  DcmFileFormat file;
  ASSERT_TRUE(file.loadFile(state.c_str()).good());
  // This refers to the dataset inside file, so whatever is written to it below is what saveFile
  // stores.
  DcmDataset& dataset = *file.getDataset();
  DVPSGraphicLayer_PList layers;
  layers.addGraphicLayer("FINDINGS", "Found today");
  layers.at(0)->setRecommendedDisplayValueGray(0xFFFF);
  EXPECT_TRUE(layers.write(dataset).good());

  const ImageFrame shown{"1.2.840.10008.5.1.4.1.1.7", "1.2.3.4", 1, 1};
  DVPSGraphicAnnotation_PList annotations;
  // Four points as x, y pairs, all inside the 64 x 32 image. Each figure takes the first count of
  // them: the circle has its centre at (1, 1) and passes through (20, 20), while the polyline ends
  // where it began.
  const float points[] = {1, 1, 20, 20, 30, 5, 1, 1};
  for (const auto& [type, count] :
       {std::pair{QUENNIC_FIGURE_POINT, 1}, std::pair{QUENNIC_FIGURE_POLYLINE, 4},
        std::pair{QUENNIC_FIGURE_INTERPOLATED, 4}, std::pair{QUENNIC_FIGURE_CIRCLE, 2},
        std::pair{QUENNIC_FIGURE_ELLIPSE, 4}}) {
    auto* figure = annotations.figures("FINDINGS", shown).add(Applicability::CurrentImage);
    figure->setGraphicType(type);
    figure->setData(count, points, QUENNIC_UNITS_PIXEL);
    figure->setFilled(false);
    figure->setGraphicAnnotationIdentifier("Kind");
    figure->setGraphicAnnotationInstanceUID("1.2.3.9");
  }
  auto* text = annotations.texts("FINDINGS", shown).add(Applicability::AllImages);
  text->setText("12 mm");
  text->setBoundingBox({1, 1}, {30, 10}, QUENNIC_UNITS_PIXEL, QUENNIC_TEXT_LEFT);
  // The box is in image pixels but the anchor is relative to the displayed area, where 0.5 is the
  // middle, so one text covers both units.
  text->setAnchorPoint({0.5f, 0.5f}, QUENNIC_UNITS_DISPLAY, true);
  EXPECT_TRUE(annotations.write(dataset).good());

  PSFilterObject_PList filters;
  // Filters are private elements, which the checker has to accept beside the standard ones.
  filters.append().setFilter(2, "MEDIAN", 1, 3, nullptr);
  EXPECT_TRUE(filters.write(dataset).good());
  ASSERT_TRUE(file.saveFile(state.c_str(), EXS_LittleEndianExplicit).good());

  const std::string report = folder / "report";
  // The exit status is not used. Both output streams go into the report, and its text decides
  // below.
  std::system(("dcmpschk " + state + " >" + report + " 2>&1").c_str());
  const std::string found = station::ReadWholeFile(report);
  EXPECT_NE(found.find("Test passed."), found.npos) << found;
}

}  // namespace
}  // namespace quennic
