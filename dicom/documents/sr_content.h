#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "dicom/modules/codes.h"

struct TSRDocumentTree;

namespace station {

// An item of a report's content: what it is about, and its value as far as the type has one.
struct ContentItem {
  int Number =
      0;          // its place in the order of reading, from 1: the same whenever the report is read
  int Level = 0;  // 1 for the root, 2 for what lies directly below it
  std::uint64_t NodeID = 0;  // finds it in the tree that it was read from
  int ValueType = 0;         // QuennicContentType
  CodedEntry ConceptName;
  std::string Text;  // of TEXT, DATETIME, DATE, TIME, UIDREF and PNAME

  // The object that an IMAGE, WAVEFORM or COMPOSITE stands for. An image may be meant in part, and
  // with a presentation state.
  std::string RefSOPClassUID;
  std::string RefSOPInstanceUID;
  std::string RefPSSOPInstanceUID;
  std::vector<int> Frames;
};

// All items in the order of reading.
std::vector<ContentItem> ReadContent(TSRDocumentTree* tree);

// The station's own documents tell by an item of this name whether they belong to their study or to
// the patient. It is no part of the text.
inline constexpr const char* kDocumentLevelType = "Document Level Type";
inline constexpr const char* kPatientLevel = "Patient Level";
inline constexpr const char* kStudyLevel = "Study Level";

std::string GetTitle(const std::vector<ContentItem>& content);
std::string GetDocumentLevelType(const std::vector<ContentItem>& content);

// All texts of a report, with an empty line between them.
std::string GetSRReportText(const std::vector<ContentItem>& content);
// The format of a report whose text is a whole file of another kind: "RTF", "HTML", "CCDA", "CCR",
// "CCD" or "XML"; empty for plain text.
std::string GetTextKind(const std::vector<ContentItem>& content);

}  // namespace station
