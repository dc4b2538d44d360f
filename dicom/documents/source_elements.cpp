#include "dicom/documents/source_elements.h"

#include <algorithm>
#include <utility>

#include "data/dicomtypes/sop_classes.h"
#include "quennic.h"

namespace station {

int TSourceElement::GetValueType() const {
  if (SOPClassUID.empty()) return QUENNIC_CONTENT_NONE;
  // A maker's own images are none for the DICOM library.
  if (DCMIsImageUID(SOPClassUID.c_str()) || IsProjectionRadiographySOPClass(SOPClassUID)) {
    return QUENNIC_CONTENT_IMAGE;
  }
  if (SOPClassUID == "1.2.840.10008.5.1.4.1.1.9.4.1") return QUENNIC_CONTENT_WAVEFORM;
  // Reports, presentation states and documents.
  for (const char* kind : {"88.", "11.", "104."}) {
    if (SOPClassUID.starts_with(std::string("1.2.840.10008.5.1.4.1.1.") + kind)) {
      return QUENNIC_CONTENT_COMPOSITE;
    }
  }
  return QUENNIC_CONTENT_UIDREF;
}

SourceElements::Place SourceElements::PlaceOf(const SOPInstanceReference& object) {
  return {object.StudyInstanceUID, object.SeriesInstanceUID, object.SOPInstanceUID};
}

bool SourceElements::Add(TSourceElement element) {
  if (!places_.insert(PlaceOf(element)).second) return false;
  // Behind the last one of its series, or else of its study.
  const auto last_of = [&](const auto& is_near) {
    return std::find_if(elements_.rbegin(), elements_.rend(), is_near);
  };
  auto neighbor = last_of([&](const TSourceElement& each) {
    return each.StudyInstanceUID == element.StudyInstanceUID &&
           each.SeriesInstanceUID == element.SeriesInstanceUID;
  });
  if (neighbor != elements_.rend()) {
    element.Modality = neighbor->Modality;
    element.BodyPartExamined = neighbor->BodyPartExamined;
  } else {
    neighbor = last_of([&](const TSourceElement& each) {
      return each.StudyInstanceUID == element.StudyInstanceUID;
    });
  }
  const auto place = neighbor == elements_.rend() ? elements_.end() : neighbor.base();
  elements_.insert(place, std::move(element));
  return true;
}

bool SourceElements::Remove(const SOPInstanceReference& object) {
  const Place place = PlaceOf(object);
  if (places_.erase(place) == 0) return false;
  std::erase_if(elements_, [&](const TSourceElement& each) { return PlaceOf(each) == place; });
  return true;
}

void SourceElements::Merge(const SourceElements& others) {
  for (const TSourceElement& element : others.elements_) Add(element);
}

std::vector<SOPInstanceReference> SourceElements::References() const {
  return {elements_.begin(), elements_.end()};
}

}  // namespace station
