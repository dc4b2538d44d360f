#include <gtest/gtest.h>

#include "contract/wadolibrary.h"
#include "data/storage/dicom_file_system.h"
#include "dicom/import/import_manager.h"
#include "tests/services/service_test.h"
#include "tests/support/ct_image.h"

namespace station {
namespace {

class ColorMapTest : public ServiceTest {
 protected:
  // Whether the rendered image has a pixel that isn't gray.
  bool IsColored(const CTImage& image, const std::string& color_map) {
    TImageRequestInfo request;
    request.StudyInstanceUID = image.StudyInstanceUID;
    request.ImageSOPInstanceUID = image.SOPInstanceUID();
    request.ImageWidth = request.ImageHeight = -1;
    request.ColorMapName = color_map;
    request.ColorMapID = 7;
    double number;
    std::int32_t ratio;
    bool is_cine;
    Binary jpeg;
    Ref<TZRCachedImageInfo> pixels;
    Ref<TZRDicomHeader> header;
    TZRAnnotationCalcInfoArray annotations;
    TUSRegionCalibrationInfoArray regions;
    Ref<TRulerInfoItem> ruler;
    TZRLineInfoArray lines;
    TZRAngleInfoArray angles;
    TPresentationAlignment alignment;
    TImageRequestOutInfo facts;
    TVOILUTInfoArray windows;
    const TReturnError error = CoImageRenderService(admin_).GetImage(
        request, {}, {}, number, number, ratio, jpeg, pixels, annotations, regions, ruler, lines,
        angles, is_cine, number, number, number, number, number, alignment, facts, header, windows);
    EXPECT_EQ(error.ErrorString, "");

    const std::filesystem::path path = folder_ / "picture.jpg";
    WriteWholeFile(path, {reinterpret_cast<const char*>(jpeg.data()), jpeg.size()});
    const char* photometric;
    std::uint16_t samples, other;
    void* bytes = nullptr;
    std::uint32_t length = 0;
    EXPECT_TRUE(DCMImportJPEG(path.c_str(), &photometric, &samples, &other, &other, &other, &other,
                              &other, &bytes, &length));
    const auto* first = static_cast<const std::uint8_t*>(bytes);
    bool is_colored = false;
    for (std::uint32_t i = 0; samples == 3 && i + 2 < length; i += 3) {
      is_colored |= std::abs(first[i] - first[i + 2]) > 20;
    }
    free(bytes);
    return is_colored;
  }

  const TempFolder folder_;
  const ServiceConnection admin_ = LogIn(TestDatabase::kAdministrator);
};

TEST_F(ColorMapTest, NuclearMedicineIsShownInTheColorsAskedFor) {
  GlobalDICOMFileSystem().Update({{.ID = "V1", .BasePath = folder_.Path()}});
  Execute("INSERT INTO COLORMAPPING (PALETTEID, NAME) VALUES (7, 'Hot iron')");
  const std::string insert =
      "INSERT INTO COLORPALETTE (PALETTEID, GRAYVALUE, RED, GREEN, BLUE) VALUES ";
  Execute(insert + "(7, 0, 0, 0, 0)");
  Execute(insert + "(7, 255, 255, 128, 0)");
  const CTImage ct, scan{.StudyInstanceUID = "1.2.4", .SeriesInstanceUID = "1.2.4.1"};
  ProcessObject(*ct.Make());
  const auto nuclear = scan.Make();
  nuclear->SeriesAttribute.Modality = "NM";
  ProcessObject(*nuclear);

  EXPECT_TRUE(IsColored(scan, "Hot iron"));
  EXPECT_FALSE(IsColored(scan, ""));
  EXPECT_FALSE(IsColored(ct, "Hot iron"));
}

}  // namespace
}  // namespace station
