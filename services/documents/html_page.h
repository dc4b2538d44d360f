#pragma once

#include <string>

#include "platform/rpc/record.h"

namespace station {

// HTML of others as a page that can be converted. Often it is only what stands within the body of
// one, which would pass for plain text. Letters in UTF-8 are read as that, whatever the page says.
Binary WholePage(const Binary& html);

// A file that is a text in UTF-8 now, without what it said of its character set.
std::string ForgetCharset(std::string file);

}  // namespace station
