#pragma once

#include "dicomlib/call.h"
#include "dicomlib/pstate/other_attributes.h"
#include "quennic/presentation_objects.h"

namespace quennic {

// A figure of an annotation. Its units and types are the numbers of the public header.
class DVPSGraphicObject {
 public:
  DVPSGraphicObject() = default;

  // A copy is a figure of its own, without annotation identifier and instance UID.
  DVPSGraphicObject(const DVPSGraphicObject& other);
  DVPSGraphicObject& operator=(const DVPSGraphicObject&) = delete;

  OFCondition read(DcmItem& item);
  OFCondition write(DcmItem& item) const;

  std::uint32_t getNumberOfPoints() const;
  OFCondition getPoint(std::uint32_t index, float& x, float& y) const;
  OFCondition setData(std::uint32_t points, const float* data, std::int32_t units);
  std::int32_t getAnnotationUnits() const;

  std::int32_t getGraphicType() const;
  void setGraphicType(std::int32_t type);
  bool isFilled() const;
  void setFilled(bool filled);

  const char* getGraphicDetail() const;
  void setGraphicDetail(const char* text);

  // Unless it was decided otherwise, those that have an instance UID are measurements and show it.
  bool getGraphicShowAnnotation() const;
  void setGraphicShowAnnotation(bool shown);

  // The setters ignore null and empty texts, and then return null.
  const char* getGraphicAnnotationIdentifier() const;
  const char* setGraphicAnnotationIdentifier(const char* text);
  const char* getGraphicAnnotationInstanceUID() const;
  const char* setGraphicAnnotationInstanceUID(const char* uid);

  // Neither is stored.
  bool new_drawing = false;
  bool visible = true;

 private:
  Attributes values_;
  OtherAttributes others_;
};

template <>
struct Behind<::DVPSGraphicObject> {
  using type = DVPSGraphicObject;
};

// A text of an annotation, placed by a box, an anchor point or both. Its units and justifications
// are the numbers of the public header.
class DVPSTextObject {
 public:
  DVPSTextObject() = default;

  // A copy belongs to no figure.
  DVPSTextObject(const DVPSTextObject& other);
  DVPSTextObject& operator=(const DVPSTextObject&) = delete;

  OFCondition read(DcmItem& item);
  OFCondition write(DcmItem& item) const;

  const char* getText() const;
  OFCondition setText(const char* text);

  // (0, 0) where there is none.
  struct Point {
    float x = 0;
    float y = 0;
  };

  // The box by its top left-hand and bottom right-hand corners.
  bool haveBoundingBox() const;
  void setBoundingBox(Point top_left, Point bottom_right, std::int32_t units,
                      std::int32_t justification);
  void removeBoundingBox();  // the justification stays for the next box
  Point getBoundingBoxTLHC() const;
  Point getBoundingBoxBRHC() const;
  std::int32_t getBoundingBoxAnnotationUnits() const;
  std::int32_t getBoundingBoxHorizontalJustification() const;

  bool haveAnchorPoint() const;
  void setAnchorPoint(Point anchor, std::int32_t units, bool visible);
  void removeAnchorPoint();
  Point getAnchorPoint() const;
  std::int32_t getAnchorPointAnnotationUnits() const;
  bool anchorPointIsVisible() const;

  bool getShowText() const;
  void setShowText(bool shown);

  // The figure that the text belongs to. The setters ignore null and empty texts.
  const char* getTextAnnotationIdentifier() const;
  void setTextAnnotationIdentifier(const char* text);
  const char* getReferencedGraphicAnnotationInstanceUID() const;
  void setReferencedGraphicAnnotationInstanceUID(const char* uid);

  // Neither is stored.
  bool new_drawing = false;
  bool visible = true;

 private:
  Point point(const Attribute& attribute) const;
  void setPoint(const Attribute& attribute, Point point);

  Attributes values_;
  OtherAttributes others_;
};

template <>
struct Behind<::DVPSTextObject> {
  using type = DVPSTextObject;
};

}  // namespace quennic
