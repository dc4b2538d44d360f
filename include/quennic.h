/* The DICOM library Quennic: reads, writes, compresses and renders DICOM objects.
 * Every function may be called from C. Texts are UTF-8. No function lets an exception out. */
#ifndef QUENNIC_H
#define QUENNIC_H

#include <stdbool.h>
#include <stdint.h>

#ifdef QUENNIC_BUILD
#define QUENNIC_API __attribute__((visibility("default")))
#else
#define QUENNIC_API
#endif

#endif
