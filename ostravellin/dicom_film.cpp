/*
 * Turns the frames of a DICOM image into pictures that a video encoder can take. The constructor
 * first turns away images whose look depends on more than 8-bit pixels, then allocates one picture
 * that each later call fills anew. Reading a frame goes through a tightly packed buffer, from
 * which the rows are copied into the picture, whose rows may be longer. The time between frames
 * comes from the first of several tags that gives a usable value.
 */
#include "ostravellin/dicom_film.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <stdexcept>
#include <string_view>

#include "ostravellin/stored_video.h"

namespace ostravellin {
namespace {

// What changes how frames look, or tells of each one more than its pixels.
constexpr std::pair<std::uint16_t, std::uint16_t> kMoreThanPixels[] = {
    {0x0028, 0x3000},  // a modality look-up table
    {0x0028, 0x3010},  // a window of any form
    {0x0028, 0x6100},  // a mask to be subtracted
    {0x5200, 0x9230},  // attributes of each frame
    {0x6000, 0x3000},  // an overlay
};

// Frames a second, where nobody tells the time between them.
constexpr std::pair<std::uint16_t, std::uint16_t> kFrameRates[] = {{0x0018, 0x0040},
                                                                   {0x0008, 0x2144}};

// Gray values that are shown as they are stored, from black to white.
bool IsShownAsStored(DcmItem* dataset, double slope, double intercept) {
  constexpr double kWhole = 255, kMiddle = 128;
  double center = kMiddle, width = kWhole;
  DCMReadTagFloat64(dataset, 0x0028, 0x1050, &center);
  // Without a window, only the rescaling counts. With one, center 128 and width 256 pass, but
  // center 40 and width 400 don't, since 40 lies 88 away from the middle.
  if (!DCMReadTagFloat64(dataset, 0x0028, 0x1051, &width)) return slope == 1 && intercept == 0;
  return slope == 1 && intercept == 0 && width >= kWhole && std::abs(center - kMiddle) <= 1;
}

}  // namespace

DicomFilm::DicomFilm(_DcmFileFormatHnd* object) : object_(object), frames_(StatedFrames(object)) {
  const char *photometric = nullptr, *syntax = nullptr, *implementation = nullptr;
  std::uint16_t samples, rows, columns, allocated, stored, high_bit, is_signed, planar;
  double center, width, slope, intercept;
  std::uint32_t length, compressed;
  if (!DCMGetImagePixel(object, &samples, &photometric, &rows, &columns, &allocated, &stored,
                        &high_bit, &is_signed, &planar, &center, &width, &slope, &intercept,
                        &syntax, &length, &compressed, &implementation)) {
    throw std::runtime_error("An image that can't be read");
  }
  DcmItem* const dataset = DCMGetDICOMDataset(object);
  const bool is_color = samples == 3;
  // Color images skip the tests of photometric interpretation and window, which concern gray
  // values alone.
  const bool is_plain =
      allocated == 8 && stored == 8 && !is_signed &&
      std::ranges::none_of(
          kMoreThanPixels,
          [&](const auto& tag) { return DCMTagItemPresent(dataset, tag.first, tag.second); }) &&
      (is_color || (std::string_view(photometric) == "MONOCHROME2" &&
                    IsShownAsStored(dataset, slope, intercept)));
  if (!is_plain) throw std::runtime_error("A video would lose what belongs to these images");
  rows_ = rows;
  columns_ = columns;
  samples_ = samples;
  pixels_.resize(length);
  // Rounds up to even sides, which the halved color planes of the video need: 511 becomes 512, and
  // 512 stays.
  picture_->width = (columns + 1) / 2 * 2;
  picture_->height = (rows + 1) / 2 * 2;
  picture_->format = is_color ? AV_PIX_FMT_BGR24 : AV_PIX_FMT_GRAY8;
  if (!FitsMovie(picture_->width, picture_->height)) {
    throw std::runtime_error("The images are too large for a video");
  }
  Check(av_frame_get_buffer(picture_.get(), 0), "No memory for a picture");
}

double DicomFilm::FrameTime() const {
  DcmItem* const dataset = DCMGetDICOMDataset(object_);
  constexpr double kUnknown = 40;
  const double constant = DCMGetDICOMTagFloat64(dataset, 0x0018, 0x1063);
  if (constant > 0) return constant;
  // The times between frames, after a 0 for the first.
  const std::string_view times = DCMGetDICOMTagStr(dataset, 0x0018, 0x1065);
  // For "0\33\35" the sum is 68 over 3 entries, which makes 68 / 2 = 34 ms, as the leading 0 is no
  // interval.
  double sum = 0;
  int count = 0;
  for (const char *next = times.begin(), *const end = times.end(); next < end; ++next) {
    // from_chars doesn't skip spaces itself. An entry that is no number leaves `time` at 0 but is
    // still counted.
    next = std::find_if(next, end, [](char c) { return c != ' '; });
    double time = 0;
    next = std::find(std::from_chars(next, end, time).ptr, end, '\\');
    sum += time;
    count += 1;
  }
  if (count > 1 && sum > 0) return sum / (count - 1);
  for (const auto& [group, element] : kFrameRates) {
    // Text that is no number gives 0, and the next tag is tried. A rate of 25 makes 40 ms.
    const int rate = std::atoi(DCMGetDICOMTagStr(dataset, group, element));
    if (rate > 0) return 1000.0 / rate;
  }
  return kUnknown;
}

const AVFrame* DicomFilm::Find(int number) {
  if (number >= frames_) return nullptr;
  // The library counts frames from 1, the callers from 0.
  if (!DCMReadImagePixels(object_, number + 1, pixels_.data())) {
    throw std::runtime_error("Frame " + std::to_string(number + 1) + " can't be read");
  }
  const std::size_t row_length = std::size_t(columns_) * samples_;
  for (int y = 0; y < picture_->height; ++y) {
    // With 511 rows the picture has 512, and its last row, y = 511, takes row 510 again.
    const std::uint8_t* from = &pixels_[std::min(y, rows_ - 1) * row_length];
    std::uint8_t* to = picture_->data[0] + std::ptrdiff_t(y) * picture_->linesize[0];
    std::memcpy(to, from, row_length);
    if (picture_->width > columns_) {
      // Fills the one added column with the last pixel of the row, all of its samples.
      std::memcpy(to + row_length, from + row_length - samples_, samples_);
    }
  }
  return picture_.get();
}

}  // namespace ostravellin
