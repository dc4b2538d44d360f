#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace station {

// Priorities are numbers from 0, the most urgent, to 20. Studies and requested procedures each have
// words of their own for them: "MED" and "MEDIUM". An empty word is the least urgent one; nothing
// for a word that is no priority.
std::optional<std::int16_t> StudyPriorityIDToPriority(std::string_view study_priority);
std::optional<std::int16_t> ReqProcPriorityToPriority(std::string_view procedure_priority);
std::string PriorityToStudyPriorityID(int priority);
std::string PriorityToReqProcPriority(int priority);

// Transfer syntaxes by the numbers of QuennicTransferSyntax: -1 for a UID that the station doesn't
// handle, and an empty UID for a number that has none.
int GetTransferSyntaxFromUID(std::string_view uid);
std::string GetTransferSyntaxUID(int syntax);
// Whether its images have lost something; video included.
bool IsLossyTransferSyntax(int syntax);
bool IsLosslessCompressedTransferSyntax(int syntax);
bool IsVideoTransferSyntax(int syntax);

// "CURRENT EVERY DAY SMOKER" and "EVERYDAY SMOKER"; empty for any other text.
std::string SmokingStatusToShortForm(std::string_view long_form);
std::string SmokingStatusToLongForm(std::string_view short_form);

// The first letter of a text that begins with M, F or O, in whatever case; else empty.
std::string NormalizeDicomSex(std::string_view text);
// Of the text of Contrast/Bolus Agent. Some technologists type "None" there.
bool IsContrastAgentPresent(std::string_view agent);

// The pattern of a LIKE comparison for what a user searches with "*" and "?". It is a value like
// any other: bind or quote it.
std::string ConvertWildcardsToSQL(std::string_view text);
// Such a pattern without the wildcards at its end.
std::string RemoveTrailingWildcards(std::string_view pattern);

}  // namespace station
