#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "dicomlib/call.h"
#include "dicomlib/pstate/curves.h"
#include "dicomlib/pstate/document.h"
#include "dicomlib/pstate/filter_objects.h"
#include "quennic/presentation_states.h"

namespace quennic {

// A presentation state together with the image that is looked at, which need not be one of those it
// names. Attaching it reads no pixels.
class TPresentationState : public DcmPresentationState {
 public:
  PSFilterObject_PList filters;

  OFCondition read(DcmItem& dataset, bool strict);
  OFCondition writeInPlace(DcmItem& dataset, bool replace_sop_instance_uid);
  void clear();

  // The dataset must stay until it is detached. An image of one frame has frame 0.
  void attachImage(DcmItem& image, std::uint32_t frame);
  void detachImage();

  DcmItem* attached() const { return dataset_; }  // null for none
  const ImageFrame& image() const { return image_; }
  OFCondition selectImageFrameNumber(std::uint32_t frame);

  std::string frames_of_reference;  // the text that was handed out last

  // What the attached image offers.
  std::vector<DVPSVOIWindow> windows_in_image;
  std::vector<LookupTable> luts_in_image;
  DVPSCurve_PList curves_in_image;

  // Names one more image, which gets a displayed area and, unless a window was set for all images,
  // a VOI transformation of its own. One that has them already keeps them.
  OFCondition addNewImageReference(DcmItem& image);
  OFCondition fastAddImageReference(DcmItem& image, const char* study_uid, const char* series_uid,
                                    const ImageFrame& frame);
  OFCondition deleteImageReference(DcmItem& image);
  bool takes_vois_from_images = true;  // false once a window was set for all; isn't stored

  // Of the attached image and frame; null when there is none.
  DVPSSoftcopyVOI* getCurrentSoftcopyVOI();

  // In place of the attached image, `images` may name those that the window is for. Unless it must
  // be a new one, the VOI transformation of the first of them is changed.
  OFCondition setVOIWindow(DVPSVOIWindow window, std::span<const ImageFrame> images,
                           bool always_new, Applicability applicability);
  OFCondition setVOILUT(LookupTable table, Applicability applicability);
  // Changes what is seen of the tables that there are: of these images, or else as applicable.
  void setTableWindow(DVPSTableWindow window, std::span<const std::string> images,
                      Applicability applicability);
  void deactivateVOI(Applicability applicability);

  // Of the attached image and frame, created from the image where it is missing.
  DVPSDisplayedArea* getDisplayedAreaSelection();

  // Of several frames only the selected one is changed, unless it is for all images.
  OFCondition setDisplayedArea(const View& view, Applicability applicability);
  OFCondition setUprightView(const View& view, Applicability applicability);
  OFCondition setFlip(bool flip, Applicability applicability);
  OFCondition setRotation(int quarter_turns, std::uint16_t arbitrary_rotation,
                          Applicability applicability);
  OFCondition setPixelSpacingAspectRatio(double column_spacing, double row_spacing, double ratio,
                                         Applicability applicability);

  // A new table doesn't turn a bright image into a dark one: where it would, it is inverted.
  OFCondition setPresentationLUT(DVPSPresentationLUT lut);

  // As the attached image's photometric interpretation wants it.
  OFCondition setDefaultPresentationLUTShape();

  // For the data object of a print of this state: patient and source images, and the presentation
  // LUT, which must not depend on how the image is stored.
  void writeHardcopyImageAttributes(DcmItem& dataset);
  OFCondition writePresentationLUTforPrint(DcmItem& dataset);

  // 0 is no limit. The most must be twice the least at least, so that every picture can be scaled
  // by whole numbers into them.
  OFCondition setMinimumPrintBitmapWidthHeight(std::uint32_t width, std::uint32_t height);
  OFCondition setMaximumPrintBitmapWidthHeight(std::uint32_t width, std::uint32_t height);

  std::int32_t display_transform = 0;  // the caller's

 private:
  template <class Change>
  OFCondition changeAreas(Applicability applicability, Change change);
  DVPSSoftcopyVOI* createVOI(Applicability applicability);
  void takeVOI(DcmItem& image, std::uint32_t frame, bool is_new);
  void setTableWindow(DVPSTableWindow window, std::span<const std::string> images);

  DcmItem* dataset_ = nullptr;
  ImageFrame image_;

  struct Size {
    std::uint32_t width = 0;
    std::uint32_t height = 0;
  };
  Size least_print_;
  Size most_print_;
};

template <>
struct Behind<_TPresentationStateHnd> {
  using type = TPresentationState;
};

}  // namespace quennic
