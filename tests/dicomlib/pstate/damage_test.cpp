/*
 * Runs the reading and writing code for layers, annotations, filters, curves, overlays and
 * activation layers on damaged files. The bytes of one whole file come from drawings, the test
 * overwrites a few of them in a copy, and use works through whatever still parses. In these rounds
 * no result is compared with anything; what counts is that the process survives. Layer name A and
 * kShown must be the same in drawings and use, because annotations are looked up by them.
 */
#include <random>
#include <string>

#include "dicomlib/pstate/activation_layers.h"
#include "dicomlib/pstate/curves.h"
#include "dicomlib/pstate/filter_objects.h"
#include "dicomlib/pstate/graphic_annotations.h"
#include "dicomlib/pstate/graphic_layers.h"
#include "dicomlib/pstate/overlays.h"
#include "quennic.hpp"
#include "tests/dicomlib/pstate/datasets.h"

namespace quennic {
namespace {

const ImageFrame kShown{"1.2.840.10008.5.1.4.1.1.2", "1.1", 1, 1};

// One of everything that is drawn.
std::string drawings() {
  DcmDataset dataset;
  DVPSGraphicLayer_PList layers;
  layers.addGraphicLayer("A", "Layer");
  layers.at(0)->setRecommendedDisplayValueRGB({1, 2, 3});
  layers.write(dataset);

  DVPSGraphicAnnotation_PList annotations;
  const float points[] = {1, 2, 3, 4};
  DVPSGraphicObject* figure = annotations.figures("A", kShown).add(Applicability::CurrentFrame);
  figure->setData(2, points, QUENNIC_UNITS_PIXEL);
  figure->setGraphicAnnotationInstanceUID("1.2");
  DVPSTextObject* text = annotations.texts("A", kShown).add(Applicability::CurrentFrame);
  text->setText("here");
  text->setAnchorPoint({1, 2}, QUENNIC_UNITS_PIXEL, true);
  annotations.write(dataset);

  PSFilterObject_PList filters;
  const std::int32_t kernel[] = {1, 2, 3, 4};
  // A 2 x 2 kernel whose weights add up to the sum, 1 + 2 + 3 + 4 = 10.
  filters.append().setFilter(0, "F", 10, 2, kernel);
  filters.write(dataset);

  const Uint16 words[] = {1, 2, 3, 4};
  dataset.putAndInsertUint16({0x5000, 0x0005}, 2);
  dataset.putAndInsertUint16({0x5000, 0x0010}, 2);
  dataset.putAndInsertString({0x5000, 0x0020}, "POLY");
  dataset.putAndInsertUint16({0x5000, 0x0103}, 0);
  // 2 points x 2 dimensions make 4 words.
  dataset.putAndInsertUint16Array(DcmTag(0x5000, 0x3000, EVR_OW), words, 4);
  dataset.putAndInsertUint16({0x6000, 0x0010}, 8);
  dataset.putAndInsertUint16({0x6000, 0x0011}, 8);
  // 8 x 8 pixels of one bit are 64 bits, again 4 words.
  dataset.putAndInsertUint16Array(DcmTag(0x6000, 0x3000, EVR_OW), words, 4);
  dataset.putAndInsertString({0x6000, 0x1001}, "A");

  const station::TempFolder folder;
  const std::string path = folder / "state";
  // The file form puts a preamble and a meta header before the dataset, so damage can land there
  // as well as in tags, lengths and values.
  EXPECT_TRUE(DcmFileFormat(&dataset).saveFile(path.c_str(), EXS_LittleEndianImplicit).good());
  return station::ReadWholeFile(path);
}

// Reads every list, asks each object for all it has and writes it all again.
void use(DcmItem& dataset) {
  // All lists that are written go into this one dataset, which is dropped at the end.
  DcmDataset written;
  DVPSGraphicLayer_PList layers;
  layers.read(dataset);
  for (DVPSGraphicLayer& layer : layers) {
    layer.getRecommendedDisplayValueGray();
    layer.getRecommendedDisplayValueRGB();
  }
  layers.sortGraphicLayers();
  layers.write(written);

  DVPSGraphicAnnotation_PList annotations;
  annotations.read(dataset);
  const auto figures = annotations.figures("A", kShown);
  // Past the last figure at gives null, which ends the loop.
  for (std::size_t i = 0; DVPSGraphicObject* figure = figures.at(i); ++i) {
    float x = 0, y = 0;
    // The count comes from the figure itself, so every point it claims to have is asked for.
    for (std::uint32_t point = 0; point < figure->getNumberOfPoints(); ++point)
      figure->getPoint(point, x, y);
    figure->getGraphicShowAnnotation();
  }
  const auto texts = annotations.texts("A", kShown);
  for (std::size_t i = 0; DVPSTextObject* text = texts.at(i); ++i) {
    text->getText();
    text->getAnchorPoint();
    text->getBoundingBoxTLHC();
  }
  annotations.getTextObjectIndexByReferencedUID("1.2", "A", kShown);
  annotations.write(written);

  PSFilterObject_PList filters;
  filters.read(dataset);
  for (PSFilterObject& filter : filters) {
    std::int32_t type = 0, sum = 0, last = 0;
    std::int16_t size = 0;
    const char* name = nullptr;
    const std::int32_t* kernel = nullptr;
    // Only type 0 is sure to come with a kernel; a median filter, for one, gives null. Reading the
    // last weight, index 2 * 2 - 1 = 3 in the undamaged file, reaches the far end of the size x
    // size weights that callers rely on.
    if (filter.getFilter(type, name, sum, size, kernel).good() && type == 0)
      last = kernel[size * size - 1];
    static_cast<void>(last);
  }
  filters.write(written);

  DVPSCurve_PList curves;
  // Curves are only read; nothing of them goes into written.
  curves.read(dataset);
  DVPSOverlay_PList overlays;
  overlays.read(dataset);
  overlays.write(written);
  DVPSOverlayCurveActivationLayer_PList activations;
  activations.read(dataset);
  activations.write(written);
}

TEST(Drawings, DamagedInAnyPlaceDoNoHarm) {
  const std::string whole = drawings();
  // The fixed seed gives the same damage on each run, so a failure can be repeated.
  std::mt19937 random(4711);
  for (int i = 0; i < 3000; ++i) {
    std::string damaged = whole;
    // At most three bytes change: places may coincide, and a new byte may equal the old one.
    for (int k = 0; k < 3; ++k) damaged[random() % damaged.size()] = static_cast<char>(random());
    const ObjectOwner object(DCMGetBuffer(damaged.data(), damaged.size()));
    // Some damage leaves nothing that can be parsed, and that round is skipped.
    if (object) use(*DCMGetDICOMDataset(object.get()));
  }
}

}  // namespace
}  // namespace quennic
