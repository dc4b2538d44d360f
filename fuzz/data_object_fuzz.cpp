// Reads any bytes as a DICOM object and asks it for all that a viewer would.

#include <algorithm>
#include <vector>

#include "quennic.hpp"

namespace {

// 16 MiB, the limit for both buffers here, so that a size claimed by the input can't use up the
// memory.
constexpr std::uint32_t kLongestFrame = 1 << 24;

void read_frames(_DcmFileFormatHnd* object) {
  std::uint16_t number;
  double window;
  const char* text;
  std::uint32_t length = 0, compressed;
  // Only `length` is used later, so the other results may overwrite each other in shared
  // variables.
  if (!DCMGetImagePixel(object, &number, &text, &number, &number, &number, &number, &number,
                        &number, &number, &window, &window, &window, &window, &text, &length,
                        &compressed, &text) ||
      length > kLongestFrame)
    return;
  std::vector<char> pixels(length);
  // Asks for both frames whatever number the object states. The call isn't told the size of the
  // buffer, which rests on `length` alone.
  for (std::uint32_t frame : {1, 2}) DCMReadImagePixels(object, frame, pixels.data());
}

}  // namespace

// An over-long record type in a DICOMDIR makes DCMTK throw, and lose what it was reading.
extern "C" const char* __lsan_default_suppressions() {
  // LeakSanitizer leaves out leaks with this library in their call stack and still reports others.
  return "leak:libdcmdata";
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const quennic::ObjectOwner object(DCMGetBuffer(data, size));
  if (!object) return 0;
  DcmItem* dataset = DCMGetDICOMDataset(object.get());
  const char *patient, *study, *text;
  DCMGetPatient(object.get(), &patient, &text, &text, &text, &text, &text, &text, &text, &text,
                &text, &text);
  DCMGetMPPSStudy(object.get(), &study, &text, &text);
  DCMGetDICOMTagStrNested(dataset, 0x0008, 0x0104);
  std::uint16_t entries, bits;
  std::int16_t first;
  const std::uint16_t* table;
  DCMGetVOILUTSequence(object.get(), &entries, &first, &bits, &table);
  read_frames(object.get());

  const quennic::ObjectOwner copy(DCMCopyFileFormat(object.get()));
  // Merges an object with its own copy, so the two hold the same elements.
  DCMMergeDatasetToDataset(object.get(), copy.get());
  DCMConvertToUTF8CharacterSet(copy.get());
  // May be shorter than the object needs; DCMPutBuffer is told the real size and has to cope.
  std::vector<char> buffer(std::min<std::uint64_t>(DCMPutBufferPrepare(copy.get()), kLongestFrame));
  DCMPutBuffer(copy.get(), buffer.data(), buffer.size());
  return 0;
}
