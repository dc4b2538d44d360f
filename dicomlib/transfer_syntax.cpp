#include "dicomlib/transfer_syntax.h"

#include <algorithm>
#include <iterator>

namespace quennic {
namespace {

using enum FrameCodec;

constexpr bool kLossy = true;
constexpr bool kLossless = false;

constexpr TransferSyntax kSyntaxes[] = {
    {QUENNIC_SYNTAX_IMPLICIT, "1.2.840.10008.1.2", kNative},
    {QUENNIC_SYNTAX_BIG_ENDIAN_IMPLICIT, "", kNative},
    {QUENNIC_SYNTAX_EXPLICIT, "1.2.840.10008.1.2.1", kNative},
    {QUENNIC_SYNTAX_BIG_ENDIAN, "1.2.840.10008.1.2.2", kNative},
    {QUENNIC_SYNTAX_JPEG_BASELINE, "1.2.840.10008.1.2.4.50", kJpeg, kLossy, "JPEG", 8, 8},
    {QUENNIC_SYNTAX_JPEG_EXTENDED, "1.2.840.10008.1.2.4.51", kJpeg, kLossy, "JPEG", 8, 16},
    {6, "1.2.840.10008.1.2.4.52", kNone, kLossy},
    {7, "1.2.840.10008.1.2.4.53", kNone, kLossy},
    {8, "1.2.840.10008.1.2.4.54", kNone, kLossy},
    {9, "1.2.840.10008.1.2.4.55", kNone, kLossy},
    {10, "1.2.840.10008.1.2.4.56", kNone, kLossy},
    {QUENNIC_SYNTAX_JPEG_LOSSLESS, "1.2.840.10008.1.2.4.57", kLosslessJpeg, kLossless, nullptr, 8,
     16},
    {12, "1.2.840.10008.1.2.4.58", kNone},
    {13, "1.2.840.10008.1.2.4.59", kNone, kLossy},
    {14, "1.2.840.10008.1.2.4.60", kNone, kLossy},
    {15, "1.2.840.10008.1.2.4.61", kNone, kLossy},
    {16, "1.2.840.10008.1.2.4.62", kNone, kLossy},
    {17, "1.2.840.10008.1.2.4.63", kNone, kLossy},
    {18, "1.2.840.10008.1.2.4.64", kNone, kLossy},
    {19, "1.2.840.10008.1.2.4.65", kNone},
    {20, "1.2.840.10008.1.2.4.66", kNone},
    {QUENNIC_SYNTAX_JPEG_LOSSLESS_FIRST_ORDER, "1.2.840.10008.1.2.4.70", kLosslessJpeg, kLossless,
     nullptr, 8, 16},
    {QUENNIC_SYNTAX_RLE, "1.2.840.10008.1.2.5", kRle},
    {QUENNIC_SYNTAX_JPEG_LS_LOSSLESS, "1.2.840.10008.1.2.4.80", kJpegLs},
    {QUENNIC_SYNTAX_JPEG_LS, "1.2.840.10008.1.2.4.81", kJpegLs, kLossy, "JPEG-LS"},
    {QUENNIC_SYNTAX_DEFLATED, "1.2.840.10008.1.2.1.99", kNative},
    {QUENNIC_SYNTAX_JPEG_2000_LOSSLESS, "1.2.840.10008.1.2.4.90", kJpeg2000, kLossless, nullptr, 2},
    {QUENNIC_SYNTAX_JPEG_2000, "1.2.840.10008.1.2.4.91", kJpeg2000, kLossy, "JPEG 2000", 2},
    {QUENNIC_SYNTAX_MPEG2_MAIN_LEVEL, "1.2.840.10008.1.2.4.100", kVideo, kLossy},
    {QUENNIC_SYNTAX_MPEG2_HIGH_LEVEL, "1.2.840.10008.1.2.4.101", kVideo, kLossy},
    {QUENNIC_SYNTAX_MPEG4_LEVEL_4_1, "1.2.840.10008.1.2.4.102", kVideo, kLossy},
    {QUENNIC_SYNTAX_MPEG4_LEVEL_4_1_BD, "1.2.840.10008.1.2.4.103", kVideo, kLossy},
    {QUENNIC_SYNTAX_MPEG4_LEVEL_4_2_2D, "1.2.840.10008.1.2.4.104", kVideo, kLossy},
    {QUENNIC_SYNTAX_MPEG4_LEVEL_4_2_3D, "1.2.840.10008.1.2.4.105", kVideo, kLossy},
    {QUENNIC_SYNTAX_MPEG4_STEREO, "1.2.840.10008.1.2.4.106", kVideo, kLossy},
    {QUENNIC_SYNTAX_JPEG_2000_PART_2_LOSSLESS, "1.2.840.10008.1.2.4.92", kNone},
    {QUENNIC_SYNTAX_JPEG_2000_PART_2, "1.2.840.10008.1.2.4.93", kNone, kLossy},
    // Their pixels lie with a server: nothing is encapsulated.
    {QUENNIC_SYNTAX_JPIP, "1.2.840.10008.1.2.4.94", kNative},
    {QUENNIC_SYNTAX_JPIP_DEFLATED, "1.2.840.10008.1.2.4.95", kNative},
    {QUENNIC_SYNTAX_HEVC_MAIN, "1.2.840.10008.1.2.4.107", kVideo, kLossy},
    {QUENNIC_SYNTAX_HEVC_MAIN_10, "1.2.840.10008.1.2.4.108", kVideo, kLossy},
    {QUENNIC_SYNTAX_MPEG2_MAIN_LEVEL_FRAGMENTS, "1.2.840.10008.1.2.4.100.1", kVideo, kLossy},
    {QUENNIC_SYNTAX_MPEG2_HIGH_LEVEL_FRAGMENTS, "1.2.840.10008.1.2.4.101.1", kVideo, kLossy},
    {QUENNIC_SYNTAX_MPEG4_LEVEL_4_1_FRAGMENTS, "1.2.840.10008.1.2.4.102.1", kVideo, kLossy},
    {QUENNIC_SYNTAX_MPEG4_LEVEL_4_1_BD_FRAGMENTS, "1.2.840.10008.1.2.4.103.1", kVideo, kLossy},
    {QUENNIC_SYNTAX_MPEG4_LEVEL_4_2_2D_FRAGMENTS, "1.2.840.10008.1.2.4.104.1", kVideo, kLossy},
    {QUENNIC_SYNTAX_MPEG4_LEVEL_4_2_3D_FRAGMENTS, "1.2.840.10008.1.2.4.105.1", kVideo, kLossy},
    {QUENNIC_SYNTAX_MPEG4_STEREO_FRAGMENTS, "1.2.840.10008.1.2.4.106.1", kVideo, kLossy},
    {QUENNIC_SYNTAX_JPEG_XL_LOSSLESS, "1.2.840.10008.1.2.4.110", kNone},
    {QUENNIC_SYNTAX_JPEG_XL_OF_JPEG, "1.2.840.10008.1.2.4.111", kNone, kLossy},
    {QUENNIC_SYNTAX_JPEG_XL, "1.2.840.10008.1.2.4.112", kNone, kLossy},
    {QUENNIC_SYNTAX_HTJ2K_LOSSLESS, "1.2.840.10008.1.2.4.201", kJpeg2000, kLossless, nullptr, 2},
    {QUENNIC_SYNTAX_HTJ2K_LOSSLESS_RPCL, "1.2.840.10008.1.2.4.202", kJpeg2000, kLossless, nullptr,
     2},
    {QUENNIC_SYNTAX_HTJ2K, "1.2.840.10008.1.2.4.203", kJpeg2000, kLossy, "JPEG 2000", 2},
    {QUENNIC_SYNTAX_NATIVE_FRAMES, "1.2.840.10008.1.2.1.98", kNativeFrames},
    {QUENNIC_SYNTAX_DEFLATED_FRAMES, "1.2.840.10008.1.2.8.1", kDeflateFrames},
    {QUENNIC_SYNTAX_IMPLICIT_BIG_ENDIAN_PIXELS, "1.2.840.113619.5.2", kNative},
};

constexpr TransferSyntax kOther{QUENNIC_SYNTAX_OTHER, "", kNone};
constexpr TransferSyntax kUnknown{QUENNIC_SYNTAX_UNKNOWN, "", kNative};

}  // namespace

const TransferSyntax* FindTransferSyntax(int number) {
  const auto* found = std::ranges::find(kSyntaxes, number, &TransferSyntax::number);
  return found == std::end(kSyntaxes) ? nullptr : found;
}

const TransferSyntax* FindTransferSyntax(std::string_view uid) {
  if (uid.empty()) return nullptr;
  const auto* found = std::ranges::find(
      kSyntaxes, uid, [](const TransferSyntax& row) { return std::string_view(row.uid); });
  return found == std::end(kSyntaxes) ? nullptr : found;
}

const TransferSyntax& RowOf(QuennicTransferSyntax syntax) {
  if (const TransferSyntax* row = FindTransferSyntax(syntax)) return *row;
  return syntax == QUENNIC_SYNTAX_OTHER ? kOther : kUnknown;
}

bool IsEncapsulated(QuennicTransferSyntax syntax) {
  return RowOf(syntax).codec != FrameCodec::kNative;
}

bool HasDecoder(QuennicTransferSyntax syntax) {
  const FrameCodec codec = RowOf(syntax).codec;
  return codec != FrameCodec::kNone && codec != FrameCodec::kVideo;
}

std::string NameOf(QuennicTransferSyntax syntax) {
  const char* uid = RowOf(syntax).uid;
  const DcmXfer known(uid);
  return known.getXfer() == EXS_Unknown ? "transfer syntax " + std::string(uid)
                                        : known.getXferName();
}

QuennicTransferSyntax SyntaxOfUID(std::string_view uid) {
  const TransferSyntax* row = FindTransferSyntax(uid);
  return row ? static_cast<QuennicTransferSyntax>(row->number) : QUENNIC_SYNTAX_OTHER;
}

E_TransferSyntax CarrierOf(QuennicTransferSyntax syntax) {
  if (syntax == QUENNIC_SYNTAX_UNKNOWN) return EXS_Unknown;
  if (syntax == QUENNIC_SYNTAX_BIG_ENDIAN_IMPLICIT) return EXS_BigEndianImplicit;
  if (syntax == QUENNIC_SYNTAX_OTHER) return kCarrier;
  const E_TransferSyntax known = DcmXfer(RowOf(syntax).uid).getXfer();
  return known == EXS_Unknown ? kCarrier : known;
}

QuennicTransferSyntax SyntaxOfCarrier(E_TransferSyntax syntax) {
  if (syntax == EXS_Unknown) return QUENNIC_SYNTAX_UNKNOWN;
  if (syntax == EXS_BigEndianImplicit) return QUENNIC_SYNTAX_BIG_ENDIAN_IMPLICIT;
  return SyntaxOfUID(DcmXfer(syntax).getXferID());
}

}  // namespace quennic
