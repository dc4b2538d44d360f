#pragma once

#include <string>
#include <vector>

#include "contract/wadolibrary.h"
#include "services/images/load_image.h"

namespace station {

// Whether a picture is to have the labels of the spine, where the study has any.
bool WantsSpineLabels(const TImageRequestInfo& request, const TZRDicomImage& image);

// Adds those of a report that belongs to the study. One that can't be read doesn't keep images from
// being shown: it is only logged.
void LoadSpineLabels(const StoredObject& report, const std::string& study_instance_uid,
                     TZRSpineLabelingRepository& labels);

}  // namespace station
