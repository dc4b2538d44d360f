#pragma once

#include "contract/wadolibrary.h"
#include "dicom/image/image.h"
#include "imaging/auto_window.h"
#include "imaging/image_frame.h"
#include "imaging/presentation.h"

namespace station {

// For a frame that nobody has named a window for: shows all values, and colors as they are.
WindowLevel WholeWindow(const ImageFrame& frame);

// Puts the window that the request asks for into the presentation, which has that of the image.
void ChooseWindow(const TImageRequestInfo& request, const TZRDicomImage& image,
                  const ImageFrame& frame, Presentation& presentation);

}  // namespace station
