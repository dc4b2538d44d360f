/* Single JPEG 2000 frames in memory, and movies of multi-frame images. */
#ifndef QUENNIC_CODECS_H
#define QUENNIC_CODECS_H

#include "base.h"

#ifdef __cplusplus
extern "C" {
#endif

/* How many threads work on one JPEG 2000 frame; 0 and less count as 1, which is the default. */
QUENNIC_API void DCMSetNumberJP2ThreadsPerJob(int32_t count);

/* Encodes one native frame: rows without padding, samples side by side in the order red, green,
 * blue or, without `rgb_order`, blue, green, red. `ratio` 1 is lossless. `output_length` holds the
 * size of the output and gets that of the codestream; when it does not fit, the result is false and
 * the length stays. */
QUENNIC_API bool DCMCompressJP2(const void* pixels, uint32_t length, uint16_t samples,
                                uint16_t pixel_representation, uint16_t bits_allocated,
                                uint16_t bits_stored, uint16_t columns, uint16_t rows,
                                int32_t ratio, bool rgb_order, void* output,
                                uint32_t* output_length);

/* Gets a text that says why a frame could not be decoded. */
typedef void (*QuennicMessageCallback)(const char* text);

/* Decodes one frame into at most `output_length` bytes; what does not fit is left out.
 * `color_transformed` tells that the frame held transformed color, which is now in the order
 * asked for; other color keeps the order in which it was encoded. The callback may be null. */
QUENNIC_API bool DCMUncompressJP2(const void* stream, uint32_t length, uint32_t output_length,
                                  uint16_t samples, uint16_t bits_allocated, bool rgb_order,
                                  void* output, bool* color_transformed,
                                  QuennicMessageCallback on_failure);

/* Writes frames 1 to `last_frame` as an uncompressed AVI movie, without those that are missing.
 * Gray goes through `lookup_table`, which has an entry for every stored value read as unsigned (256
 * for 8 bits allocated, 65536 for 16), the gray level in its low byte. `frame_time` is in
 * milliseconds; pixels that are not square are evened out by leaving out columns
 * (`pixel_aspect_ratio` above 1) or rows. The transfer syntax, `columns`, `rows`, `samples` and
 * `bits_stored` are taken from the object, whatever the arguments say. No file is left after a
 * failure. */
QUENNIC_API bool DCMExportAVI(const char* path, _DcmFileFormatHnd* object,
                              const char* transfer_syntax_uid, uint32_t reserved, uint16_t columns,
                              uint16_t rows, uint16_t samples, uint16_t bits_allocated,
                              uint16_t bits_stored, const uint16_t* lookup_table,
                              int32_t last_frame, double frame_time, double pixel_aspect_ratio);

#ifdef __cplusplus
}
#endif

#endif
