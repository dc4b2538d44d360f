// Changes with the mouse, each from the event to the new picture: on X-ray images of 2 and of 5
// megapixels, and on a CT slice. At 60 a second there are 16.6 ms for one.

#include "imaging/picture/picture.h"

#include <benchmark/benchmark.h>

#include <random>

#include "dicom/factory.h"
#include "dicomlib/pstate/presentation_state.h"

namespace station {
namespace {

struct Shown {
  TPoint Image;
  TPoint Screen;
  int Circles;  // each with what it measures
};
constexpr Shown kXray{{1600, 1250}, {1600, 1250}, 20};
constexpr Shown kLargeXray{{2048, 2560}, {2000, 2500}, 8};
constexpr Shown kCT{{512, 512}, {1200, 1200}, 8};

std::shared_ptr<const ImageFrame> Pixels(TPoint size) {
  auto frame = std::make_shared<ImageFrame>(
      ImageFrame{.Columns = size.X, .Rows = size.Y, .BitsAllocated = 16, .HighBit = 11});
  frame->Pixels.resize(std::size_t(2) * size.X * size.Y);
  auto* samples = reinterpret_cast<std::uint16_t*>(frame->Pixels.data());
  std::minstd_rand random;
  for (int i = 0; i < size.X * size.Y; ++i) {
    samples[i] = std::int64_t(i) * 2500 / (size.X * size.Y) + random() % 1000;
  }
  return frame;
}

std::shared_ptr<TZRDicomImage> Image(TPoint size) {
  auto image =
      std::dynamic_pointer_cast<TZRDicomImage>(CreateEmptyDicomObject("1.2.840.10008.5.1.4.1.1.1"));
  TZRImageAttribute& attribute = image->ImageAttribute;
  attribute.SetTagStr({0x0008, 0x0018}, "1.2.3");
  attribute.SetTagStr({0x0020, 0x000D}, "1.2");
  attribute.SetTagStr({0x0020, 0x000E}, "1.2.1");
  attribute.SetTagStr({0x0028, 0x0004}, "MONOCHROME2");
  for (const auto& [element, value] : {std::pair(0x0002, 1),
                                       {0x0010, size.Y},
                                       {0x0011, size.X},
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

// With the texts around the picture.
void DragOnPicture(benchmark::State& state, const Shown& shown, MouseTool tool,
                   TFloat64Point from) {
  Nobody owner;
  const auto image = Image(shown.Image);
  const auto ps = TZRDicomPS::CreateFromImage(*image);
  TZRPicture picture(&owner, image, 0, ps, Pixels(shown.Image));
  TZRPSAttribute& attribute = ps->PSAttribute;
  attribute.AddGraphicLayer("MARKS", "");
  for (int i = 0; i < shown.Circles; ++i) {
    auto circle = std::make_unique<quennic::DVPSGraphicObject>();
    const auto step = static_cast<float>(std::min(shown.Image.X, shown.Image.Y)) / 5;
    const float x = (0.8f + i % 5) * step, y = (0.8f + i / 5) * step;
    const float points[] = {x, y, x + step / 4, y};
    circle->setData(2, points, QUENNIC_UNITS_PIXEL);
    circle->setGraphicType(QUENNIC_FIGURE_CIRCLE);
    circle->setGraphicShowAnnotation(true);
    attribute.AddGraphicObject(0, std::move(circle));
  }
  picture.Show.Tool = tool;
  picture.Draw(shown.Screen);
  picture.MouseDown({.At = from, .Button = MouseButton::Left});
  int way = 0;
  for (auto _ : state) {
    way = way % 50 + 1;
    picture.MouseMove({.At = from + TFloat64Point(way, way), .Button = MouseButton::Left});
    const Bitmap* drawn = &picture.Draw(shown.Screen);
    benchmark::DoNotOptimize(drawn);
  }
  picture.MouseUp({.At = from, .Button = MouseButton::Left});
}

#define IN_MILLISECONDS Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime()
constexpr TFloat64Point kBesideAll{30, 700}, kOnCircle{262, 200};
BENCHMARK_CAPTURE(DragOnPicture, window, kXray, MouseTool::Window, kBesideAll)->IN_MILLISECONDS;
BENCHMARK_CAPTURE(DragOnPicture, pan, kXray, MouseTool::Pan, kBesideAll)->IN_MILLISECONDS;
BENCHMARK_CAPTURE(DragOnPicture, zoom, kXray, MouseTool::Zoom, kBesideAll)->IN_MILLISECONDS;
BENCHMARK_CAPTURE(DragOnPicture, figure, kXray, MouseTool::Window, kOnCircle)->IN_MILLISECONDS;
BENCHMARK_CAPTURE(DragOnPicture, window_of_large_xray, kLargeXray, MouseTool::Window, kBesideAll)
    ->IN_MILLISECONDS;
BENCHMARK_CAPTURE(DragOnPicture, window_of_ct, kCT, MouseTool::Window, kBesideAll)->IN_MILLISECONDS;

}  // namespace
}  // namespace station
