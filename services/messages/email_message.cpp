#include "services/messages/email_message.h"

namespace station {
namespace {

constexpr const char* kEmail = "Email";
constexpr const char* kPlainText = "MessageBodyPlainText";
constexpr const char* kHtml = "MessageBodyHtml";

void SetChild(XMLNode root, const char* name, std::string_view text) {
  XMLNode child = root.Child(name);
  if (!child) child = root.AddChild(name);
  child.SetText(text);
}

}  // namespace

void TZREmailMessage::Clear() {
  document_ = XMLDocument(kEmail);
}

std::string TZREmailMessage::MessageBodyPlainText() const {
  return document_.Root().ChildText(kPlainText);
}
void TZREmailMessage::SetMessageBodyPlainText(std::string_view text) {
  SetChild(document_.Root(), kPlainText, text);
}

std::string TZREmailMessage::MessageBodyHtml() const {
  return document_.Root().ChildText(kHtml);
}
void TZREmailMessage::SetMessageBodyHtml(std::string_view html) {
  SetChild(document_.Root(), kHtml, html);
}

std::string TZREmailMessage::SerializedStr() const {
  return document_.Text();
}

void TZREmailMessage::SetSerializedStr(std::string_view text) {
  Clear();
  if (text.empty()) return;
  XMLDocument stored = XMLDocument::Parse(text);
  if (stored.Root().Name() == kEmail) document_ = std::move(stored);
}

}  // namespace station
