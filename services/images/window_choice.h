#pragma once

#include "contract/wadolibrary.h"
#include "dicom/image/image.h"
#include "imaging/image_frame.h"
#include "imaging/presentation.h"

namespace station {

// Puts the window that the request asks for into the presentation, which has that of the image.
void ChooseWindow(const TImageRequestInfo& request, const TZRDicomImage& image,
                  const ImageFrame& frame, Presentation& presentation);

}  // namespace station
