#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "dicom/attribute.h"
#include "dicom/image/functional_groups.h"
#include "dicom/lut_sequence.h"
#include "dicom/modules/codes.h"
#include "dicom/modules/quantities.h"
#include "foundation/geometry.h"
#include "platform/exported.h"
#include "platform/pixel_buffer.h"

namespace station {

// Two distances in mm: from row to row, then from column to column. (0, 0) where they aren't known.
struct Float64Pair {
  double Row = 0;
  double Column = 0;

  bool IsValid() const { return Row >= 1e-9 && Column >= 1e-9; }
  Float64Pair operator/(double factor) const { return {Row / factor, Column / factor}; }
  bool operator==(const Float64Pair&) const = default;
};

// The pixels of an image and what belongs to them. Frames count from 0. Color images of all kinds
// are told and read as 8-bit blue, green and red.
struct VEXDRA_EXPORTED TZRImageAttribute : TDicomInfo {
  // An enhanced image has attributes of single frames in functional groups.
  TZRImageAttribute(std::shared_ptr<DicomFile> file, bool is_enhanced);

  int Rows() const { return GetTagUint16({0x0028, 0x0010}); }
  int Columns() const { return GetTagUint16({0x0028, 0x0011}); }
  int NumberOfFrames() const;
  bool IsColor() const;
  std::string PhotometricInterpretation() const;  // "RGB" for all color
  int SamplesPerPixel() const;
  int BitsAllocated() const;
  int BitsStored() const;
  int HighBit() const;
  int PixelRepresentation() const;  // 1: signed

  bool ContainsImagePixels() const;
  // Decodes a frame: rows without padding, of 1-bit images each from a new byte on, first pixel in
  // its lowest bit; signed values fill their words. Throws EInvalidDICOM.
  PixelBuffer ReadFrame(int frame) const;
  std::int64_t FrameLength() const;
  // Bytes of all frames as they are read; 0 without pixels.
  std::int64_t CalcApproxImageSize() const;

  // Windows that the image offers; [0] where it offers none.
  std::vector<double> WindowCenter(int frame) const;
  std::vector<double> WindowWidth(int frame) const;
  std::vector<std::string> WindowNames(int frame) const;  // some may be empty
  Texts WindowExplanation{this, {0x0028, 0x1055}, {.skip_empty = true}};
  void SetWindow(int frame, const std::vector<double>& centers, std::vector<double> widths);
  std::string VOILUTFunction(int frame) const;
  void SetVOILUTFunction(int frame, const std::string& function);

  // From stored to modality values.
  LinearRescale Rescale(int frame) const;
  void SetRescale(int frame, const LinearRescale& rescale);
  std::string RescaleType(int frame) const;  // "HU"
  void SetRescaleType(int frame, const std::string& type);
  std::optional<TZRRealWorldValueMapping> RealWorldValueMapping(int frame) const;
  double DoseByValue() const;  // in Gy, for what shows how a radiation is planned; else 0
  TLUTSequence ModalityLUTSequence() const;
  TLUTSequence VOILUTSequence(int frame) const;
  TLUTSequence PresentationLUTSequence() const;
  std::string PresentationLUTShape() const;  // "INVERSE" or "IDENTITY"
  void SetPresentationLUTShape(const std::string& shape);
  void Invert();

  // Smallest and largest stored value, where the data set tells them and they make sense.
  std::optional<std::pair<int, int>> StatedPixelRange() const;
  void ForgetPixelRange();  // after the pixels have changed
  // Stored values without an image, from the first to the last.
  std::optional<std::pair<int, int>> PixelPadding() const;
  bool PaddingFalls() const;  // whether the data set names the last one first

  Float64Pair PixelSpacing(int frame) const;  // else that of the detector, by its magnification
  void SetPixelSpacing(int frame, const Float64Pair& spacing);  // (0, 0) takes it away
  Float64Pair ImagerPixelSpacing(int frame) const;
  void SetImagerPixelSpacing(int frame, const Float64Pair& spacing);
  Float64Pair NominalScannedPixelSpacing() const;
  double EstimatedRadiographicMagnificationFactor() const;
  Float64Pair PixelAspectRatio() const;  // height to width of a pixel; (0, 0) if unknown

  // "L", "R" or "B"
  std::string ImageLaterality() const;
  void SetImageLaterality(const std::string& laterality);

  // What is seen, by these sequences.
  static constexpr DcmTagKey kAnatomicRegion{0x0008, 0x2218};
  static constexpr DcmTagKey kAnatomicRegionModifier{0x0008, 0x2220};
  static constexpr DcmTagKey kPrimaryAnatomicStructure{0x0008, 0x2228};
  static constexpr DcmTagKey kPrimaryAnatomicStructureModifier{0x0008, 0x2230};
  CodedEntry Anatomy(DcmTagKey sequence) const;
  void SetAnatomy(DcmTagKey sequence, const CodedEntry& entry);

  // The part of the image with content; all of it if nothing was detected.
  bool HasEdgeROI() const;
  TFloat64Rect EdgeROI() const;
  void SetEdgeROI(const TFloat64Rect& rect);

  // Whether the frames follow each other in time, and how long they last, in ms.
  bool IsCineLoopImage() const;
  double CineDuration() const;

  Texts ImageType{this, {0x0008, 0x0008}};
  Text ConversionType{this, {0x0008, 0x0064}};
  Text PresentationIntentType{this, {0x0008, 0x0068}};
  Text ContrastBolusAgent{this, {0x0018, 0x0010}};
  Text AcqDevProcessingDesc{this, {0x0018, 0x1400}};
  Text ShutterShape{this, {0x0018, 0x1600}};
  Text PixelSpacingCalibrationType{this, {0x0028, 0x0A02}};
  Text PixelIntensityRelationship{this, {0x0028, 0x1040}};
  Flag BurnedInAnnotation{this, {0x0028, 0x0301}};
  Text FrameIncrementPointer{this, {0x0028, 0x0009}};
  Number FrameTime{this, {0x0018, 0x1063}};
  Text FrameTimeVectorStr{this, {0x0018, 0x1065}};
  Integer EchoNumber{this, {0x0018, 0x0086}, {.read = FirstValue}};
  Text Units{this, {0x0054, 0x1001}};
  Text DecayCorrection{this, {0x0054, 0x1102}};  // "ADMIN": to the time of the injection
  Number DecayFactor{this, {0x0054, 0x1321}};
  Number SUVScaleFactor{this, {0x7053, 0x1000}, {.creator = "Philips PET Private Group"}};
  Number ActivityConcentrationScaleFactor{
      this, {0x7053, 0x1009}, {.creator = "Philips PET Private Group"}};
  Text GEScanDateTime{this, {0x0009, 0x100D}, {.creator = "GEMS_PETD_01"}};
  Text GEAdminDateTime{this, {0x0009, 0x103B}, {.creator = "GEMS_PETD_01"}};

  // Takes over what the database keeps of an image.
  void CopyDBAttribute(const TZRImageAttribute& source);

  const FrameGroups& Groups() const { return groups_; }
  FrameGroups& Groups() { return groups_; }

 private:
  // The data set itself where no functional group has it, as some makers write.
  TDicomInfo FrameVOI(int frame) const;
  bool HasModalityLUT() const;
  int IconValue(DcmTagKey tag) const;
  void CopyFrameValues(const TZRImageAttribute& source);

  FrameGroups groups_;
};

}  // namespace station
