#include "platform/jpeg_encoder.h"

#include <turbojpeg.h>

#include <memory>
#include <stdexcept>
#include <string>

namespace station {

std::vector<std::byte> CompressJpeg(const Bitmap& bitmap, int quality) {
  const std::unique_ptr<void, int (*)(tjhandle)> encoder(tjInitCompress(), tjDestroy);
  std::vector<std::byte> jpeg(tjBufSize(bitmap.Width(), bitmap.Height(), TJSAMP_420));
  auto* bytes = reinterpret_cast<unsigned char*>(jpeg.data());
  unsigned long length = jpeg.size();
  if (!encoder || tjCompress2(encoder.get(), reinterpret_cast<const unsigned char*>(bitmap.Row(0)),
                              bitmap.Width(), 0, bitmap.Height(), TJPF_BGRX, &bytes, &length,
                              TJSAMP_420, quality, TJFLAG_NOREALLOC) != 0) {
    throw std::runtime_error("The picture can't be compressed: " +
                             std::string(tjGetErrorStr2(encoder.get())));
  }
  jpeg.resize(length);
  return jpeg;
}

}  // namespace station
