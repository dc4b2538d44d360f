#pragma once

#include <turbojpeg.h>

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "contract/wadolibrary.h"
#include "data/storage/dicom_file_system.h"
#include "dicom/import/import_manager.h"
#include "platform/local_memory.h"
#include "tests/services/service_test.h"
#include "tests/support/ct_image.h"

namespace station {

// A station with a volume, as a front end sees the images that are stored there.
class RenderTest : public ServiceTest {
 protected:
  struct Pixel {
    int red, green, blue;
  };

  // All that GetImage answers, and GetImageDebug with records of its own.
  template <class CachedImageInfo, class DicomHeader>
  struct AnswerOf {
    TReturnError error;
    double WindowWidth = 0, WindowCenter = 0;
    std::int32_t LossyRatio = 0;
    Binary ImageData;
    Ref<CachedImageInfo> Cached;
    TZRAnnotationCalcInfoArray Annotations;
    TUSRegionCalibrationInfoArray USRegions;
    Ref<TRulerInfoItem> Ruler;
    TZRLineInfoArray Lines;
    TZRAngleInfoArray Angles;
    bool IsCineLoop = false;
    double CineDuration = 0, SpacingX = 0, SpacingY = 0, ScaleX = 0, ScaleY = 0;
    TPresentationAlignment Alignment = TPresentationAlignment::plCenter;
    TImageRequestOutInfo Facts;
    Ref<DicomHeader> Header;
    TVOILUTInfoArray Windows;

    // Of the decoded picture.
    int Width = 0, Height = 0;
    std::vector<unsigned char> Pixels;
    Pixel At(int x, int y) const {
      const unsigned char* p = &Pixels.at((std::size_t(y) * Width + x) * 3);
      return {p[0], p[1], p[2]};
    }
    int Gray(int x, int y) const { return At(x, y).green; }
  };
  using Answer = AnswerOf<TZRCachedImageInfo, TZRDicomHeader>;
  using DebugAnswer = AnswerOf<TZRCachedImageInfoDebug, TZRDicomHeaderDebug>;

  RenderTest() { GlobalDICOMFileSystem().Update({{.ID = "V1", .BasePath = folder_.Path()}}); }

  // At native size, with everything that a front end asks for.
  static TImageRequestInfo Request(const CTImage& image) {
    TImageRequestInfo request;
    request.StudyInstanceUID = image.StudyInstanceUID;
    request.ImageSOPInstanceUID = image.SOPInstanceUID();
    request.ImageWidth = request.ImageHeight = -1;
    request.ImageQuality = 95;
    request.UseDefaultWindowLevelValues = true;
    request.DoCacheImageOutput = true;
    return request;
  }

  Answer GetImage(const TImageRequestInfo& request, const Ref<TZRCachedImageInfo>& cached = {},
                  const Ref<TZRDicomHeader>& header = {}) const {
    return Get<Answer>(&CoImageRenderService::GetImage, request, cached, header);
  }
  DebugAnswer GetImageDebug(const TImageRequestInfo& request,
                            const Ref<TZRCachedImageInfoDebug>& cached = {},
                            const Ref<TZRDicomHeaderDebug>& header = {}) const {
    return Get<DebugAnswer>(&CoImageRenderService::GetImageDebug, request, cached, header);
  }

  // The only file on the volume.
  std::filesystem::path StoredFile() const {
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder_.Path())) {
      if (entry.is_regular_file()) return entry.path();
    }
    return {};
  }

  const TempFolder folder_;
  const ServiceConnection admin_ = LogIn(TestDatabase::kAdministrator);

 private:
  template <class A, class Operation, class Cached, class Header>
  A Get(Operation operation, const TImageRequestInfo& request, const Cached& cached,
        const Header& header) const {
    CoImageRenderService service(admin_);
    A a;
    a.error = (service.*operation)(
        request, cached, header, a.WindowWidth, a.WindowCenter, a.LossyRatio, a.ImageData, a.Cached,
        a.Annotations, a.USRegions, a.Ruler, a.Lines, a.Angles, a.IsCineLoop, a.CineDuration,
        a.SpacingX, a.SpacingY, a.ScaleX, a.ScaleY, a.Alignment, a.Facts, a.Header, a.Windows);
    if constexpr (std::is_same_v<A, Answer>) {
      if (a.Cached) Own({a.Cached->PixelDataPtr, a.Cached->LUTDataPtr});
      if (a.Header) Own({a.Header->ImageHeaderPtr, a.Header->PRHeaderPtr});
    }
    const std::unique_ptr<void, int (*)(tjhandle)> decoder(tjInitDecompress(), tjDestroy);
    const auto* jpeg = reinterpret_cast<const unsigned char*>(a.ImageData.data());
    int sampling = 0, space = 0;
    if (!jpeg || tjDecompressHeader3(decoder.get(), jpeg, a.ImageData.size(), &a.Width, &a.Height,
                                     &sampling, &space) != 0) {
      return a;
    }
    a.Pixels.resize(std::size_t(a.Width) * a.Height * 3);
    tjDecompress2(decoder.get(), jpeg, a.ImageData.size(), a.Pixels.data(), a.Width, 0, a.Height,
                  TJPF_RGB, 0);
    return a;
  }

  // What the station hands out is the front end's to free.
  void Own(std::initializer_list<std::int64_t> blocks) const {
    for (const std::int64_t block : blocks) {
      handed_out_.emplace_back(reinterpret_cast<void*>(block), FreeLocal);
    }
  }

  mutable std::vector<std::unique_ptr<void, void (*)(void*)>> handed_out_;
};

}  // namespace station
