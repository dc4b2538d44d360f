#include <string.h>

#include "quennic.h"

/* Writes a text from C and reads it back. */
bool works_from_c(void) {
  _DcmFileFormatHnd* object = DCMNewDDO();
  DcmItem* dataset = DCMGetDICOMDataset(object);
  const char* text;
  bool same;
  DCMSetDICOMTagStr(dataset, 0x0010, 0x0020, "4711");
  same = DCMReadTagStr(dataset, 0x0010, 0x0020, &text) && strcmp(text, "4711") == 0;
  return DCMDeleteDDO(&object) && same && !object;
}
