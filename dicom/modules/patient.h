#pragma once

#include "dicom/attribute.h"
#include "foundation/text.h"

namespace station {

struct VEXDRA_EXPORTED TZRPatientAttribute : TDicomInfo {
  using TDicomInfo::TDicomInfo;

  Text PatientID{this, {0x0010, 0x0020}, {.read = ZRUpperCase, .write = Key}};
  Text IssuerOfPatientID{this, {0x0010, 0x0021}, {.read = ZRUpperCase, .write = Key}};
  Text PatientsName{this, {0x0010, 0x0010}};
  Text PatientsBirthDate{this, {0x0010, 0x0030}};
  Text PatientsSex{this, {0x0010, 0x0040}};
  Text PatientsAddress{this, {0x0010, 0x1040}};
  Text CountryOfResidence{this, {0x0010, 0x2150}};
  Texts PatientsTelephoneNumbers{this, {0x0010, 0x2154}};
  Text PatientsTelecomInfo{this, {0x0010, 0x2155}};
  Text PatientsPrimaryLanguage{this, {0x0008, 0x0100}, {.item = {0x0010, 0x0101}}};
  Text InsuranceAccountNumber{this, {0x0008, 0x0100}, {.write = Trim, .item = {0x0010, 0x0050}}};
  Text OtherPatientIDs{this, {0x0010, 0x1000}, {.read = FirstValue}};
  Text PatientComments{this, {0x0010, 0x4000}, {.optional = true}};
  Text ContrastAllergies{this, {0x0010, 0x2110}, {.optional = true}};
  Number PatientsWeight{this, {0x0010, 0x1030}, {.digits = 7, .optional = true}};  // kg
  Number PatientsSize{this,
                      {0x0010, 0x1020},
                      {.scale = 100, .digits = 7, .positive = true, .optional = true}};  // cm
  Text Race{this, {0x3129, 0x1010}, {.optional = true, .creator = "Tolvane Race Identifier"}};
  Text EthnicGroup{this, {0x0010, 0x2160}, {.optional = true}};
  Text SmokingStatus{this, {0x0010, 0x21A0}, {.optional = true}};
  Text PatientsMotherMaidenName{this, {0x0010, 0x1060}};

  // The patient's own internet address among all that PatientsTelecomInfo holds.
  std::string PatientsPersonalEmail() const;
  void SetPatientsPersonalEmail(const std::string& address);

  // Takes over what the database keeps of a patient.
  void CopyDBAttribute(const TZRPatientAttribute& source);

 private:
  static std::string Key(std::string_view text) { return ZRUpperCase(Trim(text)); }
};

}  // namespace station
