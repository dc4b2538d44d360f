#pragma once

#include <string>

#include "contract/insured_coverage_info_service.h"

namespace station {

// Insures a patient with company 9. Returns what was wrong; empty when the patient is insured.
inline std::string Insure(const ServiceConnection& screen, int internal_patient_id) {
  TInsuredCoverageInfo coverage;
  coverage.InsuranceCompanyID = 9;
  coverage.CoverageLevelID = 1;
  coverage.ActiveCoverage = "A";
  return CoInsuredCoverageInfoService(screen)
      .AddInsuredCoverage(internal_patient_id, coverage, "", "", coverage)
      .ErrorMessage;
}

}  // namespace station
