#include "dicomlib/pstate/presentation_state.h"

#include <algorithm>
#include <map>
#include <set>
#include <utility>
#include <vector>

#include "dcmtk/dcmdata/dcdeftag.h"
#include "dcmtk/dcmdata/dcelem.h"
#include "dicomlib/item_access.h"
#include "dicomlib/pstate/source_image.h"

namespace quennic {

OFCondition TPresentationState::read(DcmItem& dataset, bool strict) {
  clear();
  const OFCondition document = DcmPresentationState::read(dataset, strict);
  if (document.bad()) return document;
  const OFCondition read = filters.read(dataset);
  return strict ? read : EC_Normal;
}

OFCondition TPresentationState::writeInPlace(DcmItem& dataset, bool replace_sop_instance_uid) {
  const OFCondition document =
      DcmPresentationState::writeInPlace(dataset, replace_sop_instance_uid);
  return document.good() ? filters.write(dataset) : document;
}

void TPresentationState::clear() {
  DcmPresentationState::clear();
  filters.clear();
  detachImage();
  takes_vois_from_images = true;
}

void TPresentationState::attachImage(DcmItem& image, std::uint32_t frame) {
  detachImage();
  dataset_ = &image;
  image_ = identity_of(image);
  if (image_.number_of_frames > 1) image_.frame = frame;
  windows_in_image = readVOIWindows(image);
  luts_in_image = readVOILUTs(image);
  curves_in_image.read(image);
  displayed_areas.learnSize(image);
}

void TPresentationState::detachImage() {
  dataset_ = nullptr;
  image_ = {};
  windows_in_image.clear();
  luts_in_image.clear();
  curves_in_image.clear();
}

OFCondition TPresentationState::selectImageFrameNumber(std::uint32_t frame) {
  if (frame == 0 || image_.number_of_frames < 2 || frame > image_.number_of_frames)
    return EC_IllegalCall;
  image_.frame = frame;
  return EC_Normal;
}

OFCondition TPresentationState::addNewImageReference(DcmItem& image) {
  const std::string uid = identity_of(image).sop_instance_uid;
  const bool is_new = !references.findImageReference(uid);
  OFCondition result = addImageReference(image, {});
  if (result.good()) result = createDefaultDisplayedArea(image);
  if (result.good()) takeVOI(image, 0, is_new);
  return result;
}

OFCondition TPresentationState::fastAddImageReference(DcmItem& image, const char* study_uid,
                                                      const char* series_uid,
                                                      const ImageFrame& frame) {
  DVPSReferencedImage reference{frame.sop_class_uid, frame.sop_instance_uid, {}};
  if (frame.frame != 0) reference.frames = {static_cast<std::int32_t>(frame.frame)};
  const bool is_new = !references.findImageReference(frame.sop_instance_uid);
  OFCondition result = addImageReference(study_uid, series_uid, std::move(reference), {});
  if (result.good() && !displayed_areas.find(frame.sop_instance_uid, frame.frame))
    result = displayed_areas.createFromImage(image, references, frame.frame);
  if (result.good()) takeVOI(image, frame.frame, is_new);
  return result;
}

void TPresentationState::takeVOI(DcmItem& image, std::uint32_t frame, bool is_new) {
  if (!takes_vois_from_images) return;
  // An image can be added again, and films are added frame by frame.
  const std::string uid = identity_of(image).sop_instance_uid;
  if (is_new ? vois.findOwn(uid, frame) : vois.find(uid, frame)) return;
  vois.createFromImage(image, references, frame, VOIActivation::PreferLUT);
}

OFCondition TPresentationState::deleteImageReference(DcmItem& image) {
  const ImageFrame removed = identity_of(image);
  const OFCondition result = removeImageReference(GetItem(DCM_StudyInstanceUID, &image),
                                                  GetItem(DCM_SeriesInstanceUID, &image),
                                                  removed.sop_instance_uid.c_str());
  if (result.bad()) return result;
  displayed_areas.forget(removed.sop_instance_uid);
  vois.forget(removed.sop_instance_uid);
  return EC_Normal;
}

DVPSSoftcopyVOI* TPresentationState::getCurrentSoftcopyVOI() {
  return vois.find(image_.sop_instance_uid, image_.frame);
}

DVPSSoftcopyVOI* TPresentationState::createVOI(Applicability applicability) {
  if (!dataset_ && applicability != Applicability::AllImages) return nullptr;
  // To those who look at several frames, they are all the images.
  if (applicability == Applicability::AllImages && image_.number_of_frames > 1 &&
      getCurrentSoftcopyVOI())
    applicability = Applicability::CurrentImage;
  return &vois.create(references, image_, applicability);
}

OFCondition TPresentationState::setVOIWindow(DVPSVOIWindow window,
                                             std::span<const ImageFrame> images, bool always_new,
                                             Applicability applicability) {
  DVPSSoftcopyVOI* voi = images.empty() ? createVOI(applicability)
                                        : &vois.createForImages(references, images, always_new);
  if (!voi) return EC_IllegalCall;
  voi->setVOIWindow(std::move(window));
  takes_vois_from_images = !voi->images.empty();
  return EC_Normal;
}

OFCondition TPresentationState::setVOILUT(LookupTable table, Applicability applicability) {
  if (!table.usable()) return EC_IllegalCall;
  DVPSSoftcopyVOI* voi = createVOI(applicability);
  return voi ? voi->setVOILUT(std::move(table)) : EC_IllegalCall;
}

void TPresentationState::setTableWindow(DVPSTableWindow window, std::span<const std::string> images,
                                        Applicability applicability) {
  if (!images.empty()) return setTableWindow(window, images);
  const auto set = [&](DVPSSoftcopyVOI* voi) {
    if (voi && voi->lookupTable()) voi->table_window = window;
  };
  if (applicability == Applicability::AllImages)
    for (DVPSSoftcopyVOI& voi : vois) set(&voi);
  else
    set(createVOI(applicability));
}

void TPresentationState::setTableWindow(DVPSTableWindow window,
                                        std::span<const std::string> images) {
  std::map<DVPSSoftcopyVOI*, std::vector<ImageFrame>> sharers;
  for (const std::string& uid : std::set(images.begin(), images.end())) {
    DVPSSoftcopyVOI* voi = vois.find(uid, 0);
    const DVPSReferencedImage* image = references.findImageReference(uid);
    if (!voi || !voi->lookupTable() || !image) continue;
    const auto frames = static_cast<std::uint32_t>(std::max<std::size_t>(image->frames.size(), 1));
    sharers[voi].push_back({image->sop_class_uid, uid, 0, frames});
  }
  for (const auto& [shared, sharing] : sharers) {
    DVPSSoftcopyVOI* voi = shared;
    const std::size_t all =
        voi->images.empty() ? references.numberOfImageReferences() : voi->images.size();
    if (sharing.size() < all) {  // the others go on as they are
      LookupTable table = *voi->lookupTable();
      voi = &vois.createForImages(references, sharing, /*always_new=*/true);
      voi->setVOILUT(std::move(table));
    }
    voi->table_window = window;
  }
}

void TPresentationState::deactivateVOI(Applicability applicability) {
  vois.remove(references, image_, applicability);
}

DVPSDisplayedArea* TPresentationState::getDisplayedAreaSelection() {
  if (!dataset_) return nullptr;
  DVPSDisplayedArea* area = displayed_areas.find(image_.sop_instance_uid, image_.frame);
  if (!area && createDefaultDisplayedArea(*dataset_).good())
    area = displayed_areas.find(image_.sop_instance_uid, image_.frame);
  return area;
}

template <class Change>
OFCondition TPresentationState::changeAreas(Applicability applicability, Change change) {
  if (applicability == Applicability::AllImages) {
    getDisplayedAreaSelection();
    OFCondition result = displayed_areas.empty() ? EC_IllegalCall : EC_Normal;
    for (DVPSDisplayedArea& area : displayed_areas)
      if (const OFCondition changed = change(area); result.good()) result = changed;
    return result;
  }
  if (!getDisplayedAreaSelection()) return EC_IllegalCall;
  if (image_.number_of_frames > 1) applicability = Applicability::CurrentFrame;
  return change(displayed_areas.create(references, image_, applicability));
}

OFCondition TPresentationState::setDisplayedArea(const View& view, Applicability applicability) {
  return changeAreas(applicability,
                     [&](DVPSDisplayedArea& area) { return area.setDisplayedArea(view); });
}

OFCondition TPresentationState::setUprightView(const View& view, Applicability applicability) {
  using Size = DVPSDisplayedArea_PList::Size;
  const DVPSDisplayedArea* const current = getDisplayedAreaSelection();
  // Refused before any other image is changed.
  if (current && view.size_mode == View::SizeMode::TrueSize && !current->hasPixelSpacing())
    return EC_IllegalCall;
  const Size seen = current ? displayed_areas.sizeOfImages(*current) : Size();
  return changeAreas(applicability, [&](DVPSDisplayedArea& area) {
    if (applicability != Applicability::AllImages || &area == current)
      return area.setUprightView(view);
    View own = view;
    // Of all images, some may not know how large a pixel is.
    if (view.size_mode == View::SizeMode::TrueSize && !area.hasPixelSpacing())
      own.size_mode = View::SizeMode::ScaleToFit;
    const Size size = displayed_areas.sizeOfImages(area);
    if (size != seen && size != Size() && seen != Size()) {
      own.left = own.top = 1;  // as in createDefault
      own.right = size.columns;
      own.bottom = size.rows;
    }
    return area.setUprightView(std::move(own));
  });
}

OFCondition TPresentationState::setFlip(bool flip, Applicability applicability) {
  return changeAreas(applicability, [&](DVPSDisplayedArea& area) {
    area.setFlip(flip);
    return EC_Normal;
  });
}

OFCondition TPresentationState::setRotation(int quarter_turns, std::uint16_t arbitrary_rotation,
                                            Applicability applicability) {
  return changeAreas(applicability, [&](DVPSDisplayedArea& area) {
    area.setRotation(quarter_turns, arbitrary_rotation);
    return EC_Normal;
  });
}

OFCondition TPresentationState::setPixelSpacingAspectRatio(double column_spacing,
                                                           double row_spacing, double ratio,
                                                           Applicability applicability) {
  return changeAreas(applicability, [&](DVPSDisplayedArea& area) {
    const OFCondition result = area.setPixelAspectRatio(ratio);
    return result.bad() || (column_spacing == 0 && row_spacing == 0)
               ? result
               : area.setPixelSpacing(column_spacing, row_spacing);
  });
}

OFCondition TPresentationState::setPresentationLUT(DVPSPresentationLUT lut) {
  const bool was_inverse = presentation_lut.isInverse();
  presentation_lut = std::move(lut);
  return presentation_lut.isInverse() == was_inverse ? EC_Normal : presentation_lut.invert();
}

OFCondition TPresentationState::setDefaultPresentationLUTShape() {
  return presentation_lut.setType(dataset_ && is_monochrome1(*dataset_)
                                      ? DVPSPresentationLUT::Type::Inverse
                                      : DVPSPresentationLUT::Type::Identity);
}

void TPresentationState::writeHardcopyImageAttributes(DcmItem& dataset) {
  // Put as texts, which come out in the character set of the print.
  const char* name = attributes.text(DCM_PatientName);
  PutStringElement(DCM_PatientName, name ? name : "^^^^", &dataset);
  for (const DcmTagKey& tag : {DCM_PatientID, DCM_PatientBirthDate, DCM_PatientSex})
    PutStringElement(tag, attributes.text(tag), &dataset);
  delete dataset.remove(DCM_SourceImageSequence);
  const auto add_source = [&](const char* sop_class_uid, const char* sop_instance_uid) {
    DcmItem* source = AppendSequenceItem(&dataset, DCM_SourceImageSequence);
    PutStringElement(DCM_ReferencedSOPClassUID, sop_class_uid, source);
    PutStringElement(DCM_ReferencedSOPInstanceUID, sop_instance_uid, source);
  };
  if (dataset_) add_source(image_.sop_class_uid.c_str(), image_.sop_instance_uid.c_str());
  add_source(kSOPClassUID, attributes.text(DCM_SOPInstanceUID));
}

OFCondition TPresentationState::writePresentationLUTforPrint(DcmItem& dataset) {
  DVPSPresentationLUT printed = presentation_lut;
  if (dataset_ && is_monochrome1(*dataset_)) printed.invert();
  return printed.write(dataset);
}

OFCondition TPresentationState::setMinimumPrintBitmapWidthHeight(std::uint32_t width,
                                                                 std::uint32_t height) {
  const std::uint64_t needed = 2 * std::uint64_t{std::max(width, height)};
  if ((most_print_.width && most_print_.width < needed) ||
      (most_print_.height && most_print_.height < needed))
    return EC_IllegalCall;
  least_print_ = {width, height};
  return EC_Normal;
}

OFCondition TPresentationState::setMaximumPrintBitmapWidthHeight(std::uint32_t width,
                                                                 std::uint32_t height) {
  const std::uint64_t room = std::min(width, height);
  if (room < 2 * std::uint64_t{std::max(least_print_.width, least_print_.height)})
    return EC_IllegalCall;
  most_print_ = {width, height};
  return EC_Normal;
}

}  // namespace quennic
