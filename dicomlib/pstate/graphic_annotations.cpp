#include "dicomlib/pstate/graphic_annotations.h"

#include <optional>
#include <string_view>

#include "dcmtk/dcmdata/dcdeftag.h"
#include "dicomlib/item_access.h"

namespace quennic {
namespace {

constexpr Attribute kCompoundGraphics{0x0070, 0x0209};
constexpr Attribute kOurs[] = {
    {0x0008, 0x1140},  // images
    {0x0070, 0x0002},  // layer
    {0x0070, 0x0008},  // texts
    {0x0070, 0x0009},  // figures
};

std::string_view view(const char* text) {
  return text ? text : "";
}

bool shows(const DVPSGraphicAnnotation& annotation, const char* layer, const ImageFrame& image) {
  return layer && annotation.layer == layer &&
         annotation.images.isApplicable(image.sop_instance_uid, image.frame);
}

// What an annotation refers to that is meant for this; nothing without the image that it needs.
std::optional<DVPSReferencedImage_PList> references(const ImageFrame& image,
                                                    Applicability applicability) {
  DVPSReferencedImage_PList images;
  if (applicability == Applicability::AllImages) return images;
  if (image.sop_instance_uid.empty() ||
      images
          .addImageReference(image.sop_class_uid, image.sop_instance_uid, image.frame,
                             applicability)
          .bad())
    return {};
  return images;
}

}  // namespace

OFCondition DVPSGraphicAnnotation::read(DcmItem& item) {
  layer = view(GetItem(DCM_GraphicLayer, &item));
  const OFCondition read_texts = texts.read(item, DCM_TextObjectSequence);
  const OFCondition read_figures = figures.read(item, DCM_GraphicObjectSequence);
  const OFCondition read_images = images.read(item);
  others.take_from(item, {kOurs});
  return read_texts.bad() ? read_texts : read_figures.bad() ? read_figures : read_images;
}

OFCondition DVPSGraphicAnnotation::write(DcmItem& item) {
  OFCondition result = item.putAndInsertString(DCM_GraphicLayer, layer.c_str());
  if (result.good()) result = texts.write(item, DCM_TextObjectSequence);
  if (result.good()) result = figures.write(item, DCM_GraphicObjectSequence);
  if (result.good() && !images.empty()) result = images.write(item);
  others.copy_to(item);
  return result;
}

template <class Object>
typename LayerObjects<Object>::Place LayerObjects<Object>::find(std::size_t index) const {
  for (DVPSGraphicAnnotation& annotation : annotations_) {
    if (!shows(annotation, layer_, image_)) continue;
    ItemList<Object>& objects = annotation.objects<Object>();
    if (index < objects.size()) return {&objects, index};
    index -= objects.size();
  }
  return {};
}

template <class Object>
std::size_t LayerObjects<Object>::size() const {
  std::size_t size = 0;
  for (DVPSGraphicAnnotation& annotation : annotations_)
    if (shows(annotation, layer_, image_)) size += annotation.objects<Object>().size();
  return size;
}

template <class Object>
Object* LayerObjects<Object>::at(std::size_t index) const {
  const Place place = find(index);
  return place.objects ? place.objects->at(place.index) : nullptr;
}

template <class Object>
Object* LayerObjects<Object>::add(Applicability applicability) {
  DVPSGraphicAnnotation* annotation = annotations_.annotation(layer_, image_, applicability);
  return annotation ? &annotation->objects<Object>().append() : nullptr;
}

template <class Object>
OFCondition LayerObjects<Object>::remove(std::size_t index) {
  const Place place = find(index);
  return place.objects && place.objects->take(place.index) ? EC_Normal : EC_IllegalCall;
}

template <class Object>
OFCondition LayerObjects<Object>::move(std::size_t index, Applicability applicability,
                                       const char* new_layer) {
  const Place place = find(index);
  if (!place.objects) return EC_IllegalCall;
  DVPSGraphicAnnotation* annotation = annotations_.annotation(new_layer, image_, applicability);
  if (!annotation) return EC_IllegalCall;
  annotation->objects<Object>().append(place.objects->take(place.index));
  return EC_Normal;
}

template class LayerObjects<DVPSTextObject>;
template class LayerObjects<DVPSGraphicObject>;

OFCondition DVPSGraphicAnnotation_PList::read(DcmItem& dataset) {
  return ItemList::read(dataset, DCM_GraphicAnnotationSequence);
}

OFCondition DVPSGraphicAnnotation_PList::write(DcmItem& dataset) {
  return ItemList::write(dataset, DCM_GraphicAnnotationSequence);
}

std::int32_t DVPSGraphicAnnotation_PList::getTextObjectIndexByReferencedUID(
    const char* uid, const char* layer, const ImageFrame& image) {
  if (!uid || !*uid) return -1;
  const auto shown = texts(layer, image);
  for (std::size_t i = 0; const DVPSTextObject* text = shown.at(i); ++i)
    if (view(text->getReferencedGraphicAnnotationInstanceUID()) == uid)
      return static_cast<std::int32_t>(i);
  return -1;
}

bool DVPSGraphicAnnotation_PList::isImageReferencedInGraphicObject(const char* layer) const {
  if (!layer) return false;
  for (const DVPSGraphicAnnotation& annotation : *this)
    if (annotation.layer == layer && !annotation.images.empty()) return true;
  return false;
}

OFCondition DVPSGraphicAnnotation_PList::setLayerApplicability(const char* layer,
                                                               const ImageFrame& image,
                                                               Applicability applicability) {
  const auto images = references(image, applicability);
  if (!layer || !images) return EC_IllegalCall;
  for (DVPSGraphicAnnotation& annotation : *this)
    if (shows(annotation, layer, image)) annotation.images = *images;
  return EC_Normal;
}

DVPSGraphicAnnotation* DVPSGraphicAnnotation_PList::annotation(const char* layer,
                                                               const ImageFrame& image,
                                                               Applicability applicability) {
  if (!layer) return nullptr;
  // One for more images will not do: a measurement would appear on images it was not made on.
  for (DVPSGraphicAnnotation& annotation : *this)
    if (annotation.layer == layer &&
        annotation.images.matchesApplicability(image.sop_instance_uid, image.frame, applicability))
      return &annotation;
  const auto images = references(image, applicability);
  return images ? &annotation(layer, *images) : nullptr;
}

DVPSGraphicAnnotation& DVPSGraphicAnnotation_PList::annotation(
    std::string_view layer, const DVPSReferencedImage_PList& images) {
  for (DVPSGraphicAnnotation& annotation : *this)
    if (annotation.layer == layer && annotation.images == images) return annotation;
  DVPSGraphicAnnotation& created = append();
  created.layer = layer;
  created.images = images;
  return created;
}

void DVPSGraphicAnnotation_PList::replaceLayerName(const char* old_name, const char* new_name) {
  if (!old_name || !new_name) return;
  for (DVPSGraphicAnnotation& annotation : *this)
    if (annotation.layer == old_name) annotation.layer = new_name;
}

void DVPSGraphicAnnotation_PList::removeAnnotationsOfLayer(const char* name) {
  if (name) remove_if([&](const auto& annotation) { return annotation.layer == name; });
}

void DVPSGraphicAnnotation_PList::removeEmptyAnnotations() {
  remove_if([](const auto& annotation) {
    return annotation.texts.empty() && annotation.figures.empty() &&
           !annotation.others.has(kCompoundGraphics);
  });
}

}  // namespace quennic
