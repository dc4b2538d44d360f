#pragma once

#include <optional>
#include <string>
#include <vector>

#include "dicom/documents/sr.h"
#include "platform/exported.h"

namespace station {

// What a computer found in mammograms. Codes are those of DICOM; what it didn't say is empty.

// Where something lies in an image: by column and row of each point.
struct TZRMGCADGraphicData {
  int GraphicType = QUENNIC_GRAPHIC_NONE;
  std::vector<float> GraphicData;
  std::string Reference;  // the place of the image's entry in the report: "1.2.1"
};

struct TZRMGCADImageLibrary {
  std::string ReferencedSOPClassUID, ReferencedSOPInstanceUID;
  std::vector<int> FrameList;
  std::string ImageLaterality, ImageView, ImageViewModifier;
  std::string PatientOrientationRow, PatientOrientationColumn;
  std::string StudyDate, StudyTime, ContentDate, ContentTime;
};

struct TZRSingleImageFinding {
  std::string RenderingIntent, SingleImageFinding, AlgorithmName, AlgorithmVersion;
  std::optional<TZRMGCADGraphicData> Center, Outline;
  std::vector<TZRSingleImageFinding> SingleImageFindingList;
};

// Findings in several images that belong together.
struct TZRCompositeFeature {
  std::string RenderingIntent, CompositeType;
  std::optional<TZRMGCADGraphicData> Center, Outline;
  std::vector<TZRCompositeFeature> CompositeFeatureList;
  std::vector<TZRSingleImageFinding> SingleImageFindingList;
};

struct TZRMGCADIndividualImpressionRecommendation {
  std::string RenderingIntent;
  std::vector<TZRSingleImageFinding> SingleImageFindingList;
  std::vector<TZRCompositeFeature> CompositeFeatureList;
};

struct TZRMGCADOverallImpressionRecommendation {
  std::string ProcessingAndFindingSummary;
  std::vector<TZRMGCADIndividualImpressionRecommendation> IndividualImpressionRecommendationList;
};

struct TZRSuccessfulDetection {
  std::string DetectionPerformed, AlgorithmName, AlgorithmVersion;
};

struct TZRSummaryOfDetections {
  std::string SummaryOfDetections;
  std::vector<TZRSuccessfulDetection> SuccessfulDetectionList;
};

struct MammographyFindings {
  std::vector<TZRMGCADImageLibrary> ImageLibrary;
  std::optional<TZRMGCADOverallImpressionRecommendation> OverallImpressionRecommendation;
  std::optional<TZRSummaryOfDetections> SummaryOfDetections;
  std::optional<std::string> SummaryOfAnalyses;
};

VEXDRA_EXPORTED MammographyFindings
ReadMammographyFindings(const std::vector<ContentItem>& content);

// The report of a program that reads mammograms. The station only reads it.
class VEXDRA_EXPORTED TZRDicomMGCADSR : public TZRDicomSR {
 public:
  using TZRDicomSR::TZRDicomSR;

  MammographyFindings Findings() const { return ReadMammographyFindings(SRAttribute.Content()); }
};

// The place, from 1, of an image in the library, which its marks refer to; 0 when it isn't there.
// A frame of 0 means the image as a whole.
VEXDRA_EXPORTED int GetReference(const MammographyFindings& findings,
                                 const std::string& sop_instance_uid, int frame);
// All frames of the image that the library names: "1,2,3".
VEXDRA_EXPORTED std::string GetReferenceFrames(const MammographyFindings& findings,
                                               const std::string& sop_instance_uid);

}  // namespace station
