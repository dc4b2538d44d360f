// Files of many makers: what DCMTK reads is read here, and means the same.

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <random>

#include "dcmtk/config/osconfig.h"
#include "dcmtk/dcmdata/dcrledrg.h"
#include "dcmtk/dcmdata/dctk.h"
#include "dcmtk/dcmimage/diregist.h"
#include "dcmtk/dcmimgle/dcmimage.h"
#include "dcmtk/dcmjpeg/djdecode.h"
#include "dcmtk/dcmjpls/djdecode.h"
#include "tests/dicomlib/images.h"
#include "tests/support/temp_folder.h"

namespace quennic {
namespace {

namespace fs = std::filesystem;

// Lists the regular files below the folder in STATION_SAMPLES, subfolders included. Without that
// variable the tests are skipped.
class Samples : public testing::Test {
 protected:
  // DCMTK can decompress pixels only after its codecs are registered. The registration holds for
  // the whole process, hence once per suite and undone after the last test.
  static void SetUpTestSuite() {
    DJDecoderRegistration::registerCodecs(EDC_guess);
    DJLSDecoderRegistration::registerCodecs();
    DcmRLEDecoderRegistration::registerCodecs();
  }
  static void TearDownTestSuite() {
    DcmRLEDecoderRegistration::cleanup();
    DJLSDecoderRegistration::cleanup();
    DJDecoderRegistration::cleanup();
  }

  void SetUp() override {
    const char* folder = std::getenv("STATION_SAMPLES");
    if (!folder) GTEST_SKIP() << "STATION_SAMPLES names no folder";
    for (const auto& entry : fs::recursive_directory_iterator(folder))
      if (entry.is_regular_file()) files.push_back(entry.path());
    // Directories are listed in no fixed order. Sorting gives the damage test the same files in
    // the same order, so its fixed seed spoils the same bytes on each run.
    std::sort(files.begin(), files.end());
  }

  std::vector<fs::path> files;
};

// Every element that DCMTK finds has the same value here.
void compare_elements(DcmItem& expected, DcmItem* item) {
  // Starting from nullptr yields the first element; after the last one nextInContainer returns
  // null and ends the walk.
  for (DcmObject* object = expected.nextInContainer(nullptr); object;
       object = expected.nextInContainer(object)) {
    const Uint16 group = object->getGTag(), element = object->getETag();
    SCOPED_TRACE(object->getTag().toString().c_str());
    // Presence is required even where the value is not compared further down.
    EXPECT_TRUE(DCMTagItemPresent(item, group, element));
    OFString value;
    if (object->ident() == EVR_SQ) {
      DcmObject* nested = nullptr;
      // Items are matched by position, and the recursion covers sequences at any depth. An empty
      // sequence ends the loop at once.
      for (uint32_t i = 0; (nested = object->nextInContainer(nested)); ++i)
        compare_elements(static_cast<DcmItem&>(*nested), DCMGetDICOMTagSQ(item, group, element, i));
    } else if (object->getVR() != EVR_UN && object->getLength() < 10000 &&
               static_cast<DcmElement*>(object)->getOFStringArray(value, OFFalse).good() &&
               !static_cast<DcmElement*>(object)->containsExtendedCharacters(OFTrue) &&
               !DCMGetDICOMTagSQ(item, group, element, 0)) {
      // Text is compared when DCMTK can give it for a known VR, in under 10000 bytes and without
      // extended characters. An element that opens as a sequence here, though not in DCMTK, has no
      // text to compare and is left out too.
      EXPECT_STREQ(DCMGetDICOMTagStr(item, group, element), value.c_str());
    }
  }
}

// A frame as DCMTK shows it, in the layout of the library; nothing when DCMTK cannot.
Bytes expected_frame(DcmDataset& dataset, uint32_t frame, bool is_monochrome, std::size_t size) {
  if (is_monochrome) {
    // Gray pixels are compared as stored, with no window applied: the dataset is decompressed in
    // place, then size bytes are cut out at frame * size. Frame 2 of 1000 bytes each starts at
    // byte 2000, since frames count from 0 here.
    if (dataset.chooseRepresentation(EXS_LittleEndianExplicit, nullptr).bad()) return {};
    DcmElement* pixels = nullptr;
    Bytes bytes(size);
    if (dataset.findAndGetElement(DCM_PixelData, pixels).bad() ||
        pixels
            ->getPartialValue(bytes.data(), static_cast<Uint32>(frame * size),
                              static_cast<Uint32>(size), nullptr, EBO_LittleEndian)
            .bad())
      return {};
    return bytes;
  }
  // Color goes through DCMTK's renderer, which undoes YCbCr and planar layouts. Just the one frame
  // is loaded.
  DicomImage image(&dataset, dataset.getOriginalXfer(), 0ul, static_cast<unsigned long>(frame),
                   1ul);
  Bytes rgb(image.getOutputDataSize(8));
  if (image.getStatus() != EIS_Normal || !image.getOutputData(rgb.data(), rgb.size(), 8)) return {};
  // DCMTK gives red first, the library blue first, so the outer bytes of each pixel change places.
  for (std::size_t i = 0; i + 2 < rgb.size(); i += 3) std::swap(rgb[i], rgb[i + 2]);
  return rgb;
}

int largest_difference(const Bytes& a, const Bytes& b) {
  // Frames of unequal size count as 1000 apart, more than two bytes can differ (255), so they fail
  // whatever limit the caller sets.
  int largest = a.size() == b.size() ? 0 : 1000;
  for (std::size_t i = 0; i < std::min(a.size(), b.size()); ++i)
    largest = std::max(largest, std::abs(a[i] - b[i]));
  return largest;
}

TEST_F(Samples, MeanWhatDcmtkMakesOfThem) {
  int read = 0, compared = 0;
  for (const fs::path& path : files) {
    SCOPED_TRACE(path);
    DcmFileFormat file;
    // DCMTK decides what counts as readable: files it refuses are passed over, but one it accepts
    // must be read here as well.
    if (file.loadFile(path.c_str()).bad()) continue;
    const ObjectOwner object(DCMReadDDO(path.c_str(), -1));
    ASSERT_TRUE(object);
    ++read;
    DcmDataset& dataset = *file.getDataset();
    compare_elements(dataset, DCMGetDICOMDataset(object.get()));

    // Most results are of no interest, so several out parameters share one variable. Only
    // photometric and length, the bytes of a frame, are used afterwards.
    uint16_t number;
    double window;
    const char *photometric, *text;
    uint32_t length = 0, compressed;
    if (!dataset.tagExists(DCM_PixelData) ||
        !DCMGetImagePixel(object.get(), &number, &photometric, &number, &number, &number, &number,
                          &number, &number, &number, &window, &window, &window, &window, &text,
                          &length, &compressed, &text))
      continue;
    Sint32 frames = 1;
    dataset.findAndGetSint32(DCM_NumberOfFrames, frames);
    const bool is_monochrome = std::string_view(photometric) != "RGB";
    for (Sint32 frame = 0; frame < frames; ++frame) {
      const Bytes expected = expected_frame(dataset, frame, is_monochrome, length);
      // The library counts frames from 1, DCMTK from 0.
      const Bytes found = read_frame(object, frame + 1, length);
      if (expected.empty() || found.empty()) continue;  // JPEG 2000 there, color of 16 bits here
      // Lossy JPEG, and YCbCr, are rounded differently.
      EXPECT_LE(largest_difference(found, expected), is_monochrome ? 0 : 2) << "frame " << frame;
      ++compared;
    }
  }
  // The loops above pass over much in silence. These minimums keep the test from succeeding on a
  // folder where hardly anything was compared.
  EXPECT_GT(read, 100);
  EXPECT_GT(compared, 50);
}

TEST_F(Samples, AreWrittenSoThatDcmtkReadsThem) {
  const station::TempFolder folder;
  const fs::path copy = folder / "copy.dcm";
  for (const fs::path& path : files) {
    SCOPED_TRACE(path);
    const ObjectOwner object(DCMReadDDO(path.c_str(), -1));
    // Files whose names start with DICOMDIR are left out, as are those the library can't read. The
    // others overwrite the same copy in turn.
    if (!object || path.filename().string().starts_with("DICOMDIR")) continue;
    ASSERT_TRUE(DCMSaveDDO(object.get(), copy.c_str()));
    DcmFileFormat file;
    ASSERT_TRUE(file.loadFile(copy.c_str()).good());
    // The dcmftest tool has to be in the PATH; it exits with 0 when it takes the file for DICOM.
    EXPECT_EQ(std::system(("dcmftest " + copy.string() + " >/dev/null 2>&1").c_str()), 0);
    // DCMTK's view of the copy is held against the object in memory, so an element lost or altered
    // in writing shows up here.
    compare_elements(*file.getDataset(), DCMGetDICOMDataset(object.get()));
  }
}

// Reads all that can be asked for; nothing of it may crash, hang or ask for more than there is.
void use(const ObjectOwner& object) {
  // Refusing damaged data is a valid outcome, so no object means nothing to do.
  if (!object) return;
  DcmItem* dataset = DCMGetDICOMDataset(object.get());
  for (uint16_t element : {0x0005, 0x0016, 0x0020, 0x1030, 0x1140})
    DCMGetDICOMTagStr(dataset, 0x0008, element);
  DCMGetDICOMTagStr(dataset, 0x0010, 0x0010);
  uint16_t number;
  double window;
  const char* text;
  uint32_t length = 0, compressed;
  // A damaged header can claim a huge frame. From 50 million bytes on it is not read, so the test
  // itself doesn't run out of memory.
  if (DCMGetImagePixel(object.get(), &number, &text, &number, &number, &number, &number, &number,
                       &number, &number, &window, &window, &window, &window, &text, &length,
                       &compressed, &text) &&
      length < 50'000'000) {
    // Frame 2 is asked for without looking at how many frames there are, which also tries a number
    // past the end.
    for (uint32_t frame : {1, 2}) read_frame(object, frame, length);
  }
  DCMConvertToUTF8CharacterSet(object.get());
  // The buffer is capped even if more is needed; DCMPutBuffer is told the true size and must keep
  // to it.
  Bytes buffer(std::min<uint64_t>(DCMPutBufferPrepare(object.get()), 50'000'000));
  DCMPutBuffer(object.get(), buffer.data(), buffer.size());
}

TEST_F(Samples, DamagedInAnyPlaceDoNoHarm) {
  std::mt19937 random(4711);
  for (const fs::path& path : files) {
    if (fs::file_size(path) > 300'000) continue;
    SCOPED_TRACE(path);
    const std::string whole = station::ReadWholeFile(path);
    // Cuts the file to a random length between one byte and the whole.
    for (int i = 0; i < 12; ++i)
      use(ObjectOwner(DCMGetBuffer(whole.data(), 1 + random() % whole.size())));
    // Each round overwrites four bytes of a fresh copy: for k = 0 and 2 anywhere, for k = 1 and 3
    // within the first 3000 bytes.
    for (int i = 0; i < 12; ++i) {
      std::string damaged = whole;
      // Most of a file is pixels; what breaks readers stands in front of them.
      for (int k = 0; k < 4; ++k)
        damaged[random() % std::min<std::size_t>(damaged.size(), k % 2 ? 3000 : damaged.size())] =
            static_cast<char>(random());
      use(ObjectOwner(DCMGetBuffer(damaged.data(), damaged.size())));
    }
  }
}

}  // namespace
}  // namespace quennic
