#include "dicomlib/identity.h"

#include "dcmtk/dcmdata/dcdicent.h"
#include "dcmtk/dcmdata/dcdict.h"
#include "dcmtk/dcmdata/dcuid.h"

namespace quennic {
namespace {

// The private attributes that the station writes. Objects name a creator of its own for each group;
// older ones name them all alike.
struct PrivateGroup {
  std::uint16_t group;
  const char* creator;
};

constexpr PrivateGroup kGroups[] = {
    {0x3109, "TolVane Filter"},
    {0x310B, "TolVane Sequence Filter"},
    {0x310D, "Tolvane Image Processing Identifier"},
    {0x310F, "Tolvane Arbitrary Rotation Identifier"},
    {0x3111, "Tolvane File Kind Identifier"},
    {0x3113, "Tolvane Custom Report Identifier"},
    {0x3115, "Tolvane Custom Object Reference Identifier"},
    {0x3117, "TolVane Color Mapping Identifier"},
    {0x311B, "Tolvane Document Type Identifier"},
    {0x311F, "Tolvane DragonNS Data Identifier"},
    {0x3121, "Tolvane Image Tissue Edge ROI Identifier"},
    {0x3129, "Tolvane Race Identifier"},
    {0x3135, "TolVane Ambulatory Status Identifier"},
    {0x3177, "Tolvane Graphic Annotation Identifier"},
    {0x3179, "Tolvane Text Annotation Identifier"},
    {0x3181, "Tolvane Fit To Width Identifier"},
    {0x3183, "Tolvane Number List Preserve Identifier"},
    {0x3185, "TolVane Image Horizontal Flip Identifier"},
    {0x3187, "TolVane Image Rotation Identifier"},
};

struct PrivateAttribute {
  std::uint16_t group;
  std::uint16_t element;  // within its block
  DcmEVR vr;
  const char* name;
  int least = 1;  // values
  int most = 1;
};

constexpr PrivateAttribute kAttributes[] = {
    {0x3109, 0x10, EVR_SQ, "FilterObjectSequence"},
    {0x310B, 0x10, EVR_SQ, "FilterObjSequence"},
    {0x310B, 0x20, EVR_SS, "FilterTypeImg"},
    {0x310B, 0x30, EVR_SS, "FilterSize"},
    {0x310B, 0x40, EVR_CS, "FilterName"},
    {0x310B, 0x50, EVR_SL, "FilterKernelSum"},
    {0x310B, 0x60, EVR_SL, "FilterKernel", 1, DcmVariableVM},
    {0x310B, 0x70, EVR_CS, "FilterModality"},
    {0x310B, 0x80, EVR_CS, "FilterBodypart"},
    {0x310D, 0x10, EVR_DS, "Sharpness"},
    {0x310D, 0x20, EVR_DS, "UnsharpMask"},
    {0x310D, 0x70, EVR_CS, "PSVOILUTFunction"},
    {0x310D, 0x80, EVR_DS, "PSVOILUTCenter"},
    {0x310D, 0x90, EVR_DS, "PSVOILUTWidth"},
    {0x310D, 0xA0, EVR_US, "PSVOILUTDataBelowZero", 1, DcmVariableVM},
    {0x310D, 0xB0, EVR_OW, "PSVOILUTWithinWindow"},
    {0x310F, 0x10, EVR_US, "ArbRotation"},
    {0x3111, 0x10, EVR_CS, "FileKind"},
    {0x3111, 0x20, EVR_CS, "TemplateFileKind"},
    {0x3113, 0x10, EVR_OB, "CustomReportData"},
    {0x3113, 0x20, EVR_UL, "CustomReportDataSize"},
    {0x3113, 0x30, EVR_OB, "CustomReportTemplateData"},
    {0x3113, 0x40, EVR_UL, "CustomReportTemplateDataSize"},
    {0x3115, 0x10, EVR_UI, "ScoutReferenceUID"},
    {0x3115, 0x20, EVR_US, "ScoutReferenceFrameNumber"},
    {0x3117, 0x10, EVR_CS, "ColorMappingName"},
    {0x3117, 0x20, EVR_US, "ColorMappingPaletteSize"},
    {0x3117, 0x30, EVR_US, "ColorMappingPalette", 1, DcmVariableVM},
    {0x3119, 0x10, EVR_CS, "GraphicDetail"},
    {0x311B, 0x10, EVR_LO, "DocumentType"},
    {0x311D, 0x10, EVR_US, "RISPageNumber"},
    {0x311F, 0x10, EVR_OB, "DragonNSData"},
    {0x311F, 0x20, EVR_UL, "DragonNsDataSize"},
    {0x3121, 0x10, EVR_DS, "EdgeROI", 4, 4},
    {0x3121, 0x20, EVR_CS, "ApplyAutoSize"},
    {0x3123, 0x10, EVR_CS, "ShowAnnotation"},
    {0x3125, 0x10, EVR_SH, "SUVType_Tolvane"},
    {0x3127, 0x10, EVR_UL, "DocumentProtectionType"},
    {0x3129, 0x10, EVR_LO, "Race"},
    {0x3135, 0x10, EVR_LO, "AmbulatoryStatus"},
    {0x3177, 0x10, EVR_UI, "GraphicAnnotationInstanceUID"},
    {0x3179, 0x10, EVR_UI, "ReferencedGraphicAnnotationInstanceUID"},
    {0x3179, 0x20, EVR_CS, "ShowTextAnnotation"},
    {0x3181, 0x10, EVR_CS, "FitToWidth"},
    {0x3183, 0x10, EVR_CS, "NumberListPreserve"},
    {0x3185, 0x10, EVR_CS, "ZRImageHorizontalFlip"},
    {0x3187, 0x10, EVR_US, "ZRImageRotation"},
};

// What the station reads of others: how the values of PET images are scaled, and when they were
// taken.
constexpr struct {
  const char* creator;
  PrivateAttribute attribute;
} kOfOthers[] = {
    {"GEMS_PETD_01", {0x0009, 0x0D, EVR_DT, "PETScanDateTime"}},
    {"GEMS_PETD_01", {0x0009, 0x3B, EVR_DT, "PETAdminDateTime"}},
    {"Philips PET Private Group", {0x7053, 0x00, EVR_DS, "SUVScaleFactor"}},
    {"Philips PET Private Group", {0x7053, 0x09, EVR_DS, "ActivityConcentrationScaleFactor"}},
};

// DCMTK looks an attribute up by its element within the block, so these entries hold for any block.
// The creator elements themselves it knows already.
const bool registered = [] {
  DcmDataDictionary& dictionary = dcmDataDict.wrlock();
  const auto add = [&](const PrivateAttribute& a, const char* creator) {
    dictionary.addEntry(new DcmDictEntry(a.group, a.element, a.vr, a.name, a.least, a.most, "DICOM",
                                         OFTrue, creator));
  };
  for (const auto& [creator, attribute] : kOfOthers) add(attribute, creator);
  for (PrivateAttribute attribute : kAttributes) {
    add(attribute, kPrivateCreator);
    for (const PrivateGroup& group : kGroups)
      if (group.group == attribute.group) add(attribute, group.creator);
    attribute.element += 0x1000;  // some objects name no creator
    add(attribute, nullptr);
  }
  dcmDataDict.wrunlock();
  return true;
}();

}  // namespace

std::string generate_uid(const char* prefix) {
  char uid[128] = {};
  return dcmGenerateUniqueIdentifier(uid, prefix);
}

DcmTag known_tag(const DcmTagKey& key) {
  DcmTag tag(key);
  if (tag.getEVR() == EVR_UNKNOWN && key.getGroup() >= 0x3109 && key.getGroup() <= 0x3187 &&
      key.getElement() >= 0x1000) {
    DcmTag ours(key);
    ours.setPrivateCreator(kPrivateCreator);
    ours.lookupVRinDictionary();
    tag.setVR(ours.getVR());
  }
  return tag;
}

DcmTag known_tag(const DcmTagKey& key, DcmEVR otherwise) {
  DcmTag tag = known_tag(key);
  if (tag.getEVR() == EVR_UNKNOWN || tag.getEVR() == EVR_UN) tag.setVR(otherwise);
  return tag;
}

}  // namespace quennic
