// Changes with the mouse on an X-ray image of 2 megapixels, each from the event to the new picture.
// At 60 a second there are 16.6 ms for one.

#include "imaging/picture/picture.h"

#include <benchmark/benchmark.h>

#include <random>

#include "dicom/factory.h"
#include "dicomlib/pstate/presentation_state.h"

namespace station {
namespace {

constexpr TPoint kSize{1600, 1250};

std::shared_ptr<const ImageFrame> Pixels() {
  auto frame = std::make_shared<ImageFrame>(
      ImageFrame{.Columns = kSize.X, .Rows = kSize.Y, .BitsAllocated = 16, .HighBit = 11});
  frame->Pixels.resize(std::size_t(2) * kSize.X * kSize.Y);
  auto* samples = reinterpret_cast<std::uint16_t*>(frame->Pixels.data());
  std::minstd_rand random;
  for (int i = 0; i < kSize.X * kSize.Y; ++i) samples[i] = i / 800 + random() % 1000;
  return frame;
}

std::shared_ptr<TZRDicomImage> Image() {
  auto image =
      std::dynamic_pointer_cast<TZRDicomImage>(CreateEmptyDicomObject("1.2.840.10008.5.1.4.1.1.1"));
  TZRImageAttribute& attribute = image->ImageAttribute;
  attribute.SetTagStr({0x0008, 0x0018}, "1.2.3");
  attribute.SetTagStr({0x0020, 0x000D}, "1.2");
  attribute.SetTagStr({0x0020, 0x000E}, "1.2.1");
  attribute.SetTagStr({0x0028, 0x0004}, "MONOCHROME2");
  for (const auto& [element, value] : {std::pair(0x0002, 1),
                                       {0x0010, kSize.Y},
                                       {0x0011, kSize.X},
                                       {0x0100, 16},
                                       {0x0101, 12},
                                       {0x0102, 11},
                                       {0x0103, 0}}) {
    attribute.SetTagInt({0x0028, static_cast<std::uint16_t>(element)}, value);
  }
  attribute.SetPixelSpacing(0, {0.2, 0.2});
  return image;
}

struct Nobody : IZRPictureOwner {
  void Invalidate() override {}
};

// Twenty circles, each with what it measures, and the texts around the picture.
void DragOnPicture(benchmark::State& state, MouseTool tool, TFloat64Point from) {
  Nobody owner;
  const auto image = Image();
  const auto ps = TZRDicomPS::CreateFromImage(*image);
  TZRPicture picture(&owner, image, 0, ps, Pixels());
  TZRPSAttribute& attribute = ps->PSAttribute;
  attribute.AddGraphicLayer("MARKS", "");
  for (int i = 0; i < 20; ++i) {
    auto circle = std::make_unique<quennic::DVPSGraphicObject>();
    const float x = 200 + i % 5 * 250, y = 200 + i / 5 * 250;
    const float points[] = {x, y, x + 60, y};
    circle->setData(2, points, QUENNIC_UNITS_PIXEL);
    circle->setGraphicType(QUENNIC_FIGURE_CIRCLE);
    circle->setGraphicShowAnnotation(true);
    attribute.AddGraphicObject(0, std::move(circle));
  }
  picture.Show.Tool = tool;
  picture.Draw(kSize);
  picture.MouseDown({.At = from, .Button = MouseButton::Left});
  int way = 0;
  for (auto _ : state) {
    way = way % 50 + 1;
    picture.MouseMove({.At = from + TFloat64Point(way, way), .Button = MouseButton::Left});
    const Bitmap* drawn = &picture.Draw(kSize);
    benchmark::DoNotOptimize(drawn);
  }
  picture.MouseUp({.At = from, .Button = MouseButton::Left});
}

#define IN_MILLISECONDS Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime()
constexpr TFloat64Point kBesideAll{60, 700}, kOnCircle{260, 200};
BENCHMARK_CAPTURE(DragOnPicture, window, MouseTool::Window, kBesideAll)->IN_MILLISECONDS;
BENCHMARK_CAPTURE(DragOnPicture, pan, MouseTool::Pan, kBesideAll)->IN_MILLISECONDS;
BENCHMARK_CAPTURE(DragOnPicture, zoom, MouseTool::Zoom, kBesideAll)->IN_MILLISECONDS;
BENCHMARK_CAPTURE(DragOnPicture, figure, MouseTool::Window, kOnCircle)->IN_MILLISECONDS;

}  // namespace
}  // namespace station
