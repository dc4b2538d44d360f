#include "dicom/documents/spine_model.h"

#include "dicom/app_event_dispatcher.h"
#include "foundation/numbers.h"

namespace station {
namespace {

void WritePoint(XMLNode vertebra, const char* name, const std::optional<Float64Triple>& point) {
  if (!point) return;
  XMLNode element = vertebra.AddChild(name);
  element.AddChild("X-Value").SetText(FloatToStrFixedFormat(point->X));
  element.AddChild("Y-Value").SetText(FloatToStrFixedFormat(point->Y));
  element.AddChild("Z-Value").SetText(FloatToStrFixedFormat(point->Z));
}

std::optional<Float64Triple> ReadPoint(XMLNode vertebra, const char* name) {
  const XMLNode element = vertebra.Child(name);
  if (!element) return {};
  const auto value = [&](const char* axis) {
    return StrToFloatFixedFormat(element.ChildText(axis));
  };
  return Float64Triple{value("X-Value"), value("Y-Value"), value("Z-Value")};
}

}  // namespace

TZRSpineLabelingModel::TZRSpineLabelingModel(std::string frame_of_reference_uid,
                                             std::string study_instance_uid)
    : TZRBusinessObject("SpineLabeling", study_instance_uid + "_" + frame_of_reference_uid,
                        "Spine Labeling"),
      frame_of_reference_uid_(std::move(frame_of_reference_uid)),
      study_instance_uid_(std::move(study_instance_uid)) {}

void TZRSpineLabelingModel::SetCurrentVertebraID(const std::string& id) {
  modified_ = true;
  if (id == current_vertebra_id_) return;
  current_vertebra_id_ = id;
  TAppEventDispatcher::GetInstance().EventSpineLabelingAttributeChanged.Fire(*this);
}

void TZRSpineLabelingModel::SetDirection(int direction) {
  if (direction == 0 || (direction > 0) == (direction_ > 0)) return;
  direction_ = direction > 0 ? 1 : -1;
  modified_ = true;
  TAppEventDispatcher::GetInstance().EventSpineLabelingAttributeChanged.Fire(*this);
}

void TZRSpineLabelingModel::SetLabelL6(bool label_l6) {
  if (label_l6 != label_l6_) {
    label_l6_ = label_l6;
    modified_ = true;
    TAppEventDispatcher::GetInstance().EventSpineLabelingAttributeChanged.Fire(*this);
  }
  if (!label_l6_ && current_vertebra_id_ == "L6") SetCurrentVertebraID("C2");
}

void TZRSpineLabelingModel::AddVertebra(TZRVertebraInfo vertebra) {
  const bool is_seen = vertebra.StartPoint || vertebra.EndPoint;
  vertebrae_.push_back(std::move(vertebra));
  if (is_seen) TAppEventDispatcher::GetInstance().EventSpineLabelingVertebraChanged.Fire();
}

void TZRSpineLabelingModel::SetVertebra(std::size_t index, TZRVertebraInfo vertebra) {
  vertebrae_.at(index) = std::move(vertebra);
  TAppEventDispatcher::GetInstance().EventSpineLabelingVertebraChanged.Fire();
}

bool TZRSpineLabelingModel::RemoveVertebra(std::size_t index) {
  if (index >= vertebrae_.size()) return false;
  vertebrae_.erase(vertebrae_.begin() + index);
  TAppEventDispatcher::GetInstance().EventSpineLabelingVertebraChanged.Fire();
  return true;
}

void TZRSpineLabelingModel::RemoveAllVertebrae() {
  vertebrae_.clear();
  TAppEventDispatcher::GetInstance().EventSpineLabelingVertebraChanged.Fire();
}

void TZRSpineLabelingModel::RefreshDisplay() {
  TAppEventDispatcher::GetInstance().EventSpineLabelingRefreshDisplay.Fire(*this);
  modified_ = false;
}

void TZRSpineLabelingModel::DocumentRead(XMLNode element) {
  const XMLNode container = element.Child("Container");
  const XMLNode attributes = container ? container.Child("Attributes") : XMLNode();
  if (!attributes) throw EXMLError("Cannot read spine labeling from document");
  std::vector<TZRVertebraInfo> vertebrae;
  for (const XMLNode child : container.Children()) {
    if (child.Name() != "Vertebra") continue;
    vertebrae.push_back(
        {child.ChildText("VertebraID"), ReadPoint(child, "Start"), ReadPoint(child, "End")});
  }

  TZRBusinessObject::DocumentRead(element);
  study_instance_uid_ = attributes.ChildText("StudyInstanceUID");
  frame_of_reference_uid_ = attributes.ChildText("FrameOfReferenceUID");
  label_l6_ = attributes.ChildText("LabelL6") == "Yes";
  direction_ = attributes.ChildText("Direction") == "Ascending" ? 1 : -1;
  current_vertebra_id_ = attributes.ChildText("CurrentVertebraID");
  vertebrae_ = std::move(vertebrae);
  modified_ = false;
}

void TZRSpineLabelingModel::DocumentWrite(XMLNode parent) {
  TZRBusinessObject::DocumentWrite(parent);
  XMLNode container = DataHandler.Document.AddChild("Container");
  XMLNode attributes = container.AddChild("Attributes");
  attributes.AddChild("StudyInstanceUID").SetText(study_instance_uid_);
  attributes.AddChild("FrameOfReferenceUID").SetText(frame_of_reference_uid_);
  attributes.AddChild("LabelL6").SetText(label_l6_ ? "Yes" : "No");
  attributes.AddChild("Direction").SetText(direction_ > 0 ? "Ascending" : "Descending");
  attributes.AddChild("CurrentVertebraID").SetText(current_vertebra_id_);
  for (const TZRVertebraInfo& vertebra : vertebrae_) {
    XMLNode element = container.AddChild("Vertebra");
    element.AddChild("VertebraID").SetText(vertebra.VertebraID);
    WritePoint(element, "Start", vertebra.StartPoint);
    WritePoint(element, "End", vertebra.EndPoint);
  }
}

}  // namespace station
