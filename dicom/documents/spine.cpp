#include "dicom/documents/spine.h"

#include <fmt/format.h>

#include <utility>

#include "foundation/numbers.h"
#include "quennic.h"

namespace station {
namespace {

constexpr const char* kModality = "SPL";

// Names of items. Their codes only number them.
constexpr const char* kAttributes = "Attributes";
constexpr const char* kStudyInstanceUID = "StudyInstanceUID";
constexpr const char* kFrameOfReferenceUID = "FrameOfReferenceUID";
constexpr const char* kVertebra = "Vertebra";
constexpr const char* kVertebraID = "VertebraID";
constexpr const char* kStart = "Start";
constexpr const char* kEnd = "End";

constexpr int kGroupLevel = 2;

// As the last item below `parent`. Returns its ID, or 0 where the report refuses it.
std::uint64_t AddItem(TSRDocumentTree* tree, std::uint64_t parent, int value_type, const char* name,
                      const std::string& value = {}) {
  const bool is_group = value_type == QUENNIC_CONTENT_CODE;
  if (TSRDocumentTree_goToNode(tree, parent, /*from_root=*/true) == 0) return 0;
  const std::uint64_t id = TSRDocumentTree_addContentItem(
      tree, is_group ? QUENNIC_RELATIONSHIP_CONTAINS : QUENNIC_RELATIONSHIP_HAS_PROPERTIES,
      value_type, QUENNIC_ADD_BELOW);
  TZRContentItem* const item = TSRDocumentTree_getCurrentContentItem(tree);
  const std::string code = "UT_" + std::to_string(id);
  // A group says its own name once more: others refuse a whole report for a code without a value.
  const bool is_whole =
      id != 0 && TZRContentItem_setConceptName(item, code.c_str(), kCodingScheme, name) &&
      (is_group ? TZRContentItem_setCodeValue(item, code.c_str(), kCodingScheme, name)
                : TZRContentItem_setStringValue(item, value.c_str()));
  return is_whole ? id : 0;
}

// The groups of this name, which lie directly below the root.
std::vector<std::uint64_t> FindGroups(const std::vector<ContentItem>& content, const char* name) {
  std::vector<std::uint64_t> ids;
  for (const ContentItem& item : content) {
    if (item.Level == kGroupLevel && item.ConceptName.Description == name) {
      ids.push_back(item.NodeID);
    }
  }
  return ids;
}

std::string FormatPoint(const Float64Triple& point) {
  return fmt::format("{:.2f}\\{:.2f}\\{:.2f}", point.X, point.Y, point.Z);
}

// Some stations write a decimal comma.
std::optional<Float64Triple> ParsePoint(const std::string& text) {
  const std::vector<std::string> parts = SplitValues(text);
  if (parts.size() < 3) return {};
  return Float64Triple{ZRStrToFloat(parts[0]), ZRStrToFloat(parts[1]), ZRStrToFloat(parts[2])};
}

bool AddVertebra(TSRDocumentTree* tree, const TZRVertebraInfo& vertebra) {
  const std::uint64_t id =
      AddItem(tree, TSRDocumentTree_goToRoot(tree), QUENNIC_CONTENT_CODE, kVertebra);
  const auto add = [&](const char* name, const std::string& value) {
    return AddItem(tree, id, QUENNIC_CONTENT_TEXT, name, value) != 0;
  };
  // Reports hold no empty texts.
  return id != 0 && (vertebra.VertebraID.empty() || add(kVertebraID, vertebra.VertebraID)) &&
         (!vertebra.StartPoint || add(kStart, FormatPoint(*vertebra.StartPoint))) &&
         (!vertebra.EndPoint || add(kEnd, FormatPoint(*vertebra.EndPoint)));
}

}  // namespace

TZRDicomSpineLabeling::TZRDicomSpineLabeling(std::shared_ptr<DicomFile> file)
    : TZRDicomSR(std::move(file)) {
  if (SeriesAttribute.Modality() != kModality) SeriesAttribute.Modality = kModality;
}

std::string TZRDicomSpineLabeling::StudyInstanceUID() const {
  return GetAttributeValue(kStudyInstanceUID).value_or("");
}

void TZRDicomSpineLabeling::SetStudyInstanceUID(const std::string& uid) {
  SetAttributeValue(kStudyInstanceUID, uid);
}

std::string TZRDicomSpineLabeling::FrameOfReferenceUID() const {
  return GetAttributeValue(kFrameOfReferenceUID).value_or("");
}

const ContentItem* TZRDicomSpineLabeling::FindAttribute(const std::string& name) const {
  bool is_attribute = false;
  for (const ContentItem& item : SRAttribute.Content()) {
    if (item.Level == kGroupLevel) {
      is_attribute = item.ConceptName.Description == kAttributes;
    } else if (is_attribute && item.ConceptName.Description == name) {
      return &item;
    }
  }
  return nullptr;
}

std::optional<std::string> TZRDicomSpineLabeling::GetAttributeValue(const std::string& name) const {
  const ContentItem* const item = FindAttribute(name);
  return item ? std::optional(item->Text) : std::nullopt;
}

void TZRDicomSpineLabeling::SetAttributeValue(const std::string& name, const std::string& value) {
  const ContentItem* const item = FindAttribute(name);
  const std::uint64_t id = item ? item->NodeID : 0;
  const std::vector<std::uint64_t> groups = FindGroups(SRAttribute.Content(), kAttributes);
  SRAttribute.Edit("The spine labels don't take this attribute", [&](TSRDocument* report) {
    TSRDocumentTree* const tree = TSRDocument_getDocumentTree(report);
    if (id == 0) {
      if (value.empty()) return true;
      return !groups.empty() &&
             AddItem(tree, groups.front(), QUENNIC_CONTENT_TEXT, name.c_str(), value) != 0;
    }
    if (TSRDocumentTree_goToNode(tree, id, /*from_root=*/true) == 0) return false;
    if (value.empty()) {
      TSRDocumentTree_removeCurrentContentItem(tree);
      return true;
    }
    return TZRContentItem_setStringValue(TSRDocumentTree_getCurrentContentItem(tree),
                                         value.c_str());
  });
}

std::vector<TZRVertebraInfo> TZRDicomSpineLabeling::Vertebrae() const {
  std::vector<TZRVertebraInfo> vertebrae;
  bool is_vertebra = false;
  for (const ContentItem& item : SRAttribute.Content()) {
    const std::string& name = item.ConceptName.Description;
    if (item.Level <= kGroupLevel) {
      is_vertebra = name == kVertebra;
      if (is_vertebra) vertebrae.emplace_back();
    } else if (is_vertebra) {
      if (name == kVertebraID) vertebrae.back().VertebraID = item.Text;
      if (name == kStart) vertebrae.back().StartPoint = ParsePoint(item.Text);
      if (name == kEnd) vertebrae.back().EndPoint = ParsePoint(item.Text);
    }
  }
  return vertebrae;
}

void TZRDicomSpineLabeling::SetVertebrae(std::span<const TZRVertebraInfo> vertebrae) {
  const std::vector<std::uint64_t> former = FindGroups(SRAttribute.Content(), kVertebra);
  SRAttribute.Edit("The spine labels don't take these vertebrae", [&](TSRDocument* report) {
    TSRDocumentTree* const tree = TSRDocument_getDocumentTree(report);
    for (const std::uint64_t id : former) {
      if (TSRDocumentTree_goToNode(tree, id, /*from_root=*/true) == 0) return false;
      TSRDocumentTree_removeCurrentContentItem(tree);
    }
    for (const TZRVertebraInfo& vertebra : vertebrae) {
      if (!AddVertebra(tree, vertebra)) return false;
    }
    return true;
  });
}

std::shared_ptr<TZRDicomSpineLabeling> CreateNewSpineLabeling(
    const NewDocument& document, const std::string& frame_of_reference_uid) {
  const auto labels = std::make_shared<TZRDicomSpineLabeling>(
      CreateNewSR(document, QUENNIC_REPORT_COMPREHENSIVE)->File());
  labels->SRAttribute.FileKind = kModality;
  labels->SRAttribute.Edit("Cannot make new spine labels", [&](TSRDocument* report) {
    TSRDocumentTree* const tree = TSRDocument_getDocumentTree(report);
    const std::uint64_t id =
        AddItem(tree, TSRDocumentTree_goToRoot(tree), QUENNIC_CONTENT_CODE, kAttributes);
    return AddItem(tree, id, QUENNIC_CONTENT_UIDREF, kStudyInstanceUID,
                   document.StudyInstanceUID) != 0 &&
           AddItem(tree, id, QUENNIC_CONTENT_UIDREF, kFrameOfReferenceUID,
                   frame_of_reference_uid) != 0;
  });
  return labels;
}

}  // namespace station
