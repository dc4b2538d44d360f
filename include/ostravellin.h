/* libOstravellin.so: videos in DICOM files, and files of other kinds that become DICOM objects. The
 * station loads it when it needs it, because the codecs behind it take longer to load than the rest
 * of the station.
 *
 * Every function returns false when it can't do what it is asked for. */
#pragma once

#include <stdbool.h>
#include <stdint.h>

#include "quennic/base.h"

#ifdef __cplusplus
extern "C" {
#endif

#define OSTRAVELLIN_API __attribute__((visibility("default")))

/* Room for the path of a file that a function leaves, which the caller deletes; empty when there is
 * none. */
#define OSTRAVELLIN_PATH 260

/* Decodes a frame, from 0, of the video that an object holds, as DCMReadImagePixels does of other
 * images: rows and columns as the object has them, blue, green and red bytes. Frames that follow
 * each other come quickly, also from another object of the same file. */
OSTRAVELLIN_API bool DCMReadVideoFrame(_DcmFileFormatHnd* object, int32_t frame, void* buffer);

/* Writes the video in a DICOM file into a file of its own, which may exist. */
OSTRAVELLIN_API bool DCMExtractMediaFile(const char* file_name, const char* media_file);

/* Gives an object the pixels of a video or a picture file, and describes them in it and in the
 * outputs. A video becomes H.264 in an MP4 file; a picture with pages becomes as many frames, as
 * they are. `frame_time` is in ms, 0 for pictures; `length` counts the bytes of the pixels. */
OSTRAVELLIN_API bool DCMImportMediaFile(const char* file_name, _DcmFileFormatHnd* object,
                                        const char** photometric, uint16_t* samples, uint16_t* rows,
                                        uint16_t* columns, uint16_t* bits_allocated,
                                        uint16_t* bits_stored, uint16_t* high_bit, int32_t* frames,
                                        double* frame_time, int64_t* length, char* work_file);

/* Make a new object, which the caller owns, with the same frames as an H.264 video: the first of a
 * video in an older format, the second of a film of single images. Both leave alone what is best
 * kept as it is: H.264, and images that a video can't hold whole, such as those of more than 8
 * bits. */
OSTRAVELLIN_API bool DCMTranscodeDicomMediaToH264Profile(_DcmFileFormatHnd* object,
                                                         _DcmFileFormatHnd** video,
                                                         char* work_file);
OSTRAVELLIN_API bool DCMTranscodeJpegOrJpeg2000LossyToMedia(_DcmFileFormatHnd* object,
                                                            _DcmFileFormatHnd** video,
                                                            char* work_file);

/* Why the last of these functions that this thread has called gave false. */
OSTRAVELLIN_API const char* DCMGetMediaError(void);

#ifdef __cplusplus
}
#endif
