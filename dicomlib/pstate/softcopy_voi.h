#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include "dicomlib/pstate/applicable_list.h"
#include "dicomlib/pstate/lookup_table.h"

namespace quennic {

struct DVPSVOIWindow {
  double center = 0;
  double width = 0;
  std::string explanation;
  std::string function;  // "SIGMOID"; empty for a linear one
};

// The values that a table lies over, in place of its own. A width of 0 is none.
struct DVPSTableWindow {
  double center = 0;
  double width = 0;
  bool has_negative_values = false;  // the image, whatever the window
};

// Which values of some images are seen: a window or a look-up table.
struct DVPSSoftcopyVOI {
  DVPSReferencedImage_PList images;
  // Only our own stations know it. Others get a table that was made for these values.
  std::optional<DVPSTableWindow> table_window = {};
  OtherAttributes others = {};

  OFCondition read(DcmItem& item);
  OFCondition write(DcmItem& item);

  // Null when it is the other kind.
  const DVPSVOIWindow* window() const { return std::get_if<DVPSVOIWindow>(&transformation_); }
  const LookupTable* lookupTable() const { return std::get_if<LookupTable>(&transformation_); }
  const std::string& explanation() const;

  // Centre and width keep six digits.
  void setVOIWindow(DVPSVOIWindow window);
  OFCondition setVOILUT(LookupTable table);

 private:
  void set(std::variant<DVPSVOIWindow, LookupTable> transformation);

  std::variant<DVPSVOIWindow, LookupTable> transformation_;
  // The item as it was read, when it offers further windows or tables to choose from.
  std::optional<OtherAttributes> choices_;
};

// What an image offers to choose from, each with an explanation. Unusable entries are left out.
std::vector<DVPSVOIWindow> readVOIWindows(DcmItem& image);
std::vector<LookupTable> readVOILUTs(DcmItem& image);

enum class VOIActivation : std::int32_t { Ignore = 0, PreferWindow = 1, PreferLUT = 2 };

class DVPSSoftcopyVOI_PList : public ApplicableList<DVPSSoftcopyVOI> {
 public:
  OFCondition read(DcmItem& dataset);
  OFCondition write(DcmItem& dataset);

  // One transformation for all these images and frames. Unless it must be new, that of the first
  // one is taken where there is one, with the images that it has.
  DVPSSoftcopyVOI& createForImages(const DVPSReferencedSeries_PList& all_references,
                                   std::span<const ImageFrame> images, bool always_new);

  // Takes over what the image offers: for the frame, or for the whole image (0), whose frames may
  // have their own. As long as all images of one frame agree, one item holds for all.
  // An image that offers nothing is left without.
  void createFromImage(DcmItem& image, const DVPSReferencedSeries_PList& all_references,
                       std::uint32_t frame, VOIActivation activation);

 private:
  // One item for each frame with a window or table in its functional groups; false when there is
  // none.
  bool createFromFrames(DcmItem& image, const DVPSReferencedSeries_PList& all_references,
                        const ImageFrame& shown, VOIActivation activation);
};

}  // namespace quennic
