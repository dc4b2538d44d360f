#pragma once

#include "contract/wadolibrary.h"
#include "services/images/load_image.h"

namespace station {

// The results of GetImage, besides its error.
struct RenderedImage {
  double WindowWidth = 0;
  double WindowCenter = 0;
  std::int32_t ImageLossyRatio = 0;
  Binary ImageData;  // JPEG; of a video also PNG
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
  TVOILUTInfoArray VOILUTInfoList;

  // For the caller to keep, if it asked for it and doesn't have it yet.
  std::shared_ptr<const ImageFrame> Frame;
  TZRCachedImageAttrInfo AttrInfo;
};

// Draws a frame of an image as the request wants it. Throws what keeps the image from being shown;
// there is no picture then.
void RenderImage(const LoadedImage& loaded, const TImageRequestInfo& request,
                 RenderedImage& result);

// The quality that the request names, or else the one in the settings.
int JpegQuality(const TImageRequestInfo& request);

// Whether the picture is to have what people drew and wrote on the image.
bool WantsUserAnnotations(const TImageRequestInfo& request);

}  // namespace station
