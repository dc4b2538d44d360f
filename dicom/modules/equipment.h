#pragma once

#include "dicom/attribute.h"

namespace station {

struct TZREquipmentAttribute : TDicomInfo {
  using TDicomInfo::TDicomInfo;

  Text Manufacturer{this, {0x0008, 0x0070}};
  Text InstitutionName{this, {0x0008, 0x0080}};
  Text ManufacturerModelName{this, {0x0008, 0x1090}};
  Text SoftwareVersion{this, {0x0018, 0x1020}};
  Text DeviceSerialNumber{this, {0x0018, 0x1000}};
};

}  // namespace station
