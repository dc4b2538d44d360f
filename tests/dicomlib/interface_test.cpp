/*
 * Checks the library from the outside: that plain C can call it, that the functions its headers
 * declare can be found in the built library, that log lines reach the host's callback, and that
 * the numbers for transfer syntaxes and value representations stay fixed. The logging test and its
 * callback share log_text, which has to be cleared before each step that is compared.
 */
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "quennic.hpp"
#include "tests/support/temp_folder.h"

extern "C" bool works_from_c(void);

namespace quennic {
namespace {

TEST(Interface, WorksFromC) {
  EXPECT_TRUE(works_from_c());
}

// Finds each line that starts with the mark and takes the word before the next parenthesis. A
// space, a star or a line break ends the search backwards, so "DcmItem* DCMGetDICOMDataset(" gives
// DCMGetDICOMDataset. The mark begins with a line break, so a declaration on the very first line
// of a header would not be found.
std::vector<std::string> declared_functions(const std::string& header) {
  constexpr std::string_view kMark = "\nQUENNIC_API ";
  std::vector<std::string> names;
  for (std::size_t at = 0; (at = header.find(kMark, at)) != header.npos; at += kMark.size()) {
    const std::size_t end = header.find('(', at);
    const std::size_t start = header.find_last_of(" *\n", end) + 1;
    names.push_back(header.substr(start, end - start));
  }
  return names;
}

TEST(Interface, IsExportedAsItIsDeclared) {
  // RTLD_NOW resolves all functions at once, so a missing dependency fails here with a message and
  // not at some later call.
  void* library = ::dlopen(QUENNIC_LIBRARY, RTLD_NOW | RTLD_LOCAL);
  ASSERT_TRUE(library) << ::dlerror();
  std::size_t count = 0;
  for (const auto& header : std::filesystem::directory_iterator(QUENNIC_HEADERS)) {
    const auto names = declared_functions(station::ReadWholeFile(header.path()));
    // The lookup uses the plain name, so a function exported under a mangled C++ name fails too.
    for (const std::string& name : names) EXPECT_TRUE(::dlsym(library, name.c_str())) << name;
    count += names.size();
  }
  // Without this the test would pass if the mark matched nothing and no name was looked up.
  EXPECT_GT(count, 100u);
  ::dlclose(library);
}

// Stands outside the test because the callback is a plain function and gets no context.
std::string log_text;

void remember(const char* text, uint32_t length) {
  log_text.append(text, length);
}

TEST(Logging, GoesToTheHostFromTheGivenLevelOn) {
  struct Case {
    const char* level;
    bool info, error;
  };
  // Upper and lower case both work. An empty, unknown or null level acts like "error", and "fatal"
  // silences errors as well.
  for (const Case& c :
       {Case{"INFO", true, true}, Case{"error", false, true}, Case{"", false, true},
        Case{"verbose", false, true}, Case{nullptr, false, true}, Case{"fatal", false, false}}) {
    SCOPED_TRACE(c.level ? c.level : "(null)");
    log_text.clear();
    DCMInitialize(remember, c.level, false, false);
    EXPECT_EQ(log_text, c.info ? "INFO: DCMInitialize Logger Initialized\n" : "");
    // Drops the line that the start itself logs at INFO, so that only the failed read is compared
    // below.
    log_text.clear();
    EXPECT_FALSE(DCMReadDDO("", -1));
    EXPECT_EQ(log_text, c.error ? "ERROR: DCMReadDDO - Invalid file name\n"
                                  "ERROR: DCMReadDDO - returning NULL\n"
                                : "");
  }
  // Takes the callback away again: the same failure must now leave log_text empty.
  DCMInitialize(nullptr, "error", false, false);
  log_text.clear();
  EXPECT_FALSE(DCMReadDDO("", -1));
  EXPECT_EQ(log_text, "");
}

TEST(Numbers, OfTransferSyntaxesStayWhatTheyWere) {
  const std::pair<const char*, int32_t> cases[] = {
      {"1.2.840.10008.1.2", 0},         {"1.2.840.10008.1.2.1", 2},
      {"1.2.840.10008.1.2.4.50", 4},    {"1.2.840.10008.1.2.4.57", 11},
      {"1.2.840.10008.1.2.4.70", 21},   {"1.2.840.10008.1.2.5", 22},
      {"1.2.840.10008.1.2.4.80", 23},   {"1.2.840.10008.1.2.4.81", 24},
      {"1.2.840.10008.1.2.1.99", 25},   {"1.2.840.10008.1.2.4.90", 26},
      {"1.2.840.10008.1.2.4.91", 27},   {"1.2.840.10008.1.2.4.100", 28},
      {"1.2.840.10008.1.2.4.102", 30},  {"1.2.840.10008.1.2.4.106", 34},
      {"1.2.840.10008.1.2.4.92", 35},   {"1.2.840.10008.1.2.4.95", 38},
      {"1.2.840.10008.1.2.4.107", 100}, {"1.2.3", -1}};
  const ObjectOwner object(DCMNewDDO());
  // No object and a new object without a syntax give different numbers, 1 and -1.
  EXPECT_EQ(DCMGetDICOMXferEnum(nullptr), 1);
  EXPECT_EQ(DCMGetDICOMXferEnum(object.get()), -1);
  for (const auto& [uid, number] : cases) {
    EXPECT_EQ(DCMXlateTransferSyntax(uid), number) << uid;
    EXPECT_EQ(DCMSetDICOMXferEnum(object.get(), number), number >= 0) << uid;
    if (number < 0) continue;
    EXPECT_EQ(DCMGetDICOMXferEnum(object.get()), number);
  }
  // 39 lies between the known numbers 38 and 100, so a check of the range alone would let it
  // through.
  EXPECT_FALSE(DCMSetDICOMXferEnum(object.get(), 39));
  EXPECT_EQ(DCMXlateTransferSyntax("JPEG Baseline"), 4);
  EXPECT_EQ(DCMXlateTransferSyntax("No Such Syntax"), -1);
}

// Most values stand here as bare numbers: a test against the constants alone would not notice if
// these were renumbered.
TEST(Numbers, OfValueRepresentationsStayWhatTheyWere) {
  EXPECT_EQ(DCMGetDICOMTagVR(0x0008, 0x0020), QUENNIC_VR_DA);
  EXPECT_EQ(DCMGetDICOMTagVR(0x0010, 0x0010), 16);             // PN
  EXPECT_EQ(DCMGetDICOMTagVR(0x0008, 0x0030), 22);             // TM
  EXPECT_EQ(DCMGetDICOMTagVR(0x0008, 0x1140), 19);             // SQ
  EXPECT_EQ(DCMGetDICOMTagVR(0x0028, 0x0010), 27);             // US
  EXPECT_EQ(DCMGetDICOMTagVR(0x310D, 0x1010), QUENNIC_VR_DS);  // a private one of ours
}

}  // namespace
}  // namespace quennic
