// Decoding one frame of each kind, beside the library that would do it otherwise.

#include <benchmark/benchmark.h>
#include <openjpeg.h>

#include <functional>

#include "dcmtk/dcmdata/dcfcache.h"
#include "dcmtk/dcmdata/dcpixel.h"
#include "dcmtk/dcmdata/dcrledrg.h"
#include "dcmtk/dcmdata/dctk.h"
#include "dcmtk/dcmjpeg/djdecode.h"
#include "dcmtk/dcmjpls/djdecode.h"
#include "dcmtk/dcmjpls/djencode.h"
#include "dicomlib/codec/syntax_change.h"
#include "dicomlib/frames.h"
#include "tests/dicomlib/codec/pictures.h"

namespace quennic {
namespace {

const FrameShape kCt{512, 512, 1, 2};
const FrameShape kUltrasound{1024, 768, 3, 1};

// An image of one frame in this syntax.
DataObject image(const FrameShape& shape, QuennicTransferSyntax syntax) {
  FrameFormat format;
  format.photometric = shape.samples == 1 ? "MONOCHROME2" : "RGB";
  format.columns = static_cast<std::uint16_t>(shape.columns);
  format.rows = static_cast<std::uint16_t>(shape.rows);
  format.samples = static_cast<std::uint16_t>(shape.samples);
  format.bits_allocated = static_cast<std::uint16_t>(8 * shape.sample_bytes);
  format.bits_stored = shape.sample_bytes == 1 ? 8 : 12;
  format.high_bit = format.bits_stored - 1;
  NativePixels pixels(shape.bytes());
  const auto frame = picture(shape, format.bits_stored);
  std::copy(frame.begin(), frame.end(), pixels.bytes().begin());
  DataObject object;
  std::move(pixels).put_into(object.dataset());
  PutFormat(object.dataset(), format);

  if (syntax == QUENNIC_SYNTAX_JPEG_LS_LOSSLESS) {
    // The library does not write JPEG-LS.
    DJLSEncoderRegistration::registerCodecs();
    object.dataset().chooseRepresentation(CarrierOf(syntax), nullptr);
    object.dataset().removeAllButCurrentRepresentations();
    object.dataset().declare(syntax);
    DJLSEncoderRegistration::cleanup();
    return object;
  }
  Encoding encoding;
  encoding.syntax = syntax;
  encoding.quality = 90;
  encoding.color_as_ybr = false;
  CompressImage(object, encoding, false);
  return object;
}

void ours(benchmark::State& state, const FrameShape& shape, QuennicTransferSyntax syntax) {
  DataObject object = image(shape, syntax);
  const StoredFrames frames(object);
  std::vector<std::uint8_t> output(shape.bytes());
  for (auto _ : state) frames.decode(0, ColorOrder::kBlueFirst, output);
  state.SetBytesProcessed(state.iterations() * output.size());
}

void dcmtk(benchmark::State& state, const FrameShape& shape, QuennicTransferSyntax syntax) {
  DJDecoderRegistration::registerCodecs();
  DJLSDecoderRegistration::registerCodecs();
  DcmRLEDecoderRegistration::registerCodecs();
  DataObject object = image(shape, syntax);
  auto* pixels = dynamic_cast<DcmPixelData*>(object.dataset().find(DCM_PixelData));
  std::vector<std::uint8_t> output(shape.bytes());
  for (auto _ : state) {
    Uint32 fragment = 0;
    OFString color_model;
    if (pixels
            ->getUncompressedFrame(&object.dataset(), 0, fragment, output.data(),
                                   static_cast<Uint32>(output.size()), color_model)
            .bad())
      state.SkipWithError("DCMTK cannot decode it");
  }
  state.SetBytesProcessed(state.iterations() * output.size());
  DcmRLEDecoderRegistration::cleanup();
  DJLSDecoderRegistration::cleanup();
  DJDecoderRegistration::cleanup();
}

// OpenJPEG alone, which leaves the samples in planes of 32 bits.
void openjpeg(benchmark::State& state, const FrameShape& shape, QuennicTransferSyntax syntax) {
  DataObject object = image(shape, syntax);
  const auto stream_bytes = StoredFrames(object).read(0);
  for (auto _ : state) {
    std::size_t position = 0;
    std::pair source{&stream_bytes, &position};
    opj_stream_t* stream = opj_stream_create(1 << 20, OPJ_TRUE);
    opj_stream_set_user_data(stream, &source, nullptr);
    opj_stream_set_user_data_length(stream, stream_bytes.size());
    opj_stream_set_read_function(stream,
                                 [](void* buffer, OPJ_SIZE_T length, void* data) -> OPJ_SIZE_T {
                                   auto& [bytes, at] = *static_cast<decltype(source)*>(data);
                                   const std::size_t count = std::min(length, bytes->size() - *at);
                                   if (count == 0) return static_cast<OPJ_SIZE_T>(-1);
                                   std::memcpy(buffer, bytes->data() + *at, count);
                                   *at += count;
                                   return count;
                                 });
    opj_codec_t* codec = opj_create_decompress(OPJ_CODEC_J2K);
    opj_dparameters_t parameters;
    opj_set_default_decoder_parameters(&parameters);
    opj_setup_decoder(codec, &parameters);
    opj_image_t* image = nullptr;
    if (!opj_read_header(stream, codec, &image) || !opj_decode(codec, stream, image))
      state.SkipWithError("OpenJPEG cannot decode it");
    opj_image_destroy(image);
    opj_destroy_codec(codec);
    opj_stream_destroy(stream);
  }
  state.SetBytesProcessed(state.iterations() * shape.bytes());
}

#define BESIDE(peer, name, shape, syntax)       \
  BENCHMARK_CAPTURE(ours, name, shape, syntax); \
  BENCHMARK_CAPTURE(peer, name, shape, syntax)

BESIDE(dcmtk, lossless_jpeg_ct, kCt, QUENNIC_SYNTAX_JPEG_LOSSLESS_FIRST_ORDER);
BESIDE(dcmtk, lossless_jpeg_color, kUltrasound, QUENNIC_SYNTAX_JPEG_LOSSLESS_FIRST_ORDER);
BESIDE(dcmtk, jpeg_color, kUltrasound, QUENNIC_SYNTAX_JPEG_BASELINE);
BESIDE(dcmtk, jpeg_ct, kCt, QUENNIC_SYNTAX_JPEG_EXTENDED);
BESIDE(dcmtk, jpeg_ls_ct, kCt, QUENNIC_SYNTAX_JPEG_LS_LOSSLESS);
BESIDE(dcmtk, rle_ct, kCt, QUENNIC_SYNTAX_RLE);
BESIDE(dcmtk, rle_color, kUltrasound, QUENNIC_SYNTAX_RLE);
BESIDE(openjpeg, jpeg2000_ct, kCt, QUENNIC_SYNTAX_JPEG_2000_LOSSLESS);
BESIDE(openjpeg, jpeg2000_color, kUltrasound, QUENNIC_SYNTAX_JPEG_2000_LOSSLESS);

}  // namespace
}  // namespace quennic
