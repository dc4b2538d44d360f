#pragma once

#include <memory>
#include <span>

#include "dicom/image/image.h"
#include "dicom/pstate/presentation_state.h"
#include "imaging/spine_labels.h"

namespace station {

// Puts what a station shows into the pixels of an image themselves, for those who get the image
// alone. Returns whether that changed the image: videos stay as they are, and so do images of
// single bits, of 32 or of 16 bits a color. When a frame can't be read or shown it throws, and the
// image is as it was.
class TZRPictureBurner {
 public:
  explicit TZRPictureBurner(std::shared_ptr<TZRDicomImage> image) : image_(std::move(image)) {}

  // All frames go through the filter, and nothing else changes.
  bool BurnFilter(const TZRFilterInfo& filter);

  // Each frame is shown as its presentation state has it: filtered, turned, with shutters and with
  // what people drew and wrote. The part that is seen stays the whole, and the window becomes the
  // first one that the image offers. Frames without a state (null) only get the labels of the
  // spine. Throws EInvalidDICOM where the states turn frames to unequal sizes, which no image can
  // have.
  bool Burn(std::span<const std::shared_ptr<TZRDicomPS>> states,
            const TZRSpineLabelingRepository& spine_labels = {});

 private:
  std::shared_ptr<TZRDicomImage> image_;
};

}  // namespace station
