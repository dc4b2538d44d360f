// Compressing a whole object, beside one core that does the same frame after frame.

#include <benchmark/benchmark.h>

#include "dcmtk/dcmdata/dcdeftag.h"
#include "dicomlib/codec/syntax_change.h"
#include "dicomlib/frames.h"
#include "dicomlib/item_access.h"
#include "tests/dicomlib/codec/pictures.h"

namespace quennic {
namespace {

constexpr std::uint32_t kFrames = 300;

DataObject study() {
  FrameFormat format;
  format.photometric = "MONOCHROME2";
  format.columns = format.rows = 512;
  format.bits_allocated = 16;
  format.bits_stored = 12;
  format.high_bit = 11;
  const std::size_t size = format.native_bytes();
  const auto frame = picture({512, 512, 1, 2}, 12);
  NativePixels pixels(kFrames * size);
  for (std::uint32_t i = 0; i < kFrames; ++i)
    std::copy(frame.begin(), frame.end(), pixels.bytes().begin() + i * size);
  DataObject object;
  std::move(pixels).put_into(object.dataset());
  PutFormat(object.dataset(), format);
  PutStringElement(DCM_NumberOfFrames, std::to_string(kFrames).c_str(), &object.dataset());
  return object;
}

Encoding to(std::int64_t syntax) {
  Encoding encoding;
  encoding.syntax = static_cast<QuennicTransferSyntax>(syntax);
  return encoding;
}

void all_cores(benchmark::State& state) {
  const DataObject original = study();
  for (auto _ : state) {
    state.PauseTiming();
    DataObject object(original);
    state.ResumeTiming();
    CompressImage(object, to(state.range(0)), false);
  }
  state.SetItemsProcessed(state.iterations() * kFrames);
}

void one_core(benchmark::State& state) {
  DataObject object = study();
  const Encoding encoding = to(state.range(0));
  for (auto _ : state) {
    const StoredFrames frames(object);
    EncodedFrames result;
    std::vector<std::uint8_t> pixels(frames.format().native_bytes());
    for (std::uint32_t i = 0; i < kFrames; ++i) {
      decode_frame(frames.read(i), frames.format(), ColorOrder::kRedFirst, pixels);
      result.append(encode_frame(pixels, frames.format(), ColorOrder::kRedFirst, encoding));
    }
  }
  state.SetItemsProcessed(state.iterations() * kFrames);
}

BENCHMARK(one_core)
    ->Arg(QUENNIC_SYNTAX_JPEG_LOSSLESS_FIRST_ORDER)
    ->Arg(QUENNIC_SYNTAX_JPEG_2000_LOSSLESS)
    ->UseRealTime();
BENCHMARK(all_cores)
    ->Arg(QUENNIC_SYNTAX_JPEG_LOSSLESS_FIRST_ORDER)
    ->Arg(QUENNIC_SYNTAX_JPEG_2000_LOSSLESS)
    ->UseRealTime();

}  // namespace
}  // namespace quennic
