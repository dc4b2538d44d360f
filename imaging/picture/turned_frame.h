#pragma once

#include <span>

#include "dicom/image/image.h"
#include "imaging/coordinates.h"
#include "imaging/presentation.h"

namespace station {

// Frames whose pixels are stored anew as a presentation turns and mirrors them.
bool IsTurned(const Presentation& presentation);
// Columns and rows that a frame has then.
TPoint TurnedSize(const TZRDicomImage& image, const Presentation& presentation);

// Makes an image tell what belongs to its places as they are with the pixels turned: where it lies
// in the patient, the size of its pixels, its regions. What can't be turned goes. `frames` has one
// presentation for each; the first counts where all frames have one description. The image must
// still have its old size.
void TurnDescription(TZRDicomImage& image, std::span<const Presentation> frames);

}  // namespace station
