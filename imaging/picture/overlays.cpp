#include "imaging/picture/overlays.h"

#include <algorithm>
#include <cmath>
#include <ranges>

#include "foundation/config/config_main.h"
#include "foundation/config/dicom_settings.h"
#include "foundation/config/drawing_settings.h"
#include "foundation/config/system_settings.h"
#include "imaging/layers/areas.h"
#include "imaging/layers/figures.h"
#include "imaging/layers/texts.h"
#include "imaging/spine_painters.h"

namespace station {
namespace {

bool AreEmpty(const std::vector<const Layers*>& all) {
  return std::ranges::all_of(all, [](const Layers* layers) { return layers->empty(); });
}

// Where labels would be taken for those of another figure, or cover what somebody wrote.
std::vector<TFloat64Rect> PlacesOf(const std::vector<const Layers*>& all,
                                   const Viewport& viewport) {
  constexpr double kBeside = 5;
  std::vector<TFloat64Rect> places;
  for (const Layers* layers : all) {
    for (const auto& layer : *layers) {
      if (const auto* const text = dynamic_cast<const TZRTextDrawObject*>(layer.get())) {
        if (const auto bounds = text->Bounds(viewport)) places.push_back(*bounds);
      }
      const auto* const figure = dynamic_cast<const TZRPositionRectROIObject*>(layer.get());
      if (!figure) continue;
      const TFloat64Rect bounds = figure->Bounds(viewport);
      places.emplace_back(bounds.Left - kBeside, bounds.Top - kBeside, bounds.Right + kBeside,
                          bounds.Bottom + kBeside);
    }
  }
  return places;
}

std::vector<TFloat64Line> LinesOf(const std::vector<const Layers*>& all, const Viewport& viewport) {
  std::vector<TFloat64Line> lines;
  for (const Layers* layers : all) {
    for (const auto& layer : *layers) {
      const auto* const figure = dynamic_cast<const TZRGraphicDrawObject*>(layer.get());
      if (!figure) continue;
      const std::vector<TFloat64Line> own = figure->Segments(viewport);
      lines.insert(lines.end(), own.begin(), own.end());
    }
  }
  return lines;
}

void DrawTopText(Canvas& canvas, const std::string& text, const Viewport& viewport,
                 TAnnotationCalc& texts) {
  TRect room = texts.Room();
  const TPoint size = texts.Measure(text);
  if (text.empty() || size.X >= room.Width() || size.Y >= room.Height()) return;
  canvas.Text(text, {(room.Left + room.Right - size.X) / 2.0, double(room.Top)},
              TextAlignment::Center, viewport.Font, viewport.Color);
  room.Top += size.Y;
  texts.SetRoom(room);
}

// The icons and the texts in the corners and at the edges, which leave room for a scout.
void DrawAround(const Overlays& overlays, const ShownImage& image, const Viewport& viewport,
                Canvas& canvas, TAnnotationCalc& texts) {
  if (const Bitmap* const thumbnail = overlays.ScoutThumbnail) {
    const TPoint size = texts.Picture();
    texts.Reserve({size.X - thumbnail->Width(), size.Y - thumbnail->Height(), size.X, size.Y});
  }
  if (overlays.Icons) {
    DrawIcons(canvas, *overlays.Icons, viewport.ZoomFactor, image.Alignment == plLeftJustify,
              texts);
  }
  DrawTopText(canvas, overlays.TopText, viewport, texts);
  if (overlays.Texts) PlaceAnnotations(image, *overlays.Texts, viewport, texts);
  DrawTexts(canvas, texts.Texts(), viewport.Font, viewport.Color);
}

void SetFontBySettings(Viewport& viewport) {
  enum Style { kBold = 1, kItalic = 2 };
  constexpr double kPixelsByPoint = 96 / 72.0;
  auto& drawing = Configuration().Drawing();
  const int style = drawing.FontStyle.GetValue();
  const double points = drawing.FontSize.GetValue() * drawing.FontSizeMultiplier.GetValue();
  viewport.Font = {.Name = drawing.FontName.GetValue(),
                   .Size = std::clamp(std::rint(points), 4.0, 256.0) * kPixelsByPoint,
                   .Bold = (style & kBold) != 0,
                   .Italic = (style & kItalic) != 0};
  const std::uint32_t color = drawing.FontColor.GetValue();  // red is lowest
  viewport.Color = (color & 0xFF) << 16 | (color & 0xFF00) | (color >> 16 & 0xFF);
}

}  // namespace

bool Overlays::IsEmpty() const {
  return AreEmpty(Marks) && !Icons && TopText.empty() && !Texts && AreEmpty(ExtraLayers) &&
         !ScoutThumbnail && Painters.empty();
}

void DrawOverlays(const Overlays& overlays, const ShownImage& image, Viewport viewport,
                  Bitmap& bitmap) {
  std::vector<TFloat64Rect> taken = PlacesOf(overlays.Marks, viewport);
  taken.insert(taken.end(), overlays.Covered.begin(), overlays.Covered.end());
  const TPoint size{bitmap.Width(), bitmap.Height()};
  if ((overlays.Texts || overlays.ScoutThumbnail) && !AreEmpty(overlays.Marks)) {
    // Nobody could read a measured value below a text or a scout, or tell where one ends beside it.
    constexpr double kBeside = 5;
    Bitmap nothing(1, 1, Bitmap::Format::Color);
    Canvas canvas(nothing);
    TAnnotationCalc texts(canvas, viewport.Font, size);
    DrawAround(overlays, image, viewport, canvas, texts);
    for (const TDispSize& text : texts.Texts()) {
      const auto& [left, top, right, bottom] = text.Rect;
      taken.emplace_back(left - kBeside, top, right + kBeside, bottom);
    }
    taken.insert(taken.end(), texts.Reserved().begin(), texts.Reserved().end());
  }
  const std::size_t before = taken.size();
  viewport.Labels = &taken;
  viewport.Lines = LinesOf(overlays.Marks, viewport);
  Canvas canvas(bitmap, viewport.Stored ? Canvas::Edges::Sharp : Canvas::Edges::Smooth,
                viewport.ColorOfGray(0));
  const auto draw = [&](const std::vector<const Layers*>& all) {
    for (const Layers* layers : all) {
      for (const auto& layer : *layers) {
        layer->Draw(canvas, viewport);
        if (overlays.Selection) layer->DrawSelection(canvas, viewport);
      }
    }
  };
  draw(overlays.Marks);

  TAnnotationCalc texts(canvas, viewport.Font, size);
  // The ruler's line would pass for a digit of what was measured.
  for (const TFloat64Rect& text : std::span(taken).subspan(before)) {
    texts.Reserve(Float64RectToRect(text));
  }
  DrawAround(overlays, image, viewport, canvas, texts);

  draw(overlays.ExtraLayers);
  if (const Bitmap* const thumbnail = overlays.ScoutThumbnail) {
    canvas.Picture(*thumbnail, {size.X - thumbnail->Width(), size.Y - thumbnail->Height()});
  }
  for (const Painter& paint : overlays.Painters | std::views::reverse) {
    paint(canvas, viewport, texts);
  }

  if (!overlays.Texts) return;
  const std::size_t drawn = texts.Texts().size();
  if (const auto ruler = PlaceRulerAndDirections(image, *overlays.Texts, viewport, texts)) {
    DrawRuler(canvas, *ruler, viewport.Font, viewport.Color);
  }
  DrawTexts(canvas, std::span(texts.Texts()).subspan(drawn), viewport.Font, viewport.Color);
}

void StoreMeasurements(const Layers& marks, Viewport viewport) {
  std::vector<TFloat64Rect> taken = PlacesOf({&marks}, viewport);
  viewport.Labels = &taken;
  viewport.Lines = LinesOf({&marks}, viewport);
  for (const auto& mark : marks) mark->Complete(viewport);
}

std::vector<Painter> SpineLabelPainters(const TZRSpineLabelingRepository& labels,
                                        const TZRDicomImage& image, int frame, double zoom) {
  const auto* const found = labels.FindSpineLabelingMap(image.ImagePlane().FrameOfReferenceUID(),
                                                        image.StudyAttribute.StudyInstanceUID());
  if (!found) return {};
  const auto look = std::make_shared<TZRSpineLabelingLookAndFeel>();
  auto& drawing = Configuration().Drawing();
  const bool is_own = drawing.OverrideGlobalSpineLabelingLook.GetValue();
  look->ShowSpineLabelingXMark =
      (is_own ? drawing.UserShowSpineLabelingXMark : drawing.GlobalShowSpineLabelingXMark)
          .GetValue();
  look->ShowSpineLabelingArrows =
      (is_own ? drawing.UserShowSpineLabelingArrows : drawing.GlobalShowSpineLabelingArrows)
          .GetValue();
  return {[&image, frame, zoom, labels = found->SpineLabelingModel, look](
              Canvas& canvas, const Viewport& viewport, TAnnotationCalc& texts) {
    auto& drawing = Configuration().Drawing();
    if (!drawing.DisplayOverlays.GetValue() || !drawing.DisplayUserAnnotations.GetValue()) return;
    const double size = zoom > 0 ? zoom : viewport.ZoomFactor;
    DrawSpineLabels(canvas, viewport, {image.ImagePlane(), frame, *labels, *look, size}, texts);
  }};
}

RenderOptions RenderOptionsBySettings() {
  auto& config = Configuration();
  RenderOptions options;
  options.Palette.FixNonLinearVOILUT = config.System().FixNonLinearVOILUT.GetValue();
  options.Palette.DisablePixelPadding = config.System().DisablePixelPadding.GetValue();
  options.Palette.AutoApplySIGMOIDForGEMammo = config.Dicom().AutoApplySIGMOIDForGEMammo.GetValue();
  options.Palette.ValidateWindowLevel = config.Dicom().ValidateWindowLevel.GetValue();
  options.ApplyUnsharpMaskToEntireImage = config.System().ApplyUnsharpMaskToEntireImage.GetValue();
  options.Interpolate = CheckInterpolation(config.Drawing().Interpolate().GetValue());
  return options;
}

Viewport ViewportBySettings(const DrawnFrame& frame, const TZRPresentationEntity& entity,
                            const std::optional<TFloat64Rect>& marked_area,
                            const OutputArea& output) {
  const TZRImageAttribute& attribute = frame.Image.ImageAttribute;
  Viewport viewport =
      ViewportOf(entity.Geometry(), marked_area, {frame.Pixels->Columns, frame.Pixels->Rows},
                 {attribute.Columns(), attribute.Rows()}, output);
  SetFontBySettings(viewport);
  if (frame.Stored) {
    MeasuredImage measured =
        frame.Stored->ReadMeasuredImage(frame.Image, frame.Number, frame.Pixels);
    measured.IsDetailed = Configuration().Drawing().EnableDetailedROIAnnotations.GetValue();
    viewport.Measured = std::make_shared<MeasuredImage>(std::move(measured));
  }
  return viewport;
}

}  // namespace station
