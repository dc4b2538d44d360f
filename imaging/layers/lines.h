#pragma once

#include <string_view>
#include <utility>
#include <vector>

#include "imaging/layers/figures.h"

namespace station {

// A figure of lines between its points, at each of which it can be grabbed.
class TZRLinesObject : public TZRGraphicDrawObject {
 public:
  using TZRGraphicDrawObject::TZRGraphicDrawObject;

  std::vector<TFloat64Line> Segments(const Viewport& viewport) const final;

 protected:
  // Two points are one line, unless the figure has it otherwise.
  virtual std::vector<TFloat64PointArray> Lines(const TFloat64PointArray& points) const;

 private:
  void DrawShape(Canvas& canvas, const Viewport& viewport, const TFloat64PointArray& points,
                 const Stroke& stroke) const final;
  TZRHitInfo HitShape(const Viewport& viewport, const TFloat64PointArray& points,
                      TFloat64Point at) const final;
  SelectionMarks Marks(const TFloat64PointArray& points) const final;
};

// A distance. It stands beside one of the ends.
class TZRLineMeasurementObject : public TZRLinesObject {
  using TZRLinesObject::TZRLinesObject;
  bool IsShown(const Viewport& viewport) const override;
  std::optional<Label> MakeLabel(Canvas& canvas, const Viewport& viewport,
                                 const TFloat64PointArray& points, LabelFor reader) const override;
};

// Two lines and what they make together, which stands between them. Half of it is a line only.
class TZRCobbAngleObject : public TZRLinesObject {
 public:
  using TZRLinesObject::TZRLinesObject;

 protected:
  bool IsShown(const Viewport& viewport) const override;
  virtual std::string Compare(const MeasuredImage& image, const TFloat64Line& first,
                              const TFloat64Line& second) const;

 private:
  std::optional<Label> MakeLabel(Canvas& canvas, const Viewport& viewport,
                                 const TFloat64PointArray& points, LabelFor reader) const final;
  void DrawLabel(Canvas& canvas, const Viewport& viewport, const TFloat64PointArray& points,
                 const Label& label, std::uint32_t color) const final;
};

// The width of the heart by that of the chest.
class TZRCTRObject : public TZRCobbAngleObject {
  using TZRCobbAngleObject::TZRCobbAngleObject;
  bool IsShown(const Viewport&) const override { return true; }
  std::string Compare(const MeasuredImage& image, const TFloat64Line& first,
                      const TFloat64Line& second) const override;
};

// Distances and Cobb angles that people measured on a frame, in pixels of the image, for front ends
// that draw them themselves.
struct MeasuredLines {
  std::vector<TFloat64Line> Distances;
  std::vector<std::pair<TFloat64Line, TFloat64Line>> CobbAngles;
};
MeasuredLines ReadMeasuredLines(quennic::TPresentationState& state,
                                std::string_view sop_instance_uid, int number);

}  // namespace station
