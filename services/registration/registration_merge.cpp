#include "services/registration/registration_merge.h"

#include <algorithm>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/dates.h"
#include "foundation/text.h"
#include "platform/fold_case.h"
#include "services/base/same_record.h"
#include "services/registration/patient_registration.h"

namespace station {
namespace {

using Patient = TPatientRegistrationInfo;
using Names = std::vector<std::string_view>;

// Whether the registration says nothing there, or that it is unknown.
bool IsBlank(const Patient& patient, const Member& member) {
  static const Patient unknown = [] {
    Patient patient;
    patient.InternalEmployerID = patient.FinancialTypeID = -1;
    patient.BirthDate = patient.GuarantorBirthDate = patient.SmokingStartDate = kNoDate;
    patient.Race = patient.Ethnicity = std::string("UNK");
    patient.SmokingStatus = std::string("UNKNOWN IF EVER SMOKED");
    return patient;
  }();
  return IsSameMember(patient, unknown, member) || IsSameMember(patient, Patient(), member);
}

// Returns the fields that tell this one: an address or a person is complete even if the rest of it
// is blank. A state and a country alone, which front ends may fill in by themselves, are no
// address.
Names TellingFields(std::string_view field) {
  static const Names home{"ContactAddress", "ContactCity", "ContactZipPostalCode"};
  if (field == "ContactState" || field == "ContactCountry" || std::ranges::count(home, field) > 0) {
    return home;
  }
  if (field.starts_with("Guarantor")) return {field, "GuarantorLastName", "GuarantorFirstName"};
  if (field.starts_with("Emergency")) {
    return {field, "EmergencyContactName", "EmergencyLastName", "EmergencyFirstName"};
  }
  return {field};
}

// With a blank beside each word, and for "Smith-Jones", "Smith, John" and "Jr." as for those
// without a mark.
std::string WordsOf(std::string_view name) {
  std::string words = " ";
  for (const char c : ZRUpperCase(name) + " ") {
    const bool is_mark = c == '-' || c == ',' || c == '.' || c == ' ';
    if (!is_mark || words.back() != ' ') words += is_mark ? ' ' : c;
  }
  return words;
}

// Takes away what the form's name doesn't lack: its last name may have any part, any name a title
// or "Jr", and a middle name belongs to its first name. "Mary Ann" isn't to become "Mary Ann Ann".
void RemoveKnownNames(const Patient& form, Patient& merged) {
  const std::string last_name = WordsOf(form.LastName);
  const std::string names = WordsOf(form.Prefix + " " + form.LastName + " " + form.FirstName + " " +
                                    form.MiddleName + " " + form.Suffix);
  const std::string other_first_name = merged.FirstName;
  for (const auto name :
       {&Patient::Prefix, &Patient::FirstName, &Patient::MiddleName, &Patient::Suffix}) {
    const std::string& own = name == &Patient::FirstName ? last_name : names;
    if (own.find(WordsOf(merged.*name)) != std::string::npos) (merged.*name).clear();
  }
  const std::string own_first_name = Trim(form.FirstName);
  const std::string& first_name = own_first_name.empty() ? merged.FirstName : own_first_name;
  if (!IsSpelledAlike(first_name, other_first_name)) merged.MiddleName.clear();
}

// Adds what the merge has brought to the notes that the form's patient had.
void AddNewLines(const std::string& before, const std::string& merged, std::string& notes) {
  const auto lines_of = [](const std::string& text) {
    std::vector<std::string> lines;
    std::istringstream stream(text);
    for (std::string line; std::getline(stream, line);) lines.push_back(Trim(line));
    return lines;
  };
  const std::vector<std::string> known = lines_of(before + "\n" + notes);
  for (const std::string& line : lines_of(merged)) {
    if (std::ranges::count(known, line) == 0) notes += (notes.empty() ? "" : "\r\n") + line;
  }
}

}  // namespace

void AddAllergies(const TPatientAllergyInfoList& others, TPatientAllergyInfoList& allergies) {
  const auto has = [](const std::string& text, const std::string& other) {
    return other.empty() || SameText(text, other);
  };
  for (const TPatientAllergyInfo& other : others) {
    const bool is_known = std::ranges::any_of(allergies, [&](const TPatientAllergyInfo& allergy) {
      return SameText(allergy.AllergyName, other.AllergyName) &&
             has(allergy.AllergyNote, other.AllergyNote) && has(allergy.Severity, other.Severity);
    });
    if (!is_known) allergies.Add(other);
  }
}

void CompleteMergedForm(Patient before, Patient merged, Patient& form) {
  if (before.GuarantorPatientRelation == "SELF" && form.GuarantorPatientRelation == "SELF") {
    // Images don't tell who pays, so that the station has taken the patient for it.
    CopyGuarantor({}, before);
    CopyGuarantor({}, form);
  }
  const Patient sent = form;
  const auto is_told = [&](std::string_view field) {
    const Member& member = *Patient::Type.Find(field);
    return !IsBlank(sent, member) || !IsBlank(before, member);
  };
  RemoveKnownNames(sent, merged);
  for (const Member& member : Patient::Type.members) {
    if (!std::ranges::any_of(TellingFields(member.name), is_told) && !IsBlank(merged, member)) {
      CopyMember(merged, form, member);
    }
  }
  for (const auto list : {&Patient::Race, &Patient::Notes}) {
    if (sent.*list == before.*list) form.*list = merged.*list;  // which has those of both
  }
  AddNewLines(before.Notes, merged.Notes, form.Notes);
  SetOwnGuarantor(form);
}

}  // namespace station
