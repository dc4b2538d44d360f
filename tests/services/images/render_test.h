/*
 * Gives tests a station with one volume in a temporary folder, an administrator's connection and
 * short ways to ask for pictures. A test stores an image with ProcessObject, fills in a Request
 * and calls GetImage or GetImageDebug, which both go through Get to AskForImage. Memory that
 * GetImage hands out is collected on the way and freed together with the fixture.
 */
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "data/storage/dicom_file_system.h"
#include "dicom/import/import_manager.h"
#include "platform/local_memory.h"
#include "tests/services/images/image_answer.h"
#include "tests/services/service_test.h"
#include "tests/support/ct_image.h"

namespace station {

// A station with a volume, as a front end sees the images that are stored there.
class RenderTest : public ServiceTest {
 protected:
  using Answer = ImageAnswer;
  using DebugAnswer = ImageDebugAnswer;
  using Pixel = Answer::Pixel;

  // Members are ready before this body runs, so the folder exists when the volume is told its
  // path.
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
    // Holds as long as a test has stored one object. With several, it gives whichever the
    // directory walk meets first, and with none an empty path.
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
    A a = AskForImage<A>(admin_, operation, request, cached, header);
    // Debug answers bring their pixels as contents, so there are no blocks to take over.
    if constexpr (std::is_same_v<A, Answer>) {
      if (a.Cached) Own({a.Cached->PixelDataPtr, a.Cached->LUTDataPtr});
      if (a.Header) Own({a.Header->ImageHeaderPtr, a.Header->PRHeaderPtr});
    }
    return a;
  }

  // What the station hands out is the front end's to free.
  void Own(std::initializer_list<std::int64_t> blocks) const {
    // Addresses travel as 64-bit integers. A 0 becomes a null pointer, for which unique_ptr
    // doesn't call FreeLocal. A block may be entered once only, and tests must not free it
    // themselves.
    for (const std::int64_t block : blocks) {
      handed_out_.emplace_back(reinterpret_cast<void*>(block), FreeLocal);
    }
  }

  // Mutable, since asking for a picture is const. Pointers in an answer stay good until the test
  // ends.
  mutable std::vector<std::unique_ptr<void, void (*)(void*)>> handed_out_;
};

}  // namespace station
