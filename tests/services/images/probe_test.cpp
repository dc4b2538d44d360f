/*
 * Probes single pixels of an imported image and checks the text that comes back, such as a number
 * with HU. Import stores the image and notes its series, which Request then puts into the
 * question, so Import comes before a Request that should find something. The first probe also
 * gives out the pixels, and a caller may hand them in again for the next one. GetPixelData gives
 * them as a pointer to local memory, GetPixelDataDebug as contents.
 */
#include <functional>

#include "tests/services/images/render_test.h"

namespace station {
namespace {

class ProbeTest : public RenderTest {
 protected:
  TProbeImageRequestInfo Request(int x, int y) const {
    TProbeImageRequestInfo request;
    request.X = x;
    request.Y = y;
    request.ObjectUID = image_.SOPInstanceUID();
    request.SeriesUID = series_;
    request.StudyUID = image_.StudyInstanceUID;
    return request;
  }

  // The change is made before the object is stored, and the series is read after it, so Request
  // follows a changed UID, too.
  void Import(const std::function<void(TZRDicomObject&)>& change = {}) {
    const auto object = image_.Make();
    if (change) change(*object);
    series_ = object->SeriesAttribute.SeriesInstanceUID();
    ProcessObject(*object);
  }

  const CTImage image_;
  std::string series_;
};

TEST_F(ProbeTest, TellsValuesFromThePixelsThatTheFirstProbeGaveOut) {
  Import();
  CoProbeImageService service(admin_);
  Ref<TZRCachedImageInfo> pixels, none;
  std::string first, second;
  EXPECT_EQ(service.GetPixelData(Request(32, 32), {}, pixels, first).ErrorString, "");
  EXPECT_TRUE(first.ends_with(" HU")) << first;
  EXPECT_NEAR(std::stod(first), 46, 18) << "tissue, and noise";
  ASSERT_TRUE(pixels);
  EXPECT_EQ(pixels->PixelDataSize, image_.Size * image_.Size * 2);

  // Without the file, the second answer can come only from the pixels handed in. None are given
  // out again then.
  std::filesystem::remove(StoredFile());
  EXPECT_EQ(service.GetPixelData(Request(32, 32), pixels, none, second).ErrorString, "");
  EXPECT_EQ(second, first);
  EXPECT_FALSE(none);
  // Rows count from 0, so Size is the first one below the image. That is no error, just no value.
  EXPECT_EQ(service.GetPixelData(Request(32, image_.Size), pixels, none, second).ErrorCode, 0);
  EXPECT_EQ(second, "") << "below the image";

  Ref<TZRCachedImageInfo> forged = *pixels;
  forged->PixelDataPtr += 8;
  EXPECT_EQ(service.GetPixelData(Request(32, 32), forged, none, second).ErrorCode, -1)
      << "that needs the file, which is gone";
  // The caller frees the block and needs the address as it was given out, which is why the shifted
  // one went into a record of its own.
  FreeLocal(reinterpret_cast<void*>(pixels->PixelDataPtr));
}

TEST_F(ProbeTest, GivesContentsToCallersElsewhere) {
  CoProbeImageService service(admin_);
  Ref<TZRCachedImageInfoDebug> pixels, none;
  std::string value;
  EXPECT_EQ(service.GetPixelDataDebug(Request(32, 32), {}, pixels, value).ErrorCode, 0);
  EXPECT_EQ(value, "") << "there is no such image";
  Import();
  service.GetPixelDataDebug(Request(32, 32), {}, pixels, value);
  const double density = std::stod(value);
  ASSERT_TRUE(pixels);
  EXPECT_EQ(pixels->PixelData.size(), std::size_t(image_.Size) * image_.Size * 2);
  pixels->AttrInfo->RescaleIntercept = 7;  // what the caller hands in counts
  service.GetPixelDataDebug(Request(32, 32), pixels, none, value);
  // The first value was the stored one minus 1024, the new one is the stored one plus 7. A tissue
  // of 46 is stored as 1070 and now reads 1077.
  EXPECT_EQ(std::stod(value), density + 1024 + 7);
}

// The picture goes by what the database says now, and the value under the cursor must, too.
TEST_F(ProbeTest, TellsUptakeByTheCorrectedWeight) {
  // Turns the CT image into one of positron emission, in becquerels per millilitre, with a tracer
  // dose and a weight of 70. The admission gives it a visit, whose weight is corrected below.
  Import([](TZRDicomObject& object) {
    object.DicomInfo().SetTagStr({0x0008, 0x0016}, "1.2.840.10008.5.1.4.1.1.128");
    object.DicomInfo().SetTagStr({0x0054, 0x1001}, "BQML");
    TDicomInfo tracer(object.File(), object.DicomInfo().FirstItem({0x0054, 0x0016}));
    tracer.SetTagFloatArray({0x0018, 0x1074}, {70e3});
    object.VisitAttribute.AdmissionID = "V1";
    object.VisitAttribute.AdmittingDate = "20240201";
    object.PatientAttribute.PatientsWeight = 70;
  });
  TProbeImageRequestInfo request = Request(32, 32);
  request.SUVType = TSUVType::suvtBw;
  // Hands in no pixels, so that a second probe can't go by what the first one was given.
  const auto probe = [&] {
    Ref<TZRCachedImageInfoDebug> pixels;
    std::string value;
    CoProbeImageService(admin_).GetPixelDataDebug(request, {}, pixels, value);
    EXPECT_TRUE(value.starts_with("SUVbw: ")) << value;
    return std::stod(value.substr(7));
  };
  const double before = probe();
  Execute("UPDATE PATIENTVISIT SET WEIGHT = 90");
  Execute("UPDATE PATIENTMODULE SET PATIENTTIMESTAMP = PATIENTTIMESTAMP + 1");
  // Uptake by body weight is activity times weight over dose, so it grows by 90 / 70, about 1.29,
  // while the pixels stay the same.
  EXPECT_NEAR(probe() / before, 90 / 70.0, 0.01);
}

}  // namespace
}  // namespace station
