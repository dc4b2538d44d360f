#pragma once

#include <initializer_list>
#include <string_view>

#include "dicomlib/data_object.h"

namespace quennic {

// Replaces the target's attributes by those of the source, except for what identifies the object
// itself. A name that only repeats the ideographic part of the target's, or the first where it has
// none, leaves the target's. When the texts of the two are in different character sets, the
// target's are in UTF-8 afterwards. False when the source is empty.
bool merge(DataObject& source, DataObject& target);

// Copies all elements but those named.
void copy_elements(Dataset& source, Dataset& target, std::initializer_list<DcmTagKey> but);

// Makes an item a copy of another one, whose dataset may be in another character set. False for a
// dataset and an item of a sequence.
bool copy_item(DcmItem& source, DcmItem& target);

// Whether `text` is the ideographic part of the name that the item holds already.
bool repeats_name(DcmItem& item, const DcmTagKey& tag, std::string_view text);

}  // namespace quennic
