#pragma once

#include <memory>

#include "imaging/layers/layer.h"

namespace quennic {
class Shutters;
}

namespace station {

// Hides what lies outside a shape that a presentation state has. Several work together: only what
// lies within all of them is seen.
class TZRBaseShutter : public TZRCustomLayer {
 public:
  explicit TZRBaseShutter(std::shared_ptr<const quennic::Shutters> shutters)
      : shutters_(std::move(shutters)) {}

 protected:
  const quennic::Shutters& Stored() const { return *shutters_; }
  std::uint32_t ShutterColor() const;

 private:
  std::shared_ptr<const quennic::Shutters> shutters_;
};

class TZRRectShutter : public TZRBaseShutter {
 public:
  using TZRBaseShutter::TZRBaseShutter;
  void Draw(Canvas& canvas, const Viewport& viewport) const override;
};

class TZRCircleShutter : public TZRBaseShutter {
 public:
  using TZRBaseShutter::TZRBaseShutter;
  void Draw(Canvas& canvas, const Viewport& viewport) const override;
};

class TZRPolyShutter : public TZRBaseShutter {
 public:
  using TZRBaseShutter::TZRBaseShutter;
  void Draw(Canvas& canvas, const Viewport& viewport) const override;
};

// One layer for each shape that is in use.
Layers MakeShutters(const std::shared_ptr<const quennic::Shutters>& shutters);

}  // namespace station
