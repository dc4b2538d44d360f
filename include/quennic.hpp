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

// Frees with a function of the library.
template <auto Free>
struct FreeWith {
  void operator()(auto* owned) const { Free(owned); }
};
template <class Handle, auto Free>
using Owner = std::unique_ptr<Handle, FreeWith<Free>>;

using ReportOwner = Owner<TSRDocument, TSRDocument_delete>;
using DicomDirOwner = Owner<_DcmDicomDirHnd, DCMDeleteDicomDir>;
using PresentationStateOwner = Owner<_TPresentationStateHnd, TPresentationState_delete>;

// Of objects from ..._new and ..._CopyConstructor; those of a presentation state are its own.
using GraphicObjectOwner = Owner<::DVPSGraphicObject, DVPSGraphicObject_delete>;
using TextObjectOwner = Owner<::DVPSTextObject, DVPSTextObject_delete>;
using CurveOwner = Owner<::DVPSCurve, DVPSCurve_delete>;
using FilterOwner = Owner<::PSFilterObject, PSFilterObject_delete>;

using MemoryOwner = std::unique_ptr<void, FreeWith<std::free>>;  // imported pixels

}  // namespace quennic

#endif
