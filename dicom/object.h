#pragma once

#include <cstddef>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "dicom/modules/patient.h"
#include "dicom/modules/series.h"
#include "dicom/modules/study.h"
#include "dicom/modules/visit.h"
#include "platform/exported.h"

namespace station {

// How pixels are compressed when an object is stored. Without a transfer syntax (a UID) the kind of
// object decides.
struct CompressionOptions {
  std::string TransferSyntaxUID;
  int JPEGQuality = 75;
  int JP2CompRatio = 30;
};

// One DICOM object: a file's data set with its modules. CreateDicomObject (factory.h) picks the
// class that suits the SOP Class UID. One thread at a time works with an object.
class VEXDRA_EXPORTED TZRDicomObject {
 public:
  explicit TZRDicomObject(std::shared_ptr<DicomFile> file);
  virtual ~TZRDicomObject() = default;
  TZRDicomObject(const TZRDicomObject&) = delete;
  TZRDicomObject& operator=(const TZRDicomObject&) = delete;

  TZRPatientAttribute PatientAttribute;
  TZRStudyAttribute StudyAttribute;
  TZRSeriesAttribute SeriesAttribute;
  TZRSeriesObjectAttribute SeriesObjectAttribute;
  TZRVisitAttribute VisitAttribute;

  // The whole data set.
  TDicomInfo& DicomInfo() { return PatientAttribute; }
  const TDicomInfo& DicomInfo() const { return PatientAttribute; }
  const std::shared_ptr<DicomFile>& File() const { return PatientAttribute.File(); }
  _DcmFileFormatHnd* Handle() const { return File()->Handle(); }

  bool IsNew() const { return is_new_; }  // an instance that was never stored
  bool IsModified() const { return File()->Modified; }
  virtual void SetAsOld();

  // Makes it an object of its own: new SOP instance, created now; a series where it has none. The
  // offset is that of SetNewCreationDateTime.
  void SetAsNew(const std::string& default_utc_offset = {});
  TZREvent<> OnNewObject;  // after that
  void GenerateNewSeriesInstanceUID();
  void GenerateNewSOPInstanceUID();
  // Now, in the object's own UTC offset. `default_utc_offset` ("+0100") is given to one without.
  void SetNewCreationDateTime(const std::string& default_utc_offset = {});

  // A copy with a data set of its own.
  std::shared_ptr<TZRDicomObject> Clone() const;

  // How the object shall be passed on. Scripts may change it.
  std::string StoreTransferSyntax;  // a UID; empty: as it is
  bool TranscodeToVideo;

  // All texts in UTF-8, and back in the character set that they came in. False when a text can't be
  // converted; then none is.
  bool ConvertToUTF8CharacterSet();
  bool ConvertToOriginalCharacterSet();

  std::string TransferSyntaxUID() const;
  int TransferSyntax() const { return DCMGetDICOMXferEnum(Handle()); }
  // Says how the data set is written, which is no way to change encoded pixels.
  void SetTransferSyntax(int syntax);

  // Changes the transfer syntax. Pixels that are compressed already stay as they are, unless an
  // explicit syntax asks for more; ForceCompressionChange encodes them anew.
  void Compress(const CompressionOptions& options);
  void ForceCompressionChange(const CompressionOptions& options);

  // Stores the object under SeriesObjectAttribute.FileName, in the character set it came in, and
  // returns the ID of the volume that now holds it. An older copy on another volume stays until the
  // new place is recorded (dicom/import/object_files.h). Throws ESaveDicom, ENoFileSystemFreeSpace.
  virtual std::string Save(const CompressionOptions& options);

  // Writes the object as it is to a file. Throws ESaveDicom.
  void SaveToFile(const std::string& path) const;
  // Below a folder under its FileName, compressed as Save does it, or uncompressed, which leaves
  // the object as it was. Both count as saving.
  void ExportToFileSystem(const std::string& folder, const CompressionOptions& options);
  void UnCompressionExportToFileSystem(const std::string& folder);
  // With its texts in this character set, and encoded anew when that means another transfer syntax.
  void ExportCurrentStateToFileSystem(const std::string& path, const std::string& character_set,
                                      const CompressionOptions& options);

  // As a DICOM file in memory. The second changes the transfer syntax first, unless the object is a
  // video or of single bits; with `recompress` even if that loses something again.
  std::vector<std::byte> ToBytes() const;
  std::vector<std::byte> ConvertToStream(const CompressionOptions& options, bool recompress);
  // The same without pixels.
  std::vector<std::byte> HeaderToBytes() const;

 protected:
  // What objects of this class are stored in, and what they can be stored in.
  virtual int GetDefaultTransferSyntax() const { return QUENNIC_SYNTAX_DEFLATED; }
  virtual int AdjustTransferSyntax(int wanted) const { return wanted; }
  // Brings what the object holds beside the data set into it, before that is read as a whole.
  virtual void Write() const {}
  // What a new instance of this class has besides.
  virtual void SetAsNewInfo() {}
  // Learns of every change that is noted before others do.
  virtual void AttributeModified() {}

 private:
  std::string ExportPath(const std::string& folder) const;

  bool is_new_ = false;
  Subscription on_modified_;
};

}  // namespace station
