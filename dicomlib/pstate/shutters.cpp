#include "dicomlib/pstate/shutters.h"

#include <string>
#include <string_view>

#include "dcmtk/dcmdata/dcdeftag.h"
#include "dcmtk/dcmdata/dcelem.h"
#include "dicomlib/item_access.h"
#include "dicomlib/logging.h"

namespace quennic {
namespace {

constexpr std::string_view kShapes[] = {"RECTANGULAR", "CIRCULAR", "POLYGONAL", "BITMAP"};

const DcmTagKey kAttributes[] = {DCM_ShutterShape,
                                 DCM_ShutterLeftVerticalEdge,
                                 DCM_ShutterRightVerticalEdge,
                                 DCM_ShutterUpperHorizontalEdge,
                                 DCM_ShutterLowerHorizontalEdge,
                                 DCM_CenterOfCircularShutter,
                                 DCM_RadiusOfCircularShutter,
                                 DCM_VerticesOfThePolygonalShutter,
                                 DCM_ShutterPresentationValue,
                                 DCM_ShutterOverlayGroup};

std::vector<std::int32_t> numbers(DcmItem& dataset, const DcmTagKey& tag) {
  DcmElement* element = FindElement(&dataset, tag);
  std::vector<std::int32_t> numbers(element ? element->getVM() : 0);
  for (std::size_t i = 0; i < numbers.size(); ++i) {
    Sint32 number = 0;
    if (element->getSint32(number, i).bad()) return {};
    numbers[i] = number;
  }
  return numbers;
}

void put(DcmItem& dataset, const DcmTag& tag, std::initializer_list<std::int32_t> numbers) {
  std::string text;
  for (const std::int32_t number : numbers) {
    if (!text.empty()) text += '\\';
    text += std::to_string(number);
  }
  PutStringElement(tag, text.c_str(), &dataset);
}

}  // namespace

OFCondition Shutters::read(DcmItem& dataset) {
  *this = {};
  OFCondition result = EC_Normal;
  const auto refuse = [&](const std::string& fault) {
    OFLOG_INFO(log::state_checks, fault << " in presentation state");
    result = EC_IllegalCall;
  };

  OFString word;
  DcmElement* words = FindElement(&dataset, DCM_ShutterShape);
  for (unsigned long i = 0; words && words->getOFString(word, i).good(); ++i) {
    std::size_t shape = 0;
    while (shape < 4 && word != kShapes[shape].data()) ++shape;
    if (shape < 4)
      used_[shape] = true;
    else
      refuse("unknown shutterShape");
  }

  // One that lacks an attribute is removed, but what else is wrong with it is told, too.
  const auto named = used_;
  const auto take = [&](Shutter shutter, const DcmTagKey& tag, std::size_t count,
                        const char* fault) {
    std::vector<std::int32_t> values = numbers(dataset, tag);
    const bool complete =
        count ? values.size() == count : !values.empty() && values.size() % 2 == 0;
    if (!complete && named[index(shutter)]) {
      refuse(fault);
      removeShutter(shutter);
    }
    if (!complete) values.assign(count, 0);
    return values;
  };
  const auto edge = [&](const DcmTagKey& tag, const char* fault) {
    return take(Shutter::Rectangular, tag, 1, fault)[0];
  };
  edges_.left = edge(DCM_ShutterLeftVerticalEdge,
                     "rectangular shutter used but shutterLeftVerticalEdge absent or VM != 1");
  edges_.right = edge(DCM_ShutterRightVerticalEdge,
                      "rectangular shutter used but shutterRightVerticalEdge absent or VM != 1");
  edges_.upper = edge(DCM_ShutterUpperHorizontalEdge,
                      "rectangular shutter used but shutterUpperHorizontalEdge absent or VM != 1");
  edges_.lower = edge(DCM_ShutterLowerHorizontalEdge,
                      "rectangular shutter used but shutterLowerHorizontalEdge absent or VM != 1");
  const auto center = take(Shutter::Circular, DCM_CenterOfCircularShutter, 2,
                           "circular shutter used but centerOfCircularShutter absent or VM != 2");
  center_ = {center[1], center[0]};
  radius_ = take(Shutter::Circular, DCM_RadiusOfCircularShutter, 1,
                 "circular shutter used but radiusOfCircularShutter absent or VM != 1")[0];
  const auto vertices =
      take(Shutter::Polygonal, DCM_VerticesOfThePolygonalShutter, 0,
           "polygonal shutter used but verticesOfThePolygonalShutter absent or VM != 2-2n");
  for (std::size_t i = 0; i < vertices.size(); i += 2)
    vertices_.push_back({vertices[i + 1], vertices[i]});
  overlay_group_ = GetUint16Element(&dataset, DCM_ShutterOverlayGroup);
  const bool bitmap = named[index(Shutter::Bitmap)];
  if (bitmap && overlay_group_ == 0) {
    refuse("bitmap shutter used but shutterOverlayGroup absent or VM != 1");
    removeShutter(Shutter::Bitmap);
  }

  presentation_value = GetUint16Element(&dataset, DCM_ShutterPresentationValue);
  const bool shapes = named[0] || named[1] || named[2];
  const bool may_lack_value = FindElement(&dataset, DCM_Rows);  // as an image
  if ((shapes || bitmap) && !may_lack_value && !FindElement(&dataset, DCM_ShutterPresentationValue))
    refuse("shutter used but shutterPresentationValue absent or VM != 1");
  if (shapes && bitmap) refuse("both bitmap and rect/circ/poly shutter specified");
  if (used_[0] || used_[1] || used_[2]) removeShutter(Shutter::Bitmap);
  return result;
}

bool Shutters::shareShape(Shutter shape, const Shutters& other) const {
  if (!haveShutter(shape) || !other.haveShutter(shape)) return false;
  if (shape == Shutter::Rectangular) return edges_ == other.edges_;
  if (shape == Shutter::Circular) return center_ == other.center_ && radius_ == other.radius_;
  return shape == Shutter::Polygonal && vertices_ == other.vertices_;
}

void Shutters::write(DcmItem& dataset) const {
  for (const DcmTagKey& tag : kAttributes) delete dataset.remove(tag);
  std::string shapes;
  for (std::size_t i = 0; i < used_.size(); ++i)
    if (used_[i]) shapes.append(shapes.empty() ? "" : "\\").append(kShapes[i]);
  if (shapes.empty()) return;

  PutStringElement(DCM_ShutterShape, shapes.c_str(), &dataset);
  PutUint16Element(DCM_ShutterPresentationValue, &dataset, presentation_value);
  if (haveShutter(Shutter::Rectangular)) {
    put(dataset, DCM_ShutterLeftVerticalEdge, {edges_.left});
    put(dataset, DCM_ShutterRightVerticalEdge, {edges_.right});
    put(dataset, DCM_ShutterUpperHorizontalEdge, {edges_.upper});
    put(dataset, DCM_ShutterLowerHorizontalEdge, {edges_.lower});
  }
  if (haveShutter(Shutter::Circular)) {
    put(dataset, DCM_CenterOfCircularShutter, {center_.y, center_.x});
    put(dataset, DCM_RadiusOfCircularShutter, {radius_});
  }
  if (haveShutter(Shutter::Polygonal)) {
    std::string text;
    for (const Point& vertex : vertices_)
      text.append(text.empty() ? "" : "\\")
          .append(std::to_string(vertex.y) + '\\' + std::to_string(vertex.x));
    PutStringElement(DCM_VerticesOfThePolygonalShutter, text.c_str(), &dataset);
  }
  if (haveShutter(Shutter::Bitmap))
    PutUint16Element(DCM_ShutterOverlayGroup, &dataset, overlay_group_);
}

void Shutters::use(Shutter shape) {
  removeShutter(Shutter::Bitmap);
  used_[index(shape)] = true;
}

void Shutters::setRectShutter(const Edges& edges) {
  edges_ = edges;
  use(Shutter::Rectangular);
}

void Shutters::setCircularShutter(Point center, std::int32_t radius) {
  center_ = center;
  radius_ = radius;
  use(Shutter::Circular);
}

void Shutters::setPolyShutterOrigin(Point origin) {
  vertices_ = {origin};
  removeShutter(Shutter::Polygonal);
}

OFCondition Shutters::addPolyShutterVertex(Point vertex) {
  if (vertices_.empty()) return EC_IllegalCall;
  vertices_.push_back(vertex);
  if (vertex == vertices_.front()) use(Shutter::Polygonal);
  return EC_Normal;
}

}  // namespace quennic
