/*
 * Decides which DICOM objects are to become videos, converts them, and turns videos back into
 * single images. The decision rests on the header and the transfer syntax. The conversion calls
 * functions of the media library, which MediaFunction looks up by name, and hands back the
 * original object if that fails. SplitVideo goes the other way: it reads each frame with
 * ReadVideoFrame and then replaces the object's pixels with native frames.
 */
#include "dicom/video.h"

#include <algorithm>
#include <string_view>

#include "data/dicomtypes/dicom_codes.h"
#include "data/dicomtypes/dicom_errors.h"
#include "data/dicomtypes/sop_classes.h"
#include "dicom/factory.h"
#include "dicom/image/pixels.h"
#include "dicom/media_library.h"
#include "foundation/log.h"

namespace station {
namespace {

// Color secondary capture and what cameras see.
constexpr std::string_view kColorFilms[] = {
    "1.2.840.10008.5.1.4.1.1.7.4",    "1.2.840.10008.5.1.4.1.1.77.1",
    "1.2.840.10008.5.1.4.1.1.77.2",   "1.2.840.10008.5.1.4.1.1.77.1.1",
    "1.2.840.10008.5.1.4.1.1.77.1.2", "1.2.840.10008.5.1.4.1.1.77.1.3",
    "1.2.840.10008.5.1.4.1.1.77.1.4", "1.2.840.10008.5.1.4.1.1.77.1.6",
};

}  // namespace

// The order matters: what is a video already is accepted before the cine test, and what isn't cine
// is refused before the rest. A cine image then needs just one sign that some loss is acceptable:
// a JPEG syntax, the mark "01" for earlier lossy compression, or an ultrasound or color camera
// class.
bool GetDefaultTranscodeToVideoWithHeaderDicomFile(_DcmFileFormatHnd* file) {
  const int syntax = DCMGetDICOMXferEnum(file);
  if (IsVideoTransferSyntax(syntax)) return true;
  if (!DCMIsCineImage(file)) return false;
  DcmItem* const dataset = DCMGetDICOMDataset(file);
  const std::string_view sop_class = DCMGetDICOMTagStr(dataset, 0x0008, 0x0016);
  return syntax == QUENNIC_SYNTAX_JPEG_BASELINE || syntax == QUENNIC_SYNTAX_JPEG_2000 ||
         DCMGetDICOMTagStr(dataset, 0x0028, 0x2110) == std::string_view("01") ||
         IsUltrasoundSOPClass(sop_class) || std::ranges::count(kColorFilms, sop_class) > 0;
}

// True for a cine object of which only the header is there, as its first frame has no pixels.
bool IsHeaderMultiFrameCine(_DcmFileFormatHnd* file) {
  return DCMIsCineImage(file) && !DCMHasImagePixels(file, 0);
}

std::shared_ptr<TZRDicomObject> TranscodeDicomToMedia(std::shared_ptr<TZRDicomObject> object) {
  if (!object->TranscodeToVideo || !DCMHasImagePixels(object->Handle(), 0)) return object;
  _DcmFileFormatHnd* video = nullptr;
  try {
    MediaWorkFile work_file;
    const auto transcode = MediaFunction<decltype(DCMTranscodeDicomMediaToH264Profile)>(
        IsVideoTransferSyntax(object->TransferSyntax()) ? "DCMTranscodeDicomMediaToH264Profile"
                                                        : "DCMTranscodeJpegOrJpeg2000LossyToMedia");
    if (!transcode(object->Handle(), &video, work_file.path)) throw EInvalidDICOM(MediaError());
  } catch (const std::exception& reason) {
    LogMsgFmt("TranscodeDicomToMedia - %s stays as it is - %s",
              object->SeriesObjectAttribute.SOPInstanceUID(), reason.what());
    // A failed conversion isn't an error for the caller, who goes on with the original.
    return object;
  }
  auto transcoded = CreateDicomObject(std::make_shared<DicomFile>(video));
  // The new object knows only what is in the video file. What the station keeps beside the data
  // set has to be carried over by hand.
  transcoded->StoreTransferSyntax = object->StoreTransferSyntax;
  transcoded->SeriesObjectAttribute.SetFileName(object->SeriesObjectAttribute.FileName());
  transcoded->SeriesObjectAttribute.VolumeID = object->SeriesObjectAttribute.VolumeID;
  return transcoded;
}

PixelBuffer ReadVideoFrame(const TZRImageAttribute& video, int frame) {
  const auto read = MediaFunction<decltype(DCMReadVideoFrame)>("DCMReadVideoFrame");
  const std::size_t count = std::size_t(video.Columns()) * video.Rows();
  PixelBuffer pixels(count * 3);
  if (!read(video.File()->Handle(), frame, pixels.data())) {
    throw EInvalidDICOM("The video has no frame " + std::to_string(frame) +
                        " that can be shown: " + MediaError());
  }
  if (video.SamplesPerPixel() == 1) {
    // Frames arrive with three bytes a pixel, and gray ones keep the middle byte. This works in
    // place because writing never overtakes reading: pixel 1 is read at byte 4 and written to byte
    // 1.
    for (std::size_t i = 0; i < count; ++i) pixels[i] = pixels[i * 3 + 1];
    pixels.resize(count);
  }
  return pixels;
}

void SplitVideo(_DcmFileFormatHnd* object) {
  // Frames are read from a copy, since the object's own pixels are replaced below while `video` is
  // still asked for its attributes.
  const TZRImageAttribute video(std::make_shared<DicomFile>(DCMCopyFileFormat(object)),
                                /*is_enhanced=*/false);
  // All frames are in memory at once. In color at 1920 by 1080 each takes 6,220,800 bytes, so 172
  // of them stay within this 1 GiB.
  constexpr std::int64_t kMostBytes = 1 << 30;
  if (video.CalcApproxImageSize() > kMostBytes) {
    throw EInvalidDICOM("The video is too long to be split into images");
  }
  std::vector<PixelBuffer> frames(video.NumberOfFrames());
  for (std::size_t i = 0; i < frames.size(); ++i) {
    frames[i] = ReadVideoFrame(video, static_cast<int>(i));
    if (!video.IsColor()) continue;
    DcmBGRtoRGB(frames[i].data(), /*in_place=*/true, video.Rows(), video.Columns() * 3,
                video.Columns(), nullptr, 8);
  }
  // The object is changed only from here on, so a frame that can't be read leaves it as it was.
  DcmPixelSequence* const images = DCMPrepareMultiFrame(object, QUENNIC_SYNTAX_NATIVE_FRAMES);
  for (PixelBuffer& frame : frames) {
    if (!DCMAddFrame(images, frame.data(), static_cast<std::uint32_t>(frame.size()))) {
      throw EInvalidDICOM("The video's images can't be kept");
    }
    frame = {};
  }
  DCMSetDICOMXferEnum(object, QUENNIC_SYNTAX_NATIVE_FRAMES);
  DcmItem* const dataset = DCMGetDICOMDataset(object);
  DCMSetDICOMTagStr(dataset, 0x0028, 0x0004, video.PhotometricInterpretation().c_str());
  DCMSetDICOMTagUint16(dataset, 0x0028, 0x0002, video.SamplesPerPixel());
  // 0 says that the samples of a pixel lie together, as they do in the frames just added.
  DCMSetDICOMTagUint16(dataset, 0x0028, 0x0006, 0);
}

}  // namespace station
