#include "dicom/import/former_patient.h"

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "dcmtk/dcmdata/dctk.h"

namespace station {
namespace {

// Name, birth, also in other calendars, and sex, other IDs and names, age, address, mother, rank,
// record, alerts and allergies, country, telephone and mail, ethnic group, occupation, smoking,
// pregnancy and menstruation, religion, who is responsible for a child, comments: all in group
// 0010.
constexpr std::uint16_t kOfPatient[] = {
    0x0010, 0x0030, 0x0032, 0x0033, 0x0034, 0x0035, 0x0040, 0x1000, 0x1001, 0x1005, 0x1010,
    0x1040, 0x1060, 0x1080, 0x1081, 0x1090, 0x2000, 0x2110, 0x2150, 0x2152, 0x2154, 0x2155,
    0x2160, 0x2180, 0x21A0, 0x21C0, 0x21D0, 0x21F0, 0x2297, 0x2298, 0x2299, 0x4000};

// What qualifies the issuer of the ID, insurance and language, other IDs, and photos.
constexpr std::uint16_t kSequences[] = {0x0024, 0x0050, 0x0101, 0x1002, 0x1100};

}  // namespace

std::function<void()> ForgetPatient(TZRPatientAttribute& patient) {
  std::vector<std::pair<DcmTagKey, std::string>> tags;
  for (const std::uint16_t element : kOfPatient) {
    const DcmTagKey tag{0x0010, element};
    const std::string value = patient.GetTagStr(tag);
    if (value.empty()) continue;
    tags.emplace_back(tag, value);
    patient.SetTagStr(tag, "");
  }
  const std::string race = patient.Race();
  patient.Race = "";
  std::vector<std::shared_ptr<const ::DcmObject>> sequences;
  for (const std::uint16_t element : kSequences) {
    ::DcmElement* stored = nullptr;
    if (patient.Dataset()->findAndGetElement({0x0010, element}, stored).bad()) continue;
    sequences.emplace_back(stored->clone());
    patient.RemoveTag({0x0010, element});
  }
  return [&patient, tags = std::move(tags), race, sequences = std::move(sequences)] {
    for (const auto& [tag, value] : tags) patient.SetTagStr(tag, value);
    if (!race.empty()) patient.Race = race;
    for (const auto& sequence : sequences) {
      patient.Dataset()->insert(static_cast<::DcmElement*>(sequence->clone()), /*replaceOld=*/true);
    }
  };
}

}  // namespace station
