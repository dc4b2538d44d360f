/*
 * Turns a picture or video file into the pixel data of a DICOM object and reports the form of
 * those pixels to the caller. The first bytes of the file choose the way: pictures are decoded
 * page by page, everything else goes through ConvertMovie and StoreMovie. A JPEG file keeps its
 * own coding where it can be turned upright without loss; other pictures are stored as JPEG 2000.
 * Both ways return a Pixels, from which the exported function fills its results. Errors are thrown
 * up to that function, where Try turns them into false and a text for the thread.
 */
#include <turbojpeg.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <limits>
#include <memory>
#include <stdexcept>
#include <vector>

#include "ostravellin.h"
#include "ostravellin/media_error.h"
#include "ostravellin/packets.h"
#include "ostravellin/stored_video.h"
#include "ostravellin/work_file.h"
#include "platform/picture.h"
#include "platform/picture_formats.h"
#include "quennic.hpp"

namespace ostravellin {
namespace {

// How the pixels of an object turned out.
struct Pixels {
  PixelForm form;
  // In ms, as Movie has it; stays 0 for pictures.
  double frame_time = 0;
  // In bytes: of the JPEG copy or the movie where one is stored as it is, but of the decoded
  // pixels where pages are coded again.
  std::size_t length = 0;
};

// The buffer has the smaller of the file's size and `most`: a file of 5 bytes gives 5 when 16 are
// asked for. Getting fewer than that counts as an error.
std::vector<std::byte> ReadBytes(const std::string& file, std::size_t most) {
  std::vector<std::byte> bytes(std::min<std::uintmax_t>(std::filesystem::file_size(file), most));
  if (!std::ifstream(file, std::ios::binary)
           .read(reinterpret_cast<char*>(bytes.data()), std::ssize(bytes))) {
    throw std::runtime_error("The file " + file + " can't be read");
  }
  return bytes;
}

// Some GIF files are films.
bool HasSeveralPictures(const std::string& file) {
  try {
    VideoSource source(file);
    Packets packets(source);
    // Both calls fill the same packet, so only whether there is a second one can be asked here.
    return packets.Next() && packets.Next();
  } catch (const std::runtime_error&) {
    // What libav can't open is left to the picture decoder.
    return false;
  }
}

bool IsPicture(const std::string& file) {
  constexpr std::size_t kBeginning = 16;
  // The beginning is enough to tell the format, so a long video isn't read into memory just to be
  // turned down here.
  const auto format = station::FindPictureFileFormat(ReadBytes(file, kBeginning));
  return format != station::PictureFileFormat::Unknown &&
         !(format == station::PictureFileFormat::Gif && HasSeveralPictures(file));
}

// A photograph as it is, but turned upright and without what cameras note beside it, such as where
// it was taken. Nothing where that can't be done without loss.
std::unique_ptr<unsigned char, quennic::FreeWith<tjFree>> CopyJpeg(
    const std::vector<std::byte>& file, unsigned long& length) {
  // Place n - 1 holds what undoes Exif orientation n: 6 finds TJXOP_ROT90 at place 5. Values
  // outside 1 to 8 turn nothing.
  constexpr int kTurns[] = {TJXOP_NONE,      TJXOP_HFLIP, TJXOP_ROT180,     TJXOP_VFLIP,
                            TJXOP_TRANSPOSE, TJXOP_ROT90, TJXOP_TRANSVERSE, TJXOP_ROT270};
  const int orientation = station::FindJpegOrientation(file);
  tjtransform turn{};
  turn.op = orientation >= 1 && orientation <= 8 ? kTurns[orientation - 1] : TJXOP_NONE;
  // PERFECT makes the transform fail where blocks at the edge are incomplete and can't be moved,
  // rather than leave them unturned. COPYNONE drops the markers, and with them the orientation,
  // which would otherwise turn the picture a second time.
  turn.options = TJXOPT_PERFECT | TJXOPT_COPYNONE;
  const std::unique_ptr<void, quennic::FreeWith<tjDestroy>> transformer(tjInitTransform());
  // Null lets TurboJPEG allocate the copy, which is why tjFree has to release it.
  unsigned char* copy = nullptr;
  const int result =
      tjTransform(transformer.get(), reinterpret_cast<const unsigned char*>(file.data()),
                  file.size(), 1, &copy, &length, &turn, 0);
  // Takes the buffer before the result is looked at, so that one left by a failed transform is
  // freed as well.
  std::unique_ptr<unsigned char, quennic::FreeWith<tjFree>> jpeg(copy);
  if (result != 0) jpeg.reset();
  return jpeg;
}

// False sends StorePicture on to code the decoded pixels instead. Up to DCMAddFrame the form in
// `pixels` is untouched, so that way finds it as it was.
bool StoreJpeg(_DcmFileFormatHnd* object, const std::vector<std::byte>& file, Pixels& pixels) {
  unsigned long length = 0;
  const auto jpeg = CopyJpeg(file, length);
  if (!jpeg) return false;
  int width, height, sampling, colors;
  const std::unique_ptr<void, quennic::FreeWith<tjDestroy>> reader(tjInitDecompress());
  // Other colors, such as CMYK, have no photometric interpretation here and have to be decoded.
  if (tjDecompressHeader3(reader.get(), jpeg.get(), length, &width, &height, &sampling, &colors) ||
      (colors != TJCS_YCbCr && colors != TJCS_GRAY)) {
    return false;
  }
  DcmPixelSequence* const frames = DCMPrepareMultiFrame(object, QUENNIC_SYNTAX_JPEG_BASELINE);
  if (!DCMAddFrame(frames, jpeg.get(), static_cast<std::uint32_t>(length))) return false;
  DCMSetDICOMXferEnum(object, QUENNIC_SYNTAX_JPEG_BASELINE);
  // The frame keeps the colors of the JPEG file, not the RGB that StorePicture has set for the
  // decoded picture. Gray ones keep what is there.
  if (colors == TJCS_YCbCr) pixels.form.photometric = "YBR_FULL_422";
  pixels.length = length;
  DescribePixels(object, pixels.form);
  return true;
}

// Pages of a fax are as long as what was sent, but all frames of an image have one size.
void FillUp(station::DecodedPicture& page, int width, int height) {
  // The page may not be larger than width and height, or the copying below would leave the buffer.
  // StorePicture passes the largest of all pages.
  if (page.Width == width && page.Height == height) return;
  const std::size_t row = std::size_t(width) * page.Samples;
  const std::size_t page_row = std::size_t(page.Width) * page.Samples;
  // A page of 1728 x 1100 in an image of 1728 x 2200 gets 1100 white rows below it; a narrower one
  // also gets white at its right.
  station::PixelBuffer white(row * height, std::byte(255));
  for (int y = 0; y < page.Height; ++y) {
    std::copy_n(&page.Pixels[y * page_row], page_row, &white[y * row]);
  }
  page.Pixels = std::move(white);
}

// Faxes mostly have half as many rows an inch as columns, and would look squashed.
void DescribeDensity(_DcmFileFormatHnd* object, const station::DecodedPicture& picture) {
  // The tag is the height of a pixel to its width, which is the reverse of the densities: 204
  // across and 98 down give "204\98". Densities that are missing or equal need no tag.
  const long across = std::lround(picture.DpiX), down = std::lround(picture.DpiY);
  if (across < 1 || down < 1 || across == down) return;
  const std::string ratio = std::to_string(across) + '\\' + std::to_string(down);
  DCMSetDICOMTagStr(DCMGetDICOMDataset(object), 0x0028, 0x0034, ratio.c_str());
}

Pixels StorePicture(_DcmFileFormatHnd* object, const std::string& file) {
  const std::vector<std::byte> bytes = ReadBytes(file, std::numeric_limits<std::size_t>::max());
  const int pages = station::CountPicturePages(bytes);
  int width = 0, height = 0;
  // All pages have to be measured before the first is stored, since the frames share one size. A
  // single page is its own measure and isn't decoded twice.
  for (int page = 0; page < pages && pages > 1; ++page) {
    const station::DecodedPicture picture = station::DecodePicture(bytes, page);
    width = std::max(width, picture.Width);
    height = std::max(height, picture.Height);
  }
  // A scanned page fills 25 MB otherwise, and is copied several times on its way to the disk.
  constexpr char kJpeg2000Lossless[] = "1.2.840.10008.1.2.4.90";
  Pixels pixels{.form = {.frames = pages}};
  PixelForm& form = pixels.form;
  for (int page = 0; page < pages; ++page) {
    station::DecodedPicture picture = station::DecodePicture(bytes, page);
    if (page == 0) {
      form.photometric = picture.Samples == 1 ? "MONOCHROME2" : "RGB";
      form.samples = picture.Samples;
      form.rows = std::max(height, picture.Height);
      form.columns = std::max(width, picture.Width);
      constexpr int kMostRows = std::numeric_limits<std::uint16_t>::max();
      // Rows and columns are 16 bits wide in DICOM, and the exported function narrows them without
      // another check.
      if (std::max(form.columns, form.rows) > kMostRows) {
        throw std::runtime_error("The picture is too large for DICOM");
      }
      DescribeDensity(object, picture);
      // Tried only after the form is set, because StoreJpeg changes and describes it. Returning
      // here skips the coding below.
      if (station::FindPictureFileFormat(bytes) == station::PictureFileFormat::Jpeg &&
          StoreJpeg(object, bytes, pixels)) {
        return pixels;
      }
    }
    FillUp(picture, form.columns, form.rows);
    // Frames count from 1 here, pages from 0.
    if (!DCMSetImagePixel(object, page + 1, form.samples, form.photometric, form.rows, form.columns,
                          8, 8, 7, 0, 1, 0, picture.Pixels.data(),
                          static_cast<std::uint32_t>(picture.Pixels.size()), kJpeg2000Lossless, 100,
                          1, false)) {
      throw std::runtime_error("The object doesn't take the picture");
    }
    pixels.length += picture.Pixels.size();
  }
  return pixels;
}

Pixels StoreVideo(_DcmFileFormatHnd* object, const std::string& file, char* work_file) {
  // Lies in the folder of the video that is imported.
  WorkFile movie_file(std::filesystem::path(file).parent_path());
  const Movie movie = ConvertMovie(file, movie_file.Path());
  const std::size_t length = StoreMovie(object, movie, movie_file.Path());
  DcmItem* const dataset = DCMGetDICOMDataset(object);
  DCMSetDICOMTagStr(dataset, 0x0028, 0x0009, "(0018,1063)");  // frames follow by the frame time
  DCMSetDICOMTagFloat64(dataset, 0x0018, 0x1063, movie.frame_time);
  // Comes last, so that a failure in the steps above leaves the caller's `work_file` the empty
  // string it was set to.
  movie_file.HandOver(work_file);
  return {.form = {.photometric = kMovieColors,
                   .columns = movie.columns,
                   .rows = movie.rows,
                   .frames = movie.frames},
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
  // Apart from `work_file`, which is emptied first, the results are written only when the import
  // has succeeded; after false they hold what the caller put there.
  return Try([&] {
    *work_file = '\0';
    const Pixels pixels = IsPicture(file_name) ? StorePicture(object, file_name)
                                               : StoreVideo(object, file_name, work_file);
    *photometric = pixels.form.photometric;
    *samples = static_cast<std::uint16_t>(pixels.form.samples);
    *rows = static_cast<std::uint16_t>(pixels.form.rows);
    *columns = static_cast<std::uint16_t>(pixels.form.columns);
    *bits_allocated = *bits_stored = 8;
    *high_bit = 7;
    *frames = pixels.form.frames;
    *frame_time = pixels.frame_time;
    *length = static_cast<std::int64_t>(pixels.length);
  });
}
