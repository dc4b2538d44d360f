#include "dicomlib/codec/jpeg_ls.h"

#include <memory>

#include "dcmtk/config/osconfig.h"
#include "dcmtk/dcmdata/dcpixseq.h"
#include "dcmtk/dcmdata/dcpxitem.h"
#include "dcmtk/dcmdata/dctk.h"
#include "dcmtk/dcmjpls/djcodecd.h"
#include "dcmtk/dcmjpls/djcparam.h"
#include "dicomlib/codec/colour.h"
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
  DcmPixelSequence sequence(DcmTag(DCM_PixelData, EVR_OB));
  append_fragment(sequence, {});
  append_fragment(sequence, stream);

  static const DJLSCodecParameter parameters(EJLSUC_never, EJLSPC_colorByPixel, OFTrue);
  const auto decoded = output.first(shape.pixels() * shape.samples * sample_bytes);
  Uint32 fragment = 1;
  OFString colour_model;
  check(DJLSNearLosslessDecoder().decodeFrame(nullptr, &sequence, &parameters, &item, 0, fragment,
                                              decoded.data(), static_cast<Uint32>(decoded.size()),
                                              colour_model));
  if (sample_bytes < shape.sample_bytes) WidenSamples(output);
}

}  // namespace quennic
