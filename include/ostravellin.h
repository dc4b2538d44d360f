/* libOstravellin.so: videos in DICOM files. The station loads it when it needs a frame of one,
 * because the decoders behind it take longer to load than the rest of the station. */
#pragma once

#include <stdbool.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Writes a frame, from 0, of the video in a DICOM file into `buffer`: a whole JPEG file, or PNG for
 * `mime_type` "image/png", scaled to the size. `size` holds that of the buffer, then that of the
 * picture. Quality goes from 1 to 100; only 3 bytes a pixel are known. */
__attribute__((visibility("default"))) bool DCMTranscodeGetFrame(
    const char* file_name, int32_t frame_number, int32_t height, int32_t width,
    int32_t bytes_per_pixel, int32_t quality, const char* mime_type, void* buffer, int32_t* size);

#ifdef __cplusplus
}
#endif
