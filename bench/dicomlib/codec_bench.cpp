#include <benchmark/benchmark.h>

#include <memory>

#include "dcmtk/config/osconfig.h"
#include "dcmtk/dcmjpeg/djcparam.h"
#include "dcmtk/dcmjpeg/djdijg16.h"
#include "dicomlib/codec/jpeg_headers.h"
#include "dicomlib/codec/jpeg_lossless.h"
#include "tests/dicomlib/codec/pictures.h"

namespace quennic {
namespace {

const FrameShape kCt{512, 512, 1, 2};

void LosslessJpeg_Ours(benchmark::State& state) {
  const auto stream = EncodeLosslessJpegFrame(picture(kCt, 12), kCt);
  std::vector<std::uint8_t> output(kCt.bytes());
  for (auto _ : state)
    DecodeLosslessJpegFrame(JpegHeaders(stream), LosslessJpegDialect::kStandard, kCt, output);
  state.SetBytesProcessed(state.iterations() * kCt.bytes());
}
BENCHMARK(LosslessJpeg_Ours);

void LosslessJpeg_Dcmtk(benchmark::State& state) {
  const DJCodecParameter parameters(ECC_lossyRGB, EDC_never, EUC_never, EPC_default);
  auto stream = EncodeLosslessJpegFrame(picture(kCt, 12), kCt);
  std::vector<std::uint8_t> output(kCt.bytes());
  for (auto _ : state) {
    DJDecompressIJG16Bit decoder(parameters, OFFalse);
    decoder.init();
    decoder.decode(stream.data(), stream.size(), output.data(), output.size(), OFFalse);
  }
  state.SetBytesProcessed(state.iterations() * kCt.bytes());
}
BENCHMARK(LosslessJpeg_Dcmtk);

void LosslessJpeg_Encode(benchmark::State& state) {
  const auto pixels = picture(kCt, 12);
  for (auto _ : state) benchmark::DoNotOptimize(EncodeLosslessJpegFrame(pixels, kCt));
  state.SetBytesProcessed(state.iterations() * kCt.bytes());
}
BENCHMARK(LosslessJpeg_Encode);

}  // namespace
}  // namespace quennic
