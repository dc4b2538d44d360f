/* Single attributes of an item. A tag is given as group and element. A null item gives the empty
 * result and changes nothing. Texts are UTF-8. */
#ifndef QUENNIC_TAGS_H
#define QUENNIC_TAGS_H

#include "base.h"

#ifdef __cplusplus
extern "C" {
#endif

/* The two items of a data object. */
QUENNIC_API DcmItem* DCMGetDICOMDataset(_DcmFileFormatHnd* object);
QUENNIC_API DcmItem* DCMGetMetaInfo(_DcmFileFormatHnd* object);

/* The value representation (enum QuennicVR) that the dictionary gives a tag. */
QUENNIC_API int32_t DCMGetDICOMTagVR(uint16_t group, uint16_t element);

/* Whether the item holds the element, be it empty. */
QUENNIC_API bool DCMTagItemPresent(DcmItem* item, uint16_t group, uint16_t element);

/* The value as text, never null. Of a person name in another character set than UTF-8 the text is
 * the ideographic group where it has one. The text belongs to the library: it stays until the
 * element changes or is asked for again. `Nested` also looks into the items of sequences. */
QUENNIC_API const char* DCMGetDICOMTagStr(DcmItem* item, uint16_t group, uint16_t element);
QUENNIC_API const char* DCMGetDICOMTagStrNested(DcmItem* item, uint16_t group, uint16_t element);
QUENNIC_API const char* DCMGetMetaInfoTagStr(DcmItem* item, uint16_t group, uint16_t element);

/* The first value as a number; 0 when there is none. */
QUENNIC_API double DCMGetDICOMTagFloat64(DcmItem* item, uint16_t group, uint16_t element);
QUENNIC_API uint16_t DCMGetDICOMTagUint16(DcmItem* item, uint16_t group, uint16_t element);
QUENNIC_API int16_t DCMGetDICOMTagSint16(DcmItem* item, uint16_t group, uint16_t element);
QUENNIC_API uint32_t DCMGetDICOMTagUint32(DcmItem* item, uint16_t group, uint16_t element);

/* The same, telling a value from none: false clears `value`. Texts and arrays are the element's
 * own, as they are stored; bytes and words come as hexadecimal numbers. They stay until the element
 * changes. */
QUENNIC_API bool DCMReadTagStr(DcmItem* item, uint16_t group, uint16_t element, const char** value);
QUENNIC_API bool DCMReadMetaInfoTagStr(DcmItem* item, uint16_t group, uint16_t element,
                                       const char** value);
QUENNIC_API bool DCMReadTagUint16(DcmItem* item, uint16_t group, uint16_t element, uint16_t* value);
QUENNIC_API bool DCMReadTagSint16(DcmItem* item, uint16_t group, uint16_t element, int16_t* value);
QUENNIC_API bool DCMReadTagUint32(DcmItem* item, uint16_t group, uint16_t element, uint32_t* value);
QUENNIC_API bool DCMReadTagSint32(DcmItem* item, uint16_t group, uint16_t element, int32_t* value);
QUENNIC_API bool DCMReadTagFloat64(DcmItem* item, uint16_t group, uint16_t element, double* value);
QUENNIC_API bool DCMReadTagUint16Array(DcmItem* item, uint16_t group, uint16_t element,
                                       const uint16_t** value);

/* The bytes of an element, which may be written through the pointer, and their number; null when
 * there are none. */
QUENNIC_API uint8_t* DCMGetUint8Pixel(uint16_t group, uint16_t element, uint32_t* length,
                                      DcmItem* item);
QUENNIC_API void DCMAddUint8Pixel(const uint8_t* bytes, uint32_t length, uint16_t group,
                                  uint16_t element, DcmItem* item);

/* Write an element in place of the old one; false only for a null item, and in a dataset for what
 * belongs into the meta header. An empty text, and a value that the element cannot hold, leave an
 * empty element. */
QUENNIC_API bool DCMSetDICOMTagStr(DcmItem* item, uint16_t group, uint16_t element,
                                   const char* text);
QUENNIC_API bool DCMSetMetaInfoTagStr(DcmItem* item, uint16_t group, uint16_t element,
                                      const char* text);
QUENNIC_API bool DCMSetDicomHeaderTagStr(_DcmFileFormatHnd* object, uint16_t group,
                                         uint16_t element, const char* text);
QUENNIC_API bool DCMSetDICOMTagFloat64(DcmItem* item, uint16_t group, uint16_t element,
                                       double value);
QUENNIC_API bool DCMSetDICOMTagUint16(DcmItem* item, uint16_t group, uint16_t element,
                                      uint16_t value);
QUENNIC_API bool DCMSetDICOMTagSint16(DcmItem* item, uint16_t group, uint16_t element,
                                      int16_t value);
QUENNIC_API bool DCMSetDICOMTagUint32(DcmItem* item, uint16_t group, uint16_t element,
                                      uint32_t value);
QUENNIC_API bool DCMSetDICOMTagSint32(DcmItem* item, uint16_t group, uint16_t element,
                                      int32_t value);
QUENNIC_API bool DCMSetDICOMTagUint16Array(DcmItem* item, uint16_t group, uint16_t element,
                                           const uint16_t* values, uint32_t count);

/* Removes an element, a sequence with all its items. */
QUENNIC_API bool DCMRemoveDICOMTag(DcmItem* item, uint16_t group, uint16_t element);
QUENNIC_API bool DCMClearDICOMTagSQ(DcmItem* item, uint16_t group, uint16_t element);

/* Item `index`, from 0, of a sequence; null when there is none. */
QUENNIC_API DcmItem* DCMGetDICOMTagSQ(DcmItem* item, uint16_t group, uint16_t element,
                                      uint32_t index);

/* The first items of a sequence, at most `capacity`, in one pass; tells how many it wrote. */
QUENNIC_API uint32_t DCMListDICOMTagSQ(DcmItem* item, uint16_t group, uint16_t element,
                                       DcmItem** items, uint32_t capacity);

/* Makes an item a copy of another one. */
QUENNIC_API bool DCMCopyItem(DcmItem* source, DcmItem* target);

/* An item to write into: with `reuse` the first one of the sequence, created where it is missing;
 * else a new one at its end. */
QUENNIC_API DcmItem* DCMNewDICOMTagSQ(DcmItem* item, uint16_t group, uint16_t element, bool reuse);

/* What a SOP Class UID stands for. */
QUENNIC_API bool DCMIsImageUID(const char* sop_class_uid);
QUENNIC_API bool DCMIsDetachedSOPClass(const char* sop_class_uid);
QUENNIC_API bool DCMIsSRSOPClass(const char* sop_class_uid);

/* Whether the object has several frames that follow each other in time. */
QUENNIC_API bool DCMIsCineImage(_DcmFileFormatHnd* object);

#ifdef __cplusplus
}
#endif

#endif
