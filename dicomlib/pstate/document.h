#pragma once

#include <cstdint>
#include <string>

#include "dicomlib/pstate/activation_layers.h"
#include "dicomlib/pstate/attributes.h"
#include "dicomlib/pstate/displayed_areas.h"
#include "dicomlib/pstate/graphic_annotations.h"
#include "dicomlib/pstate/graphic_layers.h"
#include "dicomlib/pstate/image_references.h"
#include "dicomlib/pstate/modality.h"
#include "dicomlib/pstate/overlays.h"
#include "dicomlib/pstate/presentation_lut.h"
#include "dicomlib/pstate/shutters.h"
#include "dicomlib/pstate/softcopy_voi.h"

namespace quennic {

// Where a referenced image can be had; each text may be null.
struct RetrieveLocation {
  const char* ae_title = nullptr;
  const char* file_set_id = nullptr;
  const char* file_set_uid = nullptr;
};

// A presentation state (Grayscale Softcopy Presentation State Storage) as it is stored: how images
// of one study are to be seen. Texts are UTF-8 whatever character set it is written in.
class DcmPresentationState {
 public:
  static constexpr const char* kSOPClassUID = "1.2.840.10008.5.1.4.1.1.11.1";

  DcmPresentationState() { createInstanceUID(); }

  // Takes what can be read, of an image too. Strictly, it fails on whatever breaks the rules for
  // presentation states; these faults are logged.
  OFCondition read(DcmItem& dataset, bool strict);

  // Makes the dataset this presentation state.
  OFCondition write(DcmItem& dataset, bool replace_sop_instance_uid);

  // Replaces only how images are to be seen. Whose object it is stays as the dataset has it, but
  // for a new SOP Instance UID. A new dataset, which is nobody's, is written whole.
  OFCondition writeInPlace(DcmItem& dataset, bool replace_sop_instance_uid);

  // What a state for a new image takes over from it.
  struct Creation {
    OverlayActivation overlays = OverlayActivation::Skip;
    VOIActivation voi = VOIActivation::PreferLUT;
    bool curves = true;
    bool shutters = true;
    bool presentation_lut = true;
    GraphicLayering layering = GraphicLayering::LayerPerKind;
    RetrieveLocation location;
  };
  OFCondition createFromImage(DcmItem& image, const Creation& creation);

  void clear();

  // Patient, study, series and what the state is called.
  Attributes attributes;

  DVPSReferencedSeries_PList references;
  DVPSDisplayedArea_PList displayed_areas;
  DVPSSoftcopyVOI_PList vois;
  DVPSPresentationLUT presentation_lut;
  Shutters shutters;
  DVPSGraphicLayer_PList layers;
  DVPSGraphicAnnotation_PList annotations;
  DVPSOverlay_PList overlays;
  DVPSOverlayCurveActivationLayer_PList activations;

  // Of images without a displayed area.
  const Orientation& orientation() const { return orientation_; }

  // The new UID, which stays until it changes.
  const char* createInstanceUID();

  // The character set to write in, as Specific Character Set names it. Texts that it lacks a
  // character for are written in UTF-8.
  std::string character_set;

  // All images belong to the state's study; one of another study is refused.
  OFCondition addImageReference(const char* study_uid, const char* series_uid,
                                DVPSReferencedImage image, const RetrieveLocation& location);
  OFCondition addImageReference(DcmItem& image, const RetrieveLocation& location);
  OFCondition removeImageReference(const char* study_uid, const char* series_uid,
                                   const char* sop_instance_uid);
  bool isOfThisStudy(const char* study_uid) const;

  // For an image without a displayed area. It is turned as the state turns all images.
  OFCondition createDefaultDisplayedArea(DcmItem& image) {
    return displayed_areas.createDefault(image, references, orientation_);
  }

  // What lies on the layer follows, or goes with it.
  OFCondition setGraphicLayerName(std::size_t index, const char* name);
  OFCondition removeGraphicLayer(std::size_t index);

  // Overlays that the state holds, by their place in the list. Group 0 stands for the overlay's own
  // one, or for the first that is free.
  OFCondition addOverlay(DcmItem& item, std::uint16_t group_in_item, std::uint16_t group);
  OFCondition removeOverlay(std::size_t index);
  OFCondition changeOverlayGroup(std::size_t index, std::uint16_t group);

  // Shows it on a layer. One that is shown already or serves as a shutter is refused.
  OFCondition activateOverlay(std::size_t layer, std::size_t index);

  // Shows the curve or overlay of one layer on another.
  OFCondition moveActivation(std::size_t old_layer, std::size_t index, std::size_t new_layer,
                             bool curves);
  OFCondition removeActivation(std::size_t layer, std::size_t index, bool curves);

 private:
  // Of several layers with one name, as some makers write them, the first holds what refers to it.
  bool isFirstOfItsName(std::size_t index) const;
  void putDefault(const DcmTagKey& tag, const std::string& text);
  void complete(bool replace_sop_instance_uid);
  OFCondition writePresentation(DcmItem& dataset);

  ModalityTransformation modality_;
  Orientation orientation_;  // of images whose displayed area has none
};

}  // namespace quennic
