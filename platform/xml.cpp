#include "platform/xml.h"

#include <libxml/parser.h>
#include <libxml/parserInternals.h>
#include <libxml/tree.h>
#include <libxml/xpath.h>

#include <algorithm>
#include <new>

#include "platform/unicode.h"

namespace station {
namespace {

const xmlChar* Chars(const std::string& text) {
  return reinterpret_cast<const xmlChar*>(text.c_str());
}

std::string Take(xmlChar* text) {
  const std::unique_ptr<xmlChar, decltype(xmlFree)> owner(text, xmlFree);
  return text ? reinterpret_cast<const char*>(text) : "";
}

// XML has no place for control characters and the two that are none, not even escaped.
std::string Writable(std::string_view text) {
  std::u16string result = Utf8ToUtf16(text);
  std::erase_if(result, [](char16_t c) {
    return (c < u' ' && c != u'\t' && c != u'\n' && c != u'\r') || c >= u'\uFFFE';
  });
  return Utf16ToUtf8(result);
}

xmlNode* Check(xmlNode* node) {
  if (!node) throw std::bad_alloc();
  return node;
}

void IgnoreError(void*, xmlErrorPtr) {}

// A text as long as that of an e-mail with a picture in it. The parser takes such a one only if
// nothing at all is too much for it. That is safe without declarations, but for the depth.
bool MayHaveLongText(std::string_view text) {
  return text.size() > XML_MAX_TEXT_LENGTH && text.find("<!DOCTYPE") == text.npos;
}

// Style sheets and readers of documents call themselves for each level.
void CheckDepth(const xmlDoc* document) {
  unsigned int depth = 0;
  for (const xmlNode* node = document->children; node;) {
    if (node->children) {
      if (++depth > xmlParserMaxDepth) throw EXMLError("XML with too many levels");
      node = node->children;
      continue;
    }
    for (; node && !node->next; --depth) node = node->parent;
    if (node) node = node->next;
  }
}

}  // namespace

std::string XMLNode::Name() const {
  return reinterpret_cast<const char*>(node_->name);
}

std::string XMLNode::Text() const {
  return Take(xmlNodeGetContent(node_));
}

void XMLNode::SetText(std::string_view text) {
  const std::string content = Writable(text);
  xmlNodeSetContent(node_, nullptr);
  xmlNodeAddContent(node_, Chars(content));
}

std::string XMLNode::Attribute(const std::string& name) const {
  return Take(xmlGetProp(node_, Chars(name)));
}

void XMLNode::SetAttribute(const std::string& name, std::string_view value) {
  if (!xmlSetProp(node_, Chars(name), Chars(Writable(value)))) throw std::bad_alloc();
}

std::vector<XMLNode> XMLNode::Children() const {
  std::vector<XMLNode> children;
  for (xmlNode* child = xmlFirstElementChild(node_); child; child = xmlNextElementSibling(child)) {
    children.emplace_back(child);
  }
  return children;
}

XMLNode XMLNode::Child(std::string_view name) const {
  xmlNode* child = xmlFirstElementChild(node_);
  while (child && reinterpret_cast<const char*>(child->name) != name) {
    child = xmlNextElementSibling(child);
  }
  return XMLNode(child);
}

std::string XMLNode::ChildText(std::string_view name) const {
  const XMLNode child = Child(name);
  return child ? child.Text() : "";
}

XMLNode XMLNode::AddChild(const std::string& name) {
  return XMLNode(Check(xmlNewChild(node_, nullptr, Chars(name), nullptr)));
}

void XMLNode::Remove() {
  xmlUnlinkNode(node_);
  xmlFreeNode(node_);
  node_ = nullptr;
}

void XMLDocument::Free::operator()(xmlDoc* document) const {
  xmlFreeDoc(document);
}

XMLDocument::XMLDocument(const std::string& root_name) : document_(xmlNewDoc(Chars("1.0"))) {
  if (!document_) throw std::bad_alloc();
  xmlDocSetRootElement(document_.get(),
                       Check(xmlNewDocNode(document_.get(), nullptr, Chars(root_name), nullptr)));
}

XMLDocument XMLDocument::Parse(std::string_view text) {
  static const bool initialized = (xmlInitParser(), true);
  (void)initialized;
  const std::unique_ptr<xmlParserCtxt, decltype(&xmlFreeParserCtxt)> parser(xmlNewParserCtxt(),
                                                                            xmlFreeParserCtxt);
  if (!parser) throw std::bad_alloc();
  const bool has_long_text = MayHaveLongText(text);
  XMLDocument document(xmlCtxtReadMemory(parser.get(), text.data(), static_cast<int>(text.size()),
                                         nullptr, "UTF-8",
                                         XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING |
                                             (has_long_text ? XML_PARSE_HUGE : 0)));
  // The parser's own message may quote the text.
  const xmlError* error = xmlCtxtGetLastError(parser.get());
  if (!document.document_) {
    throw EXMLError("Faulty XML, error " + std::to_string(error ? error->code : 0) + " in line " +
                    std::to_string(error ? error->line : 0));
  }
  // A few nested entities can stand for gigabytes.
  const xmlDtd* declarations = xmlGetIntSubset(document.document_.get());
  if (declarations && declarations->entities) throw EXMLError("XML that declares entities");
  if (has_long_text) CheckDepth(document.document_.get());
  return document;
}

XMLNode XMLDocument::Root() const {
  return XMLNode(xmlDocGetRootElement(document_.get()));
}

std::string XMLDocument::Text() const {
  // A setting of the thread, not of the document.
  const char* indent = xmlTreeIndentString;
  xmlTreeIndentString = "      ";
  xmlChar* text = nullptr;
  int size = 0;
  xmlDocDumpFormatMemoryEnc(document_.get(), &text, &size, "UTF-8", 1);
  xmlTreeIndentString = indent;
  if (!text) throw std::bad_alloc();
  return Take(text);
}

std::string DecodeXMLBytes(std::string_view bytes, const std::string& encoding) {
  const std::unique_ptr<xmlCharEncodingHandler, decltype(&xmlCharEncCloseFunc)> decoder(
      xmlFindCharEncodingHandler(encoding.c_str()), xmlCharEncCloseFunc);
  using Buffer = std::unique_ptr<xmlBuffer, decltype(&xmlBufferFree)>;
  const Buffer input(xmlBufferCreate(), xmlBufferFree), output(xmlBufferCreate(), xmlBufferFree);
  if (!input || !output) throw std::bad_alloc();
  if (!decoder || xmlBufferAdd(input.get(), reinterpret_cast<const xmlChar*>(bytes.data()),
                               static_cast<int>(bytes.size())) != 0) {
    return {};
  }
  while (xmlBufferLength(input.get()) > 0) {
    if (xmlCharEncInFunc(decoder.get(), output.get(), input.get()) <= 0) return {};
  }
  return {reinterpret_cast<const char*>(xmlBufferContent(output.get())),
          static_cast<std::size_t>(xmlBufferLength(output.get()))};
}

bool IsXMLText(std::string_view text) {
  return text.size() >= 6 && text.find("<?xml") != std::string_view::npos;
}

std::vector<XMLNode> SelectXMLNodes(XMLNode node, const std::string& expression) {
  const std::unique_ptr<xmlXPathContext, decltype(&xmlXPathFreeContext)> context(
      xmlXPathNewContext(node.node_->doc), xmlXPathFreeContext);
  if (!context) throw std::bad_alloc();
  context->node = node.node_;
  context->error = IgnoreError;
  const std::unique_ptr<xmlXPathObject, decltype(&xmlXPathFreeObject)> found(
      xmlXPathEvalExpression(Chars(expression), context.get()), xmlXPathFreeObject);
  if (!found) throw EXMLError("Faulty XPath expression: " + expression);
  std::vector<XMLNode> nodes;
  for (int i = 0; found->nodesetval && i < found->nodesetval->nodeNr; ++i) {
    xmlNode* item = found->nodesetval->nodeTab[i];
    if (item->type == XML_ELEMENT_NODE) nodes.emplace_back(item);
  }
  return nodes;
}

}  // namespace station
