#include "dicom/import/former_patient.h"

#include <algorithm>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "dcmtk/dcmdata/dctk.h"

namespace station {
namespace {

// Of group 0010: the ID and its issuer, size, body mass index and weight, the exam's history,
// how to read positions in animals, and how thick the body is where it was examined.
constexpr std::uint16_t kStays[] = {0x0020, 0x0021, 0x1020, 0x1021, 0x1022, 0x1023,
                                    0x1024, 0x1030, 0x21B0, 0x2210, 0x9431};

// Name, date of birth and sex, which no object may lack, if only without a value.
constexpr std::uint16_t kEmptied[] = {0x0010, 0x0030, 0x0040};

// Objects that describe the patient, the patient's numbers in a clinical trial, needs and state,
// and what another system has corrected, such as the name.
constexpr DcmTagKey kElsewhere[] = {{0x0008, 0x1120}, {0x0012, 0x0040}, {0x0012, 0x0042},
                                    {0x0038, 0x0004}, {0x0038, 0x0050}, {0x0038, 0x0500},
                                    {0x0400, 0x0561}};

std::vector<DcmTagKey> ListOfPatient(::DcmItem& dataset) {
  std::vector<DcmTagKey> tags(std::begin(kElsewhere), std::end(kElsewhere));
  for (unsigned long i = 0; i < dataset.card(); ++i) {
    const ::DcmTag& tag = dataset.getElement(i)->getTag();
    if (tag.getGroup() > 0x0010) break;
    if (tag.getGroup() == 0x0010 && std::ranges::count(kStays, tag.getElement()) == 0) {
      tags.push_back({tag.getGroup(), tag.getElement()});
    }
  }
  return tags;
}

}  // namespace

std::function<void()> ForgetPatient(TZRPatientAttribute& patient) {
  std::vector<std::pair<DcmTagKey, std::string>> texts;
  std::vector<std::shared_ptr<const ::DcmObject>> others;
  for (const DcmTagKey tag : ListOfPatient(*patient.Dataset())) {
    ::DcmElement* stored = nullptr;
    if (patient.Dataset()->findAndGetElement({tag.Group, tag.Element}, stored).bad()) continue;
    if (stored->isaString()) {  // the object's character set may change until then
      texts.emplace_back(tag, patient.GetTagStr(tag));
    } else {
      others.emplace_back(stored->clone());
    }
    const bool is_needed = tag.Group == 0x0010 && std::ranges::count(kEmptied, tag.Element) > 0;
    if (is_needed && stored->isEmpty()) continue;
    patient.RemoveTag(tag);
    if (is_needed) patient.SetTagStr(tag, "");
  }
  const std::string race = patient.Race();
  patient.Race = "";
  return [&patient, texts = std::move(texts), race, others = std::move(others)] {
    for (const auto& [tag, value] : texts) patient.SetTagStr(tag, value);
    if (!race.empty()) patient.Race = race;
    for (const auto& other : others) {
      patient.Dataset()->insert(static_cast<::DcmElement*>(other->clone()), /*replaceOld=*/true);
    }
  };
}

}  // namespace station
