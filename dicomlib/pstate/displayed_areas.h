#pragma once

#include <cstdint>
#include <string>
#include <unordered_map>

#include "dicomlib/pstate/applicable_list.h"

namespace quennic {

// Clockwise quarter turns, then a mirror image from left to right.
struct Orientation {
  int quarter_turns = 0;  // 0 to 3
  bool flip = false;
};

// Which part of an image is seen, and how large.
struct View {
  enum class SizeMode : std::int32_t { ScaleToFit = 0, TrueSize = 1, Magnify = 2 };

  SizeMode size_mode = SizeMode::ScaleToFit;
  std::int32_t left = 1, top = 1, right = 0, bottom = 0;  // pixels from 1, the last included
  double magnification = 1;                               // for Magnify
  bool apply_auto_size = false;
  std::string fit_to_width;  // a word of the display's own
};

// How some images are laid out on the screen. The corners are those of the image as it is turned:
// turning it changes which of them comes first.
class DVPSDisplayedArea {
 public:
  DVPSReferencedImage_PList images;
  OtherAttributes others = {};

  // The state's own orientation holds for an area that has none.
  OFCondition read(DcmItem& item, const Orientation& of_state);
  OFCondition write(DcmItem& item);

  const View& view() const { return view_; }

  // Refuses true size without a pixel spacing, and a magnification of 0.
  OFCondition setDisplayedArea(View view);

  // The same with the corners of the upright image: the first is the upper left one.
  View uprightView() const;
  OFCondition setUprightView(View view);

  // In millimetres, of columns and of rows; 0 when it isn't known.
  double columnSpacing() const { return spacing_[1]; }
  double rowSpacing() const { return spacing_[0]; }
  bool hasPixelSpacing() const { return spacing_[0] != 0; }

  // A spacing of 0 is refused and leaves none.
  OFCondition setPixelSpacing(double column_spacing, double row_spacing);

  // Width of a pixel by its height.
  double getPixelAspectRatio() const;
  OFCondition setPixelAspectRatio(double ratio);  // takes the place of the spacing
  OFCondition setPixelAspectRatio(std::int32_t height, std::int32_t width);

  const Orientation& orientation() const { return orientation_; }
  bool hasOwnOrientation() const { return has_own_orientation_; }  // else it was the state's
  std::uint16_t arbitraryRotation() const { return arbitrary_rotation_; }  // 0: the quarter turns
  int degrees() const;  // that the image is turned, by either
  void setRotation(int quarter_turns, std::uint16_t arbitrary_rotation);
  void setFlip(bool flip);

 private:
  void turnCorners(const Orientation& orientation);

  View view_;
  double spacing_[2] = {0, 0};             // rows, columns
  std::int32_t aspect_ratio_[2] = {1, 1};  // height, width
  Orientation orientation_;
  bool has_own_orientation_ = false;
  std::uint16_t arbitrary_rotation_ = 0;
};

class DVPSDisplayedArea_PList : public ApplicableList<DVPSDisplayedArea> {
 public:
  OFCondition read(DcmItem& dataset, const Orientation& of_state);
  OFCondition write(DcmItem& dataset);

  // Shows an image as a whole: one area for it, or one for each of several frames. A frame that is
  // named gets an area of its own.
  OFCondition createFromImage(DcmItem& image, const DVPSReferencedSeries_PList& all_references,
                              std::uint32_t frame = 0);

  // Of images that were attached or added, whatever became of their areas since.
  struct Size {
    std::int32_t columns = 0, rows = 0;  // 0 when it isn't known

    bool operator==(const Size&) const = default;
  };
  void learnSize(DcmItem& image);
  Size sizeOfImages(const DVPSDisplayedArea& area) const;

  // Shows an image, turned like this, as the first area shows its images: the same part of it if it
  // has their size, else the whole.
  OFCondition createDefault(DcmItem& image, const DVPSReferencedSeries_PList& all_references,
                            const Orientation& orientation);

 private:
  std::unordered_map<std::string, Size> sizes_;  // by SOP Instance UID
};

}  // namespace quennic
