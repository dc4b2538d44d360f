/*
 * Checks how registry text is parsed, changed, merged and written back, entirely in memory. Text
 * goes in through the constructor, and results come out through Find, the name lists or Write,
 * whose output is often parsed again. Two rules run through the tests: names match without regard
 * to case, and lines that no change concerns are written back exactly as they were read.
 */
#include "platform/registry_text.h"

#include <gtest/gtest.h>

#include "platform/unicode.h"

namespace station {
namespace {

constexpr const char* kKey = R"(HKEY_CURRENT_USER\SOFTWARE\Tolvane)";

// Starts with the byte order mark FF FE and then puts the low byte of each unit first: "ü",
// U+00FC, becomes FC 00.
std::string Utf16File(std::string_view text) {
  std::string bytes = "\xFF\xFE";
  for (const char16_t unit : Utf8ToUtf16(text)) {
    bytes += static_cast<char>(unit & 0xFF);
    bytes += static_cast<char>(unit >> 8);
  }
  return bytes;
}

// A missing value becomes one of type None, so a comparison fails with a readable message instead
// of following a null pointer.
RegistryValue Found(const RegistryText& text, std::string_view name) {
  const RegistryValue* value = text.Find(kKey, name);
  return value ? *value : RegistryValue{RegistryType::None, "(none)"};
}

// What an editor writes for each type, in lines as long as it makes them.
constexpr std::string_view kExport =
    "Windows Registry Editor Version 5.00\r\n"
    "\r\n"
    "[HKEY_CURRENT_USER\\SOFTWARE\\Tolvane]\r\n"
    "@=\"the default\"\r\n"
    "\"Path\"=\"C:\\\\Program Files\\\\Tolvane \\\"x\\\"\"\r\n"
    "\"Grüße\"=\"Schäfer\"\r\n"
    "\"Layout\"=\"[Columns]\r\nName=120\r\n\r\n[Sort]\r\nName=asc\"\r\n"
    "\"Port\"=dword:00002AF8\r\n"
    "\"Width\"=hex:00,00,00,00,00,40,\\\r\n"
    "  80,40\r\n"
    "\"Mask\"=hex(b):01,00,00,00,00,00,00,80\r\n"
    "\"Expand\"=hex(2):25,00,41,00,25,00,00,00\r\n"
    "\"Lines\"=hex(7):61,00,00,00,fc,00,00,00,00,00\r\n"
    "\"Empty\"=hex:\r\n"
    "\r\n";

TEST(RegistryText, ReadsExportedFiles) {
  // Data is expected in its stored form: dword 00002AF8 becomes the bytes F8 2A 00 00, lowest
  // first. Strings in hex are UTF-16 in the file and UTF-8 here, without their last terminator: in
  // "Lines", "a" and "ü" each keep their zero, and the closing one goes. Data with zero bytes
  // needs an explicit length, or the literal would end at the first of them.
  const struct {
    const char* name;
    RegistryValue value;
  } cases[] = {
      {"", {RegistryType::Text, "the default"}},
      {"path", {RegistryType::Text, R"(C:\Program Files\Tolvane "x")"}},
      {"GRÜßE", {RegistryType::Text, "Schäfer"}},
      {"Layout", {RegistryType::Text, "[Columns]\r\nName=120\r\n\r\n[Sort]\r\nName=asc"}},
      {"Port", {RegistryType::Integer, std::string("\xF8\x2A\0\0", 4)}},
      {"Width", {RegistryType::Binary, std::string("\0\0\0\0\0\x40\x80\x40", 8)}},
      {"Mask", {RegistryType::Int64, std::string("\1\0\0\0\0\0\0\x80", 8)}},
      {"Expand", {RegistryType::ExpandText, "%A%"}},
      {"Lines", {RegistryType::Lines, std::string("a\0ü\0", 5)}},
      {"Empty", {RegistryType::Binary, ""}},
  };
  for (const RegistryText& text : {RegistryText(kExport), RegistryText(Utf16File(kExport))}) {
    for (const auto& [name, value] : cases) EXPECT_EQ(Found(text, name), value) << name;
    // The count shows that nothing else was taken for a value, such as the "Name=120" lines inside
    // the text of "Layout".
    EXPECT_EQ(text.ValueNames(kKey).size(), std::size(cases));
  }
}

TEST(RegistryText, WritesWhatItReads) {
  const std::string every_character = [] {
    std::string text;
    // Where char is signed, the step after 127 gives a negative number and ends the loop. The text
    // so holds 1 to 127, with quotes, backslashes and line breaks among them.
    for (char character = 1; character > 0; ++character) text += character;
    return text + "ü\U0001F600";
  }();
  const RegistryValue values[] = {
      {RegistryType::Text, every_character},
      {RegistryType::Text, R"(")"},
      {RegistryType::Text, R"(\)"},
      {RegistryType::Text, ""},
      {RegistryType::ExpandText, "%HOME%"},
      {RegistryType::Lines, std::string("one\0two\0", 8)},
      {RegistryType::Lines, ""},
      {RegistryType::Integer, "\xFF\xFE\xFD\xFC"},
      {RegistryType::Binary, std::string("\0\1\xFF", 3)},
      {static_cast<RegistryType>(9), "abc"},
  };
  RegistryText text;
  for (const RegistryValue& value : values) {
    // The name itself needs escaping: it has quotes, an equals sign and a final backslash that
    // could swallow the closing quote. Each round replaces the value of the one before, also when
    // the type differs.
    text.Set(kKey, R"(a "name" = \)", value);
    EXPECT_EQ(Found(RegistryText(text.Write()), R"(a "name" = \)"), value) << text.Write();
  }
  // Written out as it stands, this name would begin a new key section on its second line.
  EXPECT_THROW(text.Set(kKey, "a\n[HKEY_LOCAL_MACHINE\\X]", values[0]), std::invalid_argument);
}

// An administrator's slip must cost neither other settings nor the line itself.
TEST(RegistryText, KeepsFaultyLinesAndComments) {
  const std::string before =
      "Windows Registry Editor Version 5.00\n"
      "; kept by Dr. Weiß\n"
      "[-HKEY_CURRENT_USER\\SOFTWARE\\Tolvane]\n"
      "\"Gone\"=\"with its key\"\n"
      "\n"
      "[HKEY_CURRENT_USER\\SOFTWARE\\Tolvane]\n"
      "\"No end\"=\"abc\n"
      "\"No number\"=dword:xyz\n"
      "\"Cut\"=hex:01,02,\\\n"
      "\"Port\"=dword:00000068\n"
      "\"Rest\"=dword:00000001 or 2\n"
      "\"No equals sign\"\n"
      "\"Two\"=\"x\"\"y\"\n";
  const std::string after =
      "\"Last\"=\"value\"\n\n[HKEY_CURRENT_USER\\Other]\n\"Port\"=dword:00000001";
  RegistryText text(before + after);
  // "Gone" stands under a deleted key and doesn't count. "Cut" announces a continuation that never
  // comes, and must not swallow the "Port" line after it.
  EXPECT_EQ(text.ValueNames(kKey), (std::vector<std::string>{"Port", "Last"}));
  EXPECT_EQ(text.Write(), before + after);

  // The bytes 01 02 00 00 are the number 00000201. Only the digits in the line change; the
  // spelling "Port" stays, although the call says "PORT".
  text.Set(kKey, "PORT", {RegistryType::Integer, std::string("\1\2\0\0", 4)});
  text.Set(kKey, "New", {RegistryType::Text, "1"});
  text.Set("HKEY_CURRENT_USER\\New", "a", {RegistryType::Text, "2"});
  std::string expected = before + after;
  expected.replace(expected.find("00000068"), 8, "00000201");
  // The new line goes right after "Last", before the blank line that separates the keys.
  expected.insert(expected.find("\n[HKEY_CURRENT_USER\\Other"), "\"New\"=\"1\"\n");
  // The text ended without a line break, so two are added before the new key: one ends the last
  // line, the other makes the blank line.
  EXPECT_EQ(text.Write(), expected + "\n\n[HKEY_CURRENT_USER\\New]\n\"a\"=\"2\"\n");
}

TEST(RegistryText, KeysFormATree) {
  RegistryText text;
  text.Set(R"(HKEY_CURRENT_USER\A\B\C)", "x", {RegistryType::Text, "1"});
  text.Set(R"(HKEY_CURRENT_USER\A\b\D)", "x", {RegistryType::Text, "1"});
  text.Set(R"(HKEY_CURRENT_USER\A\BB)", "x", {RegistryType::Text, "1"});
  // A\B was never set itself and exists only through its subkeys. "B" and "b" are one key, listed
  // below in its first spelling.
  EXPECT_TRUE(text.KeyExists(R"(hkey_current_user\a\b)"));
  EXPECT_FALSE(text.KeyExists(R"(HKEY_CURRENT_USER\A\B\C\D)"));
  EXPECT_EQ(text.KeyNames(R"(HKEY_CURRENT_USER\A)"), (std::vector<std::string>{"B", "BB"}));
  // Deleting takes C and D along but must spare BB, which merely begins with the same letter.
  text.DeleteKey(R"(HKEY_CURRENT_USER\A\B)");
  EXPECT_EQ(text.KeyNames(R"(HKEY_CURRENT_USER\A)"), std::vector<std::string>{"BB"});
}

TEST(RegistryText, MergesChangesAndDeletions) {
  RegistryText text(kExport);
  text.Set(std::string(kKey) + "\\Old", "x", {RegistryType::Text, "1"});
  // A minus before a key deletes the key, and one in place of a value deletes the value. The
  // second argument limits the merge to one root, so the HKEY_LOCAL_MACHINE section leaves no
  // trace, while values the merged text doesn't mention stay.
  text.Merge(RegistryText("Windows Registry Editor Version 5.00\n"
                          "[-HKEY_CURRENT_USER\\SOFTWARE\\Tolvane\\Old]\n"
                          "[HKEY_CURRENT_USER\\SOFTWARE\\Tolvane]\n"
                          "\"Port\"=-\n"
                          "\"Path\"=\"new\"\n"
                          "[HKEY_LOCAL_MACHINE\\SOFTWARE]\n"
                          "\"x\"=\"y\"\n"),
             "HKEY_CURRENT_USER");
  EXPECT_EQ(Found(text, "Path").data, "new");
  EXPECT_EQ(Found(text, "Port").data, "(none)");
  EXPECT_EQ(Found(text, "Expand").data, "%A%");
  EXPECT_FALSE(text.KeyExists(std::string(kKey) + "\\Old"));
  EXPECT_FALSE(text.KeyExists("HKEY_LOCAL_MACHINE"));
}

}  // namespace
}  // namespace station
