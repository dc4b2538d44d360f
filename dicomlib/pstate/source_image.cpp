#include "dicomlib/pstate/source_image.h"

#include <algorithm>
#include <iterator>

#include "dcmtk/dcmdata/dcdeftag.h"
#include "dcmtk/dcmdata/dcelem.h"
#include "dcmtk/dcmdata/dcstack.h"
#include "dicomlib/item_access.h"

namespace quennic {
namespace {

constexpr std::string_view kEnhancedClasses[] = {
    "1.2.840.10008.5.1.4.1.1.2.1",     // CT
    "1.2.840.10008.5.1.4.1.1.4.1",     // MR
    "1.2.840.10008.5.1.4.1.1.12.1.1",  // XA
    "1.2.840.10008.5.1.4.1.1.12.2.1",  // XRF
    "1.2.840.10008.5.1.4.1.1.130",     // PET
    "1.2.840.10008.5.1.4.1.1.13.1.3",  // breast tomosynthesis
    "1.2.840.10008.5.1.4.1.1.13.1.4",  // breast projection, for presentation
    "1.2.840.10008.5.1.4.1.1.13.1.5",  // breast projection, for processing
};

std::string text_of(DcmItem& image, const DcmTagKey& tag) {
  const char* text = GetItem(tag, &image);
  return text ? text : "";
}

}  // namespace

ImageFrame identity_of(DcmItem& image) {
  const std::int32_t frames = GetSint32Element(&image, DCM_NumberOfFrames);
  const bool listed = frames > 0 && frames <= static_cast<std::int32_t>(kMostFrames);
  return {.sop_class_uid = text_of(image, DCM_SOPClassUID),
          .sop_instance_uid = text_of(image, DCM_SOPInstanceUID),
          .number_of_frames = listed ? static_cast<std::uint32_t>(frames) : 1};
}

bool is_monochrome1(DcmItem& image) {
  OFString photometric;  // without blanks around it
  image.findAndGetOFString(DCM_PhotometricInterpretation, photometric);
  return photometric == "MONOCHROME1" || photometric == "MONOCHROME 1";
}

DcmElement* find_in_image(DcmItem& image, const DcmTagKey& tag, std::uint32_t frame) {
  const std::string sop_class = text_of(image, DCM_SOPClassUID);
  if (std::find(std::begin(kEnhancedClasses), std::end(kEnhancedClasses), sop_class) ==
      std::end(kEnhancedClasses))
    return FindElement(&image, tag);
  for (DcmObject* element = image.nextInContainer(nullptr); element;
       element = image.nextInContainer(element)) {
    if (element->getTag() == tag) return static_cast<DcmElement*>(element);
    DcmObject* searched = element->ident() == EVR_SQ ? element : nullptr;
    if (searched && element->getTag() == DCM_PerFrameFunctionalGroupsSequence)
      searched = GetSequenceItem(&image, DCM_PerFrameFunctionalGroupsSequence, frame - 1);
    DcmStack found;
    if (searched && searched->search(tag, found, ESM_fromHere, OFTrue).good())
      return dynamic_cast<DcmElement*>(found.top());
  }
  return nullptr;
}

}  // namespace quennic
