#pragma once

#include "dicomlib/codec/frame_codec.h"
#include "dicomlib/data_object.h"

namespace quennic {

// Changing the transfer syntax in which an object holds its pixels. All of these work on whole
// objects and on all cores, and either succeed or throw and leave the object as it was.

// Makes the pixels native: monochrome as it is, color of any model as RGB.
void UncompressImage(DataObject& object);

// Changes the pixels to `encoding`. Pixels that are in its syntax already stay as they are, except
// for lossless JPEG of the library's first encoder, and for color as YCbCr where it is wanted as
// RGB. After a compression with loss the object says so, with `new_identity` under a new SOP
// Instance UID.
void CompressImage(DataObject& object, const Encoding& encoding, bool new_identity);

// Encodes lossless JPEG of the library's first encoder anew, in its own syntax: before the object
// leaves the library, as others would misread it, and before frames of this encoder join it.
void RenewLegacyPixels(DataObject& object, bool color_as_ybr);

// Whether the image suits the syntax.
bool CanCompressImage(DataObject& object, QuennicTransferSyntax syntax);

// Changes the pixels to this syntax or, when the image does not suit it, to the nearest one that
// can hold it. Pixels compressed with loss are compressed again only with `force`. False when the
// change is refused; throws when it fails.
bool CompressDDO(DataObject& object, QuennicTransferSyntax syntax, int quality, bool force,
                 bool new_identity);

// Records in the attributes that the pixels are compressed with loss, and how much. Does nothing
// when they are not.
void SetCompRatio(DataObject& object, bool new_identity);

}  // namespace quennic
