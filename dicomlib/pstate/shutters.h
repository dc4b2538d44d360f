#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "dcmtk/config/osconfig.h"
#include "dcmtk/dcmdata/dcitem.h"

namespace quennic {

enum class Shutter : std::int32_t { Rectangular = 0, Circular = 1, Polygonal = 2, Bitmap = 3 };

// What hides the surroundings of an image: shapes that work together, or an overlay.
class Shutters {
 public:
  struct Point {
    std::int32_t x = 0;
    std::int32_t y = 0;
    bool operator==(const Point&) const = default;
  };
  struct Edges {
    std::int32_t left = 0, right = 0, upper = 0, lower = 0;
    bool operator==(const Edges&) const = default;
  };

  // A shutter that lacks a value is logged, left out and gives EC_IllegalCall.
  OFCondition read(DcmItem& dataset);
  void write(DcmItem& dataset) const;

  bool haveShutter(Shutter shutter) const { return used_[index(shutter)]; }
  void removeShutter(Shutter shutter) { used_[index(shutter)] = false; }
  // Whether both have this shape, around the same pixels.
  bool shareShape(Shutter shape, const Shutters& other) const;

  // The values stay when a shutter is removed.
  const Edges& edges() const { return edges_; }
  Point center() const { return center_; }
  std::int32_t radius() const { return radius_; }
  const std::vector<Point>& vertices() const { return vertices_; }
  std::uint16_t overlayGroup() const { return overlay_group_; }

  // A shape takes the place of an overlay.
  void setRectShutter(const Edges& edges);
  void setCircularShutter(Point center, std::int32_t radius);

  // A polygon begins with its origin and is used once it returns there.
  void setPolyShutterOrigin(Point origin);
  OFCondition addPolyShutterVertex(Point vertex);

  // The overlay is in another group now.
  void moveOverlay(std::uint16_t group) { overlay_group_ = group; }

  std::uint16_t presentation_value = 0;  // what is seen in place of the hidden pixels

 private:
  static std::size_t index(Shutter shutter) { return static_cast<std::size_t>(shutter); }
  void use(Shutter shape);

  std::array<bool, 4> used_{};
  Edges edges_;
  Point center_;
  std::int32_t radius_ = 0;
  std::vector<Point> vertices_;
  std::uint16_t overlay_group_ = 0;
};

}  // namespace quennic
