#pragma once

#include "dicom/object.h"
#include "platform/exported.h"

namespace station {

// Carries what the station knows of a patient, a study and a series. It has no pixels and is no
// object to be looked at.
class VEXDRA_EXPORTED TZRDicomParentInfo : public TZRDicomObject {
 public:
  static constexpr const char* kSOPClassUID = "1.2.999.424242.1.1.5";

  using TZRDicomObject::TZRDicomObject;

 protected:
  int GetDefaultTransferSyntax() const override { return QUENNIC_SYNTAX_EXPLICIT; }
};

}  // namespace station
