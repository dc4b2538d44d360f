#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "dicom/modules/codes.h"
#include "platform/exported.h"
#include "quennic.h"

namespace station {

// An item of a report's content: what it is about, and its value as far as the type has one.
struct ContentItem {
  // Its place in the order of reading, from 1: the same whenever the report is read.
  int Number = 0;
  int Level = 0;             // 1 for the root, 2 for what lies directly below it
  std::uint64_t NodeID = 0;  // finds it in the tree that it was read from
  int Relationship = QUENNIC_RELATIONSHIP_CONTAINS;  // to the item above it
  int ValueType = QUENNIC_CONTENT_NONE;
  CodedEntry ConceptName;
  std::string ObservationDateTime;
  std::string Text;  // of TEXT, DATETIME, DATE, TIME, UIDREF and PNAME, and the number of a NUM
  CodedEntry Code;   // of CODE, and the unit of a NUM

  // The object that an IMAGE, WAVEFORM or COMPOSITE stands for. An image may be meant in part, and
  // with a presentation state.
  std::string RefSOPClassUID;
  std::string RefSOPInstanceUID;
  std::string RefPSSOPClassUID;
  std::string RefPSSOPInstanceUID;
  std::vector<int> Frames;

  int GraphicType = QUENNIC_GRAPHIC_NONE;  // of SCOORD
  std::vector<float> GraphicData;          // column and row of each point
  // The place, such as "1.2.1", of the item that one by reference means.
  std::string ReferencedItem;
};

// All items in the order of reading.
std::vector<ContentItem> ReadContent(TSRDocumentTree* tree);

// The station's own documents tell by an item of this name whether they belong to their study or to
// the patient. It is no part of the text.
inline constexpr const char* kDocumentLevelType = "Document Level Type";
inline constexpr const char* kPatientLevel = "Patient Level";
inline constexpr const char* kStudyLevel = "Study Level";

VEXDRA_EXPORTED std::string GetTitle(const std::vector<ContentItem>& content);
VEXDRA_EXPORTED std::string GetDocumentLevelType(const std::vector<ContentItem>& content);
// The first item that refers to an object; null when none does.
VEXDRA_EXPORTED const ContentItem* FindReference(const std::vector<ContentItem>& content,
                                                 const std::string& sop_instance_uid);

// All texts of a report, with an empty line between them. One that only tells how to view the
// report, as some makers' reports have it (ReportViewerNotice), isn't part of that.
VEXDRA_EXPORTED std::string GetSRReportText(const std::vector<ContentItem>& content);
// The format of a report whose text is a whole file of another kind: "RTF", "HTML", "CCDA", "CCR",
// "CCD" or "XML"; empty for plain text.
VEXDRA_EXPORTED std::string GetTextKind(const std::vector<ContentItem>& content);

}  // namespace station
