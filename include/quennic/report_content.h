/* The content of a structured report: the tree of its items and the lists of instances. The rules
 * for texts and buffers are those of reports.h. */
#ifndef QUENNIC_REPORT_CONTENT_H
#define QUENNIC_REPORT_CONTENT_H

#include "reports.h"

#ifdef __cplusplus
extern "C" {
#endif

enum QuennicRelationship {
  QUENNIC_RELATIONSHIP_NONE = 0,
  QUENNIC_RELATIONSHIP_UNKNOWN = 1,
  QUENNIC_RELATIONSHIP_ROOT = 2,
  QUENNIC_RELATIONSHIP_CONTAINS = 3,
  QUENNIC_RELATIONSHIP_HAS_OBS_CONTEXT = 4,
  QUENNIC_RELATIONSHIP_HAS_ACQ_CONTEXT = 5,
  QUENNIC_RELATIONSHIP_HAS_CONCEPT_MOD = 6,
  QUENNIC_RELATIONSHIP_HAS_PROPERTIES = 7,
  QUENNIC_RELATIONSHIP_INFERRED_FROM = 8,
  QUENNIC_RELATIONSHIP_SELECTED_FROM = 9
};

enum QuennicContentType {
  QUENNIC_CONTENT_NONE = 0,
  QUENNIC_CONTENT_TEXT = 1,
  QUENNIC_CONTENT_CODE = 2,
  QUENNIC_CONTENT_NUM = 3,
  QUENNIC_CONTENT_DATETIME = 4,
  QUENNIC_CONTENT_DATE = 5,
  QUENNIC_CONTENT_TIME = 6,
  QUENNIC_CONTENT_UIDREF = 7,
  QUENNIC_CONTENT_PNAME = 8,
  QUENNIC_CONTENT_SCOORD = 9,
  QUENNIC_CONTENT_SCOORD3D = 10,
  QUENNIC_CONTENT_TCOORD = 11,
  QUENNIC_CONTENT_COMPOSITE = 12,
  QUENNIC_CONTENT_IMAGE = 13,
  QUENNIC_CONTENT_WAVEFORM = 14,
  QUENNIC_CONTENT_CONTAINER = 15,
  QUENNIC_CONTENT_BY_REFERENCE = 16
};

enum QuennicAddMode { QUENNIC_ADD_AFTER = 0, QUENNIC_ADD_BEFORE = 1, QUENNIC_ADD_BELOW = 2 };

enum QuennicGraphicType {
  QUENNIC_GRAPHIC_NONE = 0,
  QUENNIC_GRAPHIC_POINT = 1,
  QUENNIC_GRAPHIC_MULTIPOINT = 2,
  QUENNIC_GRAPHIC_POLYLINE = 3,
  QUENNIC_GRAPHIC_CIRCLE = 4,
  QUENNIC_GRAPHIC_ELLIPSE = 5
};

/* The tree has a cursor. Every item has an ID, never 0, by which it is found again. Functions that
 * return an ID give 0 when they cannot do what they are asked for; the cursor then stays. */

/* Adds an item of any kind, which becomes the current one. The first becomes the root. */
QUENNIC_API uint64_t TSRDocumentTree_addContentItem(TSRDocumentTree* tree, int32_t relationship,
                                                    int32_t content_type, int32_t add_mode);

/* Adds below the current item, which stays the current one, a reference to another item. An item
 * above it, and what the kind of report does not allow, is refused. */
QUENNIC_API uint64_t TSRDocumentTree_addByReferenceRelationship(TSRDocumentTree* tree,
                                                                int32_t relationship,
                                                                uint64_t target_id);

/* Removes the current item, all below it and what refers to them; gives the one now current. */
QUENNIC_API uint64_t TSRDocumentTree_removeCurrentContentItem(TSRDocumentTree* tree);

QUENNIC_API void TSRDocumentTree_removeSignatures(TSRDocumentTree* tree);
QUENNIC_API void TSRDocumentTree_unmarkAllContentItems(TSRDocumentTree* tree);

/* The search goes on from the current item or begins at the root. When it fails there is no current
 * item, as after the end of TSRDocumentTree_iterate. */
QUENNIC_API uint64_t TSRDocumentTree_goToNode(TSRDocumentTree* tree, uint64_t id, bool from_root);
QUENNIC_API uint64_t TSRDocumentTree_goToRoot(TSRDocumentTree* tree);
QUENNIC_API uint64_t TSRDocumentTree_goToPrevious(TSRDocumentTree* tree);
QUENNIC_API uint64_t TSRDocumentTree_goToNext(TSRDocumentTree* tree);
QUENNIC_API uint64_t TSRDocumentTree_goUp(TSRDocumentTree* tree);
QUENNIC_API uint64_t TSRDocumentTree_goDown(TSRDocumentTree* tree);

/* The next item in the order of reading: children before siblings. */
QUENNIC_API uint64_t TSRDocumentTree_iterate(TSRDocumentTree* tree);

QUENNIC_API uint64_t TSRDocumentTree_getNodeID(TSRDocumentTree* tree);
QUENNIC_API uint32_t TSRDocumentTree_getCurrentLevel(TSRDocumentTree* tree); /* the root has 1 */
QUENNIC_API bool TSRDocumentTree_isValidNode(TSRDocumentTree* tree);
QUENNIC_API bool TSRDocumentTree_isEmpty(TSRDocumentTree* tree);

/* One handle for a whole tree: it stands for the item that was current at the last call. */
QUENNIC_API TZRContentItem* TSRDocumentTree_getCurrentContentItem(TSRDocumentTree* tree);

/* Getters of a value that the item does not have return false and leave the buffers; setters refuse
 * a value that does not suit the item. */
QUENNIC_API int32_t TZRContentItem_getValueType(TZRContentItem* item);
QUENNIC_API int32_t TZRContentItem_getRelationshipType(TZRContentItem* item);

QUENNIC_API bool TZRContentItem_getConceptName(TZRContentItem* item, char* code_value,
                                               char* coding_scheme, char* code_meaning);
QUENNIC_API bool TZRContentItem_setConceptName(TZRContentItem* item, const char* code_value,
                                               const char* coding_scheme, const char* code_meaning);

QUENNIC_API bool TZRContentItem_getObservationDateTime(TZRContentItem* item, char* date_time);
QUENNIC_API bool TZRContentItem_setObservationDateTime(TZRContentItem* item, const char* date_time);

/* TEXT, DATETIME, DATE, TIME, UIDREF, PNAME; an empty text for others. The buffer needs the length
 * and one byte more: this text is never cut. */
QUENNIC_API uint32_t TZRContentItem_getStringLength(TZRContentItem* item);
QUENNIC_API bool TZRContentItem_getStringValue(TZRContentItem* item, char* text);
QUENNIC_API bool TZRContentItem_setStringValue(TZRContentItem* item, const char* text);

/* CODE */
QUENNIC_API bool TZRContentItem_getCodeValue(TZRContentItem* item, char* code_value,
                                             char* coding_scheme, char* code_meaning);
QUENNIC_API bool TZRContentItem_setCodeValue(TZRContentItem* item, const char* code_value,
                                             const char* coding_scheme, const char* code_meaning);

/* NUM */
QUENNIC_API bool TZRContentItem_getNumericValue(TZRContentItem* item, char* number, char* unit_code,
                                                char* unit_scheme, char* unit_meaning);
QUENNIC_API bool TZRContentItem_setNumericValue(TZRContentItem* item, const char* number,
                                                const char* unit_code, const char* unit_scheme,
                                                const char* unit_meaning);

/* COMPOSITE */
QUENNIC_API bool TZRContentItem_getCompositeReferenceValue(TZRContentItem* item,
                                                           char* sop_class_uid,
                                                           char* sop_instance_uid);
QUENNIC_API bool TZRContentItem_setCompositeReferenceValue(TZRContentItem* item,
                                                           const char* sop_class_uid,
                                                           const char* sop_instance_uid);

/* WAVEFORM */
QUENNIC_API bool TZRContentItem_getWaveformReferenceValue(TZRContentItem* item, char* sop_class_uid,
                                                          char* sop_instance_uid);
QUENNIC_API bool TZRContentItem_setWaveformReferenceValue(TZRContentItem* item,
                                                          const char* sop_class_uid,
                                                          const char* sop_instance_uid);

/* IMAGE: an image, perhaps some of its frames, perhaps a presentation state (ps) to show it with.
 * The setters replace the whole value, each frame is kept once; the getters leave the buffers of a
 * presentation state that is not named. `frames` has room for all frame numbers, or is null. */
QUENNIC_API bool TZRContentItem_getImageReferenceValue(TZRContentItem* item, char* sop_class_uid,
                                                       char* sop_instance_uid);
QUENNIC_API bool TZRContentItem_setImageReferenceValue(TZRContentItem* item,
                                                       const char* sop_class_uid,
                                                       const char* sop_instance_uid);
QUENNIC_API bool TZRContentItem_getImagePSReferenceValue(TZRContentItem* item, char* sop_class_uid,
                                                         char* sop_instance_uid,
                                                         char* ps_sop_class_uid,
                                                         char* ps_sop_instance_uid);
QUENNIC_API bool TZRContentItem_setImagePSReferenceValue(TZRContentItem* item,
                                                         const char* sop_class_uid,
                                                         const char* sop_instance_uid,
                                                         const char* ps_sop_class_uid,
                                                         const char* ps_sop_instance_uid);
QUENNIC_API bool TZRContentItem_getImagePSFrameReferenceValue(
    TZRContentItem* item, char* sop_class_uid, char* sop_instance_uid, char* ps_sop_class_uid,
    char* ps_sop_instance_uid, int32_t* frames);
QUENNIC_API bool TZRContentItem_setImagePSFrameReferenceValue(TZRContentItem* item,
                                                              const char* sop_class_uid,
                                                              const char* sop_instance_uid,
                                                              const char* ps_sop_class_uid,
                                                              const char* ps_sop_instance_uid,
                                                              const int32_t* frames, int32_t count);

/* The same value in part: its presentation state, its frames (added to those it has) and their
 * number. */
QUENNIC_API bool TZRContentItem_setPSReferenceValue(TZRContentItem* item,
                                                    const char* ps_sop_class_uid,
                                                    const char* ps_sop_instance_uid);
QUENNIC_API bool TZRContentItem_setFrameReferenceValue(TZRContentItem* item, const int32_t* frames,
                                                       int32_t count);
QUENNIC_API bool TZRContentItem_getFrameReferenceValue(TZRContentItem* item, int32_t* frames);
QUENNIC_API uint32_t TZRContentItem_getNumberOfItems(TZRContentItem* item);

/* SCOORD: column and row of each point. */
QUENNIC_API uint32_t TZRContentItem_getSpatialCoordinateGraphicDataCount(TZRContentItem* item);
QUENNIC_API bool TZRContentItem_getSpatialCoordinateValue(TZRContentItem* item,
                                                          int32_t* graphic_type, float* points);

/* By-reference items: the item that is meant, by its ID and by its position such as "1.2.1". */
QUENNIC_API uint64_t TZRContentItem_getReferencedNodeID(TZRContentItem* item);
QUENNIC_API bool TZRContentItem_getReferencedContentItem(TZRContentItem* item, char* position);

/* Lists of instances, ordered by study and series, with a cursor on one of them. Adding needs all
 * four UIDs and keeps an instance once; the getters leave the buffer when there is no current one.
 */
QUENNIC_API bool TSRSOPInstanceReferenceList_addItem(TSRSOPInstanceReferenceList* list,
                                                     const char* study_instance_uid,
                                                     const char* series_instance_uid,
                                                     const char* sop_class_uid,
                                                     const char* sop_instance_uid);
QUENNIC_API bool TSRSOPInstanceReferenceList_removeItem(TSRSOPInstanceReferenceList* list);
QUENNIC_API bool TSRSOPInstanceReferenceList_empty(TSRSOPInstanceReferenceList* list);
QUENNIC_API bool TSRSOPInstanceReferenceList_gotoFirstItem(TSRSOPInstanceReferenceList* list);
QUENNIC_API bool TSRSOPInstanceReferenceList_gotoNextItem(TSRSOPInstanceReferenceList* list);
QUENNIC_API void TSRSOPInstanceReferenceList_getStudyInstanceUID(TSRSOPInstanceReferenceList* list,
                                                                 char* uid);
QUENNIC_API void TSRSOPInstanceReferenceList_getSeriesInstanceUID(TSRSOPInstanceReferenceList* list,
                                                                  char* uid);
QUENNIC_API void TSRSOPInstanceReferenceList_getSOPClassUID(TSRSOPInstanceReferenceList* list,
                                                            char* uid);
QUENNIC_API void TSRSOPInstanceReferenceList_getSOPInstanceUID(TSRSOPInstanceReferenceList* list,
                                                               char* uid);

#ifdef __cplusplus
}
#endif

#endif
