#include "data/dicomtypes/dicom_codes.h"

#include <algorithm>
#include <array>
#include <iterator>

#include "foundation/text.h"
#include "quennic.h"

namespace station {
namespace {

struct PriorityWords {
  std::int16_t from;  // the number that the words stand for, and the first that they name
  std::string_view study;
  std::string_view procedure;
};
// Of two rows with one number, words are looked for in both and the second names the number.
constexpr PriorityWords kPriorities[] = {
    {0, "STAT", "STAT"}, {5, "HIGH", "HIGH"},    {10, "MED", "MEDIUM"},
    {20, "LOW", "LOW"},  {20, "LOW", "ROUTINE"},
};

std::optional<std::int16_t> FindPriority(std::string_view word,
                                         std::string_view PriorityWords::*column) {
  if (word.empty()) return std::end(kPriorities)[-1].from;
  const auto* row = std::ranges::find(kPriorities, word, column);
  return row == std::end(kPriorities) ? std::nullopt : std::optional(row->from);
}

const PriorityWords& WordsOf(int priority) {
  const auto* behind = std::ranges::upper_bound(kPriorities, priority, {}, &PriorityWords::from);
  return behind == kPriorities ? kPriorities[0] : behind[-1];
}

// What the DICOM library knows of a transfer syntax; nothing for Part 2 of JPEG 2000 and JPIP,
// which the station does not handle.
QuennicSyntaxTraits TraitsOf(int syntax) {
  QuennicSyntaxTraits traits{"", false, false, false};
  if (syntax < QUENNIC_SYNTAX_JPEG_2000_PART_2_LOSSLESS || syntax > QUENNIC_SYNTAX_JPIP_DEFLATED) {
    DCMDescribeTransferSyntax(syntax, &traits);
  }
  return traits;
}

struct SmokingStatus {
  std::string_view long_form;
  std::string_view short_form;
};
constexpr SmokingStatus kSmokingStatuses[] = {
    {"CURRENT EVERY DAY SMOKER", "EVERYDAY SMOKER"},
    {"CURRENT SOME DAY SMOKER", "SOMEDAY SMOKER"},
    {"FORMER SMOKER", "FORMER SMOKER"},
    {"NEVER SMOKER", "NEVER SMOKER"},
    {"SMOKER, CURRENT STATUS UNKNOWN", "UNKNOWN SMOKER"},
    {"UNKNOWN IF EVER SMOKED", "UNKNOWN"},
    {"HEAVY TOBACCO SMOKER", "HEAVY SMOKER"},
    {"LIGHT TOBACCO SMOKER", "LIGHT SMOKER"},
};

std::string Translate(std::string_view text, std::string_view SmokingStatus::*from,
                      std::string_view SmokingStatus::*to) {
  const auto* status = std::ranges::find(kSmokingStatuses, text, from);
  return status == std::end(kSmokingStatuses) ? "" : std::string(status->*to);
}

std::string TrimEnd(std::string_view text, char wildcard) {
  return Trim(text.substr(0, text.find_last_not_of(wildcard) + 1));
}

}  // namespace

std::optional<std::int16_t> StudyPriorityIDToPriority(std::string_view study_priority) {
  return FindPriority(study_priority, &PriorityWords::study);
}

std::optional<std::int16_t> ReqProcPriorityToPriority(std::string_view procedure_priority) {
  return FindPriority(procedure_priority, &PriorityWords::procedure);
}

std::string PriorityToStudyPriorityID(int priority) {
  return std::string(WordsOf(priority).study);
}

std::string PriorityToReqProcPriority(int priority) {
  return std::string(WordsOf(priority).procedure);
}

int GetTransferSyntaxFromUID(std::string_view uid) {
  const int syntax = DCMXlateTransferSyntax(std::string(uid).c_str());
  return *TraitsOf(syntax).uid ? syntax : QUENNIC_SYNTAX_UNKNOWN;
}

std::string GetTransferSyntaxUID(int syntax) {
  return TraitsOf(syntax).uid;
}

bool IsLossyTransferSyntax(int syntax) {
  return TraitsOf(syntax).is_lossy;
}

bool IsLosslessCompressedTransferSyntax(int syntax) {
  const QuennicSyntaxTraits traits = TraitsOf(syntax);
  return traits.is_compressed && !traits.is_lossy;
}

bool IsVideoTransferSyntax(int syntax) {
  return TraitsOf(syntax).is_video;
}

std::string SmokingStatusToShortForm(std::string_view long_form) {
  return Translate(long_form, &SmokingStatus::long_form, &SmokingStatus::short_form);
}

std::string SmokingStatusToLongForm(std::string_view short_form) {
  return Translate(short_form, &SmokingStatus::short_form, &SmokingStatus::long_form);
}

std::string NormalizeDicomSex(std::string_view text) {
  const bool known = !text.empty() && std::string_view("MFOmfo").find(text[0]) != text.npos;
  return std::string(text.substr(0, known ? 1 : 0));
}

bool IsContrastAgentPresent(std::string_view agent) {
  constexpr std::string_view kNone[] = {"", "NO", "NONE", "OFF"};
  return std::ranges::find(kNone, ZRUpperCase(agent)) == std::end(kNone);
}

std::string ConvertWildcardsToSQL(std::string_view text) {
  if (text.empty()) return "%";
  std::string pattern(text);
  std::ranges::replace(pattern, '*', '%');
  std::ranges::replace(pattern, '?', '_');
  return pattern;
}

std::string RemoveTrailingWildcards(std::string_view pattern) {
  return TrimEnd(TrimEnd(pattern, '%'), '_');
}

}  // namespace station
