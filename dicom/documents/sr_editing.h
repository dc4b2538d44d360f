#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "dicom/documents/sr.h"
#include "platform/exported.h"

namespace station {

// Changes to what a report says. Items are found by the NodeID that Content() gives them; a refused
// change gives them new ones. Objects that items refer to are in the report's list of evidence as
// long as they do.

// Where the objects of a new value belong, which the items themselves don't tell.
struct EvidencePlace {
  std::string StudyInstanceUID;
  std::string SeriesInstanceUID;
  std::string PSSeriesInstanceUID;
};

// Adds an item with all its values but coordinates after, before or below another one
// (QuennicAddMode), and returns its NodeID. Throws ESRException when the report doesn't take it.
VEXDRA_EXPORTED std::uint64_t AddContentItem(TZRSRAttribute& report, std::uint64_t neighbor,
                                             int add_mode, const ContentItem& item,
                                             const EvidencePlace& place = {});
// Several, one behind the other, or none at all. The report is written once for all of them, which
// takes as long as for a single one.
struct NewContentItem {
  ContentItem Item;
  EvidencePlace Place;
};
VEXDRA_EXPORTED std::vector<std::uint64_t> AddContentItems(
    TZRSRAttribute& report, std::uint64_t neighbor, int add_mode,
    const std::vector<NewContentItem>& items);
// Adds below an item one that stands for another item of the report.
VEXDRA_EXPORTED void AddByReferenceRelationship(TZRSRAttribute& report, std::uint64_t parent,
                                                int relationship, std::uint64_t target);
// Gives an item the name and the value of `item`, whose type must be its own.
VEXDRA_EXPORTED void SetContentItem(TZRSRAttribute& report, std::uint64_t node,
                                    const ContentItem& item, const EvidencePlace& place = {});
// With all below it.
VEXDRA_EXPORTED void RemoveContentItem(TZRSRAttribute& report, std::uint64_t node);
// All items but the root.
VEXDRA_EXPORTED void ClearContent(TZRSRAttribute& report);

// Replaces the whole content by that of another report, whatever its items hold, and adds what that
// one rests on.
VEXDRA_EXPORTED void CopyContent(const TZRDicomSR& source, TZRDicomSR& target);

}  // namespace station
