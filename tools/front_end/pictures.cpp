#include "tools/front_end/pictures.h"

#include <algorithm>
#include <cctype>
#include <fstream>
#include <mutex>
#include <set>
#include <thread>
#include <tuple>

#include <fmt/format.h>

#include "contract/wadolibrary.h"
#include "foundation/dates.h"

namespace station {
namespace {

namespace fs = std::filesystem;

// The identifier comes from the maker of the image, and may be a path instead.
std::string FileNameOf(std::string uid) {
  std::ranges::replace_if(
      uid, [](unsigned char c) { return !std::isalnum(c) && c != '.'; }, '_');
  return uid + ".jpg";
}

std::string TitleOf(const TImageSeriesInfoItem& series) {
  std::string title = series.Modality;
  for (const std::string& part : {series.BodyPart, series.SeriesDescription}) {
    if (part.empty()) continue;
    title += (title.empty() ? "" : ", ") + part;
  }
  return title;
}

std::vector<ShownImage> PicturesOf(const std::string& study_uid, const TImageInfoItem& image,
                                   Frames wanted) {
  const ShownImage whole{.StudyInstanceUID = study_uid,
                         .SOPInstanceUID = image.ImageSOPInstanceUID,
                         .PSSOPInstanceUID = image.PSSOPInstanceUID,
                         .PSSeriesUID = image.PSSeriesUID,
                         .SliceLocation = image.CalculatedSliceLocation,
                         .FileName = FileNameOf(image.ImageSOPInstanceUID)};
  const TFrameInfoArray& frames = image.FramesList;
  if (frames.empty()) return {whole};
  std::vector<ShownImage> pictures;
  const auto add = [&](const TFrameInfoItem& frame) {
    ShownImage& picture = pictures.emplace_back(whole);
    picture.Frame = frame.FrameNumber;
    picture.SliceLocation = frame.CalculatedSliceLocation;
    if (frame.PSSOPInstanceUID.empty()) return;
    picture.PSSOPInstanceUID = frame.PSSOPInstanceUID;
    picture.PSSeriesUID = frame.PSSeriesUID;
  };
  if (wanted == Frames::Middle) {
    add(frames[frames.size() / 2]);
  } else {
    for (const TFrameInfoItem& frame : frames) add(frame);
  }
  return pictures;
}

// Empty, or why there is no picture.
std::string Render(CoImageRenderService& service, const ShownImage& image,
                   const fs::path& pictures) {
  TImageRequestInfo request;
  request.ImageSOPInstanceUID = image.SOPInstanceUID;
  request.StudyInstanceUID = image.StudyInstanceUID;
  request.ImageFrameNumber = image.Frame;
  request.PSSOPInstanceUID = image.PSSOPInstanceUID;
  request.PSSeriesUID = image.PSSeriesUID;
  request.CalculatedSliceLocation = image.SliceLocation;
  request.ShowAnnotations = true;
  request.UsePatientAnnotations = request.UseTechniqueAnnotations = true;
  request.ImageWidth = request.ImageHeight = -1;
  request.ImageQuality = 95;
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
  const TReturnError error = service.GetImage(
      request, {}, {}, number, number, ratio, jpeg, pixels, annotations, regions, ruler, lines,
      angles, is_cine, number, number, number, number, number, alignment, facts, header, windows);
  if (error.ErrorCode == 404) return "it is not in the database";
  if (error.ErrorCode == 202) return "it has not arrived yet";
  if (error.ErrorCode != 0) return error.ErrorString;
  const fs::path part = pictures / (image.FileName + ".part");
  std::ofstream file(part, std::ios::binary);
  file.write(reinterpret_cast<const char*>(jpeg.data()), jpeg.size());
  file.close();
  std::error_code failure;
  if (file) fs::rename(part, pictures / image.FileName, failure);
  if (file && !failure) return "";
  fs::remove(part, failure);  // on a full disk it takes the room of what comes next
  return "it can't be written to " + pictures.string();
}

}  // namespace

std::vector<ShownStudy> ReadStudies(const ServiceConnection& connection, const std::string& user,
                                    Frames frames) {
  TStudySearchRequest request;
  request.RequestingUserName = user;
  request.StudyQueryInfo->DateOfBirth = kNoDate;
  request.StudyQueryInfo->DateRangeValue = -1;
  const auto found =
      CoPatientAndStudyQueryService(connection).GetAllStudiesForUserMatchingCriteria(request);
  std::vector<ShownStudy> studies;
  std::set<std::pair<std::string, int>> known;
  for (const TStudySourceInfo& study : found.StudySourceInfoList) {
    TFramesetInfoArray sets;
    const TReturnError error = CoImageQueryService(connection)
                                   .GetFrameSetsForExam(study.PatientID, study.StudyInstanceUID,
                                                        /*left_breast_first=*/false, sets);
    if (error.ErrorCode != 0) throw std::runtime_error(error.ErrorString);
    ShownStudy& shown = studies.emplace_back(study);
    for (const TFramesetInfoItem& set : sets) {
      if (set.SeriesInfo->KeyImages) continue;
      ShownSet images{.title = TitleOf(*set.SeriesInfo)};
      for (const TImageInfoItem& image : set.SeriesInfo->ImageInfoArray) {
        if (image.Rows == 0) continue;  // plans and signals have no pixels
        for (ShownImage& picture : PicturesOf(study.StudyInstanceUID, image, frames)) {
          const int frame = frames == Frames::Middle ? 0 : picture.Frame;
          if (known.emplace(picture.SOPInstanceUID, frame).second)
            images.images.push_back(std::move(picture));
        }
      }
      if (!images.images.empty()) shown.sets.push_back(std::move(images));
    }
  }
  std::ranges::stable_sort(studies, {}, [](const ShownStudy& shown) {
    return std::tuple(shown.study.PatientName, shown.study.PatientID, -shown.study.StudyDateTime);
  });
  return studies;
}

void WritePictures(const Station& station, const Guid& session,
                   const std::vector<ShownStudy>& studies, const fs::path& folder,
                   const std::function<void(const ShownImage&, const std::string&)>& refused) {
  std::vector<const ShownImage*> images;
  for (const ShownStudy& study : studies) {
    for (const ShownSet& set : study.sets) {
      for (const ShownImage& image : set.images) images.push_back(&image);
    }
  }
  std::mutex mutex;  // guards `next` and the calls of `refused`
  auto next = images.begin();
  const auto work = [&] {
    CoImageRenderService service(station.Connect(session));
    for (;;) {
      std::unique_lock lock(mutex);
      if (next == images.end()) return;
      const ShownImage& image = **next++;
      lock.unlock();
      const std::string refusal = Render(service, image, folder);
      if (refusal.empty()) continue;
      lock.lock();
      refused(image, refusal);
    }
  };
  std::vector<std::jthread> threads;
  for (unsigned i = 0; i < std::max(std::thread::hardware_concurrency(), 1u); ++i)
    threads.emplace_back(work);
}

}  // namespace station
