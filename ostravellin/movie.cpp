/*
 * Makes H.264 movies in MP4 files from video files or from pictures that a callback supplies.
 * ConvertMovie first lets Examine read the whole file, which decides on size, turn and frame time
 * and on whether the packets can be copied. If so, CopyMovie writes them and counts the pictures
 * of the result; if that fails or doesn't fit, Film decodes the file and Encode codes it again.
 * EncodeMovie uses the same Encode for pictures from elsewhere and then compares samples of the
 * movie with them.
 */
#include "ostravellin/movie.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>
#include <stdexcept>
#include <string_view>

#include "ostravellin/encoder.h"
#include "ostravellin/film.h"

namespace ostravellin {
namespace {

// What an H.264 video may be in DICOM.
constexpr int kHighestLevel = 42, kMostBlocks = 8192, kLongestSide = 1920;

// What a video file says of itself, and how much of it is there.
struct VideoFacts {
  MovieForm form;
  // Those of the video stream alone; CopyMovie expects as many pictures.
  int packets = 0;
  bool can_be_copied = false;
};

const std::int32_t* DisplayMatrix(const AVStream& stream) {
#if LIBAVFORMAT_VERSION_INT >= AV_VERSION_INT(60, 15, 100)
  // From this version on the matrix belongs to the codec parameters, before it to the stream.
  // Either way it is null for a video that has none.
  const AVPacketSideData* data =
      av_packet_side_data_get(stream.codecpar->coded_side_data, stream.codecpar->nb_coded_side_data,
                              AV_PKT_DATA_DISPLAYMATRIX);
  return data ? reinterpret_cast<const std::int32_t*>(data->data) : nullptr;
#else
  return reinterpret_cast<const std::int32_t*>(
      av_stream_get_side_data(&stream, AV_PKT_DATA_DISPLAYMATRIX, nullptr));
#endif
}

// The matrix tells where steps to the right and down in the picture lead when it is shown. Turn has
// the way back.
Turn FindTurn(const AVStream& stream) {
  // Places 0 and 1 tell where a step to the right leads, 3 and 4 where a step down does. Only
  // signs are used, so scaling is lost and slanting turns go to the nearest quarter. With 0 at
  // places 0 and 4, 65536 at 1 and -65536 at 3, the result is {{0, -1}, {1, 0}}.
  const std::int32_t* const matrix = DisplayMatrix(stream);
  if (!matrix) return {};
  const auto sign = [&](int place) { return (matrix[place] > 0) - (matrix[place] < 0); };
  const auto size = [&](int place) { return std::abs(double(matrix[place])); };
  const bool is_quarter = size(1) + size(3) > size(0) + size(4);
  const Turn turn =
      is_quarter ? Turn{{0, sign(3)}, {sign(1), 0}} : Turn{{sign(0), 0}, {0, sign(4)}};
  // A matrix with a zero where a direction is needed would map the picture onto a line; it counts
  // as no turn.
  const bool is_whole = is_quarter ? sign(1) && sign(3) : sign(0) && sign(4);
  return is_whole ? turn : Turn();
}

// Rounds down to an even number, but not below 2: 1079.9 gives 1078 and 0.5 gives 2. Halved color
// planes need even sides.
int Even(double side) {
  return std::max(static_cast<int>(side) / 2 * 2, 2);
}

MovieForm UprightForm(const Packets& packets) {
  AVStream& stream = packets.stream();
  const AVCodecParameters& video = *stream.codecpar;
  if (video.width < 1 || video.height < 1) throw std::runtime_error("A video without a size");
  const AVRational shape = av_guess_sample_aspect_ratio(&packets.format(), &stream, nullptr);
  // Pixels that aren't square are evened out in the width: 720 x 576 with a shape of 16:15 becomes
  // 768 x 576. This has to precede the exchange of sides, since the shape is that of the stored
  // picture.
  double columns = video.width * (shape.num > 0 && shape.den > 0 ? av_q2d(shape) : 1);
  double rows = video.height;
  MovieForm form{.turn = FindTurn(stream), .frame_time = packets.FrameTime()};
  if (form.turn.ExchangesSides()) std::swap(columns, rows);
  const double larger = std::max(columns, rows) / kLongestSide;
  if (larger > 1) {
    columns /= larger;
    rows /= larger;
  }
  // Both sides shrink by 1 % until the blocks suffice. 1920 x 1920 would be 120 x 120 = 14400
  // blocks; after 29 steps it is 1434 x 1434 with 90 x 90 = 8100.
  for (; !FitsMovie(Even(columns), Even(rows)); columns *= 0.99) rows *= 0.99;
  form.columns = Even(columns);
  form.rows = Even(rows);
  return form;
}

// How long films last whose pictures follow each other at different times, as recorders of screens
// and telephones write them.
class Duration {
 public:
  explicit Duration(AVRational time_base) : base_(time_base) {}

  // Uses decoding times, because showing times jump back and forth where pictures are reordered.
  void Add(const AVPacket& packet) {
    constexpr std::int64_t kLongest = 60;  // seconds; longer ones are errors in the file
    const std::int64_t time = packet.dts - last_;
    const bool is_known = packet.dts != AV_NOPTS_VALUE && last_ != AV_NOPTS_VALUE;
    if (is_known && time > 0 && av_compare_ts(time, base_, kLongest, {1, 1}) < 0) {
      sum_ += time;
      count_ += 1;
    }
    // Set even when the step wasn't counted, so that one wrong jump doesn't spoil the steps after
    // it.
    last_ = packet.dts;
  }

  double AverageFrameTime() const {  // ms
    // Steps of 3000 and 6000 in a base of 1/90000 s average 4500, which is 50 ms. 0 means that no
    // step could be measured.
    return count_ ? 1000 * av_q2d(base_) * static_cast<double>(sum_) / count_ : 0;
  }

 private:
  const AVRational base_;
  std::int64_t last_ = AV_NOPTS_VALUE;
  std::int64_t sum_ = 0;
  int count_ = 0;
};

// Reads all packets once, which shows whether the file is whole.
VideoFacts Examine(VideoSource& source) {
  Packets packets(source);
  const AVStream& stream = packets.stream();
  const AVCodecParameters& video = *stream.codecpar;
  VideoFacts facts{.form = UprightForm(packets)};
  constexpr int kProfile = 0xFF;  // without what constrains it further
  // Every condition has to hold for the packets to be usable unchanged: a turn or a new size needs
  // coding. The mask makes constrained baseline, 66 with a flag above the low byte, plain 66
  // again, which is below High.
  facts.can_be_copied = video.codec_id == AV_CODEC_ID_H264 && video.format == AV_PIX_FMT_YUV420P &&
                        (video.profile & kProfile) <= FF_PROFILE_H264_HIGH && video.level > 0 &&
                        video.level <= kHighestLevel && facts.form.turn == Turn() &&
                        facts.form.columns == video.width && facts.form.rows == video.height;
  // Only this family of formats is held to its stated number; for others 0 lets any count pass.
  const std::int64_t expected =
      std::string_view(packets.format().iformat->name).starts_with("mov") ? stream.nb_frames : 0;
  Duration duration(stream.time_base);
  bool ends_within_picture = false;
  while (const AVPacket* packet = packets.Next()) {
    ++facts.packets;
    duration.Add(*packet);
    // Overwritten by each packet, so only the last one counts: damage in the middle is tolerated,
    // a cut end is not.
    ends_within_picture = packet->flags & AV_PKT_FLAG_CORRUPT;
    if (packet->pts == AV_NOPTS_VALUE || packet->dts == AV_NOPTS_VALUE ||
        packet->flags & AV_PKT_FLAG_DISCARD) {
      // A copy needs both times for each packet, and would have to show what the file wants
      // hidden.
      facts.can_be_copied = false;
    }
  }
  // Next gives null for a read error as well as for the end; only this tells them apart.
  Check(packets.format().pb->error, "The video can't be read to its end");
  if (ends_within_picture || facts.packets < expected) {
    throw std::runtime_error("The video ends too early");
  }
  // Less than what the file states would be that of halves of pictures.
  constexpr double kInexact = 1.02;
  const double measured = duration.AverageFrameTime();
  // With 40 ms stated, 40.5 measured changes nothing, but 41 replaces it, being above 40.8.
  if (measured > facts.form.frame_time * kInexact) facts.form.frame_time = measured;
  return facts;
}

Movie Describe(const MovieForm& form, int frames) {
  return {
      .columns = form.columns, .rows = form.rows, .frames = frames, .frame_time = form.frame_time};
}

// Nothing when the copy doesn't have as many pictures as packets, as with fields.
std::optional<Movie> CopyMovie(const VideoFacts& facts, const VideoSource& source,
                               const std::string& movie_file) {
  // Picture and sound are read in turns by two Packets, each with a source of its own.
  VideoSource video = source, sound = source;
  Packets packets(video);
  const AVRational time_base = packets.stream().time_base;
  MovieWriter writer(movie_file, *packets.stream().codecpar, time_base, &sound);
  while (AVPacket* packet = packets.Next()) {
    packets.CountFromStart(*packet);
    writer.Write(*packet, time_base);
  }
  writer.Finish();
  Film film{VideoSource(movie_file)};
  // For 100 packets, picture 99 has to exist and picture 100 must not.
  if (!film.Find(facts.packets - 1) || film.Find(facts.packets)) return std::nullopt;
  return Describe(facts.form, facts.packets);
}

Movie Encode(const FindPicture& find, MovieForm form, VideoSource* sound,
             const std::string& movie_file) {
  const AVFrame* picture = find(0);
  if (!picture) throw std::runtime_error("A video without pictures");
  // EncodeMovie gives no size, so that of the first picture is taken.
  if (form.columns == 0) {
    form.columns = picture->width;
    form.rows = picture->height;
  }
  Encoder encoder(form, ColorSpaceOf(*picture), sound, movie_file);
  // A picture may last only until the next call of `find`, so it is added before the following one
  // is asked for. The encoder's count serves as the next number.
  do encoder.Add(*picture);
  while ((picture = find(encoder.Count())));
  encoder.Finish();
  return Describe(form, encoder.Count());
}

// A movie that takes the place of images has to look like them, whatever the encoder made of it.
void CompareWithImages(const Movie& movie, const std::string& movie_file, const FindPicture& find) {
  constexpr double kMostDifferent = 10;  // on average, of 255
  const std::size_t size = std::size_t(movie.columns) * movie.rows * 3;
  std::vector<std::uint8_t> shown(size), meant(size);
  Film film{VideoSource(movie_file)};
  // Beginning, middle and end: 0, 50 and 99 of 100 frames. A single frame is compared three times.
  for (const int number : {0, movie.frames / 2, movie.frames - 1}) {
    CopyColors(film.Picture(number), movie.columns, movie.rows, shown.data());
    if (const AVFrame* image = find(number)) {
      CopyColors(*image, movie.columns, movie.rows, meant.data());
    }
    const auto difference = std::transform_reduce(
        shown.begin(), shown.end(), meant.begin(), std::int64_t(0), std::plus(),
        [](int a, int b) { return std::int64_t(std::abs(a - b)); });
    // Compares sums instead of averages: at 640 x 480 the 921600 values may differ by 9216000
    // altogether.
    if (static_cast<double>(difference) > kMostDifferent * static_cast<double>(size)) {
      throw std::runtime_error("Frame " + std::to_string(number) + " came out wrong");
    }
  }
}

}  // namespace

// Blocks that are only partly filled count in full: 1920 x 1080 has 120 x 68 = 8160, just within
// the limit.
bool FitsMovie(int columns, int rows) {
  constexpr int kBlock = 16;
  return std::max(columns, rows) <= kLongestSide &&
         (columns + kBlock - 1) / kBlock * ((rows + kBlock - 1) / kBlock) <= kMostBlocks;
}

Movie ConvertMovie(const std::string& file, const std::string& movie_file) {
  VideoSource source(file);
  const VideoFacts facts = Examine(source);
  if (facts.can_be_copied) {
    try {
      // An empty result and an error both lead to the coding below, which writes to the same path.
      if (const auto movie = CopyMovie(facts, source, movie_file)) return *movie;
    } catch (const std::runtime_error&) {  // times that MP4 doesn't take
    }
  }
  Film film(source);
  return Encode([&](int number) { return film.Find(number); }, facts.form, &source, movie_file);
}

// `find` must be able to go back: after the last picture the comparison asks for earlier ones
// again.
Movie EncodeMovie(const FindPicture& find, double frame_time, VideoSource* sound,
                  const std::string& movie_file) {
  const Movie movie = Encode(find, {.frame_time = frame_time}, sound, movie_file);
  CompareWithImages(movie, movie_file, find);
  return movie;
}

}  // namespace ostravellin
