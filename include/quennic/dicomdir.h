/* File-sets: a folder of DICOM files with a DICOMDIR that lists them by patient, study and series.
 */
#ifndef QUENNIC_DICOMDIR_H
#define QUENNIC_DICOMDIR_H

#include "base.h"

typedef struct _DcmDicomDirHnd _DcmDicomDirHnd;

#ifdef __cplusplus
extern "C" {
#endif

/* The records that DCMListDicomDir reports. */
enum QuennicDirectoryRecord {
  QUENNIC_RECORD_IMAGE = 4,
  QUENNIC_RECORD_PATIENT = 10,
  QUENNIC_RECORD_PRIVATE = 12, /* a word-processor report, below its study */
  QUENNIC_RECORD_SERIES = 14,
  QUENNIC_RECORD_STUDY = 15,
  QUENNIC_RECORD_SR_DOCUMENT = 20,
  QUENNIC_RECORD_PRESENTATION = 21,
  QUENNIC_RECORD_WAVEFORM = 22,
  QUENNIC_RECORD_KEY_OBJECT_DOC = 28
};

/* Takes one record. The data object has its attributes and those of the records above it; it is
 * only valid during the call. */
typedef void (*QuennicRecordCallback)(int32_t record_type, _DcmFileFormatHnd* record, void* user);

/* Opens the DICOMDIR of a folder, or begins one with this File-set ID (may be null) where there is
 * none. Null when the one that is there cannot be read: writing would lose it. */
QUENNIC_API _DcmDicomDirHnd* DCMNewDicomDir(const char* folder, const char* file_set_id);

/* Frees the handle; what was not written is lost. Null is nothing to free. */
QUENNIC_API void DCMDeleteDicomDir(_DcmDicomDirHnd* directory);

/* At most 16 of A-Z, 0-9, space and underscore. */
QUENNIC_API bool DCMIsValidFileset(const char* file_set_id);

/* Adds the records of a DICOM file. `path_in_file_set` may be the whole path: drive and server are
 * left out, letters become capitals, and of other characters only digits and underscores stay. The
 * file must lie there under that name when the file-set is read. What had the name before is listed
 * no more, and neither is the same instance under another name. */
QUENNIC_API bool DCMAddDicomDir(_DcmDicomDirHnd* directory, const char* file_path,
                                const char* path_in_file_set);

/* Replaces the DICOMDIR file, or leaves it when writing fails. */
QUENNIC_API bool DCMWriteDicomDir(_DcmDicomDirHnd* directory);

/* Reports patients, studies, series and instances in the order in which they are stored, and each
 * file under the name that it has in the folder: Linux shows those of many discs in small letters.
 */
QUENNIC_API bool DCMListDicomDir(_DcmDicomDirHnd* directory, QuennicRecordCallback callback,
                                 void* user);

/* Whether an object is fit for a file-set: of a kind that can be listed and with the attributes
 * that its records need. The second function asks it of a file, whose meta header must name the
 * kind. */
QUENNIC_API bool DCMIsValidImage(_DcmFileFormatHnd* object);
QUENNIC_API bool DCMIsValidPart10Image(_DcmFileFormatHnd* object);

#ifdef __cplusplus
}
#endif

#endif
