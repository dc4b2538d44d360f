#pragma once

#include "dicom/attribute.h"

namespace station {

struct VEXDRA_EXPORTED TZRSeriesAttribute : TDicomInfo {
  using TDicomInfo::TDicomInfo;

  Text SeriesInstanceUID{this, {0x0020, 0x000E}};
  Text Modality{this, {0x0008, 0x0060}};
  Text SeriesDescription{this, {0x0008, 0x103E}};
  Text BodyPartExamined{this, {0x0018, 0x0015}};
  Text Laterality{this, {0x0020, 0x0060}};
  Text SeriesDate{this, {0x0008, 0x0021}};
  Text SeriesTime{this, {0x0008, 0x0031}};

  int SeriesNumber() const;  // 1 where the data set doesn't number its series
  void SetSeriesNumber(int number) { SetTagInt(kSeriesNumber, number); }

  void CopyDBAttribute(const TZRSeriesAttribute& source);

 private:
  static constexpr DcmTagKey kSeriesNumber{0x0020, 0x0011};
};

// The object itself, and where it is stored.
struct VEXDRA_EXPORTED TZRSeriesObjectAttribute : TDicomInfo {
  using TDicomInfo::TDicomInfo;

  Text SOPClassUID{this, {0x0008, 0x0016}};
  Text SeriesInstanceUID{this, {0x0020, 0x000E}};
  Integer InstanceNumber{this, {0x0020, 0x0013}};
  Text InstanceCreationDate{this, {0x0008, 0x0012}};
  Text InstanceCreationTime{this, {0x0008, 0x0013}};
  Text InstanceCreatorUID{this, {0x0008, 0x0014}};
  Text AcquisitionDate{this, {0x0008, 0x0022}};
  Text AcquisitionTime{this, {0x0008, 0x0032}};
  Text AcquisitionDateTime{this, {0x0008, 0x002A}};
  Integer AcquisitionNumber{this, {0x0020, 0x0012}};
  Text ContentDate{this, {0x0008, 0x0023}};
  Text ContentTime{this, {0x0008, 0x0033}};
  Text SeriesDate{this, {0x0008, 0x0021}};
  Text SeriesTime{this, {0x0008, 0x0031}};
  Text UTCOffset{this, {0x0008, 0x0201}};  // "+0100"
  Text SpecificCharacterSet{this, {0x0008, 0x0005}};
  Text LossyImageCompression{this, {0x0028, 0x2110}, {.optional = true}};

  std::string SOPInstanceUID() const { return GetTagStr({0x0008, 0x0018}); }
  void SetSOPInstanceUID(const std::string& uid);  // in the meta header, too

  bool OriginalIsLossy() const { return LossyImageCompression() == "01"; }
  // Times by which the pixels were made smaller; 0 for an image that lost nothing. Finds out and
  // records what the data set does not tell.
  double LossyImageCompressionRatio();

  // Where the object lies: relative to its volume, with a "\" in front.
  const std::string& FileName() const { return file_name_; }
  void SetFileName(std::string name);
  std::string VolumeID;

  void CopyDBAttribute(const TZRSeriesObjectAttribute& source);

 private:
  static constexpr DcmTagKey kRatio{0x0028, 0x2112};

  std::string file_name_;
};

}  // namespace station
