/* Structured reports. A report handle holds a document apart from the data object that it was read
 * from: its header and state, the tree of its content items and four lists of other instances. What
 * is changed there reaches a data object when the document is written into it.
 *
 * Texts are UTF-8 whatever character set the data object declares. A `char*` without const is the
 * caller's buffer of at least 256 bytes; a longer text is cut. */
#ifndef QUENNIC_REPORTS_H
#define QUENNIC_REPORTS_H

#include "base.h"

/* A report is the caller's. Its content tree, the item under the cursor of the tree and its lists
 * of instances live and die with it. */
typedef struct TSRDocument TSRDocument;
typedef struct TSRDocumentTree TSRDocumentTree;
typedef struct TZRContentItem TZRContentItem;
typedef struct TSRSOPInstanceReferenceList TSRSOPInstanceReferenceList;

#ifdef __cplusplus
extern "C" {
#endif

enum QuennicReportType {
  QUENNIC_REPORT_OTHER = 0,
  QUENNIC_REPORT_BASIC_TEXT = 1,
  QUENNIC_REPORT_ENHANCED = 2,
  QUENNIC_REPORT_COMPREHENSIVE = 3,
  QUENNIC_REPORT_KEY_OBJECTS = 4,
  QUENNIC_REPORT_MAMMOGRAPHY_CAD = 5,
  QUENNIC_REPORT_CHEST_CAD = 6,
  QUENNIC_REPORT_COLON_CAD = 7,
  QUENNIC_REPORT_PROCEDURE_LOG = 8,
  QUENNIC_REPORT_RADIATION_DOSE = 9,
  QUENNIC_REPORT_SPECTACLE_PRESCRIPTION = 10,
  QUENNIC_REPORT_MACULAR_GRID = 11,
  QUENNIC_REPORT_IMPLANTATION_PLAN = 12
};

/* How forgiving a report is read; to be combined. */
enum QuennicReportReading {
  QUENNIC_READ_SIGNATURES = 1,
  QUENNIC_READ_UNKNOWN_RELATIONSHIPS = 2,
  QUENNIC_READ_INVALID_VALUES = 4,
  QUENNIC_READ_ANY_STRUCTURE = 8,
  QUENNIC_READ_INCOMPLETE_ITEMS = 16,
  QUENNIC_READ_ALL_THAT_CAN_BE = 30
};

/* An empty Basic Text SR. It can be written once it has a root item. */
QUENNIC_API TSRDocument* TSRDocument_new(void);

/* Reads the report of a data object, as forgivingly as possible. When that fails the result is null
 * with `stop_on_invalid`, else a report with what could be read. */
QUENNIC_API TSRDocument* TSRDocument_open(_DcmFileFormatHnd* object, bool stop_on_invalid);

/* Both free a report; null is nothing to free. */
QUENNIC_API void TSRDocument_delete(TSRDocument* report);
QUENNIC_API void TSRDocument_close(TSRDocument* report);

/* Replaces all that the report holds by what the data object holds. `reading` combines values of
 * QuennicReportReading. Without `stop_on_invalid` a report of a missing or unknown kind is read as
 * far as possible. */
QUENNIC_API bool TSRDocument_read(TSRDocument* report, _DcmFileFormatHnd* object, uint32_t reading,
                                  bool stop_on_invalid);

/* Writes the report into a data object. Of patient, study, series and instance the data object
 * keeps what it has; the state of the document, its content and its lists replace those that are
 * there. */
QUENNIC_API bool TSRDocument_write(TSRDocument* report, _DcmFileFormatHnd* object);

/* The same, and then saves the dataset as a file. */
QUENNIC_API bool TSRDocument_save(TSRDocument* report, DcmItem* dataset, const char* path);

/* Writes a new report into the data object: a container with the title "New". The texts replace
 * what the data object has; null leaves it. An unknown type gives a Basic Text SR. */
QUENNIC_API bool TSRDocument_makeNewSR(const char* patient_id, const char* issuer_of_patient_id,
                                       const char* study_instance_uid,
                                       const char* series_instance_uid, _DcmFileFormatHnd* object,
                                       int32_t type);

QUENNIC_API int32_t TSRDocument_getDocumentType(TSRDocument* report);
QUENNIC_API TSRDocumentTree* TSRDocument_getDocumentTree(TSRDocument* report);

/* Completion: "PARTIAL", "COMPLETE" or "". The texts belong to the report. Completing is refused
 * for key objects and for a complete document; setting is never refused, and any other text than
 * the two becomes PARTIAL when the report is written. */
QUENNIC_API const char* TSRDocument_getCompletionFlag(TSRDocument* report);
QUENNIC_API const char* TSRDocument_getCompletionFlagDescription(TSRDocument* report);
QUENNIC_API void TSRDocument_setCompletion(TSRDocument* report, const char* flag,
                                           const char* description);
QUENNIC_API bool TSRDocument_completeDocument(TSRDocument* report, const char* description);

/* Verification: "UNVERIFIED", "VERIFIED" or "". Each call adds an observer to a complete document;
 * name and organisation are needed, an empty time is now. */
QUENNIC_API const char* TSRDocument_getVerificationFlag(TSRDocument* report);
QUENNIC_API bool TSRDocument_verifyDocument(TSRDocument* report, const char* observer_name,
                                            const char* code_value, const char* coding_scheme,
                                            const char* code_meaning, const char* organisation,
                                            const char* date_time);
QUENNIC_API void TSRDocument_removeVerification(TSRDocument* report);
QUENNIC_API uint32_t TSRDocument_getNumberOfVerifyingObservers(TSRDocument* report);

/* Observer `index`, from 1. Each pointer names a buffer. False clears those of time, name and
 * organisation. */
QUENNIC_API bool TSRDocument_getVerifyingObserver(TSRDocument* report, uint32_t index,
                                                  char** date_time, char** observer_name,
                                                  char** code_value, char** coding_scheme,
                                                  char** code_meaning, char** organisation);

/* A complete document may be marked as final until it is verified or revised. */
QUENNIC_API bool TSRDocument_finalizeDocument(TSRDocument* report);
QUENNIC_API bool TSRDocument_isFinalized(TSRDocument* report);

/* Make the report a new instance, partial and not verified, that names the one it was as its
 * predecessor: the only one, or the last of all. */
QUENNIC_API bool TSRDocument_createRevisedVersion(TSRDocument* report);
QUENNIC_API bool TSRDocument_createRevisedVersionWithAllPredessors(TSRDocument* report);

/* Predecessor `index`, from 1; empty texts when there is none. Each pointer names a buffer. */
QUENNIC_API uint32_t TSRDocument_getNumberOfPredecessorDocuments(TSRDocument* report);
QUENNIC_API bool TSRDocument_getPredecessorDocument(TSRDocument* report, uint32_t index,
                                                    char** study_instance_uid,
                                                    char** series_instance_uid,
                                                    char** sop_class_uid, char** sop_instance_uid);

QUENNIC_API TSRSOPInstanceReferenceList* TSRDocument_getCurrentRequestedProcedureEvidence(
    TSRDocument* report);
QUENNIC_API TSRSOPInstanceReferenceList* TSRDocument_getPertinentOtherEvidence(TSRDocument* report);
QUENNIC_API TSRSOPInstanceReferenceList* TSRDocument_getIdenticalDocuments(TSRDocument* report);

QUENNIC_API bool TSRDocument_setContentDate(TSRDocument* report, const char* date);
QUENNIC_API bool TSRDocument_setContentTime(TSRDocument* report, const char* time);

/* Write the report as an HTML page or as XML. The header of the report is first brought in step
 * with the data object. The page links to the style sheet, enlarges texts with a `zoom` above 1,
 * shows `header_block` (HTML, may be null) in a division "headerdiv" and `report_header` (HTML)
 * above the content, and closes a verified report with the signature (text), or with its last
 * observer when there is none. Without `with_headings` texts appear without their concept names. */
QUENNIC_API bool TSRDocument_renderHTML(TSRDocument* report, _DcmFileFormatHnd* object,
                                        const char* path, const char* style_sheet, double zoom,
                                        const char* header_block, const char* report_header,
                                        const char* signature);
QUENNIC_API bool TSRDocument_renderHTMLWithHeading(TSRDocument* report, _DcmFileFormatHnd* object,
                                                   const char* path, const char* style_sheet,
                                                   double zoom, const char* header_block,
                                                   const char* report_header, const char* signature,
                                                   bool with_headings);
QUENNIC_API bool TSRDocument_writeXML(TSRDocument* report, _DcmFileFormatHnd* object,
                                      const char* path);

#ifdef __cplusplus
}
#endif

#endif
