#include "dicom/video.h"

#include <algorithm>
#include <string_view>

#include "data/dicomtypes/dicom_codes.h"
#include "data/dicomtypes/sop_classes.h"

namespace station {
namespace {

// Color secondary capture and what cameras see.
constexpr std::string_view kColorFilms[] = {
    "1.2.840.10008.5.1.4.1.1.7.4",    "1.2.840.10008.5.1.4.1.1.77.1",
    "1.2.840.10008.5.1.4.1.1.77.2",   "1.2.840.10008.5.1.4.1.1.77.1.1",
    "1.2.840.10008.5.1.4.1.1.77.1.2", "1.2.840.10008.5.1.4.1.1.77.1.3",
    "1.2.840.10008.5.1.4.1.1.77.1.4", "1.2.840.10008.5.1.4.1.1.77.1.6",
};

}  // namespace

bool GetDefaultTranscodeToVideoWithHeaderDicomFile(_DcmFileFormatHnd* file) {
  const int syntax = DCMGetDICOMXferEnum(file);
  if (IsVideoTransferSyntax(syntax)) return true;
  if (!DCMIsCineImage(file)) return false;
  DcmItem* const dataset = DCMGetDICOMDataset(file);
  const std::string_view sop_class = DCMGetDICOMTagStr(dataset, 0x0008, 0x0016);
  return syntax == QUENNIC_SYNTAX_JPEG_BASELINE || syntax == QUENNIC_SYNTAX_JPEG_2000 ||
         DCMGetDICOMTagStr(dataset, 0x0028, 0x2110) == std::string_view("01") ||
         IsUltrasoundSOPClass(sop_class) || std::ranges::count(kColorFilms, sop_class) > 0;
}

bool IsHeaderMultiFrameCine(_DcmFileFormatHnd* file) {
  return DCMIsCineImage(file) && !DCMHasImagePixels(file, 0);
}

}  // namespace station
