#include "dicom/documents/sr_editing.h"

#include <algorithm>
#include <iterator>
#include <set>

namespace station {
namespace {

constexpr auto kEvidence = ReferenceList::CurrentRequestedProcedureEvidence;

bool SetValue(TZRContentItem* node, const ContentItem& item) {
  const CodedEntry& code = item.Code;
  switch (item.ValueType) {
    case QUENNIC_CONTENT_CODE:
      return TZRContentItem_setCodeValue(
          node, code.Code.c_str(), code.CodingSchemeDesignator.c_str(), code.Description.c_str());
    case QUENNIC_CONTENT_NUM:
      return TZRContentItem_setNumericValue(node, item.Text.c_str(), code.Code.c_str(),
                                            code.CodingSchemeDesignator.c_str(),
                                            code.Description.c_str());
    case QUENNIC_CONTENT_COMPOSITE:
      return TZRContentItem_setCompositeReferenceValue(node, item.RefSOPClassUID.c_str(),
                                                       item.RefSOPInstanceUID.c_str());
    case QUENNIC_CONTENT_WAVEFORM:
      return TZRContentItem_setWaveformReferenceValue(node, item.RefSOPClassUID.c_str(),
                                                      item.RefSOPInstanceUID.c_str());
    case QUENNIC_CONTENT_IMAGE:
      return TZRContentItem_setImagePSFrameReferenceValue(
          node, item.RefSOPClassUID.c_str(), item.RefSOPInstanceUID.c_str(),
          item.RefPSSOPClassUID.c_str(), item.RefPSSOPInstanceUID.c_str(), item.Frames.data(),
          static_cast<std::int32_t>(item.Frames.size()));
    case QUENNIC_CONTENT_CONTAINER:
    case QUENNIC_CONTENT_SCOORD:
      return true;
    default:
      return TZRContentItem_setStringValue(node, item.Text.c_str());
  }
}

bool SetNameAndValue(TSRDocumentTree* tree, const ContentItem& item) {
  TZRContentItem* const node = TSRDocumentTree_getCurrentContentItem(tree);
  const CodedEntry& name = item.ConceptName;
  if (!name.Code.empty() &&
      !TZRContentItem_setConceptName(node, name.Code.c_str(), name.CodingSchemeDesignator.c_str(),
                                     name.Description.c_str())) {
    return false;
  }
  if (!item.ObservationDateTime.empty()) {
    TZRContentItem_setObservationDateTime(node, item.ObservationDateTime.c_str());
  }
  return SetValue(node, item);
}

std::set<std::string> ReferencedObjects(const std::vector<ContentItem>& content) {
  std::set<std::string> uids;
  for (const ContentItem& item : content) {
    uids.insert(item.RefSOPInstanceUID);
    uids.insert(item.RefPSSOPInstanceUID);
  }
  uids.erase("");
  return uids;
}

// Makes a change, and takes out of the evidence what no item refers to any more.
template <class Change>
void ChangeContent(TZRSRAttribute& report, const char* refusal, const Change& change) {
  const std::set<std::string> before = ReferencedObjects(report.Content());
  report.Edit(refusal, [&](TSRDocument* document) {
    if (!change(document)) return false;
    const auto now = ReferencedObjects(ReadContent(TSRDocument_getDocumentTree(document)));
    for (const std::string& uid : before) {
      if (!now.contains(uid)) RemoveReference(document, kEvidence, uid);
    }
    return true;
  });
}

std::vector<SOPInstanceReference> Evidence(const ContentItem& item, const EvidencePlace& place) {
  std::vector<SOPInstanceReference> objects{{place.StudyInstanceUID, place.SeriesInstanceUID,
                                             item.RefSOPClassUID, item.RefSOPInstanceUID},
                                            {place.StudyInstanceUID, place.PSSeriesInstanceUID,
                                             item.RefPSSOPClassUID, item.RefPSSOPInstanceUID}};
  std::erase_if(objects, [](const SOPInstanceReference& object) {
    return object.StudyInstanceUID.empty() || object.SeriesInstanceUID.empty() ||
           object.SOPClassUID.empty() || object.SOPInstanceUID.empty();
  });
  return objects;
}

}  // namespace

std::uint64_t AddContentItem(TZRSRAttribute& report, std::uint64_t neighbor, int add_mode,
                             const ContentItem& item, const EvidencePlace& place) {
  return AddContentItems(report, neighbor, add_mode, {{item, place}}).front();
}

std::vector<std::uint64_t> AddContentItems(TZRSRAttribute& report, std::uint64_t neighbor,
                                           int add_mode, const std::vector<NewContentItem>& items) {
  std::vector<std::uint64_t> ids;
  if (items.empty()) return ids;
  report.Edit("Cannot add a content item", [&](TSRDocument* document) {
    TSRDocumentTree* const tree = TSRDocument_getDocumentTree(document);
    std::vector<SOPInstanceReference> evidence;
    const bool are_added = std::ranges::all_of(items, [&](const NewContentItem& added) {
      const bool is_behind_last = add_mode == QUENNIC_ADD_AFTER && !ids.empty();
      const std::uint64_t place = is_behind_last ? ids.back() : neighbor;
      if (TSRDocumentTree_goToNode(tree, place, /*from_root=*/true) == 0) return false;
      ids.push_back(TSRDocumentTree_addContentItem(tree, added.Item.Relationship,
                                                   added.Item.ValueType, add_mode));
      std::ranges::move(Evidence(added.Item, added.Place), std::back_inserter(evidence));
      return ids.back() != 0 && SetNameAndValue(tree, added.Item);
    });
    return are_added && AddReferences(document, kEvidence, evidence);
  });
  return ids;
}

void AddByReferenceRelationship(TZRSRAttribute& report, std::uint64_t parent, int relationship,
                                std::uint64_t target) {
  report.Edit("Cannot add a content item", [&](TSRDocument* document) {
    TSRDocumentTree* const tree = TSRDocument_getDocumentTree(document);
    return TSRDocumentTree_goToNode(tree, parent, /*from_root=*/true) != 0 &&
           TSRDocumentTree_addByReferenceRelationship(tree, relationship, target) != 0;
  });
}

void SetContentItem(TZRSRAttribute& report, std::uint64_t node, const ContentItem& item,
                    const EvidencePlace& place) {
  ChangeContent(report, "Cannot change a content item", [&](TSRDocument* document) {
    TSRDocumentTree* const tree = TSRDocument_getDocumentTree(document);
    return TSRDocumentTree_goToNode(tree, node, /*from_root=*/true) != 0 &&
           TZRContentItem_getValueType(TSRDocumentTree_getCurrentContentItem(tree)) ==
               item.ValueType &&
           SetNameAndValue(tree, item) && AddReferences(document, kEvidence, Evidence(item, place));
  });
}

void RemoveContentItem(TZRSRAttribute& report, std::uint64_t node) {
  ChangeContent(report, "Cannot remove a content item", [&](TSRDocument* document) {
    TSRDocumentTree* const tree = TSRDocument_getDocumentTree(document);
    if (TSRDocumentTree_goToNode(tree, node, /*from_root=*/true) == 0) return false;
    TSRDocumentTree_removeCurrentContentItem(tree);
    return true;
  });
}

void ClearContent(TZRSRAttribute& report) {
  ChangeContent(report, "Cannot remove the content", [](TSRDocument* document) {
    TSRDocumentTree* const tree = TSRDocument_getDocumentTree(document);
    while (TSRDocumentTree_goToRoot(tree) != 0 && TSRDocumentTree_goDown(tree) != 0) {
      TSRDocumentTree_removeCurrentContentItem(tree);
    }
    return true;
  });
}

void CopyContent(const TZRDicomSR& source, TZRDicomSR& target) {
  constexpr DcmTagKey kItems{0x0040, 0xA730}, kName{0x0040, 0xA043}, kTemplate{0x0040, 0xA504};
  constexpr DcmTagKey kContinuity{0x0040, 0xA050}, kObserved{0x0040, 0xA032};
  // Copied items are in the character set of the target, like all that is there.
  const auto copy = source.Clone();
  if (!copy->ConvertToUTF8CharacterSet() || !target.ConvertToUTF8CharacterSet()) {
    throw ESRException("The report has texts that can't be read");
  }
  TDicomInfo& dataset = target.DicomInfo();
  for (const DcmTagKey& sequence : {kName, kTemplate, kItems}) {
    dataset.RemoveTag(sequence);
    for (DcmItem* item : copy->DicomInfo().ListTagSQ(sequence)) {
      DCMCopyItem(item, dataset.AppendItem(sequence));
    }
  }
  for (const DcmTagKey& text : {kContinuity, kObserved}) {
    dataset.RemoveTag(text);
    if (copy->DicomInfo().TagExists(text)) {
      dataset.SetTagStr(text, copy->DicomInfo().GetTagStr(text));
    }
  }
  target.File()->SetModified();
  target.SRAttribute.SyncFromDataset();
  target.SRAttribute.AddReferences(kEvidence, source.SRAttribute.References(kEvidence));
}

}  // namespace station
