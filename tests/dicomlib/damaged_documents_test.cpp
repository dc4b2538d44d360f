// Reports and DICOMDIRs of other makers, damaged in any place: nothing may crash or hang.

#include <gtest/gtest.h>

#include <cstdlib>
#include <functional>
#include <random>
#include <string>

#include "quennic.hpp"
#include "tests/support/temp_folder.h"

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
// An over-long record type in a DICOMDIR makes DCMTK throw, and lose what it was reading.
using DcmtkMayLeak = __lsan::ScopedDisabler;
#else
struct DcmtkMayLeak {};
#endif

namespace quennic {
namespace {

// The parameter is the path of a sample below the folder that STATION_SAMPLES names.
class DamagedDocument : public testing::TestWithParam<const char*> {
 protected:
  // Calls use with 300 damaged copies of the sample. The seed is fixed, so a failure comes back in
  // the same round. GTEST_SKIP and ASSERT_FALSE return from this method only, not from the test
  // that called it.
  void for_each_damage(const std::function<void(const std::string&)>& use) {
    const char* samples = std::getenv("STATION_SAMPLES");
    if (!samples) GTEST_SKIP() << "STATION_SAMPLES names no folder";
    const std::string whole = station::ReadWholeFile(std::string(samples) + "/" + GetParam());
    ASSERT_FALSE(whole.empty());
    std::mt19937 random(4711);
    for (int i = 0; i < 300; ++i) {
      std::string damaged = whole;
      // Every fourth copy is also cut, to a length from 1 to whole.size(). One byte has to remain,
      // because the next line divides by the size.
      if (i % 4 == 0) damaged.resize(1 + random() % whole.size());
      for (int k = 0; k < 4; ++k) damaged[random() % damaged.size()] = static_cast<char>(random());
      use(damaged);
    }
  }
};

class DamagedReport : public DamagedDocument {};

TEST_P(DamagedReport, DoesNoHarm) {
  for_each_damage([](const std::string& damaged) {
    // The owners go in reverse order, the report before the object it was opened on.
    const ObjectOwner object(DCMGetBuffer(damaged.data(), damaged.size()));
    const ReportOwner report(TSRDocument_open(object.get(), false));
    TSRDocument_renderHTML(report.get(), object.get(), "/dev/null", nullptr, 1, nullptr, "", "");
    TSRDocument_writeXML(report.get(), object.get(), "/dev/null");
    TSRDocument_createRevisedVersion(report.get());
    TSRDocument_write(report.get(), object.get());
  });
}

INSTANTIATE_TEST_SUITE_P(Samples, DamagedReport, testing::Values("test-SR.dcm", "reportsi.dcm"));

class DamagedDicomDir : public DamagedDocument {};

TEST_P(DamagedDicomDir, DoesNoHarm) {
  // With AddressSanitizer this silences leak reports until the test ends; elsewhere it is an empty
  // struct.
  [[maybe_unused]] const DcmtkMayLeak scope;
  const station::TempFolder folder;
  for_each_damage([&](const std::string& damaged) {
    // Each round overwrites the same file, including what DCMWriteDicomDir may have left there in
    // the round before.
    station::WriteWholeFile(folder / "DICOMDIR", damaged);
    const DicomDirOwner directory(DCMNewDicomDir(folder.Path().c_str(), nullptr));
    DCMListDicomDir(
        directory.get(), [](int32_t, _DcmFileFormatHnd*, void*) {}, nullptr);
    DCMWriteDicomDir(directory.get());
  });
}

INSTANTIATE_TEST_SUITE_P(Samples, DamagedDicomDir,
                         testing::Values("dicomdirtests/DICOMDIR",
                                         "dicomdirtests/DICOMDIR-implicit"));

}  // namespace
}  // namespace quennic
