#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "platform/exported.h"
#include "platform/xml.h"

namespace station {

class TZRBusinessObject;

// Where a business object lies in an XML document, and which others lie below it. These others live
// as long as their owners want; the handler only knows them.
class VEXDRA_EXPORTED TZRDataHandler {
 public:
  TZRDataHandler() = default;
  ~TZRDataHandler();
  TZRDataHandler(const TZRDataHandler&) = delete;
  TZRDataHandler& operator=(const TZRDataHandler&) = delete;

  // The object's own element.
  XMLNode Document;

  // The elements of business objects directly below it, in their order.
  std::vector<XMLNode> BODocuments() const;
  // No node when there is none.
  XMLNode FindBODocument(const std::string& bo_name, const std::string& instance_id) const;

  // Lets GetBOFromDocument make objects of this kind. T is made from its element and this handler.
  // Letter case doesn't count in the names of kinds, and the first class of a name stays.
  template <class T>
  void RegisterBOClass(const std::string& bo_name) {
    RegisterBOClass(bo_name, [](XMLNode element, TZRDataHandler& parent) {
      return std::make_shared<T>(element, parent);
    });
  }
  void UnregisterBOClass(const std::string& bo_name);

  // The object of an element, which reads it: the one that is there already, or a new one. Null for
  // a kind that isn't registered.
  std::shared_ptr<TZRBusinessObject> GetBOFromDocument(XMLNode element);
  std::shared_ptr<TZRBusinessObject> GetBO(const std::string& bo_name,
                                           const std::string& instance_id);
  // Null when no such object is there.
  std::shared_ptr<TZRBusinessObject> GetRegisteredBO(const std::string& bo_name,
                                                     const std::string& instance_id) const;

  std::size_t BOCount() const { return objects_.size(); }
  // Writes all objects that are there below the element, in the order in which they came.
  void WriteChildBODocument();

 private:
  friend class TZRBusinessObject;
  using Creator = std::function<std::shared_ptr<TZRBusinessObject>(XMLNode, TZRDataHandler&)>;

  void RegisterBOClass(const std::string& bo_name, Creator create);
  bool RegisterBO(TZRBusinessObject& object);
  void UnregisterBO(const TZRBusinessObject& object);

  std::map<std::string, Creator> classes_;
  std::vector<TZRBusinessObject*> objects_;
};

// Something that stores itself as an element "BusinessObject" of an XML document. Kind, identifier
// and description are its attributes; descendants add what else they have. Made by
// std::make_shared.
class VEXDRA_EXPORTED TZRBusinessObject : public std::enable_shared_from_this<TZRBusinessObject> {
 public:
  virtual ~TZRBusinessObject();
  TZRBusinessObject(const TZRBusinessObject&) = delete;
  TZRBusinessObject& operator=(const TZRBusinessObject&) = delete;

  const std::string& BOName() const { return bo_name_; }
  const std::string& InstanceID() const { return instance_id_; }
  const std::string& Description() const { return description_; }

  // Descendants call these first, then read or write their own values in DataHandler.Document.
  virtual void DocumentRead(XMLNode element);
  virtual void DocumentWrite(XMLNode parent);

 protected:
  // A new object. The parent, if there is one, knows it until it ends, unless another one has its
  // kind and identifier.
  TZRBusinessObject(std::string bo_name, std::string instance_id, std::string description,
                    TZRDataHandler* parent = nullptr);
  // An object of an element; DocumentRead follows.
  TZRBusinessObject(std::string bo_name, XMLNode element, TZRDataHandler& parent);

  TZRDataHandler DataHandler;

 private:
  friend class TZRDataHandler;

  const std::string bo_name_;
  const std::string instance_id_;
  const std::string description_;
  TZRDataHandler* parent_ = nullptr;  // null when that does not know it
};

}  // namespace station
