#pragma once

#include <string>
#include <string_view>

#include "platform/xml.h"

namespace station {

// The body of an e-mail as text and as HTML, which one column keeps as XML.
class TZREmailMessage {
 public:
  TZREmailMessage() { Clear(); }

  void Clear();

  std::string MessageBodyPlainText() const;
  void SetMessageBodyPlainText(std::string_view text);
  std::string MessageBodyHtml() const;
  void SetMessageBodyHtml(std::string_view html);

  std::string SerializedStr() const;
  // An empty text is an empty message. Throws EXMLError for one that isn't XML.
  void SetSerializedStr(std::string_view text);

 private:
  XMLDocument document_{"Email"};
};

}  // namespace station
