#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/exceptions.h"

struct _xmlDoc;
struct _xmlNode;

namespace station {

struct StyleSheet;

class EXMLError : public EStationError {
 public:
  using EStationError::EStationError;
};

// An element of a document, valid as long as that. Nothing but the test may be asked of the missing
// one.
class XMLNode {
 public:
  XMLNode() = default;
  explicit XMLNode(_xmlNode* node) : node_(node) {}
  explicit operator bool() const { return node_ != nullptr; }

  std::string Name() const;
  std::string Text() const;
  void SetText(std::string_view text);
  // Empty when absent.
  std::string Attribute(const std::string& name) const;
  void SetAttribute(const std::string& name, std::string_view value);

  std::vector<XMLNode> Children() const;
  // The first of that name; no node when there is none.
  XMLNode Child(std::string_view name) const;
  // Its text; empty when there is none.
  std::string ChildText(std::string_view name) const;
  XMLNode AddChild(const std::string& name);
  // Removes the element itself with all that is in it.
  void Remove();

 private:
  friend std::vector<XMLNode> SelectXMLNodes(XMLNode node, const std::string& expression);
  _xmlNode* node_ = nullptr;
};

// An XML document in memory. Reading neither loads other files nor expands entities, whatever the
// text asks for.
class XMLDocument {
 public:
  // A new document with an empty element at its root.
  explicit XMLDocument(const std::string& root_name);
  // Throws EXMLError with the place of the first fault.
  static XMLDocument Parse(std::string_view text);

  XMLNode Root() const;
  // In UTF-8, with its declaration, six blanks a level.
  std::string Text() const;

 private:
  struct Free {
    void operator()(_xmlDoc* document) const;
  };
  friend std::string TransformXML(const XMLDocument&, const StyleSheet&);
  explicit XMLDocument(_xmlDoc* document) : document_(document) {}
  std::unique_ptr<_xmlDoc, Free> document_;
};

// Whether a text is meant as XML, sound or not.
bool IsXMLText(std::string_view text);

// Bytes in an encoding that a document declares, as UTF-8; empty if they aren't in it, or it is
// unknown.
std::string DecodeXMLBytes(std::string_view bytes, const std::string& encoding);

// The elements that an XPath expression finds from a node on. Throws EXMLError on a faulty
// expression.
std::vector<XMLNode> SelectXMLNodes(XMLNode node, const std::string& expression);

}  // namespace station
