#include "dicom/documents/sr_content.h"

#include <algorithm>
#include <array>

#include "foundation/text.h"
#include "platform/xml.h"
#include "quennic.h"

namespace station {
namespace {

using Buffer = std::array<char, 256>;

CodedEntry ConceptNameOf(TZRContentItem* item) {
  Buffer value{}, scheme{}, meaning{};
  TZRContentItem_getConceptName(item, value.data(), scheme.data(), meaning.data());
  return {
      .Code = value.data(), .Description = meaning.data(), .CodingSchemeDesignator = scheme.data()};
}

std::string TextOf(TZRContentItem* item) {
  std::string text(TZRContentItem_getStringLength(item), '\0');
  if (!text.empty()) TZRContentItem_getStringValue(item, text.data());
  return text;
}

void ReadReference(TZRContentItem* item, ContentItem& content) {
  Buffer sop_class{}, uid{}, state_class{}, state_uid{};
  if (content.ValueType == QUENNIC_CONTENT_IMAGE) {
    content.Frames.resize(TZRContentItem_getNumberOfItems(item));
    TZRContentItem_getImagePSFrameReferenceValue(item, sop_class.data(), uid.data(),
                                                 state_class.data(), state_uid.data(),
                                                 content.Frames.data());
  } else if (content.ValueType == QUENNIC_CONTENT_WAVEFORM) {
    TZRContentItem_getWaveformReferenceValue(item, sop_class.data(), uid.data());
  } else if (content.ValueType == QUENNIC_CONTENT_COMPOSITE) {
    TZRContentItem_getCompositeReferenceValue(item, sop_class.data(), uid.data());
  }
  content.RefSOPClassUID = sop_class.data();
  content.RefSOPInstanceUID = uid.data();
  content.RefPSSOPInstanceUID = state_uid.data();
}

bool IsBody(const ContentItem& item) {
  return item.ValueType == QUENNIC_CONTENT_TEXT &&
         item.ConceptName.Description != kDocumentLevelType;
}

bool IsHTML(std::string_view text) {
  const std::string upper = ZRUpperCase(text);
  constexpr const char* kMarks[] = {"</P>", "</FONT>", "<BR>", "<BR />", "</SPAN>", "<BR STYLE=\""};
  return std::ranges::any_of(
      kMarks, [&](const char* mark) { return upper.find(mark) != std::string::npos; });
}

std::string XMLKind(const std::string& text) {
  if (!Trim(text).starts_with('<')) return {};
  try {
    const std::string root = XMLDocument::Parse(text).Root().Name();
    if (root == "ContinuityOfCareRecord") return "CCR";
    if (root != "ClinicalDocument") return "XML";
  } catch (const EXMLError&) {
    return {};
  }
  // The templates of the consolidated form.
  const bool is_consolidated = text.find("2.16.840.1.113883.10.20.22.1.1") != std::string::npos &&
                               text.find("2.16.840.1.113883.10.20.22.1.2") != std::string::npos;
  return is_consolidated ? "CCDA" : "CCD";
}

}  // namespace

std::vector<ContentItem> ReadContent(TSRDocumentTree* tree) {
  std::vector<ContentItem> content;
  for (std::uint64_t id = TSRDocumentTree_goToRoot(tree); id != 0;
       id = TSRDocumentTree_iterate(tree)) {
    TZRContentItem* const item = TSRDocumentTree_getCurrentContentItem(tree);
    ContentItem& read = content.emplace_back();
    read.Number = static_cast<int>(content.size());
    read.Level = static_cast<int>(TSRDocumentTree_getCurrentLevel(tree));
    read.NodeID = id;
    read.ValueType = TZRContentItem_getValueType(item);
    read.ConceptName = ConceptNameOf(item);
    read.Text = TextOf(item);
    ReadReference(item, read);
  }
  return content;
}

std::string GetTitle(const std::vector<ContentItem>& content) {
  for (const ContentItem& item : content) {
    if (item.ConceptName.Description != kDocumentLevelType) return item.ConceptName.Description;
  }
  return {};
}

std::string GetDocumentLevelType(const std::vector<ContentItem>& content) {
  for (const ContentItem& item : content) {
    if (item.ConceptName.Description == kDocumentLevelType) return item.ConceptName.Code;
  }
  return {};
}

std::string GetSRReportText(const std::vector<ContentItem>& content) {
  std::string text;
  for (const ContentItem& item : content) {
    if (!IsBody(item)) continue;
    if (!text.empty()) text += "\r\n\r\n";
    text += item.Text;
  }
  return text;
}

std::string GetTextKind(const std::vector<ContentItem>& content) {
  const auto body = std::ranges::find_if(
      content, [](const ContentItem& item) { return IsBody(item) && !item.Text.empty(); });
  if (body == content.end()) return {};
  const std::string& text = body->Text;
  if (CompareTextInvariant(text.substr(0, 5), "{\\rtf") == 0) return "RTF";
  if (IsHTML(text)) return "HTML";
  return XMLKind(text);
}

}  // namespace station
