#pragma once

#include "dicom/image/mammography.h"
#include "imaging/presentation_geometry.h"

namespace station {

// Hangs a mammogram as readers compare breasts: upright by its view, and with the chest wall at the
// side that its laterality has. In anatomical position the sides change. Returns the side at which
// the picture lies; one whose view is unknown stays as it is stored, in the middle.
TZRPresentationAlignment HangMammogram(const TZRDicomMGImage& image, int frame,
                                       bool in_anatomical_position, Presentation& presentation);

}  // namespace station
