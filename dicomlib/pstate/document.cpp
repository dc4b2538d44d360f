#include "dicomlib/pstate/document.h"

#include <numeric>
#include <span>
#include <string_view>
#include <utility>

#include "dcmtk/dcmdata/dcdeftag.h"
#include "dcmtk/dcmdata/dcvrda.h"
#include "dcmtk/dcmdata/dcvrtm.h"
#include "dicomlib/charset.h"
#include "dicomlib/identity.h"
#include "dicomlib/item_access.h"
#include "dicomlib/logging.h"
#include "dicomlib/pstate/repeating_groups.h"
#include "dicomlib/pstate/source_image.h"

namespace quennic {
namespace {

// What a state has in common with the images of its study.
constexpr Attribute kOfStudy[] = {
    {0x0008, 0x0020},  // study date
    {0x0008, 0x0030},  // and time
    {0x0008, 0x0050},  // accession number
    {0x0008, 0x0070},  // manufacturer
    {0x0008, 0x0090},  // referring physician
    {0x0010, 0x0010},  // patient: name
    {0x0010, 0x0020},  // ID
    {0x0010, 0x0030},  // birth date
    {0x0010, 0x0040},  // sex
    {0x0020, 0x000D},  // study instance UID
    {0x0020, 0x0010},  // study ID
};

constexpr Attribute kOfSeries[] = {
    {0x0020, 0x000E},  // series instance UID
    {0x0020, 0x0011},  // series number
    {0x0020, 0x0013},  // instance number
};

constexpr Attribute kOfInstance[] = {
    {0x0008, 0x0018},  // SOP instance UID
    {0x0008, 0x0012},  // its creation date
    {0x0008, 0x0013},  // and time
    {0x0008, 0x0014},  // and creator UID
};

constexpr Attribute kOfPresentation[] = {
    {0x0070, 0x0080},  // label
    {0x0070, 0x0081},  // description
    {0x0070, 0x0082},  // creation date
    {0x0070, 0x0083},  // and time
    {0x0070, 0x0084},  // creator's name
};

const CharacterSet& utf8() {
  static const CharacterSet set("ISO_IR 192");
  return set;
}

std::string today() {
  OFString date;
  DcmDate::getCurrentDate(date);
  return date.c_str();
}

std::string now() {
  OFString time;
  DcmTime::getCurrentTime(time, OFTrue, OFFalse);
  return time.c_str();
}

OFCondition refuse(const std::string& fault) {
  OFLOG_INFO(log::state_checks, fault);
  return EC_IllegalCall;
}

OFCondition check_single(DcmItem& dataset, const DcmTagKey& tag, const std::string& name) {
  const char* text = GetItem(tag, &dataset);
  if (!text) return refuse(name + " absent or empty in presentation state");
  if (std::string_view(text).find('\\') != std::string_view::npos)
    return refuse(name + " VM != 1 in presentation state");
  return EC_Normal;
}

OFCondition check_value(DcmItem& dataset, const DcmTagKey& tag, std::string_view expected,
                        const char* fault) {
  const char* text = GetItem(tag, &dataset);
  return text && text == expected ? EC_Normal : refuse(fault);
}

// Writes texts in UTF-8 into a dataset and then brings all of it to a character set, if that has
// the characters for them.
template <class Write>
OFCondition write_texts(DcmItem& dataset, const CharacterSet& character_set, Write write) {
  convert_texts(dataset, utf8());
  const OFCondition result = write();
  convert_texts(dataset, character_set);
  return result;
}

}  // namespace

void DcmPresentationState::clear() {
  attributes.clear();
  references.clear();
  displayed_areas.clear();
  vois.clear();
  presentation_lut = {};
  shutters = {};
  layers.clear();
  annotations.clear();
  overlays.clear();
  activations.clear();
  character_set.clear();
  modality_ = {};
  orientation_ = {};
}

OFCondition DcmPresentationState::read(DcmItem& dataset, bool strict) {
  clear();
  OFCondition result = EC_Normal;
  const auto note = [&](const OFCondition& read) {
    if (result.good()) result = read;
  };
  if (strict) {
    note(check_single(dataset, DCM_SOPClassUID, "SOPClassUID"));
    note(check_single(dataset, DCM_Modality, "Modality"));
    note(check_value(dataset, DCM_SOPClassUID, kSOPClassUID,
                     "SOP Class UID does not match GrayscaleSoftcopyPresentationStateStorage"));
    note(check_value(dataset, DCM_Modality, "PR",
                     "Modality does not match 'PR' for presentation state"));
    if (result.bad()) return result;
    note(check_single(dataset, DCM_StudyInstanceUID, "studyInstanceUID"));
    note(check_single(dataset, DCM_SOPInstanceUID, "sOPInstanceUID"));
  }

  for (const std::span<const Attribute> table :
       {std::span<const Attribute>(kOfStudy), std::span<const Attribute>(kOfSeries),
        std::span<const Attribute>(kOfInstance), std::span<const Attribute>(kOfPresentation)})
    attributes.take_from(dataset, table);
  if (const char* terms = GetItem(DCM_SpecificCharacterSet, &dataset)) character_set = terms;
  orientation_.quarter_turns = GetUint16Element(&dataset, DCM_ImageRotation) / 90 % 4;
  const char* flip = GetItem(DCM_ImageHorizontalFlip, &dataset);
  orientation_.flip = flip && std::string_view(flip) == "Y";

  note(shutters.read(dataset));
  note(modality_.read(dataset));
  note(overlays.read(dataset));
  note(activations.read(dataset));
  note(layers.read(dataset));
  note(references.read(dataset));
  note(annotations.read(dataset));
  note(displayed_areas.read(dataset, orientation_));
  // What we wrote there is that of the first area, and says nothing of images to come.
  if (!displayed_areas.empty() && displayed_areas.begin()->hasOwnOrientation()) orientation_ = {};
  note(vois.read(dataset));
  note(presentation_lut.read(dataset));
  if (shutters.haveShutter(Shutter::Bitmap) && !overlays.findGroup(shutters.overlayGroup())) {
    shutters.removeShutter(Shutter::Bitmap);
    note(refuse(shutters.overlayGroup() < kFirstOverlayGroup
                    ? "wrong overlay group specified for bitmap shutter in presentation state"
                    : "bitmap shutter specified but referenced overlay group missing in"
                      " presentation state"));
  }
  return strict ? result : EC_Normal;
}

void DcmPresentationState::putDefault(const DcmTagKey& tag, const std::string& text) {
  if (attributes.count(tag) == 0) attributes.set_text(tag, text.c_str());
}

void DcmPresentationState::complete(bool replace_sop_instance_uid) {
  putDefault(DCM_PatientName, "^^^^");
  putDefault(DCM_StudyInstanceUID, generate_uid(kStudyUIDPrefix));
  putDefault(DCM_SeriesInstanceUID, generate_uid(kSeriesUIDPrefix));
  putDefault(DCM_InstanceNumber, "1");
  putDefault(DCM_ContentLabel, "UNNAMED");
  putDefault(DCM_PresentationCreationDate, today());
  putDefault(DCM_PresentationCreationTime, now());
  if (replace_sop_instance_uid || attributes.count(DCM_SOPInstanceUID) == 0) createInstanceUID();
}

OFCondition DcmPresentationState::write(DcmItem& dataset, bool replace_sop_instance_uid) {
  complete(replace_sop_instance_uid);
  return write_texts(dataset, CharacterSet(character_set), [&] {
    PutStringElement(DCM_SOPClassUID, kSOPClassUID, &dataset);
    PutStringElement(DCM_Modality, "PR", &dataset);
    attributes.copy_to(dataset, kOfStudy);
    attributes.copy_to(dataset, kOfSeries);
    attributes.copy_to(dataset, kOfInstance, Attributes::WithoutValue::LeftOut);
    return writePresentation(dataset);
  });
}

OFCondition DcmPresentationState::writeInPlace(DcmItem& dataset, bool replace_sop_instance_uid) {
  if (!GetItem(DCM_SOPClassUID, &dataset)) return write(dataset, replace_sop_instance_uid);
  complete(replace_sop_instance_uid);
  return write_texts(dataset, CharacterSet::of(dataset), [&] {
    if (replace_sop_instance_uid) attributes.copy_to(dataset, kOfInstance);
    return writePresentation(dataset);
  });
}

OFCondition DcmPresentationState::writePresentation(DcmItem& dataset) {
  attributes.copy_to(dataset, kOfPresentation);
  shutters.write(dataset);
  modality_.write(dataset);

  // The corners of a displayed area are those of the turned image, so other stations must turn it
  // alike. They know one orientation for all images.
  Orientation common = orientation_;
  if (!displayed_areas.empty()) common = displayed_areas.begin()->orientation();
  delete dataset.remove(DCM_ImageRotation);
  delete dataset.remove(DCM_ImageHorizontalFlip);
  if (common.quarter_turns != 0 || common.flip) {
    PutUint16Element(DCM_ImageRotation, &dataset,
                     static_cast<std::uint16_t>(common.quarter_turns * 90));
    PutStringElement(DCM_ImageHorizontalFlip, common.flip ? "Y" : "N", &dataset);
  }

  annotations.removeEmptyAnnotations();
  OFCondition result = references.write(dataset);
  if (result.good()) result = overlays.write(dataset);
  if (result.good()) result = activations.write(dataset);
  if (result.good()) result = annotations.write(dataset);
  if (result.good()) result = displayed_areas.write(dataset);
  if (result.good()) result = vois.write(dataset);
  if (result.good()) result = layers.write(dataset);
  if (result.good()) result = presentation_lut.write(dataset);
  return result;
}

OFCondition DcmPresentationState::createFromImage(DcmItem& image, const Creation& creation) {
  clear();
  attributes.take_from(image, kOfStudy);
  if (attributes.count(DCM_StudyInstanceUID) != 1) return EC_IllegalCall;
  if (const char* terms = GetItem(DCM_SpecificCharacterSet, &image)) character_set = terms;
  attributes.set_text(DCM_SeriesInstanceUID, generate_uid(kSeriesUIDPrefix).c_str());
  attributes.set_text(DCM_SeriesNumber, "1");
  // Other stations refuse a state of two names.
  if (attributes.count(DCM_PatientName) > 1) attributes.set_text(DCM_PatientName, nullptr);
  complete(true);

  bool inverse = is_monochrome1(image);
  const char* stored = GetItem(DCM_PresentationLUTShape, &image);
  const std::string_view shape = creation.presentation_lut && stored ? stored : "";
  if (shape == "LIN OD")
    OFLOG_INFO(log::state_checks, "LIN OD found in presentation state; set to IDENTITY");
  if (shape == "IDENTITY" || shape == "INVERSE" || shape == "LIN OD") inverse = shape == "INVERSE";
  presentation_lut.setType(inverse ? DVPSPresentationLUT::Type::Inverse
                                   : DVPSPresentationLUT::Type::Identity);
  modality_.take_from_image(image);
  if (creation.shutters) shutters.read(image);
  shutters.removeShutter(Shutter::Bitmap);

  OFCondition result = EC_Normal;
  if (creation.overlays == OverlayActivation::CopyFromImage) result = overlays.read(image);
  if (result.good())
    result = activations.createFromImage(image, layers, overlays, creation.overlays,
                                         creation.curves, creation.layering);
  if (result.good()) result = addImageReference(image, creation.location);
  if (result.good()) result = displayed_areas.createFromImage(image, references);
  if (result.good()) vois.createFromImage(image, references, 0, creation.voi);
  return result;
}

const char* DcmPresentationState::createInstanceUID() {
  attributes.set_text(DCM_SOPInstanceUID, generate_uid().c_str());
  putDefault(DCM_InstanceCreationDate, today());
  putDefault(DCM_InstanceCreationTime, now());
  return attributes.text(DCM_SOPInstanceUID);
}

bool DcmPresentationState::isOfThisStudy(const char* study_uid) const {
  return study_uid && attributes.is(DCM_StudyInstanceUID, study_uid);
}

OFCondition DcmPresentationState::addImageReference(const char* study_uid, const char* series_uid,
                                                    DVPSReferencedImage image,
                                                    const RetrieveLocation& location) {
  if (!series_uid || image.sop_class_uid.empty() || image.sop_instance_uid.empty())
    return EC_IllegalCall;
  if (!isOfThisStudy(study_uid))
    return refuse("cannot add reference to image with different Study Instance UID.");
  DVPSReferencedSeries& series = references.seriesReference(series_uid, image.sop_instance_uid);
  // What isn't told stays as it is known of the series' other images.
  if (location.ae_title) series.retrieve_ae_title = location.ae_title;
  if (location.file_set_id) series.storage_media_file_set_id = location.file_set_id;
  if (location.file_set_uid) series.storage_media_file_set_uid = location.file_set_uid;
  series.images.addImageReference(std::move(image));
  return EC_Normal;
}

OFCondition DcmPresentationState::addImageReference(DcmItem& image,
                                                    const RetrieveLocation& location) {
  ImageFrame identity = identity_of(image);
  DVPSReferencedImage reference{
      std::move(identity.sop_class_uid), std::move(identity.sop_instance_uid), {}};
  if (identity.number_of_frames > 1) {
    reference.frames.resize(identity.number_of_frames);
    std::iota(reference.frames.begin(), reference.frames.end(), 1);
  }
  return addImageReference(GetItem(DCM_StudyInstanceUID, &image),
                           GetItem(DCM_SeriesInstanceUID, &image), std::move(reference), location);
}

OFCondition DcmPresentationState::removeImageReference(const char* study_uid,
                                                       const char* series_uid,
                                                       const char* sop_instance_uid) {
  if (!series_uid || !sop_instance_uid || !isOfThisStudy(study_uid)) return EC_IllegalCall;
  references.removeImageReference(series_uid, sop_instance_uid);
  return EC_Normal;
}

}  // namespace quennic
