/*
 * Walks the sequences below an item depth first and turns compressed pixel data into native pixels
 * where its transfer syntax is not the carrier of the target one. For each nested item the
 * fragments are joined and decoded, then pixels and format are written back. An item whose
 * decoding throws CodecError is logged and deleted from its sequence. The pixel data of the item
 * passed in stays as it is.
 */
#include "dicomlib/codec/icons.h"

#include <memory>
#include <span>
#include <vector>

#include "dcmtk/dcmdata/dcpxitem.h"
#include "dcmtk/dcmdata/dctk.h"
#include "dicomlib/codec/frame_codec.h"
#include "dicomlib/frames.h"
#include "dicomlib/item_access.h"
#include "dicomlib/logging.h"

namespace quennic {
namespace {

std::vector<std::uint8_t> join(DcmPixelSequence& fragments) {
  std::vector<std::uint8_t> bytes;
  // The loop advances before it reads, which skips this first item; a sequence with nothing after
  // it gives an empty vector.
  DcmObject* fragment = fragments.nextInContainer(nullptr);  // the offset table
  while (fragment && (fragment = fragments.nextInContainer(fragment))) {
    auto& part = static_cast<DcmPixelItem&>(*fragment);
    const std::size_t start = bytes.size();
    bytes.resize(start + part.getLengthField());
    ReadValue(part, 0, std::span(bytes).subspan(start));
  }
  return bytes;
}

void uncompress(DcmItem& icon, DcmPixelSequence& fragments, QuennicTransferSyntax syntax) {
  const FrameFormat stored = FrameFormat::read(icon, syntax, "");
  const FrameFormat native = decoded_format(stored);
  const std::vector<std::uint8_t> frame = join(fragments);
  // Tested before the buffer is allocated, because its size comes from the attributes of the icon
  // and not from its data.
  if (!is_plausible(native.native_bytes(), frame.size()))
    throw CodecError("an icon larger than its data can hold");
  std::vector<std::uint8_t> pixels(native.native_bytes());
  decode_frame(frame, stored, ColorOrder::kRedFirst, pixels);
  // Pixels and format change only after the decoding, so an error there leaves the item as it was.
  PutUint8ArrayElement(DCM_PixelData, pixels, &icon);
  PutFormat(icon, native);
}

// False when the item has pixels that cannot be read.
bool uncompress_own(DcmItem& item, E_TransferSyntax allowed) {
  auto* pixels = dynamic_cast<DcmPixelData*>(FindElement(&item, DCM_PixelData));
  DcmPixelSequence* fragments = GetPixelSequence(pixels);
  if (!fragments) return true;
  E_TransferSyntax syntax = EXS_Unknown;
  const DcmRepresentationParameter* parameter = nullptr;
  pixels->getOriginalRepresentationKey(syntax, parameter);
  if (syntax == allowed) return true;
  try {
    uncompress(item, *fragments, SyntaxOfCarrier(syntax));
    return true;
  } catch (const CodecError& e) {
    OFLOG_WARN(log::codecs, "An icon is left out: " << e.what());
    return false;
  }
}

void uncompress_below(DcmItem& parent, E_TransferSyntax allowed) {
  for (DcmObject* object = parent.nextInContainer(nullptr); object;
       object = parent.nextInContainer(object)) {
    if (object->ident() != EVR_SQ) continue;
    auto& sequence = static_cast<DcmSequenceOfItems&>(*object);
    DcmObject* next = sequence.nextInContainer(nullptr);
    while (next) {
      auto& item = static_cast<DcmItem&>(*next);
      // Taken before the current item can be deleted, which would end the walk.
      next = sequence.nextInContainer(next);
      uncompress_below(item, allowed);
      // remove() only detaches the item, so it has to be deleted here.
      if (!uncompress_own(item, allowed)) delete sequence.remove(&item);
    }
  }
}

}  // namespace

void UncompressIcons(DcmItem& parent, QuennicTransferSyntax syntax) {
  uncompress_below(parent, CarrierOf(syntax));
}

}  // namespace quennic
