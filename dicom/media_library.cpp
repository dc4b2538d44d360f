#include "dicom/media_library.h"

#include "foundation/late_library.h"

namespace station {

void* FindMediaFunction(const char* name) {
  static LateLibrary media("libOstravellin.so");
  return reinterpret_cast<void*>(media.GetFunction<void()>(name));
}

const char* MediaError() {
  return MediaFunction<decltype(DCMGetMediaError)>("DCMGetMediaError")();
}

}  // namespace station
