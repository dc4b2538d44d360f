// What the generator says about definitions that cannot be right.

#include <gmock/gmock.h>

#include <cstdio>
#include <string>

#include "tests/support/temp_folder.h"

namespace station {
namespace {

std::string Generate(const std::filesystem::path& folder) {
  const std::string command = "python3 -B " STATION_GENERATOR " '" + folder.string() + "' '" +
                              folder.string() + "' x:1 2>&1";
  std::string output;
  FILE* pipe = popen(command.c_str(), "r");
  for (int c; (c = std::getc(pipe)) != EOF;) output += static_cast<char>(c);
  pclose(pipe);
  return output;
}

TEST(Definitions, MistakesAreNamedWithTheirPlace) {
  const struct {
    const char* text;
    const char* expected;
  } cases[] = {
      {"record TA {\n  B: TNowhere\n}", "x.idl:3: unknown type 'TNowhere'"},
      {"enum TA { a, b = 2 }", "x.idl:2: 'b' is 1"},
      {"record TA : TB {}\nrecord TB : TA {}", "x.idl:2: record 'TA' descends from itself"},
      {"record TA {}\narray Ta of int", "x.idl:3: 'Ta' is already defined in"},
      {"record TA {\n  B: int\n  b: int\n}", "x.idl:4: 'b' is there twice"},
      {"service S {\n  Op(A: int?)\n}", "x.idl:3: only records, arrays and binaries can be absent"},
      {"service S {\n  Op() requires CANSEND or CanSave\n}", "x.idl:3: unknown right 'CanSave'"},
      {"record TA { B int }", "x.idl:2: expected ':' before 'int'"},
      {"record TA { B: int; $ }", "x.idl:2: unexpected '$'"},
  };
  for (const auto& [text, expected] : cases) {
    const TempFolder folder;
    WriteWholeFile(folder / "x.idl", std::string("library X\n") + text);
    EXPECT_THAT(Generate(folder.Path()), testing::HasSubstr(expected));
  }
}

TEST(Definitions, CommentsGoIntoTheHeader) {
  const TempFolder folder;
  WriteWholeFile(folder / "x.idl",
                 "library X\n\n# Of the file.\n\n# A person.\nrecord TA {\n"
                 "  # Since birth.\n  Age: int  # in years\n}\n");
  EXPECT_EQ(Generate(folder.Path()), "");
  const std::string header = ReadWholeFile(folder / "x.h");
  EXPECT_THAT(header,
              testing::HasSubstr("\n\n// A person.\nstruct TA : Record {\n  // Since birth.\n"
                                 "  std::int32_t Age{};  // in years\n"));
}

}  // namespace
}  // namespace station
