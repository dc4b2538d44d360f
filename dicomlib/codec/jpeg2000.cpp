/*
 * Decodes and encodes JPEG 2000 codestreams with OpenJPEG. A Jpeg2000Header finds the codestream
 * in its input and checks its geometry; decode() compares that with the frame's shape and yields
 * one array of 32-bit values per component, which write_component interleaves into the frame.
 * Encoding takes the opposite way through read_component. Source and Target put memory behind
 * OpenJPEG's stream callbacks. The number of threads per frame is a setting shared by all calls.
 * Failures leave as CodecError, those of the codec with its last message.
 */
#include "dicomlib/codec/jpeg2000.h"

#include <openjpeg.h>

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstring>
#include <memory>
#include <string>

#include "dicomlib/codec/worker_pool.h"

namespace quennic {
namespace {

// Atomic because it may be set while other threads decode.
std::atomic<int> threads_per_frame{1};

// Makes a C release function part of the pointer's type, so the pointers below need no deleter
// passed to them.
template <auto Function>
struct Release {
  template <class T>
  void operator()(T* object) const {
    Function(object);
  }
};
using Codec = std::unique_ptr<opj_codec_t, Release<opj_destroy_codec>>;
using Image = std::unique_ptr<opj_image_t, Release<opj_image_destroy>>;
using Stream = std::unique_ptr<opj_stream_t, Release<opj_stream_destroy>>;

// A codec that keeps its last error message in `error`.
Codec prepare(opj_codec_t* created, std::string& error) {
  // Owned at once, so that the codec is released however the caller leaves.
  Codec codec(created);
  if (!codec) throw CodecError("no JPEG 2000 codec");
  // The codec keeps the address of `error`, so the string has to outlive it; the callers declare
  // it first for that reason. The handler captures nothing, because OpenJPEG takes a plain
  // function pointer.
  opj_set_error_handler(
      codec.get(), [](const char* text, void* error) { *static_cast<std::string*>(error) = text; },
      &error);
  return codec;
}

// The message is taken by reference because it is often set by the very call that forms the first
// argument; a copy could be made too early.
void check(bool succeeded, const std::string& error) {
  if (!succeeded) throw CodecError("JPEG 2000: " + error);
}

struct Source {
  std::span<const std::uint8_t> bytes;
  // Never beyond the end of `bytes`, which the subtractions in the callbacks rely on.
  std::size_t position = 0;
};

// The stream keeps a pointer to `source`, which therefore must stay in place until the stream is
// gone.
Stream open(Source& source) {
  // The buffer is 1 MiB, or less when the whole codestream is shorter.
  Stream stream(opj_stream_create(std::min<std::size_t>(source.bytes.size(), 1 << 20), OPJ_TRUE));
  if (!stream) throw CodecError("no memory for a JPEG 2000 stream");
  opj_stream_set_user_data(stream.get(), &source, nullptr);
  opj_stream_set_user_data_length(stream.get(), source.bytes.size());
  opj_stream_set_read_function(
      stream.get(), [](void* buffer, OPJ_SIZE_T length, void* data) -> OPJ_SIZE_T {
        auto& source = *static_cast<Source*>(data);
        const std::size_t count = std::min(length, source.bytes.size() - source.position);
        // OpenJPEG takes -1, not 0, as the end of the data.
        if (count == 0) return static_cast<OPJ_SIZE_T>(-1);
        std::memcpy(buffer, &source.bytes[source.position], count);
        source.position += count;
        return count;
      });
  opj_stream_set_skip_function(stream.get(), [](OPJ_OFF_T count, void* data) -> OPJ_OFF_T {
    auto& source = *static_cast<Source*>(data);
    if (count < 0) return -1;
    const std::size_t left = source.bytes.size() - source.position;
    // A skip past the end stops there and reports what it did: of 100 bytes with 40 left, 40.
    const std::size_t skipped = std::min<std::size_t>(count, left);
    source.position += skipped;
    return skipped;
  });
  opj_stream_set_seek_function(stream.get(), [](OPJ_OFF_T position, void* data) -> OPJ_BOOL {
    auto& source = *static_cast<Source*>(data);
    // The position just after the last byte is still valid; reading there reports the end.
    if (position < 0 || static_cast<std::size_t>(position) > source.bytes.size()) return OPJ_FALSE;
    source.position = position;
    return OPJ_TRUE;
  });
  return stream;
}

// The codestream grows as it is written; the encoder also goes back to fill in lengths.
struct Target {
  std::vector<std::uint8_t> bytes;
  std::size_t position = 0;
};

Stream open(Target& target) {
  Stream stream(opj_stream_create(1 << 20, OPJ_FALSE));
  if (!stream) throw CodecError("no memory for a JPEG 2000 stream");
  opj_stream_set_user_data(stream.get(), &target, nullptr);
  opj_stream_set_write_function(stream.get(),
                                [](void* buffer, OPJ_SIZE_T length, void* data) -> OPJ_SIZE_T {
                                  auto& target = *static_cast<Target*>(data);
                                  const std::size_t end = target.position + length;
                                  // Grows only when the write passes the end. Four bytes written
                                  // at position 6 of 1000 replace what was there and keep the
                                  // rest.
                                  if (target.bytes.size() < end) target.bytes.resize(end);
                                  std::memcpy(&target.bytes[target.position], buffer, length);
                                  target.position = end;
                                  return length;
                                });
  opj_stream_set_skip_function(stream.get(), [](OPJ_OFF_T count, void* data) -> OPJ_OFF_T {
    // Moves the position only. If a write follows beyond the end, resizing fills the gap with
    // zeros.
    static_cast<Target*>(data)->position += count;
    return count;
  });
  opj_stream_set_seek_function(stream.get(), [](OPJ_OFF_T position, void* data) -> OPJ_BOOL {
    static_cast<Target*>(data)->position = position;
    return OPJ_TRUE;
  });
  return stream;
}

void use_threads(opj_codec_t* codec) {
  // A worker of the pool shares the processor with the others already, so its frames get no
  // threads of their own. OpenJPEG wants the number after the codec's setup and before the header
  // is read or compression starts, which is where both callers set it.
  const int threads = WorkerPool::is_worker() ? 1 : Jpeg2000Threads();
  if (threads > 1) opj_codec_set_threads(codec, threads);
}

// Writes one component as every samples-th sample of the frame. A subsampled one is repeated.
template <class Sample>
void write_component(const opj_image_comp_t& component, const FrameShape& shape,
                     std::uint8_t* output) {
  // Bytes from one sample of this component to its next: 6 for three samples of two bytes.
  const std::size_t step = shape.samples * sizeof(Sample);
  for (std::size_t y = 0; y < shape.rows; ++y) {
    // With dy = 2, rows 4 and 5 of the frame both read row 2 of the component. The limit keeps the
    // last rows inside it.
    const std::size_t row = std::min<std::size_t>(y / component.dy, component.h - 1);
    const OPJ_INT32* from = component.data + row * component.w;
    const auto write = [&](OPJ_INT32 value) {
      // Keeps the low bits, so a signed -1 is stored as 0xFF or 0xFFFF.
      const auto sample = static_cast<Sample>(value);
      std::memcpy(output, &sample, sizeof sample);
      output += step;
    };
    // Without subsampling, the common case, no division per pixel is needed.
    if (component.dx == 1) {
      for (std::size_t x = 0; x < shape.columns; ++x) write(from[x]);
    } else {
      for (std::size_t x = 0; x < shape.columns; ++x)
        write(from[std::min<std::size_t>(x / component.dx, component.w - 1)]);
    }
  }
}

void write_component(const opj_image_comp_t& component, const FrameShape& shape,
                     std::uint8_t* output) {
  // Keeps the template above inside the component's data. An empty component would make `w - 1`
  // wrap, and a dx of zero fails here before anything is divided by it. The products are 64-bit
  // because two 32-bit factors can overflow. A frame of 5 columns with dx = 2 needs a width of at
  // least 3.
  if (!component.data || component.w == 0 || component.h == 0 ||
      std::uint64_t{component.w} * component.dx < shape.columns ||
      std::uint64_t{component.h} * component.dy < shape.rows)
    throw CodecError("a JPEG 2000 component without all of its samples");
  if (shape.sample_bytes == 1)
    write_component<std::uint8_t>(component, shape, output);
  else
    write_component<std::uint16_t>(component, shape, output);
}

template <class Sample>
void read_component(const std::uint8_t* from, const FrameShape& shape,
                    opj_image_comp_t& component) {
  // For 12 bits this gives 0 to 4095 unsigned and -2048 to 2047 signed. Values outside are
  // clamped, since the codec is told that samples have no more bits than this.
  const OPJ_INT32 highest = (1 << (component.sgnd ? component.prec - 1 : component.prec)) - 1;
  const OPJ_INT32 lowest = component.sgnd ? -highest - 1 : 0;
  for (std::size_t i = 0; i < shape.pixels(); ++i, from += shape.samples * sizeof(Sample)) {
    Sample sample;
    // Copied because the samples need not be aligned.
    std::memcpy(&sample, from, sizeof sample);
    component.data[i] = std::clamp<OPJ_INT32>(sample, lowest, highest);
  }
}

void read_component(const std::uint8_t* from, const FrameShape& shape,
                    opj_image_comp_t& component) {
  // The type decides how a byte is widened: 0xFF is -1 as a signed sample and 255 as an unsigned
  // one.
  if (shape.sample_bytes == 1 && component.sgnd)
    read_component<std::int8_t>(from, shape, component);
  else if (shape.sample_bytes == 1)
    read_component<std::uint8_t>(from, shape, component);
  else if (component.sgnd)
    read_component<std::int16_t>(from, shape, component);
  else
    read_component<std::uint16_t>(from, shape, component);
}

// Component of the codestream that is the s-th sample of a pixel.
std::uint32_t component_of(std::uint32_t s, const FrameShape& shape, ColorOrder order) {
  // Blue first maps 0, 1, 2 to 2, 1, 0 and leaves a fourth sample alone. The mapping is its own
  // inverse, so decoding and encoding share it.
  return shape.samples >= 3 && s < 3 && order == ColorOrder::kBlueFirst ? 2 - s : s;
}

std::uint32_t big_endian(const std::uint8_t* bytes, int count) {
  std::uint32_t value = 0;
  for (int i = 0; i < count; ++i) value = value << 8 | bytes[i];
  return value;
}

// The position of the tile-part that declares more bytes than the codestream still has; its size
// when there is none (ISO/IEC 15444-1, A.4.2).
std::size_t find_truncated_tile_part(std::span<const std::uint8_t> codestream) {
  // Walks from marker to marker without looking into the coded data. The condition of the loop
  // keeps the fields read here inside the codestream, and each step goes forward by at least two
  // bytes, so the walk ends.
  constexpr std::uint32_t kStartOfTilePart = 0xFF90, kEnd = 0xFFD9;
  constexpr std::size_t kTilePartHeader = 12;
  std::size_t at = 2;
  while (at + kTilePartHeader <= codestream.size()) {
    const std::uint32_t marker = big_endian(&codestream[at], 2);
    if (marker == kEnd) break;
    if (marker == kStartOfTilePart) {
      const std::size_t length = big_endian(&codestream[at + 6], 4);
      // The length counts from the marker itself. At position 200 of 1000 bytes, a tile-part that
      // declares 900 has only 800 left and is the one looked for.
      if (length > codestream.size() - at) return at;
      if (length < kTilePartHeader) break;  // 0: up to the end
      at += length;
    } else {
      // The length of other segments includes its own two bytes but not the two of the marker.
      at += 2 + big_endian(&codestream[at + 2], 2);
    }
  }
  return codestream.size();
}

struct Decoded {
  Image image;
  bool transformed = false;  // its color was
};

// The frame, halved so many times or as often as it can be.
Decoded decode(const Jpeg2000Header& header, const FrameShape& shape, int halvings) {
  // Compared before OpenJPEG allocates anything, because the caller's buffers are sized by the
  // shape. Samples are written in one or two bytes, hence the limit of 16 bits.
  if (header.columns != shape.columns || header.rows != shape.rows ||
      header.components != shape.samples ||
      header.precision > 8 * static_cast<int>(shape.sample_bytes) || header.precision > 16)
    throw CodecError("the JPEG 2000 codestream has another geometry than the image");

  std::string error;
  const Codec codec = prepare(opj_create_decompress(OPJ_CODEC_J2K), error);
  opj_dparameters_t parameters;
  opj_set_default_decoder_parameters(&parameters);
  check(opj_setup_decoder(codec.get(), &parameters), error);
  // Of a truncated frame, show what there is.
  opj_decoder_set_strict_mode(codec.get(), OPJ_FALSE);
  use_threads(codec.get());

  // The decoder takes memory for what a tile-part declares: let a truncated one declare what is
  // there.
  Source source{header.codestream};
  // Declared before the stream, which reads from it until the end. It stays empty unless a length
  // has to change, as the caller's bytes are read-only.
  std::vector<std::uint8_t> mended;
  if (const std::size_t at = find_truncated_tile_part(source.bytes); at < source.bytes.size()) {
    mended.assign(source.bytes.begin(), source.bytes.end());
    // Writes the bytes that are left over the declared length, highest byte first: 800 becomes 00
    // 00 03 20.
    for (int i = 0; i < 4; ++i)
      mended[at + 6 + i] = static_cast<std::uint8_t>((mended.size() - at) >> (24 - 8 * i));
    source.bytes = mended;
  }
  const Stream stream = open(source);
  opj_image_t* read = nullptr;
  const bool has_header = opj_read_header(stream.get(), codec.get(), &read);
  // Owned before the result is checked, so that an image made by a failed call is released too.
  Decoded decoded{Image(read)};
  check(has_header, error);

  if (opj_codestream_info_v2_t* info = opj_get_cstr_info(codec.get())) {
    const opj_tile_info_v2_t& tile = info->m_default_tile_info;
    decoded.transformed = tile.mct != 0;
    // Six resolutions allow five halvings, so a request for eight becomes five; the decoder would
    // refuse more than there are. This needs the header, and has to come before the decoding.
    const int most = tile.tccp_info ? static_cast<int>(tile.tccp_info->numresolutions) - 1 : 0;
    halvings = std::clamp(halvings, 0, std::max(most, 0));
    opj_destroy_cstr_info(&info);
  }
  if (halvings > 0) check(opj_set_decoded_resolution_factor(codec.get(), halvings), error);
  check(opj_decode(codec.get(), stream.get(), decoded.image.get()), error);
  return decoded;
}

}  // namespace

Jpeg2000Header::Jpeg2000Header(std::span<const std::uint8_t> stream) {
  // Start of codestream, then its image and tile size (ISO/IEC 15444-1, A.5.1).
  constexpr std::uint8_t kStart[] = {0xFF, 0x4F, 0xFF, 0x51};
  // Skips whatever precedes the codestream, such as the boxes of a file format. When nothing is
  // found the rest is empty and fails the next test.
  const auto start =
      std::search(stream.begin(), stream.end(), std::begin(kStart), std::end(kStart));
  codestream = stream.subspan(start - stream.begin());
  // 45 bytes reach to the end of the first component's three-byte entry, so the fixed offsets
  // below are in range.
  if (codestream.size() < 45) throw CodecError("not a JPEG 2000 codestream");
  // The eight fields of four bytes start at offset 8, after two markers, the segment's length and
  // its capabilities.
  const auto field = [&](std::size_t index) { return big_endian(&codestream[8 + 4 * index], 4); };
  // Held in 64 bits so that the sums and products below do not wrap.
  const std::uint64_t right = field(0), bottom = field(1), left = field(2), top = field(3);
  const std::uint64_t tile_width = field(4), tile_height = field(5);
  const std::uint64_t tile_left = field(6), tile_top = field(7);
  components = big_endian(&codestream[40], 2);
  // The highest bit says whether samples are signed; the others hold the precision less one. Both
  // 0x0B and 0x8B give 12. Only the first component is read.
  precision = (codestream[42] & 0x7F) + 1;
  // Tested before the subtractions and divisions, which would wrap or divide by zero.
  if (right <= left || bottom <= top || !tile_width || !tile_height || tile_left > left ||
      tile_top > top || !components)
    throw CodecError("an empty JPEG 2000 image");
  columns = static_cast<std::uint32_t>(right - left);
  rows = static_cast<std::uint32_t>(bottom - top);

  // The decoder sets up every tile before it reads the first; each takes at least a header.
  constexpr std::size_t kTileHeaderBytes = 14;
  // Rounds up in both directions. An image of 1000 x 1000 with tiles of 256 has 4 x 4 = 16 of
  // them, which takes at least 16 * 14 = 224 bytes.
  const std::uint64_t tiles = ((right - tile_left + tile_width - 1) / tile_width) *
                              ((bottom - tile_top + tile_height - 1) / tile_height);
  if (tiles > codestream.size() / kTileHeaderBytes || components > codestream.size() / 3)
    throw CodecError("a JPEG 2000 codestream with more tiles than data");
}

void SetJpeg2000Threads(int count) {
  threads_per_frame = std::max(count, 1);
}
int Jpeg2000Threads() {
  return threads_per_frame;
}

// Returns whether the codestream's color transform was undone on three samples. The caller needs
// this to know what order and color model the output has.
bool DecodeJpeg2000Frame(const Jpeg2000Header& header, const FrameShape& shape, ColorOrder order,
                         std::span<std::uint8_t> output) {
  const Decoded decoded = decode(header, shape, 0);
  const bool transformed = decoded.transformed && shape.samples == 3;
  // Without the transform the components may not be red, green and blue, so they keep the order of
  // the codestream.
  if (!transformed) order = ColorOrder::kRedFirst;
  for (std::uint32_t s = 0; s < shape.samples; ++s)
    write_component(decoded.image->comps[component_of(s, shape, order)], shape,
                    &output[s * shape.sample_bytes]);
  return transformed;
}

// Fewer halvings may be done than asked for, so the caller has to use the shape that is returned.
// 512 x 512 halved twice gives 128 x 128.
FrameShape DecodeReducedJpeg2000Frame(const Jpeg2000Header& header, const FrameShape& shape,
                                      int halvings, std::span<std::uint8_t> output) {
  if (shape.samples != 1) throw CodecError("a reduced JPEG 2000 frame has to be gray");
  const Decoded decoded = decode(header, shape, halvings);
  const opj_image_comp_t& component = decoded.image->comps[0];
  const FrameShape reduced{component.w, component.h, 1, shape.sample_bytes};
  // The size is known only after decoding, and has to be tested before the write.
  if (reduced.bytes() > output.size()) throw CodecError("a reduced JPEG 2000 frame that grew");
  write_component(component, reduced, output.data());
  return reduced;
}

std::vector<std::uint8_t> EncodeJpeg2000Frame(std::span<const std::uint8_t> pixels,
                                              const FrameShape& shape,
                                              const Jpeg2000Options& options) {
  if (pixels.size() != shape.bytes()) throw CodecError("a frame of another size than its geometry");
  // Also ensures that both sides are at least 1, which the number of resolutions below needs.
  if (pixels.empty() || shape.sample_bytes > 2)
    throw CodecError("JPEG 2000 holds samples of one or two bytes");
  const bool lossless = options.ratio <= 1;
  const std::uint32_t bits_allocated = 8 * shape.sample_bytes;
  // Lossless coding keeps all allocated bits, so bits above the stored ones survive and nothing is
  // clamped. Lossy coding uses the stored bits, so that no data is spent on empty ones.
  const std::uint32_t precision =
      lossless ? bits_allocated : std::clamp<std::uint32_t>(options.bits_stored, 1, bits_allocated);

  std::vector<opj_image_cmptparm_t> components(shape.samples);
  for (auto& component : components) {
    component = {};
    component.dx = component.dy = 1;
    component.w = shape.columns;
    component.h = shape.rows;
    component.prec = precision;
    component.sgnd = options.is_signed;
  }
  const Image image(opj_image_create(shape.samples, components.data(),
                                     shape.samples >= 3 ? OPJ_CLRSPC_SRGB : OPJ_CLRSPC_GRAY));
  if (!image) throw CodecError("no memory for a JPEG 2000 image");
  // The image has an extent of its own beside the sizes of its components; its origin stays at
  // zero.
  image->x1 = shape.columns;
  image->y1 = shape.rows;
  for (std::uint32_t s = 0; s < shape.samples; ++s)
    read_component(&pixels[s * shape.sample_bytes], shape,
                   image->comps[component_of(s, shape, options.order)]);

  opj_cparameters_t parameters;
  opj_set_default_encoder_parameters(&parameters);
  parameters.tcp_numlayers = 1;
  parameters.cp_disto_alloc = 1;
  // The ratio refers to allocated bits, while OpenJPEG counts from the precision. Ratio 10 with 12
  // bits in 16 becomes 10 * 12 / 16 = 7.5, which is 1.6 bits per sample either way. A rate of 0
  // sets no limit.
  parameters.tcp_rates[0] =
      lossless ? 0 : static_cast<float>(options.ratio) * precision / bits_allocated;
  // The reversible wavelet restores samples exactly; the other one compresses better.
  parameters.irreversible = !lossless;
  parameters.tcp_mct = shape.samples >= 3;
  // Each level halves the image; none may halve it to nothing.
  parameters.numresolution =
      std::min<int>(parameters.numresolution, std::bit_width(std::min(shape.columns, shape.rows)));

  std::string error;
  const Codec codec = prepare(opj_create_compress(OPJ_CODEC_J2K), error);
  check(opj_setup_encoder(codec.get(), &parameters, image.get()), error);
  // Differences between colors take a bit more than the colors. Without it, patterns of pure colors
  // can exceed what a coefficient holds, which destroys the image.
  const char* const wider[] = {"GUARD_BITS=3", nullptr};
  if (parameters.tcp_mct) check(opj_encoder_set_extra_options(codec.get(), wider), error);
  use_threads(codec.get());
  Target target;
  {
    // Closed at the end of this block, before the bytes it points to are moved out.
    const Stream stream = open(target);
    check(opj_start_compress(codec.get(), image.get(), stream.get()), error);
    check(opj_encode(codec.get(), stream.get()), error);
    // Flushes what is still buffered, so the target is complete only after this call.
    check(opj_end_compress(codec.get(), stream.get()), error);
  }
  // A member is not moved by a plain return, which would copy the whole codestream.
  return std::move(target.bytes);
}

}  // namespace quennic
