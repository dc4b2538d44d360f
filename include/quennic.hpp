/* Owners of what the DICOM library hands out, for C++. */
#ifndef QUENNIC_HPP
#define QUENNIC_HPP

#include <cstdlib>
#include <memory>

#include "quennic.h"

namespace quennic {

struct DeleteObject {
  void operator()(_DcmFileFormatHnd* object) const { DCMDeleteDDO(&object); }
};
using ObjectOwner = std::unique_ptr<_DcmFileFormatHnd, DeleteObject>;

// Imported pixels.
struct FreeMemory {
  void operator()(void* memory) const { std::free(memory); }
};
using MemoryOwner = std::unique_ptr<void, FreeMemory>;

}  // namespace quennic

#endif
