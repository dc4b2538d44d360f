#pragma once

#include "dicomlib/data_object.h"

namespace quennic {

// Makes compressed pixels in the sequences of a dataset or record native, as those of icons, where
// they are in another transfer syntax than the one it is to be written in, which would fail. An
// item whose pixels cannot be read goes.
void UncompressIcons(DcmItem& parent, QuennicTransferSyntax syntax);

}  // namespace quennic
