#include "dicom/documents/cad.h"

#include <algorithm>
#include <functional>
#include <map>
#include <string_view>

#include "dicom/factory.h"

namespace station {
namespace {

const DicomClass<TZRDicomMGCADSR> reports{"1.2.840.10008.5.1.4.1.1.88.50"};

// An item with what lies directly below it.
class Item {
 public:
  Item(const std::vector<ContentItem>& content, std::size_t index)
      : content_(&content), index_(index) {}

  const ContentItem* operator->() const { return &(*content_)[index_]; }
  const std::string& Concept() const { return (*this)->ConceptName.Code; }

  std::vector<Item> Children() const {
    std::vector<Item> children;
    for (std::size_t i = index_ + 1; i < content_->size(); ++i) {
      const int level = (*content_)[i].Level;
      if (level <= (*this)->Level) break;
      if (level == (*this)->Level + 1) children.emplace_back(*content_, i);
    }
    return children;
  }

 private:
  const std::vector<ContentItem>* content_;
  std::size_t index_;
};

// What to do with the children of an item, by the code of what they are about.
using Readers = std::map<std::string_view, std::function<void(const Item&)>>;

void ReadChildren(const Item& item, const Readers& readers) {
  for (const Item& child : item.Children()) {
    if (const auto reader = readers.find(child.Concept()); reader != readers.end()) {
      reader->second(child);
    }
  }
}

auto CodeTo(std::string& target) {
  return [&target](const Item& item) { target = item->Code.Code; };
}
auto TextTo(std::string& target) {
  return [&target](const Item& item) { target = item->Text; };
}
// A text in some reports, and a code in others.
auto TextOrCodeTo(std::string& target) {
  return [&target](const Item& item) {
    target = item->ValueType == QUENNIC_CONTENT_CODE ? item->Code.Code : item->Text;
  };
}
auto GraphicTo(std::optional<TZRMGCADGraphicData>& target) {
  return [&target](const Item& item) {
    const std::vector<Item> children = item.Children();
    target = {item->GraphicType, item->GraphicData,
              children.empty() ? "" : children.front()->ReferencedItem};
  };
}
template <class T>
auto AddTo(std::vector<T>& list, T (*read)(const Item&)) {
  return [&list, read](const Item& item) { list.push_back(read(item)); };
}

TZRMGCADImageLibrary ReadEntry(const Item& item) {
  TZRMGCADImageLibrary entry{.ReferencedSOPClassUID = item->RefSOPClassUID,
                             .ReferencedSOPInstanceUID = item->RefSOPInstanceUID,
                             .FrameList = item->Frames};
  const auto modifier = CodeTo(entry.ImageViewModifier);
  ReadChildren(item, {{"111027", CodeTo(entry.ImageLaterality)},
                      {"111031",
                       [&](const Item& view) {
                         entry.ImageView = view->Code.Code;
                         ReadChildren(view, {{"111032", modifier}});  // where most have it
                       }},
                      {"111032", modifier},
                      {"111044", TextTo(entry.PatientOrientationRow)},
                      {"111043", TextTo(entry.PatientOrientationColumn)},
                      {"111060", TextTo(entry.StudyDate)},
                      {"111061", TextTo(entry.StudyTime)},
                      {"111018", TextTo(entry.ContentDate)},
                      {"111019", TextTo(entry.ContentTime)}});
  return entry;
}

TZRSingleImageFinding ReadFinding(const Item& item) {
  TZRSingleImageFinding finding{.SingleImageFinding = item->Code.Code};
  ReadChildren(item, {{"111056", CodeTo(finding.RenderingIntent)},
                      {"111001", TextTo(finding.AlgorithmName)},
                      {"111003", TextTo(finding.AlgorithmVersion)},
                      {"111010", GraphicTo(finding.Center)},
                      {"111041", GraphicTo(finding.Outline)},
                      {"111059", AddTo(finding.SingleImageFindingList, ReadFinding)}});
  return finding;
}

TZRCompositeFeature ReadFeature(const Item& item) {
  TZRCompositeFeature feature;
  ReadChildren(item, {{"111056", CodeTo(feature.RenderingIntent)},
                      {"111016", TextOrCodeTo(feature.CompositeType)},
                      {"111010", GraphicTo(feature.Center)},
                      {"111041", GraphicTo(feature.Outline)},
                      {"111059", AddTo(feature.SingleImageFindingList, ReadFinding)},
                      {"111015", AddTo(feature.CompositeFeatureList, ReadFeature)}});
  return feature;
}

TZRMGCADIndividualImpressionRecommendation ReadImpression(const Item& item) {
  TZRMGCADIndividualImpressionRecommendation impression;
  ReadChildren(item, {{"111056", CodeTo(impression.RenderingIntent)},
                      {"111059", AddTo(impression.SingleImageFindingList, ReadFinding)},
                      {"111015", AddTo(impression.CompositeFeatureList, ReadFeature)}});
  return impression;
}

TZRSuccessfulDetection ReadDetection(const Item& item) {
  TZRSuccessfulDetection detection{.DetectionPerformed = item->Code.Description};
  ReadChildren(item, {{"111001", TextTo(detection.AlgorithmName)},
                      {"111003", TextTo(detection.AlgorithmVersion)}});
  return detection;
}

TZRSummaryOfDetections ReadDetections(const Item& item) {
  TZRSummaryOfDetections summary{.SummaryOfDetections = item->Code.Description};
  const std::vector<Item> children = item.Children();
  if (!children.empty() && children.front().Concept() == "111063") {  // not those that failed
    ReadChildren(children.front(),
                 {{"111022", AddTo(summary.SuccessfulDetectionList, ReadDetection)}});
  }
  return summary;
}

}  // namespace

MammographyFindings ReadMammographyFindings(const std::vector<ContentItem>& content) {
  MammographyFindings findings;
  if (content.empty()) return findings;
  ReadChildren(
      Item(content, 0),
      {{"111028",
        [&](const Item& item) {
          findings.ImageLibrary.clear();
          for (const Item& entry : item.Children()) {
            findings.ImageLibrary.push_back(ReadEntry(entry));
          }
        }},
       {"111017",
        [&](const Item& item) {
          auto& overall = findings.OverallImpressionRecommendation.emplace();
          overall.ProcessingAndFindingSummary = item->Code.Code;
          ReadChildren(
              item,
              {{"111034", AddTo(overall.IndividualImpressionRecommendationList, ReadImpression)}});
        }},
       {"111064", [&](const Item& item) { findings.SummaryOfDetections = ReadDetections(item); }},
       {"111065", [&](const Item& item) { findings.SummaryOfAnalyses = item->Code.Description; }}});
  return findings;
}

int GetReference(const MammographyFindings& findings, const std::string& sop_instance_uid,
                 int frame) {
  int found = 0;
  for (std::size_t i = 0; i < findings.ImageLibrary.size(); ++i) {
    const TZRMGCADImageLibrary& entry = findings.ImageLibrary[i];
    if (entry.ReferencedSOPInstanceUID != sop_instance_uid) continue;
    const int position = static_cast<int>(i) + 1;
    if (frame <= 0) return position;
    if (entry.FrameList.empty()) {
      found = position;
    } else if (std::ranges::find(entry.FrameList, frame) != entry.FrameList.end()) {
      return position;
    }
  }
  return found;
}

std::string GetReferenceFrames(const MammographyFindings& findings,
                               const std::string& sop_instance_uid) {
  std::string frames;
  for (const TZRMGCADImageLibrary& entry : findings.ImageLibrary) {
    if (entry.ReferencedSOPInstanceUID != sop_instance_uid) continue;
    for (const int frame : entry.FrameList) {
      frames += (frames.empty() ? "" : ",") + std::to_string(frame);
    }
  }
  return frames;
}

}  // namespace station
