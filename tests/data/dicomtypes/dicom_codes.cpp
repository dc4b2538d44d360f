/*
 * Checks the translations between DICOM codes and the station's own values: priorities, transfer
 * syntaxes, smoking status, sex, contrast agent and wildcards. The tests are independent of each
 * other and need neither files nor a database. Transfer syntaxes are also compared with the DICOM
 * library, so that the two numberings can't drift apart.
 */
#include "data/dicomtypes/dicom_codes.h"

#include <gtest/gtest.h>

#include "quennic.h"

namespace station {
namespace {

TEST(DicomCodes, Priorities) {
  // The pairs 4 and 5, and 19 and 20, lie on either side of a limit; -3 and 100 show that the
  // outer bands are open.
  const struct {
    int priority;
    std::string study, procedure;
  } cases[] = {
      {-3, "STAT", "STAT"},  {4, "STAT", "STAT"},   {5, "HIGH", "HIGH"},    {7, "HIGH", "HIGH"},
      {11, "MED", "MEDIUM"}, {19, "MED", "MEDIUM"}, {20, "LOW", "ROUTINE"}, {100, "LOW", "ROUTINE"},
  };
  for (const auto& [priority, study, procedure] : cases) {
    EXPECT_EQ(PriorityToStudyPriorityID(priority), study);
    EXPECT_EQ(PriorityToReqProcPriority(priority), procedure);
  }
  // The way back gives one number for a name, so 11 becomes MED and returns as 10.
  EXPECT_EQ(StudyPriorityIDToPriority("MED"), 10);
  EXPECT_EQ(StudyPriorityIDToPriority(""), 20);
  // ROUTINE belongs to procedures alone, while these accept LOW as well.
  EXPECT_EQ(StudyPriorityIDToPriority("ROUTINE"), std::nullopt);
  EXPECT_EQ(ReqProcPriorityToPriority("ROUTINE"), 20);
  EXPECT_EQ(ReqProcPriorityToPriority("LOW"), 20);
  EXPECT_EQ(ReqProcPriorityToPriority("MEDIUM"), 10);
  EXPECT_EQ(ReqProcPriorityToPriority("routine"), std::nullopt);
}

// The numbers must be those of the DICOM library, which is asked for each UID.
TEST(DicomCodes, TransferSyntaxes) {
  int known = 0;
  // The loop runs past both ends of the table, and numbers without a UID are skipped.
  for (int syntax = -1; syntax <= 40; ++syntax) {
    const std::string uid = GetTransferSyntaxUID(syntax);
    if (uid.empty()) continue;
    ++known;
    EXPECT_EQ(GetTransferSyntaxFromUID(uid), syntax);
    EXPECT_EQ(DCMXlateTransferSyntax(uid.c_str()), syntax) << uid;
  }
  EXPECT_EQ(known, 34);
  EXPECT_EQ(GetTransferSyntaxUID(QUENNIC_SYNTAX_BIG_ENDIAN_IMPLICIT), "");
  // A UID must match as a whole, without trimming or a match on its beginning.
  for (const char* uid :
       {"", "1.2.840.10008.1.2-", "1.2.840.10008.1.2.4.92", "1.2.840.10008.1.2 "}) {
    EXPECT_EQ(GetTransferSyntaxFromUID(uid), -1) << uid;
  }
}

TEST(DicomCodes, TellsLossySyntaxes) {
  std::string kinds;  // of the numbers -1 to 34: plain, lossless or lossy
  for (int syntax = -1; syntax <= 34; ++syntax) {
    // Lossy is asked first. The character at index i stands for number i - 1, so the first "ll",
    // at 12 and 13, means syntaxes 11 and 12.
    kinds += IsLossyTransferSyntax(syntax)                ? 'x'
             : IsLosslessCompressedTransferSyntax(syntax) ? 'l'
                                                          : '.';
  }
  EXPECT_EQ(kinds, ".....xxxxxxxllxxxxxxlllllxllxxxxxxxx");
}

TEST(DicomCodes, CodedTexts) {
  EXPECT_EQ(SmokingStatusToShortForm("CURRENT EVERY DAY SMOKER"), "EVERYDAY SMOKER");
  EXPECT_EQ(SmokingStatusToLongForm("UNKNOWN"), "UNKNOWN IF EVER SMOKED");
  // The long form is looked up with its exact case.
  EXPECT_EQ(SmokingStatusToLongForm("unknown"), "");
  EXPECT_EQ(NormalizeDicomSex("female"), "f");
  EXPECT_EQ(NormalizeDicomSex("U"), "");
  EXPECT_EQ(NormalizeDicomSex(""), "");
  for (const char* none : {"", "NONE", "None", "no", "OFF"}) {
    EXPECT_FALSE(IsContrastAgentPresent(none)) << none;
  }
  EXPECT_TRUE(IsContrastAgentPresent("Iodine"));

  EXPECT_EQ(ConvertWildcardsToSQL(""), "%");
  EXPECT_EQ(ConvertWildcardsToSQL("O'Br*n?"), "O'Br%n_");
  EXPECT_EQ(RemoveTrailingWildcards("Sm_th %__ %%"), "Sm_th %");
  EXPECT_EQ(RemoveTrailingWildcards("%%"), "");
}

}  // namespace
}  // namespace station
