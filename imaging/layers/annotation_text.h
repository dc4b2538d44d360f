#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "contract/wadolibrary.h"
#include "dicom/image/image.h"
#include "imaging/presentation.h"

namespace station {

// The place of a slice in its stack, in mm. All 0 where it is unknown.
struct SlicePlace {
  double Location = 0;  // from the middle of the stack, in the direction of the slice's normal
  double Spacing = 0;   // from the slice before
};

// May change what is written for an attribute.
using CustomAnnotation = std::function<void(DcmTagKey tag, std::string& text)>;

// What the texts beside a picture tell of.
struct AnnotatedImage {
  const TZRDicomImage& Image;
  int Frame = 0;
  const Presentation& Shown;
  double Magnification = 1;
  TSUVType SUVType{};
  std::string LossyNotice;  // in place of the Derivation Description, where there is one
  SlicePlace Slice;
  bool IsPrior = false;  // of an earlier study, whose dates must catch the eye
  CustomAnnotation OnCustomAnnotation = {};
};

// Fills in a template. "@00281050@" stands for an attribute of the image, and a format may follow
// it: "@00281050%.1f@" writes a number so, "%s" leaves a text as it is, "%2v" takes its second
// value and "%.1f%VM2" writes that as a number. "@00540016>00181074@" reads from the first item of
// a sequence.
std::string GetDICOMTagString(std::string_view text, const AnnotatedImage& image);

// The same for a text that may tell the number of a frame. "[ (%FRAMENUMBER%)]" is left out, with
// all between its brackets, for an image that has only one.
std::string ExpandAnnotation(std::string_view text, const AnnotatedImage& image);

// A value in the format of a template.
std::string GetAnnotationStr(const std::string& value, std::string_view format);

}  // namespace station
