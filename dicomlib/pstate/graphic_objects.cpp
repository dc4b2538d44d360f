#include "dicomlib/pstate/graphic_objects.h"

#include <cstring>
#include <iterator>
#include <limits>

#include "dcmtk/dcmdata/dcdeftag.h"

namespace quennic {
namespace {

// Stations that know compound graphics show those in place of the figures and texts that stand for
// them, and wouldn't see what was changed here.
constexpr Attribute kCompoundGraphic{0x0070, 0x0226};

constexpr const char* kUnitKeywords[] = {"PIXEL", "DISPLAY"};
constexpr const char* kTypeKeywords[] = {"POINT",  "POLYLINE", "INTERPOLATED",
                                         "CIRCLE", "ELLIPSE",  "ZR_COBBANGLE"};
constexpr const char* kJustificationKeywords[] = {"LEFT", "RIGHT", "CENTER"};
static_assert(std::size(kTypeKeywords) == QUENNIC_FIGURE_COBB_ANGLE + 1);
static_assert(std::size(kJustificationKeywords) == QUENNIC_TEXT_CENTER + 1);

void set_units(Attributes& values, const Attribute& attribute, std::int32_t units) {
  const bool display = units == QUENNIC_UNITS_DISPLAY;
  values.set_code(attribute, kUnitKeywords, display ? QUENNIC_UNITS_DISPLAY : QUENNIC_UNITS_PIXEL);
}

void set_flag(Attributes& values, const Attribute& attribute, bool flag) {
  values.set_text(attribute, flag ? "Y" : "N");
}

// The texts that join figures and their labels are never taken away.
const char* replace_text(Attributes& values, const Attribute& attribute, const char* text) {
  if (!text || !*text) return nullptr;
  values.set_text(attribute, text);
  return text;
}

namespace figure {

constexpr Attribute kUnits{0x0070, 0x0005};
constexpr Attribute kNumberOfPoints{0x0070, 0x0021};
constexpr Attribute kData{0x0070, 0x0022};
constexpr Attribute kType{0x0070, 0x0023};
constexpr Attribute kFilled[] = {{0x0070, 0x0024}};
constexpr Attribute kDetail{0x3119, 0x1010};
constexpr Attribute kShowAnnotation{0x3123, 0x1010};
constexpr Attribute kIdentifier{0x3177, 0x0010};  // in the place of the private creator
constexpr Attribute kInstanceUID{0x3177, 0x1010};

constexpr Attribute kDimensions[] = {{0x0070, 0x0020}};
constexpr Attribute kDrawing[] = {kUnits, kNumberOfPoints, kData, kType, kDetail, kShowAnnotation};
constexpr Attribute kIdentity[] = {kIdentifier, kInstanceUID};

}  // namespace figure

namespace label {

constexpr Attribute kText[] = {{0x0070, 0x0006}};
constexpr Attribute kBoxUnits{0x0070, 0x0003};
constexpr Attribute kTopLeft{0x0070, 0x0010};
constexpr Attribute kBottomRight{0x0070, 0x0011};
constexpr Attribute kJustification{0x0070, 0x0012};
constexpr Attribute kAnchorUnits{0x0070, 0x0004};
constexpr Attribute kAnchor{0x0070, 0x0014};
constexpr Attribute kAnchorVisible{0x0070, 0x0015};
constexpr Attribute kIdentifier{0x3179, 0x0010};  // in the place of the private creator
constexpr Attribute kReferencedUID{0x3179, 0x1010};
constexpr Attribute kShowText{0x3179, 0x1020};

constexpr Attribute kBox[] = {kBoxUnits, kTopLeft, kBottomRight, kJustification};
constexpr Attribute kAnchorPoint[] = {kAnchor, kAnchorUnits, kAnchorVisible};
constexpr Attribute kIdentity[] = {kIdentifier, kReferencedUID, kShowText};

}  // namespace label

}  // namespace

DVPSGraphicObject::DVPSGraphicObject(const DVPSGraphicObject& other)
    : values_(other.values_), others_(other.others_) {
  drop(values_, figure::kIdentity);
  others_.drop(kCompoundGraphic);
}

OFCondition DVPSGraphicObject::read(DcmItem& item) {
  values_.take_from(item, figure::kDrawing);
  values_.take_from(item, figure::kFilled);
  others_.take_from(item,
                    {figure::kDimensions, figure::kDrawing, figure::kFilled, figure::kIdentity});
  return values_.take_from(item, figure::kIdentity);
}

OFCondition DVPSGraphicObject::write(DcmItem& item) const {
  values_.copy_to(item, figure::kDrawing);
  values_.copy_to(item, figure::kIdentity);
  if (getGraphicType() == QUENNIC_FIGURE_POINT)
    drop(item, figure::kFilled);
  else
    values_.copy_to(item, figure::kFilled);
  others_.copy_to(item);
  return item.putAndInsertUint16(DCM_GraphicDimensions, 2);
}

std::uint32_t DVPSGraphicObject::getNumberOfPoints() const {
  const auto count = values_.words(figure::kNumberOfPoints);
  return count.empty() ? 0 : count[0];
}

OFCondition DVPSGraphicObject::getPoint(std::uint32_t index, float& x, float& y) const {
  const std::span<const float> data = values_.floats(figure::kData);
  const bool found = index < data.size() / 2;
  x = found ? data[2 * index] : 0;
  y = found ? data[2 * index + 1] : 0;
  return found ? EC_Normal : EC_IllegalCall;
}

OFCondition DVPSGraphicObject::setData(std::uint32_t points, const float* data,
                                       std::int32_t units) {
  if (points == 0 || points > std::numeric_limits<Uint16>::max() || !data) return EC_IllegalCall;
  others_.drop(kCompoundGraphic);
  set_units(values_, figure::kUnits, units);
  values_.putAndInsertUint16(figure::kNumberOfPoints.tag(), static_cast<Uint16>(points));
  return values_.putAndInsertFloat32Array(figure::kData.tag(), data, 2ul * points);
}

std::int32_t DVPSGraphicObject::getAnnotationUnits() const {
  return values_.code(figure::kUnits, kUnitKeywords);
}

std::int32_t DVPSGraphicObject::getGraphicType() const {
  return values_.code(figure::kType, kTypeKeywords, QUENNIC_FIGURE_POLYLINE);
}

void DVPSGraphicObject::setGraphicType(std::int32_t type) {
  others_.drop(kCompoundGraphic);
  values_.set_code(figure::kType, kTypeKeywords, type);
}

bool DVPSGraphicObject::isFilled() const {
  return values_.is(figure::kFilled[0], "Y");
}

void DVPSGraphicObject::setFilled(bool filled) {
  set_flag(values_, figure::kFilled[0], filled);
}

const char* DVPSGraphicObject::getGraphicDetail() const {
  return values_.text(figure::kDetail);
}

void DVPSGraphicObject::setGraphicDetail(const char* text) {
  if (text) values_.set_text(figure::kDetail, text);
}

bool DVPSGraphicObject::getGraphicShowAnnotation() const {
  const bool shown = values_.is(figure::kShowAnnotation, "Y");
  if (shown || values_.is(figure::kShowAnnotation, "N")) return shown;
  return getGraphicAnnotationInstanceUID() != nullptr;
}

void DVPSGraphicObject::setGraphicShowAnnotation(bool shown) {
  set_flag(values_, figure::kShowAnnotation, shown);
}

const char* DVPSGraphicObject::getGraphicAnnotationIdentifier() const {
  return values_.text(figure::kIdentifier);
}

const char* DVPSGraphicObject::setGraphicAnnotationIdentifier(const char* text) {
  return replace_text(values_, figure::kIdentifier, text);
}

const char* DVPSGraphicObject::getGraphicAnnotationInstanceUID() const {
  return values_.text(figure::kInstanceUID);
}

const char* DVPSGraphicObject::setGraphicAnnotationInstanceUID(const char* uid) {
  return replace_text(values_, figure::kInstanceUID, uid);
}

DVPSTextObject::DVPSTextObject(const DVPSTextObject& other)
    : values_(other.values_), others_(other.others_) {
  drop(values_, label::kIdentity);
  others_.drop(kCompoundGraphic);
}

OFCondition DVPSTextObject::read(DcmItem& item) {
  values_.take_from(item, label::kText);
  values_.take_from(item, label::kBox);
  values_.take_from(item, label::kAnchorPoint);
  others_.take_from(item, {label::kText, label::kBox, label::kAnchorPoint, label::kIdentity});
  return values_.take_from(item, label::kIdentity);
}

OFCondition DVPSTextObject::write(DcmItem& item) const {
  drop(item, label::kBox);
  drop(item, label::kAnchorPoint);
  values_.copy_to(item, label::kText);
  if (haveBoundingBox()) values_.copy_to(item, label::kBox);
  if (haveAnchorPoint()) values_.copy_to(item, label::kAnchorPoint);
  values_.copy_to(item, label::kIdentity);
  others_.copy_to(item);
  return EC_Normal;
}

const char* DVPSTextObject::getText() const {
  return values_.text(label::kText[0]);
}

// Of blanks alone nothing would be stored, and others refuse a state that has a text without any.
OFCondition DVPSTextObject::setText(const char* text) {
  if (text && !text[std::strspn(text, " ")]) return EC_IllegalCall;
  if (!replace_text(values_, label::kText[0], text)) return EC_IllegalCall;
  others_.drop(kCompoundGraphic);
  return EC_Normal;
}

bool DVPSTextObject::haveBoundingBox() const {
  return values_.count(label::kTopLeft) > 0;
}

void DVPSTextObject::setBoundingBox(Point top_left, Point bottom_right, std::int32_t units,
                                    std::int32_t justification) {
  setPoint(label::kTopLeft, top_left);
  setPoint(label::kBottomRight, bottom_right);
  set_units(values_, label::kBoxUnits, units);
  if (justification >= 0 && justification < std::ssize(kJustificationKeywords))
    values_.set_code(label::kJustification, kJustificationKeywords, justification);
}

void DVPSTextObject::removeBoundingBox() {
  others_.drop(kCompoundGraphic);
  drop(values_, {{label::kBoxUnits, label::kTopLeft, label::kBottomRight}});
}

DVPSTextObject::Point DVPSTextObject::getBoundingBoxTLHC() const {
  return point(label::kTopLeft);
}

DVPSTextObject::Point DVPSTextObject::getBoundingBoxBRHC() const {
  return point(label::kBottomRight);
}

std::int32_t DVPSTextObject::getBoundingBoxAnnotationUnits() const {
  return values_.code(label::kBoxUnits, kUnitKeywords);
}

std::int32_t DVPSTextObject::getBoundingBoxHorizontalJustification() const {
  return values_.code(label::kJustification, kJustificationKeywords);
}

bool DVPSTextObject::haveAnchorPoint() const {
  return values_.count(label::kAnchor) > 0;
}

void DVPSTextObject::setAnchorPoint(Point anchor, std::int32_t units, bool visible) {
  setPoint(label::kAnchor, anchor);
  set_units(values_, label::kAnchorUnits, units);
  set_flag(values_, label::kAnchorVisible, visible);
}

void DVPSTextObject::removeAnchorPoint() {
  others_.drop(kCompoundGraphic);
  drop(values_, label::kAnchorPoint);
}

DVPSTextObject::Point DVPSTextObject::getAnchorPoint() const {
  return point(label::kAnchor);
}

std::int32_t DVPSTextObject::getAnchorPointAnnotationUnits() const {
  return values_.code(label::kAnchorUnits, kUnitKeywords);
}

bool DVPSTextObject::anchorPointIsVisible() const {
  return values_.is(label::kAnchorVisible, "Y");
}

bool DVPSTextObject::getShowText() const {
  return !values_.is(label::kShowText, "NO");
}

void DVPSTextObject::setShowText(bool shown) {
  values_.set_text(label::kShowText, shown ? "YES" : "NO");
}

const char* DVPSTextObject::getTextAnnotationIdentifier() const {
  return values_.text(label::kIdentifier);
}

void DVPSTextObject::setTextAnnotationIdentifier(const char* text) {
  replace_text(values_, label::kIdentifier, text);
}

const char* DVPSTextObject::getReferencedGraphicAnnotationInstanceUID() const {
  return values_.text(label::kReferencedUID);
}

void DVPSTextObject::setReferencedGraphicAnnotationInstanceUID(const char* uid) {
  replace_text(values_, label::kReferencedUID, uid);
}

DVPSTextObject::Point DVPSTextObject::point(const Attribute& attribute) const {
  const std::span<const float> point = values_.floats(attribute);
  return point.size() == 2 ? Point{point[0], point[1]} : Point{};
}

void DVPSTextObject::setPoint(const Attribute& attribute, Point point) {
  others_.drop(kCompoundGraphic);
  const float values[] = {point.x, point.y};
  values_.putAndInsertFloat32Array(attribute.tag(), values, std::size(values));
}

}  // namespace quennic
