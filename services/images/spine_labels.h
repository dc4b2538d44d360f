#pragma once

#include <string>
#include <vector>

#include "contract/wadolibrary.h"
#include "database/connection/db_statement.h"
#include "services/images/load_image.h"

namespace station {

// Whether a picture is to have the labels of the spine, where the study has any.
bool WantsSpineLabels(const TImageRequestInfo& request, const TZRDicomImage& image);

// Adds those that the image is to have. Where a spine was labeled again, the newest labels count. A
// report that can't be read doesn't keep images from being shown: it is only logged.
void LoadSpineLabels(DbClient& db, const TZRDicomImage& image, TZRSpineLabelingRepository& labels);

}  // namespace station
