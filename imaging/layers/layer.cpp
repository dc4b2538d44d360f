#include "imaging/layers/layer.h"

namespace station {

TFloat64Point Viewport::ToPicture(TFloat64Point stored, bool display_units) const {
  if (!display_units) return Coordinator.ImageToControl(stored);
  return {Shown.Left + stored.X * (Shown.Right - Shown.Left),
          Shown.Top + stored.Y * (Shown.Bottom - Shown.Top)};
}

Viewport ViewportOf(const PresentationGeometry& geometry, const Presentation& presentation,
                    TPoint drawn, TPoint image, const OutputArea& output) {
  Viewport viewport;
  viewport.Coordinator = {geometry, drawn, image};
  TFloat64Rect area(0, 0, image.X, image.Y);
  if (presentation.DisplayedArea) {
    area = *presentation.DisplayedArea;
    ++area.Right;  // to the far corner of the last pixel
    ++area.Bottom;
  }
  std::array<TFloat64Point, 4> corners = RectToPoints(area);
  for (TFloat64Point& corner : corners) corner = viewport.Coordinator.ImageToControl(corner);
  viewport.Shown = BoundsOfFloat64Points(corners);
  viewport.Region = {0, 0, double(output.Width), double(output.Height)};
  return viewport;
}

}  // namespace station
