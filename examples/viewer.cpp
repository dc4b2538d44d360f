// A small viewer: finds patients by name, lists their studies and saves a picture of each series.
//
//   example_viewer DATABASE LASTNAME [CENTER WIDTH]
//
// CENTER and WIDTH are the window; without them each image is shown in its own, with the lines and
// angles that users have measured. The administrator's password comes from STATION_PASSWORD.

#include <cstdlib>
#include <exception>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <optional>
#include <string>

#include "client/station.h"
#include "contract/patient_study_tracker_service.h"
#include "contract/wadolibrary.h"
#include "contract/worklist.h"

using namespace station;

namespace {

struct Window {
  double center;
  double width;
};

void Check(const TReturnError& error) {
  if (error.ErrorCode == 0) return;
  throw EStationError("Error " + std::to_string(error.ErrorCode) + " " + error.ErrorString);
}

// The image as a JPEG of its own size.
Binary Picture(const Station& station, const Guid& session, const std::string& study,
               const TImageInfoItem& image, const std::optional<Window>& window) {
  TImageRequestInfo request;
  request.StudyInstanceUID = study;
  request.ImageSOPInstanceUID = image.ImageSOPInstanceUID;
  request.ImageFrameNumber = image.ImageFrameNumber;
  request.ImageWidth = request.ImageHeight = -1;
  request.PSSOPInstanceUID = image.PSSOPInstanceUID;  // what users have changed
  request.ShowAnnotations = true;                     // and drawn
  if (window) {
    request.WindowCenter = window->center;
    request.WindowWidth = window->width;
    request.DoCacheImageOutput = true;  // or the window is ignored
    // Measured lines and angles aren't in the picture then. A viewer draws them itself: with
    // GenerateGraphicObjectList they come in `lines` and `angles`.
  }

  Binary jpeg;
  Ref<TZRCachedImageInfo> pixels;
  double center, width, duration, spacing_x, spacing_y, scale_x, scale_y;
  std::int32_t lossy_ratio;
  bool is_cine;
  TZRAnnotationCalcInfoArray annotations;
  TUSRegionCalibrationInfoArray regions;
  Ref<TRulerInfoItem> ruler;
  TZRLineInfoArray lines;
  TZRAngleInfoArray angles;
  TPresentationAlignment alignment;
  TImageRequestOutInfo facts;
  Ref<TZRDicomHeader> header;
  TVOILUTInfoArray windows;
  Check(CoImageRenderService(station.Connect(session))
            .GetImage(request, {}, {}, width, center, lossy_ratio, jpeg, pixels, annotations,
                      regions, ruler, lines, angles, is_cine, duration, spacing_x, spacing_y,
                      scale_x, scale_y, alignment, facts, header, windows));

  // A viewer would keep the pixels and hand them in with the next window, which is then shown
  // without reading the file again.
  station.FreeMemory(pixels->PixelDataPtr);
  station.FreeMemory(pixels->LUTDataPtr);
  return jpeg;
}

void View(const std::string& database, const std::string& last_name,
          const std::optional<Window>& window) {
  const char* password = std::getenv("STATION_PASSWORD");
  const Station station({.database = database, .authenticate = true});
  const Guid session = LogIn(station, "admin", password ? password : "");

  TStudySearchRequest search;
  search.StudyQueryInfo->PatientName->LastName = last_name;
  search.SupportAccentInsensitiveSearch = true;  // finds "muller" and "Müller" alike
  search.NumberOfRecords = 50;
  const TStudySearchResponse found = CoPatientAndStudyQueryService(station.Connect(session))
                                         .GetStudiesForUserMatchingCriteria(search);
  for (const TStudySourceInfo& study : found.StudySourceInfoList) {
    std::cout << study.PatientName << ": " << study.StudyDescription << '\n';
    // The audit tells who has seen a patient's images.
    CoPatientStudyTrackerService trackers(station.Connect(session));
    TStudyTrackerInfo tracker;
    tracker.InternalStudyID = study.InternalStudyID;
    trackers.AttachStudyTracker(tracker);
    TFramesetInfoArray sets;
    Check(CoImageQueryService(station.Connect(session))
              .GetFrameSetsForExam(study.PatientID, study.StudyInstanceUID, false, sets));
    for (const TFramesetInfoItem& set : sets) {
      if (!set.ThumbnailInfo) continue;  // nothing to see
      const TImageInfoItem& image = *set.ThumbnailInfo->ImageInfo;
      const Binary jpeg = Picture(station, session, study.StudyInstanceUID, image, window);
      // Identifiers come from the maker of the image: one with a path must not lead elsewhere.
      const auto file = std::filesystem::path(image.ImageSOPInstanceUID + ".jpg").filename();
      std::ofstream(file, std::ios::binary)
          .write(reinterpret_cast<const char*>(jpeg.data()), jpeg.size());
      std::cout << "  " << set.SeriesInfo->Modality << ' ' << set.SeriesInfo->SeriesDescription
                << ": " << file.string() << '\n';
    }
    trackers.DetachStudyTracker(tracker);
  }
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 3 && argc != 5) {
    std::cerr << "example_viewer DATABASE LASTNAME [CENTER WIDTH]\n";
    return EXIT_FAILURE;
  }
  try {
    std::optional<Window> window;
    if (argc == 5) window = {std::atof(argv[3]), std::atof(argv[4])};
    View(argv[1], argv[2], window);
    return EXIT_SUCCESS;
  } catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return EXIT_FAILURE;
  }
}
