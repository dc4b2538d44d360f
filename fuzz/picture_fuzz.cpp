// Picture files of any format.

#include "platform/picture.h"

// Feeds the fuzzer's bytes to DecodePicture; EInvalidPicture is expected, other exceptions stop
// libFuzzer.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  try {
    station::DecodePicture(std::as_bytes(std::span(data, size)));
  } catch (const station::EInvalidPicture&) {
  }
  return 0;
}
