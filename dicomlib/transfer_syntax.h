#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "dcmtk/config/osconfig.h"
#include "dcmtk/dcmdata/dcxfer.h"
#include "quennic/base.h"

namespace quennic {

// What reads the frames of a transfer syntax.
enum class FrameCodec {
  kNone,           // nothing that is installed
  kNative,         // they are not encapsulated
  kNativeFrames,   // native, in fragments
  kDeflateFrames,  // likewise, each deflated
  kRle,
  kJpeg,
  kLosslessJpeg,
  kJpegLs,
  kJpeg2000,  // with OpenJPEG, which also reads its high-throughput form
  kVideo,     // one stream for all of them
};

// All that the library knows of a transfer syntax.
struct TransferSyntax {
  int number;  // QuennicTransferSyntax
  const char* uid;
  FrameCodec codec;
  bool is_lossy = false;               // as far as the syntax tells
  const char* lossy_method = nullptr;  // what the derivation of an image calls it

  // Bits Allocated of the images that it can hold.
  std::uint16_t least_bits = 0;
  std::uint16_t most_bits = UINT16_MAX;
};

// Null for a number or UID that is not in the table.
const TransferSyntax* FindTransferSyntax(int number);
const TransferSyntax* FindTransferSyntax(std::string_view uid);

// The same for a syntax that code names; of QUENNIC_SYNTAX_OTHER it only tells that frames are
// encapsulated.
const TransferSyntax& RowOf(QuennicTransferSyntax syntax);

bool IsEncapsulated(QuennicTransferSyntax syntax);

// Whether single frames can be read.
bool HasDecoder(QuennicTransferSyntax syntax);

// For messages.
std::string NameOf(QuennicTransferSyntax syntax);

// The UID's syntax, QUENNIC_SYNTAX_OTHER for one that is not in the table.
QuennicTransferSyntax SyntaxOfUID(std::string_view uid);

// DCMTK reads and writes datasets in a syntax that it does not know as if they were in this one,
// which encodes all but the frames alike and is used by nobody.
inline constexpr E_TransferSyntax kCarrier = EXS_JPEGProcess29;

// Between our syntaxes and DCMTK's.
E_TransferSyntax CarrierOf(QuennicTransferSyntax syntax);
QuennicTransferSyntax SyntaxOfCarrier(E_TransferSyntax syntax);

}  // namespace quennic
