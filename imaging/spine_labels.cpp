#include "imaging/spine_labels.h"

#include <algorithm>

namespace station {
namespace {

constexpr const char* kLookAndFeel = "SpineLabelingLookAndFeel";
constexpr const char* kShowXMark = "ShowSpineLabelingXMark";
constexpr const char* kShowArrow = "ShowSpineLabelingArrow";

// In reports.
constexpr const char* kCurrentVertebra = "CurrentVertebraID";
constexpr const char* kLabelL6 = "LabelL6";
constexpr const char* kDirection = "Direction";

std::vector<std::string> ListVertebrae(bool label_l6) {
  std::vector<std::string> ids;
  const auto add = [&](char region, int count) {
    for (int i = 1; i <= count; ++i) ids.push_back(region + std::to_string(i));
  };
  add('C', 7);
  add('T', 12);
  add('L', label_l6 ? 6 : 5);
  add('S', 1);
  return ids;
}

}  // namespace

void LoadSpineLabelingModel(TZRSpineLabelingModel& model, const TZRDicomSpineLabeling& report) {
  if (const auto id = report.GetAttributeValue(kCurrentVertebra)) {
    model.SetCurrentVertebraID(*id);
  }
  if (const auto label_l6 = report.GetAttributeValue(kLabelL6)) {
    model.SetLabelL6(*label_l6 == "Yes");
  }
  if (const auto direction = report.GetAttributeValue(kDirection)) {
    model.SetDirection(*direction == "Descending" ? -1 : 1);
  }
  const std::vector<TZRVertebraInfo> vertebrae = report.Vertebrae();
  if (vertebrae.empty()) return;
  model.RemoveAllVertebrae();
  for (const TZRVertebraInfo& vertebra : vertebrae) model.AddVertebra(vertebra);
}

void SaveSpineLabelingModel(const TZRSpineLabelingModel& model, TZRDicomSpineLabeling& report) {
  report.SetAsNew();
  report.SRAttribute.SyncFromDataset();
  report.SetAttributeValue(kCurrentVertebra, model.CurrentVertebraID());
  report.SetAttributeValue(kLabelL6, model.LabelL6() ? "Yes" : "No");
  report.SetAttributeValue(kDirection, model.Direction() < 0 ? "Descending" : "Ascending");
  report.SetVertebrae(model.Vertebrae());
}

const TZRSpineLabelingMap& TZRSpineLabelingRepository::AddSpineLabelingMap(
    TZRSpineLabelingMap map) {
  const TZRSpineLabelingModel& model = *map.SpineLabelingModel;
  const auto* const former =
      FindSpineLabelingMap(model.FrameOfReferenceUID(), model.StudyInstanceUID());
  return former ? *former : maps_.emplace_back(std::move(map));
}

const TZRSpineLabelingMap* TZRSpineLabelingRepository::FindSpineLabelingMap(
    std::string_view frame_of_reference_uid, std::string_view study_instance_uid) const {
  const auto belongs = [&](const auto& labels) {
    return labels.FrameOfReferenceUID() == frame_of_reference_uid &&
           labels.StudyInstanceUID() == study_instance_uid;
  };
  const auto found = std::ranges::find_if(maps_, [&](const TZRSpineLabelingMap& map) {
    return belongs(*map.SpineLabelingModel) &&
           (!map.DicomSpineLabeling || belongs(*map.DicomSpineLabeling));
  });
  return found == maps_.end() ? nullptr : &*found;
}

void TZRSpineLabelingRepository::RemoveSpineLabelingMap(const TZRSpineLabelingMap& map) {
  maps_.remove_if([&](const TZRSpineLabelingMap& each) { return &each == &map; });
}

TZRVertebraIDCalculator::TZRVertebraIDCalculator(std::string_view id, bool label_l6)
    : ids_(ListVertebrae(label_l6)), current_(std::max(0, IndexOf(id))) {}

void TZRVertebraIDCalculator::SetLabelL6(bool label_l6) {
  const std::string current = CurID();
  ids_ = ListVertebrae(label_l6);
  SetCurID(current);
}

int TZRVertebraIDCalculator::Compare(std::string_view first, std::string_view second) const {
  return IndexOf(second) - IndexOf(first);
}

std::string TZRVertebraIDCalculator::At(int index) const {
  return index >= 0 && index < std::ssize(ids_) ? ids_[index] : "";
}

int TZRVertebraIDCalculator::IndexOf(std::string_view id) const {
  const auto found = std::ranges::find(ids_, id);
  return found == ids_.end() ? -1 : static_cast<int>(found - ids_.begin());
}

TZRSpineLabelingLookAndFeel::TZRSpineLabelingLookAndFeel()
    : TZRBusinessObject(kLookAndFeel, "SpineLabelingLookAndFeelID",
                        "Spine Labeling Look and Feel") {}

TZRSpineLabelingLookAndFeel::TZRSpineLabelingLookAndFeel(XMLNode element, TZRDataHandler& parent)
    : TZRBusinessObject(kLookAndFeel, element, parent) {}

void TZRSpineLabelingLookAndFeel::DocumentRead(XMLNode element) {
  TZRBusinessObject::DocumentRead(element);
  ShowSpineLabelingXMark = element.ChildText(kShowXMark) == "T";
  ShowSpineLabelingArrows = element.ChildText(kShowArrow) == "T";
}

void TZRSpineLabelingLookAndFeel::DocumentWrite(XMLNode parent) {
  TZRBusinessObject::DocumentWrite(parent);
  DataHandler.Document.AddChild(kShowXMark).SetText(ShowSpineLabelingXMark ? "T" : "F");
  DataHandler.Document.AddChild(kShowArrow).SetText(ShowSpineLabelingArrows ? "T" : "F");
}

}  // namespace station
