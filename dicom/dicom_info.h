#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "dicom/dicom_tag.h"
#include "foundation/events.h"
#include "platform/exported.h"
#include "quennic.h"

namespace station {

// A data object of the DICOM library with everybody who looks at it: the object of its SOP class
// and that object's modules. It goes with the last of them.
class VEXDRA_EXPORTED DicomFile {
 public:
  explicit DicomFile(_DcmFileFormatHnd* handle) : handle_(handle) {}
  ~DicomFile() { DCMDeleteDDO(&handle_); }
  DicomFile(const DicomFile&) = delete;
  DicomFile& operator=(const DicomFile&) = delete;

  _DcmFileFormatHnd* Handle() const { return handle_; }

  bool Modified = false;  // since it was read or stored
  TZREvent<> OnModified;  // after every change while DoModified
  bool DoModified = true;
  TZREvent<> BeforeChange;  // the same before it
  // After every change of an attribute, in whichever item it lies, noted or not.
  TZREventManager<DcmTagKey> TagEvents;

  // To be called before and after a change of the data set by other means than TDicomInfo.
  void BeginChange();
  void SetModified();
  void SetModified(DcmTagKey tag);

  // How often the data set was changed, and how often something was removed from it: what was
  // worked out before may be wrong now, and an item that was found before may be gone.
  std::uint64_t Changes = 0;
  std::uint64_t Removals = 0;

 private:
  _DcmFileFormatHnd* handle_;
};

// Changes during its life are made, but not noted.
class SilentChanges {
 public:
  explicit SilentChanges(DicomFile& file) : file_(file), before_(file.DoModified) {
    file_.DoModified = false;
  }
  ~SilentChanges() { file_.DoModified = before_; }
  SilentChanges(const SilentChanges&) = delete;

 private:
  DicomFile& file_;
  bool before_;
};

// The view that every attribute module has of its data object: its own item (the whole data set, or
// an item of a sequence) and the meta header. Texts are trimmed UTF-8. What is missing reads as
// empty or 0. Nothing is cached, so that all modules always see the same.
class VEXDRA_EXPORTED TDicomInfo {
 public:
  explicit TDicomInfo(std::shared_ptr<DicomFile> file)
      : file_(std::move(file)), item_(DCMGetDICOMDataset(file_->Handle())) {}
  TDicomInfo(std::shared_ptr<DicomFile> file, DcmItem* item)
      : file_(std::move(file)), item_(item) {}

  const std::shared_ptr<DicomFile>& File() const { return file_; }
  DcmItem* Dataset() const { return item_; }

  bool TagExists(DcmTagKey tag) const { return DCMTagItemPresent(item_, tag.Group, tag.Element); }
  std::string GetTagStr(DcmTagKey tag) const;
  std::string GetTagStrNested(DcmTagKey tag) const;  // also from the items of sequences
  std::string GetDICOMStr(DcmTagKey tag) const;      // for users: dates and times as they read them
  int GetTagIS(DcmTagKey tag) const;                 // 0 for what is no single whole number
  double GetTagFloat(DcmTagKey tag) const;
  std::uint16_t GetTagUint16(DcmTagKey tag) const;
  std::uint32_t GetTagUint32(DcmTagKey tag) const;
  std::vector<std::string> GetTagStrArray(DcmTagKey tag, bool skip_empty = false) const;
  std::vector<double> GetTagFloatArray(DcmTagKey tag) const;  // 0 for what is no number

  // Every change is noted in the data object.
  void SetTagStr(DcmTagKey tag, const std::string& value);
  void SetTagInt(DcmTagKey tag, int value);
  void SetTagUint16(DcmTagKey tag, std::uint16_t value);
  void SetTagFloatArray(DcmTagKey tag, const std::vector<double>& values, int digits = 15);
  void RemoveTag(DcmTagKey tag);

  std::string GetMetaInfoTagStr(DcmTagKey tag) const;
  void SetMetaInfoTagStr(DcmTagKey tag, const std::string& value);

  // Items of a sequence: one, or null; all of them, which is quicker than one after the other; the
  // first, created where it is missing; a new one at the end.
  DcmItem* GetTagSQ(DcmTagKey sequence, std::uint32_t index = 0) const;
  std::vector<DcmItem*> ListTagSQ(DcmTagKey sequence) const;
  DcmItem* FirstItem(DcmTagKey sequence);
  DcmItem* AppendItem(DcmTagKey sequence);
  void ClearTagSQ(DcmTagKey sequence);

 private:
  std::shared_ptr<DicomFile> file_;
  DcmItem* item_;
};

// The text of a decimal string: at most 15 digits, or 13 below 1, and never more than 16
// characters.
std::string FormatDicomDS(double value, int digits = 15);

// A code string made of a text: its letters in capitals, digits, "_" and blanks, 16 at most.
std::string FormatDicomCS(std::string_view text);

// Splits at "\", each part trimmed; one separator at the end adds nothing.
std::vector<std::string> SplitValues(std::string_view text, bool skip_empty = false);
std::string JoinValues(const std::vector<std::string>& values);
// The first that isn't empty.
std::string FirstValue(std::string_view text);
// 0 for what is no whole number.
int IntegerValue(std::string_view text);

}  // namespace station
