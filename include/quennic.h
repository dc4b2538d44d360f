/* The DICOM library Quennic: reads, writes, compresses and renders DICOM objects. Every function
 * may be called from C. Texts are UTF-8. No function lets an exception out. One data object is used
 * by one thread at a time; different objects may be used side by side. */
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
