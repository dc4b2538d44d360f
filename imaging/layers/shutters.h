#pragma once

#include <memory>
#include <utility>

#include "imaging/layers/layer.h"

namespace quennic {
enum class Shutter : std::int32_t;
class Shutters;
}  // namespace quennic

namespace station {

// Hides what lies outside a shape that a presentation state has, a polygon unless a kind has it
// otherwise. Several work together: only what lies within all of them is seen. It can be grabbed
// where it hides something.
class TZRBaseShutter : public TZRCustomLayer {
 public:
  TZRBaseShutter(quennic::Shutter kind, std::weak_ptr<quennic::Shutters> shutters)
      : kind_(kind), shutters_(std::move(shutters)) {}

  void Draw(Canvas& canvas, const Viewport& viewport) const final;
  void Delete() final;

 protected:
  // Of a picture whose pixels are higher than wide by this ratio.
  virtual void Cover(Canvas& canvas, const TFloat64PointArray& points, double pixel_ratio,
                     std::uint32_t color) const;
  virtual bool IsOpenAt(const TFloat64PointArray& points, TFloat64Point at) const;
  virtual bool IsOnOutline(const TFloat64PointArray& points, TFloat64Point at,
                           double tolerance) const;

  // In pixels of the image, from the corner of the first one.
  virtual TFloat64PointArray Read(const quennic::Shutters& shutters) const = 0;
  virtual void Write(const TFloat64PointArray& points, quennic::Shutters& shutters) const = 0;

 private:
  // Null when the shape isn't in use anymore.
  std::shared_ptr<quennic::Shutters> Stored() const;

  TFloat64PointArray Points(const Viewport& viewport) const final;
  void SetPoints(const Viewport& viewport, const TFloat64PointArray& points) final;
  TZRHitInfo HitShape(const Viewport& viewport, const TFloat64PointArray& points,
                      TFloat64Point at) const final;

  quennic::Shutter kind_;
  std::weak_ptr<quennic::Shutters> shutters_;
};

// In a picture that is turned askew it can be moved, but not stretched.
class TZRRectShutter : public TZRBaseShutter {
  using TZRBaseShutter::TZRBaseShutter;
  TFloat64PointArray Read(const quennic::Shutters& shutters) const override;
  void Write(const TFloat64PointArray& points, quennic::Shutters& shutters) const override;
  void Stretch(TFloat64PointArray& points, const TFloat64Rect& frame) const override;
};

// By its center and a point on it.
class TZRCircleShutter : public TZRBaseShutter {
  using TZRBaseShutter::TZRBaseShutter;
  TFloat64PointArray Read(const quennic::Shutters& shutters) const override;
  void Write(const TFloat64PointArray& points, quennic::Shutters& shutters) const override;
  void Cover(Canvas& canvas, const TFloat64PointArray& points, double pixel_ratio,
             std::uint32_t color) const override;
  bool IsOpenAt(const TFloat64PointArray& points, TFloat64Point at) const override;
  bool IsOnOutline(const TFloat64PointArray& points, TFloat64Point at,
                   double tolerance) const override;
  TFloat64Rect Frame(const TFloat64PointArray& points) const override;
  void Stretch(TFloat64PointArray& points, const TFloat64Rect& frame) const override;
};

class TZRPolyShutter : public TZRBaseShutter {
  using TZRBaseShutter::TZRBaseShutter;
  TFloat64PointArray Read(const quennic::Shutters& shutters) const override;
  void Write(const TFloat64PointArray& points, quennic::Shutters& shutters) const override;
};

// One layer for each shape that is in use and shows anything.
Layers MakeShutters(const std::shared_ptr<quennic::Shutters>& shutters);

}  // namespace station
