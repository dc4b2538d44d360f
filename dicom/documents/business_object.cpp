#include "dicom/documents/business_object.h"

#include <algorithm>

#include "foundation/text.h"
#include "platform/fold_case.h"

namespace station {
namespace {

constexpr const char* kElement = "BusinessObject";

}  // namespace

TZRDataHandler::~TZRDataHandler() {
  for (TZRBusinessObject* object : objects_) object->parent_ = nullptr;
}

std::vector<XMLNode> TZRDataHandler::BODocuments() const {
  std::vector<XMLNode> elements = Document ? Document.Children() : std::vector<XMLNode>();
  std::erase_if(elements, [](const XMLNode& element) { return element.Name() != kElement; });
  return elements;
}

XMLNode TZRDataHandler::FindBODocument(const std::string& bo_name,
                                       const std::string& instance_id) const {
  for (const XMLNode& element : BODocuments()) {
    if (element.Attribute("BOName") == bo_name && element.Attribute("ID") == instance_id) {
      return element;
    }
  }
  return {};
}

void TZRDataHandler::RegisterBOClass(const std::string& bo_name, Creator create) {
  if (!bo_name.empty()) classes_.try_emplace(ZRUpperCase(bo_name), std::move(create));
}

void TZRDataHandler::UnregisterBOClass(const std::string& bo_name) {
  classes_.erase(ZRUpperCase(bo_name));
}

std::shared_ptr<TZRBusinessObject> TZRDataHandler::GetBOFromDocument(XMLNode element) {
  if (!element) return nullptr;
  const std::string bo_name = element.Attribute("BOName");
  std::shared_ptr<TZRBusinessObject> object = GetRegisteredBO(bo_name, element.Attribute("ID"));
  if (!object) {
    const auto known = classes_.find(ZRUpperCase(bo_name));
    if (known == classes_.end()) return nullptr;
    object = known->second(element, *this);
  }
  object->DocumentRead(element);
  return object;
}

std::shared_ptr<TZRBusinessObject> TZRDataHandler::GetBO(const std::string& bo_name,
                                                         const std::string& instance_id) {
  return GetBOFromDocument(FindBODocument(bo_name, instance_id));
}

std::shared_ptr<TZRBusinessObject> TZRDataHandler::GetRegisteredBO(
    const std::string& bo_name, const std::string& instance_id) const {
  const auto found = std::ranges::find_if(objects_, [&](const TZRBusinessObject* object) {
    return SameText(object->BOName(), bo_name) && SameText(object->InstanceID(), instance_id);
  });
  return found == objects_.end() ? nullptr : (*found)->shared_from_this();
}

void TZRDataHandler::WriteChildBODocument() {
  for (TZRBusinessObject* object : objects_) object->DocumentWrite(Document);
}

bool TZRDataHandler::RegisterBO(TZRBusinessObject& object) {
  if (object.BOName().empty() || GetRegisteredBO(object.BOName(), object.InstanceID()))
    return false;
  objects_.push_back(&object);
  return true;
}

void TZRDataHandler::UnregisterBO(const TZRBusinessObject& object) {
  std::erase(objects_, &object);
}

TZRBusinessObject::TZRBusinessObject(std::string bo_name, std::string instance_id,
                                     std::string description, TZRDataHandler* parent)
    : bo_name_(std::move(bo_name)),
      instance_id_(std::move(instance_id)),
      description_(std::move(description)) {
  if (parent && parent->RegisterBO(*this)) parent_ = parent;
}

TZRBusinessObject::TZRBusinessObject(std::string bo_name, XMLNode element, TZRDataHandler& parent)
    : TZRBusinessObject(std::move(bo_name), element.Attribute("ID"),
                        element.Attribute("Description"), &parent) {}

TZRBusinessObject::~TZRBusinessObject() {
  if (parent_) parent_->UnregisterBO(*this);
}

void TZRBusinessObject::DocumentRead(XMLNode element) {
  DataHandler.Document = element;
}

void TZRBusinessObject::DocumentWrite(XMLNode parent) {
  XMLNode element = parent.AddChild(kElement);
  element.SetAttribute("BOName", bo_name_);
  element.SetAttribute("ID", instance_id_);
  element.SetAttribute("Description", description_);
  DataHandler.Document = element;
}

}  // namespace station
