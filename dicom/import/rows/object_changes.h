#pragma once

#include <functional>
#include <utility>
#include <vector>

#include "dicom/object.h"

namespace station {

// What an attempt to import an object changes in it. Unless they are kept, all changes are undone:
// the next attempt must see the object as it came.
class ObjectChanges {
 public:
  explicit ObjectChanges(TZRDicomObject& object)
      : object_(object), was_modified_(object.IsModified()) {}
  ObjectChanges(const ObjectChanges&) = delete;
  ObjectChanges& operator=(const ObjectChanges&) = delete;

  ~ObjectChanges() {
    if (undo_.empty()) return;
    for (auto step = undo_.rbegin(); step != undo_.rend(); ++step) (*step)();
    object_.File()->Modified = was_modified_;
  }

  // Gives the attribute another value.
  template <class T>
  void Set(Attribute<T>& attribute, const std::type_identity_t<T>& value) {
    T old = attribute();
    if (old == value) return;
    undo_.push_back([&attribute, old = std::move(old)] { attribute = old; });
    attribute = value;
  }

  // For what is no attribute: call it before the change.
  void OnUndo(std::function<void()> step) { undo_.push_back(std::move(step)); }

  void Keep() { undo_.clear(); }

 private:
  TZRDicomObject& object_;
  const bool was_modified_;
  std::vector<std::function<void()>> undo_;
};

}  // namespace station
