#pragma once

#include "dcmtk/config/osconfig.h"
#include "dcmtk/dcmdata/dcxfer.h"

class DcmItem;

namespace quennic {

// Mends what reading a file can leave behind.

// After a file that ended too early: its last element claims more than there is. Pixels and other
// values that were left in the file keep what is there; what was being read into memory goes. To be
// called before the transfer of the item ends. Returns whether anything was missing but padding and
// the delimiter behind the pixels.
bool settle_last_element(DcmItem& item, const DcmXfer& syntax);

// Some software stores elements that it does not know as bytes ("UN"), names and numbers among
// them. Those that the dictionary knows get their own representation back.
void restore_representations(DcmItem& item);

}  // namespace quennic
