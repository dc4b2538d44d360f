#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>

#include "dicomlib/pstate/graphic_objects.h"
#include "dicomlib/pstate/image_references.h"
#include "dicomlib/pstate/item_list.h"

namespace quennic {

// Texts and figures on one layer, for all images of the presentation state or for some.
struct DVPSGraphicAnnotation {
  DVPSReferencedImage_PList images;
  std::string layer;
  ItemList<DVPSTextObject> texts;
  ItemList<DVPSGraphicObject> figures;
  OtherAttributes others;

  OFCondition read(DcmItem& item);
  OFCondition write(DcmItem& item);

  // The texts, or the figures.
  template <class Object>
  ItemList<Object>& objects() {
    if constexpr (std::is_same_v<Object, DVPSTextObject>)
      return texts;
    else
      return figures;
  }
};

class DVPSGraphicAnnotation_PList;

// The texts, or the figures, that a frame shows on a layer: numbered from 0 through all annotations
// that apply to it. A null layer has none.
template <class Object>
class LayerObjects {
 public:
  LayerObjects(DVPSGraphicAnnotation_PList& annotations, const char* layer, const ImageFrame& image)
      : annotations_(annotations), layer_(layer), image_(image) {}

  std::size_t size() const;

  // Null past the end.
  Object* at(std::size_t index) const;

  // Null without a layer, and without an image unless the object is for all of them.
  Object* add(Applicability applicability);

  OFCondition remove(std::size_t index);

  // The object then belongs to the new layer and applies anew.
  OFCondition move(std::size_t index, Applicability applicability, const char* new_layer);

 private:
  struct Place {
    ItemList<Object>* objects = nullptr;
    std::size_t index = 0;
  };
  Place find(std::size_t index) const;

  DVPSGraphicAnnotation_PList& annotations_;
  const char* layer_;
  ImageFrame image_;
};

// All annotations of a presentation state.
class DVPSGraphicAnnotation_PList : public ItemList<DVPSGraphicAnnotation> {
 public:
  OFCondition read(DcmItem& dataset);
  OFCondition write(DcmItem& dataset);

  LayerObjects<DVPSTextObject> texts(const char* layer, const ImageFrame& image) {
    return {*this, layer, image};
  }
  LayerObjects<DVPSGraphicObject> figures(const char* layer, const ImageFrame& image) {
    return {*this, layer, image};
  }

  // Number of the first text that belongs to the figure with this instance UID; -1 for none.
  std::int32_t getTextObjectIndexByReferencedUID(const char* uid, const char* layer,
                                                 const ImageFrame& image);

  // Is any annotation of the layer bound to images?
  bool isImageReferencedInGraphicObject(const char* layer) const;

  // Changes what the annotations apply to that the frame shows on this layer.
  OFCondition setLayerApplicability(const char* layer, const ImageFrame& image,
                                    Applicability applicability);

  // The annotation on this layer for exactly these images, created where it is missing.
  DVPSGraphicAnnotation* annotation(const char* layer, const ImageFrame& image,
                                    Applicability applicability);
  DVPSGraphicAnnotation& annotation(std::string_view layer,
                                    const DVPSReferencedImage_PList& images);

  void replaceLayerName(const char* old_name, const char* new_name);
  void removeAnnotationsOfLayer(const char* name);
  void removeEmptyAnnotations();
};

}  // namespace quennic
