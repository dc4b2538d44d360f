#include "dicom/modules/patient.h"

#include <algorithm>

#include <boost/algorithm/string/classification.hpp>
#include <boost/algorithm/string/join.hpp>
#include <boost/algorithm/string/split.hpp>

namespace station {
namespace {

std::vector<std::string> Split(const std::string& text, const char* separator) {
  std::vector<std::string> parts;
  if (!text.empty()) boost::split(parts, text, boost::is_any_of(separator));
  return parts;
}

// "^PRN^Internet^ann@example.org"
bool IsPersonalEmail(const std::string& repetition) {
  const auto parts = Split(repetition, "^");
  return parts.size() > 3 && ZRCompareText(parts[1], "PRN") == 0 &&
         ZRCompareText(parts[2], "Internet") == 0;
}

}  // namespace

std::string TZRPatientAttribute::PatientsPersonalEmail() const {
  const auto repetitions = Split(PatientsTelecomInfo(), "~");
  const auto email = std::ranges::find_if(repetitions, IsPersonalEmail);
  return email == repetitions.end() ? std::string() : ZRLowerCase(Split(*email, "^")[3]);
}

void TZRPatientAttribute::SetPatientsPersonalEmail(const std::string& address) {
  if (ZRCompareText(address, PatientsPersonalEmail()) == 0) return;
  auto repetitions = Split(PatientsTelecomInfo(), "~");
  auto email = std::ranges::find_if(repetitions, IsPersonalEmail);
  if (address.empty()) {
    repetitions.erase(email);
  } else {
    if (email == repetitions.end()) email = repetitions.emplace(email);
    *email = "^PRN^Internet^" + ZRLowerCase(address);
  }
  PatientsTelecomInfo = boost::algorithm::join(repetitions, "~");
}

void TZRPatientAttribute::CopyDBAttribute(const TZRPatientAttribute& source) {
  const std::string former = PatientID();
  if (!former.empty() && former != source.PatientID()) OtherPatientIDs = "";  // all of them
  PatientID = source.PatientID;
  IssuerOfPatientID = source.IssuerOfPatientID;
  PatientsName = source.PatientsName;
  PatientsBirthDate = source.PatientsBirthDate;
  PatientsSex = source.PatientsSex;
  PatientsAddress = source.PatientsAddress;
  CountryOfResidence = source.CountryOfResidence;
  PatientsTelephoneNumbers = source.PatientsTelephoneNumbers;
  PatientsTelecomInfo = source.PatientsTelecomInfo;
  PatientsPrimaryLanguage = source.PatientsPrimaryLanguage;
  InsuranceAccountNumber = source.InsuranceAccountNumber;
  OtherPatientIDs = source.OtherPatientIDs;
  PatientComments = source.PatientComments;
  ContrastAllergies = source.ContrastAllergies;
  PatientsWeight = source.PatientsWeight;
  PatientsSize = source.PatientsSize;
  Race = source.Race;
  EthnicGroup = source.EthnicGroup;
  SmokingStatus = source.SmokingStatus;
  PatientsMotherMaidenName = source.PatientsMotherMaidenName;
}

}  // namespace station
