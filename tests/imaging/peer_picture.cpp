/*
 * Lets DCMTK render one frame of a DICOM file to 8-bit pixels. It registers the decoders once for
 * the process, opens only the wanted frame, picks a window if the image is grayscale, and copies
 * the result out. A status other than normal, or no output, gives nullopt.
 */
#include "tests/imaging/peer_picture.h"

#include "dcmtk/config/osconfig.h"
#include "dcmtk/dcmdata/dcrledrg.h"
#include "dcmtk/dcmimage/diregist.h"
#include "dcmtk/dcmimgle/dcmimage.h"
#include "dcmtk/dcmjpeg/djdecode.h"
#include "dcmtk/dcmjpls/djdecode.h"

std::optional<PeerPicture> DrawWithPeer(const std::string& path, int frame,
                                        std::optional<std::pair<double, double>> window) {
  // The static's initializer runs on the first call only, so later calls don't register the codecs
  // again.
  [[maybe_unused]] static const bool has_decoders = [] {
    DJDecoderRegistration::registerCodecs();
    DJLSDecoderRegistration::registerCodecs();
    DcmRLEDecoderRegistration::registerCodecs();
    return true;
  }();
  DicomImage image(path.c_str(), CIF_UsePartialAccessToPixelData, frame, 1);
  if (image.getStatus() != EIS_Normal) return std::nullopt;
  if (image.isMonochrome()) {
    image.hideAllOverlays();
    if (window) {
      image.setWindow(window->first, window->second);
    } else if (!image.setWindow(0) && !image.setVoiLut(0)) {
      image.setMinMaxWindow();
    }
  }
  PeerPicture picture{static_cast<int>(image.getWidth()),
                      static_cast<int>(image.getHeight()),
                      image.isMonochrome() ? 1 : 3,
                      {}};
  const auto* pixels = static_cast<const std::uint8_t*>(image.getOutputData(8));
  if (!pixels) return std::nullopt;
  // The buffer belongs to the DicomImage and goes with it, hence the copy.
  picture.pixels.assign(pixels,
                        pixels + std::size_t(picture.columns) * picture.rows * picture.channels);
  return picture;
}
