#pragma once

#include "dcmtk/config/osconfig.h"
#include "dcmtk/oflog/oflog.h"

namespace quennic::log {

// The loggers of the library, one for each of its parts; used with DCMTK's OFLOG_ macros. The host
// gets a line feed at the end of their messages.
extern OFLogger dicomdir;
extern OFLogger directory_records;
extern OFLogger presentation_states;
extern OFLogger state_checks;  // faults of the presentation states that are read
extern OFLogger objects;
extern OFLogger reading;
extern OFLogger items;
extern OFLogger codecs;
extern OFLogger jpeg2000;
extern OFLogger reports;
extern OFLogger updates;
extern OFLogger writing;

}  // namespace quennic::log
