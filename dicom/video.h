#pragma once

#include "quennic.h"

namespace station {

// Whether an object is best passed on as a video: it is one, or a film that has lost something
// already or is only looked at.
bool GetDefaultTranscodeToVideoWithHeaderDicomFile(_DcmFileFormatHnd* file);

// A film whose frames have not come yet.
bool IsHeaderMultiFrameCine(_DcmFileFormatHnd* file);

}  // namespace station
