#pragma once

#include "dicomlib/data_object.h"

namespace quennic {

// Makes compressed pixels in the sequences of a dataset native, as those of icons, where they are
// in another transfer syntax than the dataset, which could not be written so. An item whose pixels
// cannot be read goes.
void UncompressIcons(Dataset& dataset);

}  // namespace quennic
