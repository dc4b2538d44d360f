#pragma once

#include <string>
#include <vector>

#include "dicom/documents/business_object.h"
#include "dicom/documents/spine.h"
#include "platform/exported.h"

namespace station {

// The labels of a spine while somebody works on them. TAppEventDispatcher tells of their changes.
class VEXDRA_EXPORTED TZRSpineLabelingModel : public TZRBusinessObject {
 public:
  // Without vertebrae; labeling begins at "C2".
  TZRSpineLabelingModel(std::string frame_of_reference_uid, std::string study_instance_uid);

  const std::string& FrameOfReferenceUID() const { return frame_of_reference_uid_; }
  const std::string& StudyInstanceUID() const { return study_instance_uid_; }

  // The label that the next vertebra gets, and the way on from there: 1 up, -1 down the list.
  const std::string& CurrentVertebraID() const { return current_vertebra_id_; }
  void SetCurrentVertebraID(const std::string& id);
  int Direction() const { return direction_; }
  void SetDirection(int direction);  // 0 changes nothing
  // Whether the spine has a sixth lumbar vertebra.
  bool LabelL6() const { return label_l6_; }
  void SetLabelL6(bool label_l6);

  const std::vector<TZRVertebraInfo>& Vertebrae() const { return vertebrae_; }
  void AddVertebra(TZRVertebraInfo vertebra);
  void SetVertebra(std::size_t index, TZRVertebraInfo vertebra);
  bool RemoveVertebra(std::size_t index);  // false when there is none
  void RemoveAllVertebrae();

  // Whether the settings above were touched since the last RefreshDisplay.
  bool Modified() const { return modified_; }
  void RefreshDisplay();

  // Throws EXMLError for an element that holds no labels.
  void DocumentRead(XMLNode element) override;
  void DocumentWrite(XMLNode parent) override;

 private:
  std::string frame_of_reference_uid_;
  std::string study_instance_uid_;
  std::string current_vertebra_id_ = "C2";
  int direction_ = -1;
  bool label_l6_ = false;
  std::vector<TZRVertebraInfo> vertebrae_;
  bool modified_ = false;
};

}  // namespace station
