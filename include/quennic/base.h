/* What every family of functions uses: handles, the tables of numbers, how the library is set up.
 */
#ifndef QUENNIC_BASE_H
#define QUENNIC_BASE_H

#include <stdbool.h>
#include <stdint.h>

#ifdef QUENNIC_BUILD
#define QUENNIC_API __attribute__((visibility("default")))
#else
#define QUENNIC_API
#endif

/* A data object: a meta header and a dataset. The caller owns what a function hands out as a new
 * one, and frees it with DCMDeleteDDO. No function frees or keeps a handle that it is given. */
typedef struct _DcmFileFormatHnd _DcmFileFormatHnd;

/* DcmItem: the dataset, the meta header or a sequence item of a data object. Borrowed: it lives as
 * long as the data object, unless the element that holds it is removed or replaced.
 * DcmPixelSequence: the frames of an encapsulated image, likewise borrowed. */
#ifdef __cplusplus
class DcmItem;
class DcmPixelSequence;
extern "C" {
#else
typedef struct DcmItem DcmItem;
typedef struct DcmPixelSequence DcmPixelSequence;
#endif

/* Transfer syntaxes as they are numbered here, whatever DCMTK calls them. */
enum QuennicTransferSyntax {
  QUENNIC_SYNTAX_UNKNOWN = -1,
  QUENNIC_SYNTAX_IMPLICIT = 0,
  QUENNIC_SYNTAX_BIG_ENDIAN_IMPLICIT = 1, /* internal */
  QUENNIC_SYNTAX_EXPLICIT = 2,
  QUENNIC_SYNTAX_BIG_ENDIAN = 3,
  QUENNIC_SYNTAX_JPEG_BASELINE = 4,
  QUENNIC_SYNTAX_JPEG_EXTENDED = 5, /* 6 to 10 and 12 to 20: JPEG processes without a decoder */
  QUENNIC_SYNTAX_JPEG_LOSSLESS = 11,
  QUENNIC_SYNTAX_JPEG_LOSSLESS_FIRST_ORDER = 21,
  QUENNIC_SYNTAX_RLE = 22,
  QUENNIC_SYNTAX_JPEG_LS_LOSSLESS = 23,
  QUENNIC_SYNTAX_JPEG_LS = 24,
  QUENNIC_SYNTAX_DEFLATED = 25,
  QUENNIC_SYNTAX_JPEG_2000_LOSSLESS = 26,
  QUENNIC_SYNTAX_JPEG_2000 = 27,
  QUENNIC_SYNTAX_MPEG2_MAIN_LEVEL = 28, /* 28 to 34: video */
  QUENNIC_SYNTAX_MPEG2_HIGH_LEVEL = 29,
  QUENNIC_SYNTAX_MPEG4_LEVEL_4_1 = 30,
  QUENNIC_SYNTAX_MPEG4_LEVEL_4_1_BD = 31,
  QUENNIC_SYNTAX_MPEG4_LEVEL_4_2_2D = 32,
  QUENNIC_SYNTAX_MPEG4_LEVEL_4_2_3D = 33,
  QUENNIC_SYNTAX_MPEG4_STEREO = 34,
  QUENNIC_SYNTAX_JPEG_2000_PART_2_LOSSLESS = 35,
  QUENNIC_SYNTAX_JPEG_2000_PART_2 = 36,
  QUENNIC_SYNTAX_JPIP = 37,
  QUENNIC_SYNTAX_JPIP_DEFLATED = 38,

  /* Newer ones, which the library writes only as it has read them. */
  QUENNIC_SYNTAX_HEVC_MAIN = 100, /* 100 to 108: video */
  QUENNIC_SYNTAX_HEVC_MAIN_10 = 101,
  QUENNIC_SYNTAX_MPEG2_MAIN_LEVEL_FRAGMENTS = 102, /* 102 to 108: 28 to 34 in many fragments */
  QUENNIC_SYNTAX_MPEG2_HIGH_LEVEL_FRAGMENTS = 103,
  QUENNIC_SYNTAX_MPEG4_LEVEL_4_1_FRAGMENTS = 104,
  QUENNIC_SYNTAX_MPEG4_LEVEL_4_1_BD_FRAGMENTS = 105,
  QUENNIC_SYNTAX_MPEG4_LEVEL_4_2_2D_FRAGMENTS = 106,
  QUENNIC_SYNTAX_MPEG4_LEVEL_4_2_3D_FRAGMENTS = 107,
  QUENNIC_SYNTAX_MPEG4_STEREO_FRAGMENTS = 108,
  QUENNIC_SYNTAX_JPEG_XL_LOSSLESS = 109, /* 109 to 111: without a decoder */
  QUENNIC_SYNTAX_JPEG_XL_OF_JPEG = 110,
  QUENNIC_SYNTAX_JPEG_XL = 111,
  QUENNIC_SYNTAX_HTJ2K_LOSSLESS = 112, /* high-throughput JPEG 2000 */
  QUENNIC_SYNTAX_HTJ2K_LOSSLESS_RPCL = 113,
  QUENNIC_SYNTAX_HTJ2K = 114,
  QUENNIC_SYNTAX_NATIVE_FRAMES = 115, /* encapsulated, but not compressed */
  QUENNIC_SYNTAX_DEFLATED_FRAMES = 116,
  QUENNIC_SYNTAX_IMPLICIT_BIG_ENDIAN_PIXELS = 117, /* of one maker's old files */
  QUENNIC_SYNTAX_OTHER = 127                       /* any other: its frames can be kept, not read */
};

/* Value representations, as DCMGetDICOMTagVR tells them. */
enum QuennicVR {
  QUENNIC_VR_AE,
  QUENNIC_VR_AS,
  QUENNIC_VR_AT,
  QUENNIC_VR_CS,
  QUENNIC_VR_DA,
  QUENNIC_VR_DS,
  QUENNIC_VR_DT,
  QUENNIC_VR_FL,
  QUENNIC_VR_FD,
  QUENNIC_VR_IS,
  QUENNIC_VR_LO,
  QUENNIC_VR_LT,
  QUENNIC_VR_OB,
  QUENNIC_VR_OD,
  QUENNIC_VR_OF,
  QUENNIC_VR_OW,
  QUENNIC_VR_PN,
  QUENNIC_VR_SH,
  QUENNIC_VR_SL,
  QUENNIC_VR_SQ,
  QUENNIC_VR_SS,
  QUENNIC_VR_ST,
  QUENNIC_VR_TM,
  QUENNIC_VR_UC,
  QUENNIC_VR_UI,
  QUENNIC_VR_UL,
  QUENNIC_VR_UR,
  QUENNIC_VR_US,
  QUENNIC_VR_UT,
  QUENNIC_VR_OB_OR_OW,      /* by context; 30 is the same of pixel data */
  QUENNIC_VR_US_OR_SS = 31, /* by context; up to 43 follow kinds that only DCMTK knows */
  QUENNIC_VR_UN = 44
};

/* Takes one message of the library: `length` bytes, valid only during the call, that begin with the
 * level ("WARN: "). Called on the thread that raised the message, one message at a time: it must
 * return quickly and call nothing of this library. */
typedef void (*QuennicLogCallback)(const char* text, uint32_t length);

/* Sets up logging; to be called once, before other threads use the library. Messages of `level`
 * ("trace", "debug", "info", "warn", "error" or "fatal"; anything else counts as "error") and above
 * go to the callback and nowhere else. With `verify_on_set`, texts that are written later are cut
 * to the length that their value representation allows. The last argument has no effect. Without
 * this call DCMTK's own logging stays in force. */
QUENNIC_API void DCMInitialize(QuennicLogCallback callback, const char* level, bool verify_on_set,
                               bool reserved);

/* Sets up logging from a configuration file of DCMTK, for test programs. `level` has no effect. */
QUENNIC_API void DCMSetupUnitTestDICOMLog(const char* configuration_path, const char* level);

/* These four have no effect. */
QUENNIC_API void DCMFinalize(void);
QUENNIC_API void DCMInitMemLeakCheck(void);
QUENNIC_API void DCMThreadConnectionFinalize(void);
QUENNIC_API void TolvaneAssert(void);

#ifdef __cplusplus
}
#endif

#endif
