#pragma once

#include <array>
#include <set>
#include <string>
#include <vector>

#include "dicom/documents/sr_module.h"
#include "foundation/dates.h"
#include "platform/exported.h"

namespace station {

// An object that a report can name, as the station's records describe it.
struct VEXDRA_EXPORTED TSourceElement : SOPInstanceReference {
  std::string Modality;  // with the body part, of the whole series
  std::string BodyPartExamined;
  int ObjectNumber = 0;
  int RecNo = 0;
  TDateTime LastRevised = kNoDate;
  std::string VolumeID, LocalFileID;  // where its file is
  std::string TransferSyntaxUID;
  int ServerRatio = 0;  // how far the file is compressed

  // The type of the content item that refers to it (QUENNIC_CONTENT_...).
  int GetValueType() const;
};

// Such objects, those of a study and of a series side by side, each once.
class VEXDRA_EXPORTED SourceElements {
 public:
  // Returns false for an object that is there already; it stays as it was.
  bool Add(TSourceElement element);
  bool Remove(const SOPInstanceReference& object);  // whatever its class
  // Adds what is in another list and not yet in this one.
  void Merge(const SourceElements& others);

  const std::vector<TSourceElement>& List() const { return elements_; }
  // For TZRSRAttribute::AddReferences.
  std::vector<SOPInstanceReference> References() const;

 private:
  using Place = std::array<std::string, 3>;  // study, series and instance
  static Place PlaceOf(const SOPInstanceReference& object);

  std::vector<TSourceElement> elements_;
  std::set<Place> places_;
};

}  // namespace station
