#include "services/records/record_rules.h"

#include <gtest/gtest.h>

#include "foundation/dates.h"

namespace station {
namespace {

TEST(RecordRulesTest, PatientsNeedTheirIdentityAndABirthThatHasBeen) {
  constexpr const char* kNoIdentity =
      "Cannot update patient record. Missing patient ID or issuer of patient ID.";
  constexpr const char* kUnborn = "Patient's date of birth cannot be a future date.";
  const struct {
    int key;
    const char* id;
    const char* issuer;
    TDateTime birth;
    const char* error;
  } kCases[] = {
      {0, "", "", kNoDate, ""},
      {5, "P1", "CITY", Now() - 1, ""},
      {5, " ", "CITY", kNoDate, kNoIdentity},
      {5, "P1", "", Now() + 1, kNoIdentity},
      {5, "P1", "CITY", Now() + 0.01, kUnborn},
      {0, "", "", Now() + 1, kUnborn},
  };
  for (const auto& [key, id, issuer, birth, error] : kCases) {
    TPatientRecord patient;
    patient.InternalPatientID = key;
    patient.PatientID = id;
    patient.IssuerOfPatientID = issuer;
    patient.DateOfBirth = birth;
    std::string refusal = "old";
    EXPECT_EQ(IsValidPatientUpdate(patient, true, refusal), *error == 0) << error;
    EXPECT_EQ(refusal, error);
    EXPECT_FALSE(IsValidPatientUpdate(patient, false, refusal));
    EXPECT_EQ(refusal,
              "You require the 'Update Patient Info' privilege in order to update patient record.");
  }
}

TEST(RecordRulesTest, SeriesKeepWhatTheyAre) {
  const struct {
    const char* from;
    const char* to;
    const char* error;
  } kCases[] = {
      {"CT", "MR", ""},
      {"KO", "KO", ""},
      {"", "SR", ""},
      {"", "CT", ""},
      {"SR", "CT", "Invalid modality update."},
      {"CT", " SR ", "Invalid modality update."},
      {"SR", "KO", "Invalid modality update."},
      {"CT", " ", "Modality value is required."},
  };
  for (const auto& [from, to, error] : kCases) {
    TSeriesRecord series;
    series.InternalStudyID = 1;
    series.Modality = to;
    std::string refusal;
    EXPECT_EQ(IsValidSeriesUpdate(from, series, refusal), *error == 0) << from << " to " << to;
    EXPECT_EQ(refusal, error);
  }
}

}  // namespace
}  // namespace station
