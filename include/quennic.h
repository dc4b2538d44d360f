/* The DICOM library Quennic: reads, writes, compresses and renders DICOM objects. Every function
 * may be called from C. Texts are UTF-8. No function lets an exception out. One data object is used
 * by one thread at a time; different objects may be used side by side.
 *
 *   _DcmFileFormatHnd* image = DCMReadDDO("ct.dcm", -1);
 *   DcmItem* dataset = DCMGetDICOMDataset(image);
 *   printf("%s\n", DCMGetDICOMTagStr(dataset, 0x0010, 0x0010));  // the patient's name
 *   DCMSetDICOMTagStr(dataset, 0x0008, 0x0050, "A4711");
 *   if (!DCMCompressDDO(image, QUENNIC_SYNTAX_JPEG_2000_LOSSLESS, 0, 0, false, false) ||
 *       !DCMSaveDDO(image, "compressed.dcm"))
 *     fprintf(stderr, "the log says why\n");
 *   DCMDeleteDDO(&image);
 *
 * A program builds against an installed station with `cc program.c $(pkg-config --cflags --libs
 * quennic)`, where PKG_CONFIG_PATH names its lib/pkgconfig. */
#ifndef QUENNIC_H
#define QUENNIC_H

#include "quennic/base.h"
#include "quennic/codecs.h"
#include "quennic/dicomdir.h"
#include "quennic/modules.h"
#include "quennic/objects.h"
#include "quennic/pixels.h"
#include "quennic/presentation_layers.h"
#include "quennic/presentation_objects.h"
#include "quennic/presentation_prints.h"
#include "quennic/presentation_states.h"
#include "quennic/report_content.h"
#include "quennic/reports.h"
#include "quennic/tags.h"

#endif
