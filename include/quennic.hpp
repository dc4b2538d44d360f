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

struct DeleteReport {
  void operator()(TSRDocument* report) const { TSRDocument_delete(report); }
};
using ReportOwner = std::unique_ptr<TSRDocument, DeleteReport>;

struct DeletePresentationState {
  void operator()(_TPresentationStateHnd* state) const { TPresentationState_delete(state); }
};
using PresentationStateOwner = std::unique_ptr<_TPresentationStateHnd, DeletePresentationState>;

struct DeleteDicomDir {
  void operator()(_DcmDicomDirHnd* directory) const { DCMDeleteDicomDir(directory); }
};
using DicomDirOwner = std::unique_ptr<_DcmDicomDirHnd, DeleteDicomDir>;

// Imported pixels.
struct FreeMemory {
  void operator()(void* memory) const { std::free(memory); }
};
using MemoryOwner = std::unique_ptr<void, FreeMemory>;

}  // namespace quennic

#endif
