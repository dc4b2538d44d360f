// Reports of other makers keep all that they say when they are signed here.

#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>
#include <set>

#include "dicom/documents/sr.h"
#include "dicom/factory.h"
#include "tests/support/temp_folder.h"

namespace station {
namespace {

// What a report says, element by element: in UTF-8 and without lengths.
std::multiset<std::string> ContentOf(TZRDicomObject& report, const TempFolder& folder) {
  // Both calls in the test use the same two paths in the folder, so the second call overwrites the
  // first one's files.
  const std::string path = (folder / "report.dcm").string(), dump = path + ".txt";
  report.SaveToFile(path);
  // Only the content sequence (0040,a730) is dumped, so what signing changes elsewhere in the
  // dataset doesn't count. +L prints long values in full, otherwise a change near their end would
  // go unseen.
  const std::string command = "dcmdump +U8 +L -Un +P 0040,a730 " + path + " >" + dump + " 2>&1";
  EXPECT_EQ(std::system(command.c_str()), 0) << ReadWholeFile(dump);
  std::multiset<std::string> elements;
  std::ifstream lines(dump);
  for (std::string line; std::getline(lines, line);) {
    // The cut runs from the tag to the last '#', which drops the indent and the length behind the
    // value: "  (0040,a040) CS [TEXT] # 4, 1 ValueType" leaves "(0040,a040) CS [TEXT] ".
    const std::size_t start = line.find('('), end = line.rfind('#');
    const bool is_value = line.find(" SQ ") == line.npos && line.find("(fffe,") == line.npos;
    if (is_value && start != line.npos && end != line.npos) {
      elements.insert(line.substr(start, end - start));
    }
  }
  return elements;
}

TEST(SignedReport, OfAnotherMakerKeepsWhatItSays) {
  const char* const samples = std::getenv("STATION_SAMPLES");
  if (!samples) GTEST_SKIP() << "STATION_SAMPLES doesn't name the folder of sample files";
  const TempFolder folder;
  int count = 0;
  for (const auto& file : std::filesystem::recursive_directory_iterator(samples)) {
    if (!file.is_regular_file()) continue;
    std::shared_ptr<TZRDicomSR> report;
    try {
      report = std::dynamic_pointer_cast<TZRDicomSR>(ReadDicomObject(file.path().string()));
      if (!report || report->SRAttribute.Content().empty()) continue;
    } catch (const std::exception&) {
      continue;  // damaged ones are there, too
    }
    if (std::dynamic_pointer_cast<TZRDicomKO>(report)) continue;  // they are never signed
    SCOPED_TRACE(file.path());
    ++count;
    // Taken first, because the calls below change the report in place.
    const auto before = ContentOf(*report, folder);
    report->CreateRevisedVersion();
    report->SRAttribute.CompleteDocument();
    report->SRAttribute.VerifyDocument({.ObserverName = "House^Gregory", .Organization = "Clinic"});
    // Two dumps without a single element would be equal, too.
    EXPECT_FALSE(before.empty());
    EXPECT_EQ(ContentOf(*report, folder), before);
  }
  // A folder without a usable report must not pass as a success.
  EXPECT_GT(count, 0);
}

}  // namespace
}  // namespace station
