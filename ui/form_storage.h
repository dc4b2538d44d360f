#pragma once

#include <nlohmann/json_fwd.hpp>
#include <string>
#include <string_view>
#include <vector>

namespace station {

enum class TWindowState { wsNormal, wsMinimized, wsMaximized };

// Where a form was when it closed, and what its controls remember. A form that remembers more of
// its own derives a class from this one.
class TZRFormStorage {
 public:
  virtual ~TZRFormStorage() = default;

  std::string StorageName;
  int Left = 0;
  int Top = 0;
  int Width = 0;
  int Height = 0;
  TWindowState WindowState = TWindowState::wsNormal;
  std::vector<std::string> ChildStorageArray;  // a JSON text for each control

  bool IsValid() const { return Width >= 1 && Height >= 1; }

  // Returns the text of the control with this name, or an empty one. `index` counts the controls
  // that share the name.
  std::string FindChildStorage(std::string_view name, int index = 0) const;

  std::string WriteToJSON() const;
  // Members that the text lacks stay as they are. A text that isn't a JSON object changes nothing.
  void ReadFromJSON(std::string_view text);

 protected:
  // Stored texts are read by other programs, too: members keep their names and their order.
  virtual void WriteMembers(nlohmann::ordered_json& object) const;
  virtual void ReadMembers(const nlohmann::ordered_json& object);
};

// A control that is stored with its form.
class IZRFormPersistance {
 public:
  IZRFormPersistance();
  virtual ~IZRFormPersistance() = default;
  virtual std::string GetStorageName() const = 0;
  virtual std::string SaveAndWriteStorageJSONStr() const = 0;
  virtual void ApplyStorageJSONStr(const std::string& text) = 0;

  // Tells controls with the same name apart. Widgets change their order when one is raised.
  const unsigned creation_number;
};

}  // namespace station
