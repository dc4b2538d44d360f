#pragma once

#include <memory>

#include "platform/pixel_buffer.h"
#include "quennic.h"

namespace station {

class TZRDicomObject;
struct TZRImageAttribute;

// Whether an object is best passed on as a video: it is one, or a film that has lost something
// already or is only looked at.
bool GetDefaultTranscodeToVideoWithHeaderDicomFile(_DcmFileFormatHnd* file);

// A film whose frames have not come yet.
bool IsHeaderMultiFrameCine(_DcmFileFormatHnd* file);

// The object that is to be stored in place of an arriving one: a video, where TranscodeToVideo asks
// for it and one can be made that loses no more than the eye misses; else the object itself.
std::shared_ptr<TZRDicomObject> TranscodeDicomToMedia(std::shared_ptr<TZRDicomObject> object);

// A frame of a video, from 0, as TZRImageAttribute::ReadFrame hands out those of other films. Those
// that follow each other come quickly. Throws EInvalidDICOM.
PixelBuffer ReadVideoFrame(const TZRImageAttribute& video, int frame);

// Makes an object's video a film of single images, for stations that can't show videos. Throws
// EInvalidDICOM and leaves the object alone where one isn't whole or would fill the memory.
void SplitVideo(_DcmFileFormatHnd* object);

}  // namespace station
