#pragma once

#include <string>

#include "dcmtk/config/osconfig.h"
#include "dcmtk/dcmdata/dctag.h"

namespace quennic {

// What the library calls itself in the files that it writes.
inline constexpr const char* kImplementationClassUID = "1.2.999.424242.1.6.4";
inline constexpr const char* kImplementationVersionName = "TOLVANE 6.04";
inline constexpr const char* kSoftwareVersion = "6.4";

// Implementation class of the first releases: marks lossless JPEG that needs its own decoder.
inline constexpr const char* kLegacyImplementationClassUID = "1.2.999.424242.1.3";

inline constexpr const char* kUIDRoot = "1.2.999.424242";
inline constexpr const char* kStudyUIDPrefix = "1.2.999.424242.1.2";
inline constexpr const char* kSeriesUIDPrefix = "1.2.999.424242.1.3";
inline constexpr const char* kInstanceUIDPrefix = "1.2.999.424242.1.4";

// SOP classes of our own: a file of no other class, a word-processor report.
inline constexpr const char* kGenericFileSOPClassUID = "1.2.999.424242.1.0.1";
inline constexpr const char* kWordReportSOPClassUID = "1.2.999.424242.1.1.2";

// Whom the private attributes of the files that the library writes belong to, where no other text
// stands for them.
inline constexpr const char* kPrivateCreator = "TOLVANE";

std::string generate_uid(const char* prefix = kInstanceUIDPrefix);

// A tag with the value representation that the dictionaries, DCMTK's and ours, give it; EVR_UNKNOWN
// for a tag in neither.
DcmTag known_tag(const DcmTagKey& key);

// The same for writing: a tag in neither gets `otherwise`.
DcmTag known_tag(const DcmTagKey& key, DcmEVR otherwise);

}  // namespace quennic
