#pragma once

#include "contract/wadolibrary.h"
#include "services/render/load_image.h"

namespace station {

// What GetImage answers, besides how it went.
struct RenderedImage {
  double WindowWidth = 0;
  double WindowCenter = 0;
  std::int32_t ImageLossyRatio = 0;
  Binary ImageData;  // JPEG
  Ref<TZRCachedImageInfo> CachedImageInfo;
  TZRAnnotationCalcInfoArray AnnotationList;
  TUSRegionCalibrationInfoArray USRegionCalibrationList;
  Ref<TRulerInfoItem> RulerInfo;
  TZRLineInfoArray MeasureLineInfoList;
  TZRAngleInfoArray AngleInfoList;
  bool IsCineLoopImage = false;
  double CineDuration = 0;
  double PresentationPixelSpacingX = 0;
  double PresentationPixelSpacingY = 0;
  double ImageScaleX = 0;
  double ImageScaleY = 0;
  TPresentationAlignment ImageAlignment = TPresentationAlignment::plCenter;
  TImageRequestOutInfo ImageRequestOutInfo;
  Ref<TZRDicomHeader> DicomHeader;
  TVOILUTInfoArray VOILUTInfoList;
};

// Draws a frame of an image as the request wants it. Throws what keeps the image from being shown;
// there is no picture then.
//   wants_pixels   also hands out the decoded frame, in blocks that DLLFreeMemory frees
//   wants_headers  likewise the data set without its pixels
void RenderImage(const LoadedImage& loaded, const TImageRequestInfo& request, bool wants_pixels,
                 bool wants_headers, RenderedImage& result);

}  // namespace station
