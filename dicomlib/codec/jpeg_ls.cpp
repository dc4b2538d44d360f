#include "dicomlib/codec/jpeg_ls.h"

#include <algorithm>
#include <memory>
#include <vector>

#include "dcmtk/config/osconfig.h"
#include "dcmtk/dcmdata/dcpixseq.h"
#include "dcmtk/dcmdata/dcpxitem.h"
#include "dcmtk/dcmdata/dctk.h"
#include "dcmtk/dcmjpls/djcodecd.h"
#include "dcmtk/dcmjpls/djcparam.h"
#include "dicomlib/codec/color.h"
#include "dicomlib/codec/jpeg_headers.h"

namespace quennic {
namespace {

void check(const OFCondition& condition) {
  if (condition.bad()) throw CodecError(condition.text());
}

void append_fragment(DcmPixelSequence& sequence, std::span<const std::uint8_t> bytes) {
  auto fragment = std::make_unique<DcmPixelItem>(DcmTag(DCM_PixelItemTag, EVR_OB));
  check(fragment->putUint8Array(bytes.data(), static_cast<unsigned long>(bytes.size())));
  check(sequence.insert(fragment.release()));
}

OFCondition decode(std::span<const std::uint8_t> stream, DcmItem& geometry,
                   std::span<std::uint8_t> output) {
  DcmPixelSequence sequence(DcmTag(DCM_PixelData, EVR_OB));
  append_fragment(sequence, {});
  append_fragment(sequence, stream);
  static const DJLSCodecParameter parameters(EJLSUC_never, EJLSPC_colorByPixel, OFTrue);
  Uint32 fragment = 1;
  OFString color_model;
  return DJLSNearLosslessDecoder().decodeFrame(nullptr, &sequence, &parameters, &geometry, 0,
                                               fragment, output.data(),
                                               static_cast<Uint32>(output.size()), color_model);
}

// For samples of less than 8 bits DCMTK's decoder begins with other thresholds than the standard's
// (ISO 14495-1, C.2.4.1.1.1). A stream may name them.
std::vector<std::uint8_t> with_thresholds(std::span<const std::uint8_t> stream,
                                          const JpegHeaders& headers) {
  const int most = (1 << headers.precision) - 1;
  const int near = headers.predictor;  // what stands in its place in JPEG-LS
  const int factor = 256 / (most + 1);
  const auto threshold = [&](int least, int basic, int steps, int above) {
    const int value = std::max(least, basic / factor + steps * near);
    return value > most || value < above ? above : value;
  };
  const int first = threshold(2, 3, 3, near + 1);
  const int second = threshold(3, 7, 5, first);
  const int third = threshold(4, 21, 7, second);
  constexpr int kReset = 64;

  constexpr std::size_t kStart = 2;  // the marker that begins every stream
  std::vector<std::uint8_t> named(stream.begin(), stream.begin() + kStart);
  named.insert(named.end(), {0xFF, 0xF8, 0, 13, 1});
  for (const int value : {most, first, second, third, kReset}) {
    named.push_back(static_cast<std::uint8_t>(value >> 8));
    named.push_back(static_cast<std::uint8_t>(value));
  }
  named.insert(named.end(), stream.begin() + kStart, stream.end());
  return named;
}

}  // namespace

void DecodeJpegLsFrame(std::span<const std::uint8_t> stream, const JpegHeaders& headers,
                       const FrameShape& shape, std::span<std::uint8_t> output) {
  // DCMTK's decoder takes its input from a pixel sequence and the geometry from an item, into which
  // it also writes: both are made for this frame alone.
  const std::uint16_t sample_bytes = headers.precision > 8 ? 2 : 1;
  DcmItem item;
  const std::pair<DcmTagKey, std::size_t> geometry[] = {
      {DCM_SamplesPerPixel, shape.samples}, {DCM_Rows, shape.rows},
      {DCM_Columns, shape.columns},         {DCM_BitsAllocated, 8 * sample_bytes},
      {DCM_BitsStored, headers.precision},  {DCM_HighBit, headers.precision - 1},
      {DCM_PlanarConfiguration, 0},
  };
  for (const auto& [tag, value] : geometry)
    check(item.putAndInsertUint16(tag, static_cast<Uint16>(value)));
  check(item.putAndInsertString(DCM_PhotometricInterpretation,
                                shape.samples == 1 ? "MONOCHROME2" : "RGB"));

  const auto decoded = output.first(shape.pixels() * shape.samples * sample_bytes);
  OFCondition result = decode(stream, item, decoded);
  // Streams that DCMTK has written are read as they are.
  if (result.bad() && headers.precision < 8)
    result = decode(with_thresholds(stream, headers), item, decoded);
  check(result);
  if (sample_bytes < shape.sample_bytes) WidenSamples(output);
}

}  // namespace quennic
