/* Data objects as a whole: created, read, written, copied, merged, converted. */
#ifndef QUENNIC_OBJECTS_H
#define QUENNIC_OBJECTS_H

#include "base.h"

#ifdef __cplusplus
extern "C" {
#endif

/* A new, empty data object, or a dataset without a meta header. */
QUENNIC_API _DcmFileFormatHnd* DCMNewDDO(void);
QUENNIC_API DcmItem* DCMNewDataset(void);

/* Frees the object and clears the handle; false when the handle is null already. */
QUENNIC_API bool DCMDeleteDDO(_DcmFileFormatHnd** object);
QUENNIC_API bool DCMDeleteDataset(DcmItem** dataset);

/* Reads a file. Null when it can't be read, and errno says why, or when it is no DICOM file, and
 * errno is 0. A file that ends too early after a valid start gives what lies before its end. Long
 * values, pixel data above all, stay in the file until they are asked for, whatever `max_length`
 * says; they remain readable after the file was replaced or deleted. */
QUENNIC_API _DcmFileFormatHnd* DCMReadDDO(const char* path, int32_t max_length);

/* `read_mode`: 0 finds out whether there is a meta header, 1 reads a bare dataset, 2 insists on a
 * meta header. */
QUENNIC_API _DcmFileFormatHnd* DCMReadDDOEx(const char* path, int32_t max_length,
                                            int32_t read_mode);

/* Whether the file or the memory that the object was read from ended before the object did. */
QUENNIC_API bool DCMIsTruncated(_DcmFileFormatHnd* object);

/* Writes the object in its transfer syntax (Explicit VR Little Endian when it has none) and creates
 * missing folders. An existing file is replaced at once, or not at all when writing fails: errno
 * says why where the file can't be written, or the one that the object was read from can't be read.
 */
QUENNIC_API bool DCMSaveDDO(_DcmFileFormatHnd* object, const char* path);

/* A copy of the dataset in a new data object; its meta header is made when it is written. */
QUENNIC_API _DcmFileFormatHnd* DCMCopyFileFormat(_DcmFileFormatHnd* object);

/* Reads an object from memory, which is free to go afterwards. What is no DICOM object, or ends too
 * early, gives what could be read of it, possibly nothing. Null only without any bytes. */
QUENNIC_API _DcmFileFormatHnd* DCMGetBuffer(const void* buffer, uint64_t length);

/* Writes the object as a DICOM file into memory. The first function tells how many bytes to
 * allocate, the second writes them and returns how many it wrote; 0 when the object cannot be
 * written. A buffer that is too small gets the first bytes. */
QUENNIC_API uint64_t DCMPutBufferPrepare(_DcmFileFormatHnd* object);
QUENNIC_API uint64_t DCMPutBuffer(_DcmFileFormatHnd* object, void* buffer, uint64_t length);

/* Writes the elements, long values shortened, as text. */
QUENNIC_API bool DCMDumpDDO(const char* path, const char* text_path);
QUENNIC_API bool DCMDumpDDOMem(_DcmFileFormatHnd* object, const char* text_path);

/* The transfer syntax of the object; QUENNIC_SYNTAX_BIG_ENDIAN_IMPLICIT for null. */
QUENNIC_API int32_t DCMGetDICOMXferEnum(_DcmFileFormatHnd* object);

/* Declares in which transfer syntax the object is held and written, without touching its pixels;
 * false for a number that is none. DCMCompressDDO changes pixels and declaration together. */
QUENNIC_API bool DCMSetDICOMXferEnum(_DcmFileFormatHnd* object, int32_t syntax);

/* The number of a transfer syntax, given its UID; -1 for one that is not known. */
QUENNIC_API int32_t DCMXlateTransferSyntax(const char* uid);

typedef struct QuennicSyntaxTraits {
  const char* uid; /* empty for QUENNIC_SYNTAX_BIG_ENDIAN_IMPLICIT */
  bool is_compressed;
  bool is_lossy; /* images in this syntax may have lost something; all video has */
  bool is_video; /* one stream for all frames */
} QuennicSyntaxTraits;

/* False for a number that is not in the table. */
QUENNIC_API bool DCMDescribeTransferSyntax(int32_t number, QuennicSyntaxTraits* traits);

/* Writes a new UID into the caller's buffer of at least 65 bytes and returns the buffer. */
QUENNIC_API char* DCMGenerateSOPUID(char* uid);
QUENNIC_API char* DCMGenerateStudyUID(char* uid);
QUENNIC_API char* DCMGenerateSeriesUID(char* uid);

/* Merging replaces the target's attributes by those of the source, except for what identifies the
 * object itself: SOP Class UID, SOP Instance UID, Acquisition Number and Instance Number. A null
 * handle, an empty path and a source file that does not exist are nothing to do, and give true. */
QUENNIC_API bool DCMMergeDatasetToDataset(_DcmFileFormatHnd* source, _DcmFileFormatHnd* target);
QUENNIC_API bool DCMMergeFileToDataset(const char* source_path, _DcmFileFormatHnd* target);
QUENNIC_API bool DCMMergeDatasetToFile(_DcmFileFormatHnd* source, const char* target_path);

/* Convert all texts of the dataset, and its Specific Character Set with them: to UTF-8, to the
 * set that it declares (UTF-8 where that lacks a letter), or to the one named ("" for ISO_IR 100),
 * with "-" for a dash and the like where that lacks a sign. False leaves the object as it was; a
 * null handle gives true. */
QUENNIC_API bool DCMConvertToUTF8CharacterSet(_DcmFileFormatHnd* object);
QUENNIC_API bool DCMConvertToOriginalCharacterSet(_DcmFileFormatHnd* object);
QUENNIC_API bool DCMConvertToCharacterSet(_DcmFileFormatHnd* object, const char* character_set);

/* Creates the folders of a file's path; a path that ends in a separator is all folders. */
QUENNIC_API void DCMMakeDirectories(const char* path);

#ifdef __cplusplus
}
#endif

#endif
