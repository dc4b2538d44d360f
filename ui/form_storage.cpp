#include "ui/form_storage.h"

#include <fmt/format.h>

#include <limits>
#include <nlohmann/json.hpp>

namespace station {
namespace {

constexpr std::pair<const char*, int TZRFormStorage::*> kNumbers[] = {
    {"left", &TZRFormStorage::Left},
    {"top", &TZRFormStorage::Top},
    {"width", &TZRFormStorage::Width},
    {"height", &TZRFormStorage::Height},
};
constexpr const char* kWindowStates[] = {"wsNormal", "wsMinimized", "wsMaximized"};

}  // namespace

IZRFormPersistance::IZRFormPersistance()
    : creation_number([] {
        static unsigned last = 0;
        return ++last;
      }()) {}

std::string TZRFormStorage::FindChildStorage(std::string_view name, int index) const {
  const std::string member = fmt::format(R"("storageName":"{}")", name);
  for (const std::string& text : ChildStorageArray)
    if (text.find(member) != text.npos && index-- == 0) return text;
  return {};
}

std::string TZRFormStorage::WriteToJSON() const {
  nlohmann::ordered_json object;
  WriteMembers(object);
  return object.dump();
}

void TZRFormStorage::ReadFromJSON(std::string_view text) {
  const auto object = nlohmann::ordered_json::parse(text, nullptr, false);
  if (object.is_object()) ReadMembers(object);
}

void TZRFormStorage::WriteMembers(nlohmann::ordered_json& object) const {
  object["storageName"] = StorageName;
  for (const auto& [name, member] : kNumbers) object[name] = this->*member;
  object["windowState"] = kWindowStates[static_cast<int>(WindowState)];
  object["childStorageArray"] = ChildStorageArray;
}

void TZRFormStorage::ReadMembers(const nlohmann::ordered_json& object) {
  const auto find = [&](const char* name) {
    const auto found = object.find(name);
    return found == object.end() ? nlohmann::ordered_json() : *found;
  };
  if (const auto name = find("storageName"); name.is_string()) name.get_to(StorageName);
  for (const auto& [name, member] : kNumbers) {
    const auto value = find(name);
    if (!value.is_number()) continue;
    const auto number = value.get<double>();
    if (std::abs(number) < std::numeric_limits<int>::max())
      this->*member = static_cast<int>(number);
  }
  const auto state = find("windowState");
  for (int i = 0; i < static_cast<int>(std::size(kWindowStates)); ++i)
    if (state == kWindowStates[i]) WindowState = static_cast<TWindowState>(i);
  if (const auto children = find("childStorageArray"); children.is_array()) {
    ChildStorageArray.clear();
    for (const auto& child : children)
      if (child.is_string()) ChildStorageArray.push_back(child);
  }
}

}  // namespace station
