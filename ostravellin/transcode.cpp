/*
 * Encodes the moving pictures of a DICOM object anew as H.264 and gives back a new object that
 * holds them, together with the path of the movie file. Both entry points go the same way: open
 * the frames, let EncodeMovie fetch them by number into a WorkFile, build the object with
 * WithMovie, and hand over the file last. They differ in where frames and frame time come from,
 * and only the one for videos also passes its source to the encoder.
 */
#include <algorithm>
#include <filesystem>
#include <stdexcept>

#include "ostravellin.h"
#include "ostravellin/dicom_film.h"
#include "ostravellin/film.h"
#include "ostravellin/media_error.h"
#include "ostravellin/stored_video.h"
#include "ostravellin/work_file.h"
#include "quennic.hpp"

namespace ostravellin {
namespace {

// The only transfer syntaxes that the entry point for videos accepts; all others are refused there
// before anything is opened.
constexpr std::int32_t kOlderVideos[] = {
    QUENNIC_SYNTAX_MPEG2_MAIN_LEVEL, QUENNIC_SYNTAX_MPEG2_HIGH_LEVEL,
    QUENNIC_SYNTAX_MPEG2_MAIN_LEVEL_FRAGMENTS, QUENNIC_SYNTAX_MPEG2_HIGH_LEVEL_FRAGMENTS};

// The new object says all that the old one does, but for its pixels.
_DcmFileFormatHnd* WithMovie(_DcmFileFormatHnd* object, const Movie& movie,
                             const std::string& movie_file) {
  // Fewer frames than stated would mean that pictures get lost unnoticed. More are accepted, and
  // an object that states no number counts as 0 and passes.
  if (movie.frames < StatedFrames(object)) throw std::runtime_error("Not all frames can be read");
  // The copy has an owner until release(), so it is freed when StoreMovie throws. The caller's
  // object stays as it was.
  quennic::ObjectOwner video(DCMCopyFileFormat(object));
  StoreMovie(video.get(), movie, movie_file);
  DcmItem* const dataset = DCMGetDICOMDataset(video.get());
  // A frame time is added only where there is neither a positive one nor a frame time vector
  // (0018,1065), which gives the steps one by one.
  if (DCMGetDICOMTagFloat64(dataset, 0x0018, 0x1063) <= 0 &&
      !DCMTagItemPresent(dataset, 0x0018, 0x1065)) {
    DCMSetDICOMTagFloat64(dataset, 0x0018, 0x1063, movie.frame_time);
  }
  return video.release();
}

// Says that the movie's colors are none, and how its grays are seen, for who changes that.
void KeepGray(DcmItem* dataset) {
  DCMSetDICOMTagStr(dataset, 0x0008, 0x9205, "MONOCHROME");
  // A window width that is already there is kept, along with its center.
  if (DCMTagItemPresent(dataset, 0x0028, 0x1051)) return;
  DCMSetDICOMTagStr(dataset, 0x0028, 0x1050, "127");
  DCMSetDICOMTagStr(dataset, 0x0028, 0x1051, "256");
}

}  // namespace
}  // namespace ostravellin

bool DCMTranscodeDicomMediaToH264Profile(_DcmFileFormatHnd* object, _DcmFileFormatHnd** video,
                                         char* work_file) {
  using namespace ostravellin;
  // Both results are emptied first, so that a caller finds null and an empty path when a later
  // step throws.
  return Try([&] {
    *video = nullptr;
    *work_file = '\0';
    if (!std::ranges::count(kOlderVideos, DCMGetDICOMXferEnum(object))) {
      throw std::runtime_error("The video is in a newer format than MPEG-2");
    }
    VideoSource source(object);
    Film film(source);
    // These packets are opened only to read the frame time, and are closed again at the end of
    // this line.
    const double frame_time = Packets(source).FrameTime();
    WorkFile movie_file(std::filesystem::temp_directory_path());
    const Movie movie = EncodeMovie([&](int number) { return film.Find(number); }, frame_time,
                                    &source, movie_file.Path());
    *video = WithMovie(object, movie, movie_file.Path());
    // Has to stay behind WithMovie: until here the WorkFile deletes the movie when something
    // throws.
    movie_file.HandOver(work_file);
  });
}

bool DCMTranscodeJpegOrJpeg2000LossyToMedia(_DcmFileFormatHnd* object, _DcmFileFormatHnd** video,
                                            char* work_file) {
  using namespace ostravellin;
  return Try([&] {
    *video = nullptr;
    *work_file = '\0';
    DicomFilm film(object);
    WorkFile movie_file(std::filesystem::temp_directory_path());
    const Movie movie = EncodeMovie([&](int number) { return film.Find(number); }, film.FrameTime(),
                                    nullptr, movie_file.Path());
    *video = WithMovie(object, movie, movie_file.Path());
    // Comes after WithMovie, since it marks the new object, whose pixels StoreMovie has just
    // described as colored.
    if (film.IsGray()) KeepGray(DCMGetDICOMDataset(*video));
    movie_file.HandOver(work_file);
  });
}
