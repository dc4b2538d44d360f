// Decoding one frame of each kind, beside the library that else would do it.

#include <benchmark/benchmark.h>

#include <memory>

#include "dcmtk/config/osconfig.h"
#include "dcmtk/dcmdata/dcrleccd.h"
#include "dcmtk/dcmdata/dcrledec.h"
#include "dcmtk/dcmjpeg/djcparam.h"
#include "dcmtk/dcmjpeg/djdijg16.h"
#include "dcmtk/dcmjpeg/djdijg8.h"
#include "dicomlib/codec/frame_codec.h"
#include "tests/dicomlib/codec/pictures.h"

namespace quennic {
namespace {

using Bytes = std::vector<std::uint8_t>;

FrameFormat format(const FrameShape& shape, int bits) {
  FrameFormat format;
  format.photometric = shape.samples == 1 ? "MONOCHROME2" : "RGB";
  format.columns = shape.columns;
  format.rows = shape.rows;
  format.samples = shape.samples;
  format.bits_allocated = 8 * shape.sample_bytes;
  format.bits_stored = bits;
  format.high_bit = bits - 1;
  return format;
}

const FrameFormat kCt = format({512, 512, 1, 2}, 12);
const FrameFormat kUltrasound = format({1024, 768, 3, 1}, 8);

Bytes pixels_of(const FrameFormat& format) {
  return picture({format.columns, format.rows, format.samples, format.bits_allocated / 8u},
                 format.bits_stored);
}

void ours(benchmark::State& state, const FrameFormat& native, E_TransferSyntax syntax) {
  Encoding encoding;
  encoding.syntax = syntax;
  encoding.quality = 90;
  encoding.colour_as_ybr = false;
  const Bytes frame = encode_frame(pixels_of(native), native, ColourOrder::kRedFirst, encoding);
  const FrameFormat stored = encoded_format(native, encoding);
  Bytes output(native.native_bytes());
  for (auto _ : state) decode_frame(frame, stored, ColourOrder::kBlueFirst, output);
  state.SetBytesProcessed(state.iterations() * output.size());
}

template <class Decoder>
void decode_with(benchmark::State& state, const FrameFormat& native, E_TransferSyntax syntax) {
  Encoding encoding;
  encoding.syntax = syntax;
  encoding.quality = 90;
  encoding.colour_as_ybr = false;
  Bytes frame = encode_frame(pixels_of(native), native, ColourOrder::kRedFirst, encoding);
  const DJCodecParameter parameters(ECC_lossyRGB, EDC_guess, EUC_never, EPC_default);
  Bytes output(native.native_bytes());
  for (auto _ : state) {
    Decoder decoder(parameters, OFFalse);
    decoder.init();
    if (decoder.decode(frame.data(), frame.size(), output.data(), output.size(), OFFalse).bad())
      state.SkipWithError("DCMTK cannot decode it");
  }
  state.SetBytesProcessed(state.iterations() * output.size());
}

void dcmtk_jpeg(benchmark::State& state) {
  decode_with<DJDecompressIJG8Bit>(state, kUltrasound, EXS_JPEGProcess1);
}
void dcmtk_lossless_jpeg(benchmark::State& state) {
  decode_with<DJDecompressIJG16Bit>(state, kCt, EXS_JPEGProcess14SV1);
}

void dcmtk_rle(benchmark::State& state, const FrameFormat& native) {
  Encoding encoding;
  encoding.syntax = EXS_RLELossless;
  encoding.colour_as_ybr = false;
  const Bytes frame = encode_frame(pixels_of(native), native, ColourOrder::kRedFirst, encoding);
  const std::size_t plane = std::size_t{native.rows} * native.columns;
  const std::size_t segments = frame[0];
  Bytes output(native.native_bytes());
  for (auto _ : state) {
    // As DCMTK's own codec goes about it: segment by segment, then byte by byte into place.
    for (std::size_t s = 0; s < segments; ++s) {
      Uint32 start, end = frame.size();
      std::memcpy(&start, &frame[4 * (s + 1)], 4);
      if (s + 1 < segments) std::memcpy(&end, &frame[4 * (s + 2)], 4);
      DcmRLEDecoder decoder(plane);
      decoder.decompress(const_cast<Uint8*>(&frame[start]), end - start);
      const Uint8* from = static_cast<const Uint8*>(decoder.getOutputBuffer());
      std::uint8_t* to = &output[segments - 1 - s];
      for (std::size_t i = 0; i < plane; ++i, to += segments) *to = from[i];
    }
    benchmark::ClobberMemory();
  }
  state.SetBytesProcessed(state.iterations() * output.size());
}

BENCHMARK_CAPTURE(ours, lossless_jpeg_ct, kCt, EXS_JPEGProcess14SV1);
BENCHMARK(dcmtk_lossless_jpeg);
BENCHMARK_CAPTURE(ours, jpeg_colour, kUltrasound, EXS_JPEGProcess1);
BENCHMARK(dcmtk_jpeg);
BENCHMARK_CAPTURE(ours, rle_ct, kCt, EXS_RLELossless);
BENCHMARK_CAPTURE(dcmtk_rle, rle_ct, kCt);
BENCHMARK_CAPTURE(ours, rle_colour, kUltrasound, EXS_RLELossless);
BENCHMARK_CAPTURE(dcmtk_rle, rle_colour, kUltrasound);
BENCHMARK_CAPTURE(ours, jpeg2000_ct, kCt, EXS_JPEG2000LosslessOnly);

}  // namespace
}  // namespace quennic
