/*
 * Asks the station for a picture and decodes the JPEG that comes back, so that tests can look at
 * single pixels. AskForImage spreads one answer struct over the many out-parameters of the call
 * and then fills Pixels from ImageData. ShowFirstImage takes the first image of a study from the
 * query service and passes its UIDs on to AskForImage. Data without a readable JPEG header leaves
 * Pixels empty, so a caller that expects a picture looks at the error first.
 */
#pragma once

#include <gtest/gtest.h>
#include <turbojpeg.h>

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "contract/wadolibrary.h"

namespace station {

// All that GetImage answers, and GetImageDebug with records of its own.
template <class CachedImageInfo, class DicomHeader>
struct ImageAnswerOf {
  TReturnError error;
  double WindowWidth = 0, WindowCenter = 0;
  std::int32_t LossyRatio = 0;
  Binary ImageData;
  Ref<CachedImageInfo> Cached;
  TZRAnnotationCalcInfoArray Annotations;
  TUSRegionCalibrationInfoArray USRegions;
  Ref<TRulerInfoItem> Ruler;
  TZRLineInfoArray Lines;
  TZRAngleInfoArray Angles;
  bool IsCineLoop = false;
  double CineDuration = 0, SpacingX = 0, SpacingY = 0, ScaleX = 0, ScaleY = 0;
  TPresentationAlignment Alignment = TPresentationAlignment::plCenter;
  TImageRequestOutInfo Facts;
  Ref<DicomHeader> Header;
  TVOILUTInfoArray Windows;

  // Of the decoded picture.
  int Width = 0, Height = 0;
  // Red, green and blue bytes in turn, row after row from the top, without gaps between the rows.
  std::vector<unsigned char> Pixels;
  struct Pixel {
    int red, green, blue;
  };
  // In a picture 64 wide, (20, 30) starts at byte (30 * 64 + 20) * 3 = 5820. at() throws if
  // nothing was decoded. x has to stay below Width, or the place falls into the next row.
  Pixel At(int x, int y) const {
    const unsigned char* p = &Pixels.at((std::size_t(y) * Width + x) * 3);
    return {p[0], p[1], p[2]};
  }
  // One channel is enough where the picture is gray.
  int Gray(int x, int y) const { return At(x, y).green; }
};
using ImageAnswer = ImageAnswerOf<TZRCachedImageInfo, TZRDicomHeader>;
using ImageDebugAnswer = ImageAnswerOf<TZRCachedImageInfoDebug, TZRDicomHeaderDebug>;

// Operation points to a member of CoImageRenderService, and the records of Answer have to be those
// that this member takes.
template <class Answer, class Operation, class Cached, class Header>
Answer AskForImage(const ServiceConnection& screen, Operation operation,
                   const TImageRequestInfo& request, const Cached& cached, const Header& header) {
  CoImageRenderService service(screen);
  Answer a;
  // The arguments go by position and many neighbours are doubles, so two that change places would
  // still compile.
  a.error = (service.*operation)(
      request, cached, header, a.WindowWidth, a.WindowCenter, a.LossyRatio, a.ImageData, a.Cached,
      a.Annotations, a.USRegions, a.Ruler, a.Lines, a.Angles, a.IsCineLoop, a.CineDuration,
      a.SpacingX, a.SpacingY, a.ScaleX, a.ScaleY, a.Alignment, a.Facts, a.Header, a.Windows);
  const std::unique_ptr<void, int (*)(tjhandle)> decoder(tjInitDecompress(), tjDestroy);
  const auto* jpeg = reinterpret_cast<const unsigned char*>(a.ImageData.data());
  int sampling = 0, space = 0;
  // No JPEG is no failure here: the caller gets the error and whatever else was filled in.
  if (!jpeg || tjDecompressHeader3(decoder.get(), jpeg, a.ImageData.size(), &a.Width, &a.Height,
                                   &sampling, &space) != 0) {
    return a;
  }
  a.Pixels.resize(std::size_t(a.Width) * a.Height * 3);
  // The 0 after the width is the pitch and means rows without padding, which At counts on.
  tjDecompress2(decoder.get(), jpeg, a.ImageData.size(), a.Pixels.data(), a.Width, 0, a.Height,
                TJPF_RGB, 0);
  return a;
}

// The first image of a study as somebody sees it, with what was drawn and measured there last.
inline ImageAnswer ShowFirstImage(const ServiceConnection& screen, const std::string& patient_id,
                                  const std::string& study) {
  TFramesetInfoArray sets;
  const TReturnError error =
      CoImageQueryService(screen).GetFrameSetsForExam(patient_id, study, false, sets);
  EXPECT_FALSE(sets.empty()) << study << " has no images. " << error.ErrorString;
  // EXPECT_FALSE lets the test go on, so this return keeps sets[0] from being read in an empty
  // array.
  if (sets.empty()) return {};
  const TImageInfoItem& image = sets[0].SeriesInfo->ImageInfoArray[0];
  TImageRequestInfo request;
  request.StudyInstanceUID = study;
  request.ImageSOPInstanceUID = image.ImageSOPInstanceUID;
  request.PSSOPInstanceUID = image.PSSOPInstanceUID;
  request.PSSeriesUID = image.PSSeriesUID;
  // The picture comes at native size, while annotations get an area of 800 by 800.
  request.ImageWidth = request.ImageHeight = -1;
  request.AnnotationWidth = request.AnnotationHeight = 800;
  request.DoCacheImageOutput = true;  // without it nobody draws marks
  request.GenerateAnnotationList = request.GenerateGraphicObjectList = true;
  auto answer = AskForImage<ImageAnswer>(screen, &CoImageRenderService::GetImage, request,
                                         Ref<TZRCachedImageInfo>(), Ref<TZRDicomHeader>());
  EXPECT_EQ(answer.error.ErrorCode, 0) << answer.error.ErrorString;
  return answer;
}

// Those that tell whose image it is, among others.
inline std::vector<std::string> TextsAround(const ImageAnswer& image) {
  std::vector<std::string> texts;
  for (const TZRAnnotationCalcInfo& text : image.Annotations) texts.push_back(text.Text);
  return texts;
}

}  // namespace station
