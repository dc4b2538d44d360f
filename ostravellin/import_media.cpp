#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <limits>
#include <stdexcept>
#include <vector>

#include "ostravellin.h"
#include "ostravellin/media_error.h"
#include "ostravellin/stored_video.h"
#include "ostravellin/work_file.h"
#include "platform/picture.h"

namespace ostravellin {
namespace {

// How the pixels of an object turned out.
struct Pixels {
  const char* photometric = "";
  int samples = 3;
  int frames = 0;
  int rows = 0;
  int columns = 0;
  double frame_time = 0;
  std::size_t length = 0;
};

std::vector<std::byte> ReadBytes(const std::string& file, std::size_t most) {
  std::vector<std::byte> bytes(std::min<std::uintmax_t>(std::filesystem::file_size(file), most));
  if (!std::ifstream(file, std::ios::binary)
           .read(reinterpret_cast<char*>(bytes.data()), std::ssize(bytes))) {
    throw std::runtime_error("The file " + file + " can't be read");
  }
  return bytes;
}

bool IsPicture(const std::string& file) {
  constexpr std::size_t kBeginning = 16;
  return station::FindPictureFileFormat(ReadBytes(file, kBeginning)) !=
         station::PictureFileFormat::Unknown;
}

Pixels StorePicture(_DcmFileFormatHnd* object, const std::string& file) {
  const std::vector<std::byte> bytes = ReadBytes(file, std::numeric_limits<std::size_t>::max());
  Pixels pixels;
  const int pages = station::CountPicturePages(bytes);
  for (; pixels.frames < pages; ++pixels.frames) {
    station::DecodedPicture picture = station::DecodePicture(bytes, pixels.frames);
    if (pixels.frames == 0) {
      constexpr int kMostRows = std::numeric_limits<std::uint16_t>::max();
      if (std::max(picture.Width, picture.Height) > kMostRows) {
        throw std::runtime_error("The picture is too large for DICOM");
      }
      pixels.photometric = picture.Samples == 1 ? "MONOCHROME2" : "RGB";
      pixels.samples = picture.Samples;
      pixels.rows = picture.Height;
      pixels.columns = picture.Width;
    } else if (picture.Samples != pixels.samples || picture.Height != pixels.rows ||
               picture.Width != pixels.columns) {
      throw std::runtime_error("The pages of the picture differ in size");
    }
    if (!DCMSetImagePixel(object, pixels.frames + 1, pixels.samples, pixels.photometric,
                          pixels.rows, pixels.columns, 8, 8, 7, 0, 1, 0, picture.Pixels.data(),
                          static_cast<std::uint32_t>(picture.Pixels.size()), nullptr, 100, 1,
                          false)) {
      throw std::runtime_error("The object doesn't take the picture");
    }
    pixels.length += picture.Pixels.size();
  }
  return pixels;
}

Pixels StoreVideo(_DcmFileFormatHnd* object, const std::string& file, char* work_file) {
  WorkFile movie_file(std::filesystem::path(file).parent_path());
  const Movie movie = ConvertMovie(file, movie_file.Path());
  const std::size_t length = StoreMovie(object, movie, movie_file.Path());
  DcmItem* const dataset = DCMGetDICOMDataset(object);
  DCMSetDICOMTagStr(dataset, 0x0028, 0x0009, "(0018,1063)");  // frames follow by the frame time
  DCMSetDICOMTagFloat64(dataset, 0x0018, 0x1063, movie.frame_time);
  movie_file.HandOver(work_file);
  return {.photometric = kMovieColors,
          .frames = movie.frames,
          .rows = movie.rows,
          .columns = movie.columns,
          .frame_time = movie.frame_time,
          .length = length};
}

}  // namespace
}  // namespace ostravellin

bool DCMImportMediaFile(const char* file_name, _DcmFileFormatHnd* object, const char** photometric,
                        uint16_t* samples, uint16_t* rows, uint16_t* columns,
                        uint16_t* bits_allocated, uint16_t* bits_stored, uint16_t* high_bit,
                        int32_t* frames, double* frame_time, int64_t* length, char* work_file) {
  using namespace ostravellin;
  return Try([&] {
    *work_file = '\0';
    const Pixels pixels = IsPicture(file_name) ? StorePicture(object, file_name)
                                               : StoreVideo(object, file_name, work_file);
    *photometric = pixels.photometric;
    *samples = static_cast<std::uint16_t>(pixels.samples);
    *rows = static_cast<std::uint16_t>(pixels.rows);
    *columns = static_cast<std::uint16_t>(pixels.columns);
    *bits_allocated = *bits_stored = 8;
    *high_bit = 7;
    *frames = pixels.frames;
    *frame_time = pixels.frame_time;
    *length = static_cast<std::int64_t>(pixels.length);
  });
}
