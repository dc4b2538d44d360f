#pragma once

#include <string>

#include "dicom/image/mammography.h"
#include "imaging/layers/annotation_layout.h"
#include "imaging/presentation_geometry.h"

namespace station {

// Null for images of any other kind.
const TZRDicomMGImage* AsMammogram(const TZRDicomImage& image);

// Hangs a mammogram as readers compare breasts: upright by its view, and with the chest wall at the
// side that its laterality has. In anatomical position the sides change. Returns the side at which
// the picture lies: the middle if the laterality is unknown. An image that doesn't tell its view or
// its edges stays as `presentation` has it.
TZRPresentationAlignment HangMammogram(const TZRDicomMGImage& image, int frame,
                                       bool in_anatomical_position, Presentation& presentation);

// Which breast it shows, and from where: "LMLO". Empty where neither is known.
std::string GetMGImageLabel(const TZRDicomMGImage& image);

// Finds room for that, in large letters, opposite to the side at which the picture lies.
void PlaceMGImageLabel(const TZRDicomMGImage& image, TZRPresentationAlignment image_alignment,
                       TAnnotationCalc& texts);

}  // namespace station
