#pragma once

#include <memory>
#include <span>
#include <string>

#include "dicom/dicom_info.h"
#include "platform/exported.h"
#include "platform/pascal/library.h"

namespace station {

// What station scripts see of a DICOM object, or of a bare data set, and what they say is to become
// of it. One serves one run of a script.
class VEXDRA_EXPORTED TZRDicomObjectScriptable : public pascal::Object {
 public:
  explicit TZRDicomObjectScriptable(std::shared_ptr<DicomFile> file);
  explicit TZRDicomObjectScriptable(DcmItem* dataset) : dataset_(dataset) {}
  // An item of a sequence, which is looked up each time: the script may have removed it.
  TZRDicomObjectScriptable(std::shared_ptr<TZRDicomObjectScriptable> owner, DcmTagKey sequence,
                           std::uint32_t index)
      : owner_(std::move(owner)), sequence_(sequence), index_(index) {}

  // What the host tells the script.
  bool BeforeProcessing = true;
  bool SendToPocketHealth = false;
  bool IsCFindRequest = false;
  bool IsCFindResponse = false;
  bool UseCFindRequestKeys = false;
  // And what the script may change.
  bool SkipObject = false;
  bool RenderReportAsPDF = false;
  bool TranscodeToVideo = false;
  bool NeedServerProcessing = false;
  std::string StoreTransferSyntax;
  std::string RelativeFileName;
  std::string VolumeID;

  // Null when there is none, or none any more.
  DcmItem* Dataset() const;
  _DcmFileFormatHnd* File() const { return file_ ? file_->Handle() : nullptr; }
  // In how many sequences it lies.
  int Depth() const;

  // Files of the station's temporary folder only. The object then is what was read.
  bool LoadFromFile(const std::string& path);
  bool SaveToFile(const std::string& path) const;

 private:
  std::shared_ptr<DicomFile> file_;
  DcmItem* dataset_ = nullptr;
  std::shared_ptr<TZRDicomObjectScriptable> owner_;
  DcmTagKey sequence_;
  std::uint32_t index_ = 0;
};

// Its methods, as scripts know them.
std::span<const pascal::Library::Line> DicomObjectMethods();

}  // namespace station
