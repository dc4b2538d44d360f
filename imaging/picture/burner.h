#pragma once

#include <memory>
#include <span>
#include <vector>

#include "dicom/image/image.h"
#include "dicom/pstate/presentation_state.h"
#include "imaging/spine_labels.h"
#include "platform/exported.h"

namespace station {

// Writes what a station shows into the pixels of an image, for receivers that get the image alone.
// Each operation returns whether it changed the image. Videos stay as they are, and so do images of
// single bits, of 32 bits, or of 16 bits a color. So does a damaged frame of a compressed film. If
// no frame can be read or one can't be shown, they throw, and the image stays as it was.
class VEXDRA_EXPORTED TZRPictureBurner {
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

// Makes these the windows of a frame. They may be narrower than 1, as those of doses are.
void SetExactWindow(TZRImageAttribute& image, int frame, const std::vector<double>& centers,
                    const std::vector<double>& widths);

}  // namespace station
