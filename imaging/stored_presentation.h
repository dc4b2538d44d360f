#pragma once

#include <string_view>

#include "dicom/dicom_info.h"
#include "imaging/presentation.h"

namespace station {

// How the data set of a presentation state shows a frame of the image, whose number counts from 0:
// in which window or table, which part of it, how it is turned and filtered. What the state doesn't
// say of this frame is as in `defaults`.
Presentation ReadStoredPresentation(const TDicomInfo& state, std::string_view sop_instance_uid,
                                    int number, const ImageFrame& frame, Presentation defaults);

}  // namespace station
