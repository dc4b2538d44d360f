#include "data/access/field_objects.h"

#include <charconv>

#include "platform/xml.h"

namespace station {
namespace {

constexpr const char* kObject = "BusinessObject";
constexpr const char* kValue = "Element";

XMLNode AddObject(XMLNode parent, std::string_view name, int id, std::string_view description) {
  XMLNode object = parent.AddChild(kObject);
  object.SetAttribute("BOName", name);
  object.SetAttribute("ID", std::to_string(id));
  object.SetAttribute("Description", description);
  return object;
}

}  // namespace

std::vector<TZRGWLFObjectBO> ReadGWLFObjects(std::string_view xml) {
  const XMLDocument document = XMLDocument::Parse(xml);
  std::vector<TZRGWLFObjectBO> objects;
  const XMLNode list = document.Root().Child(kObject);
  if (!list) return objects;
  for (const XMLNode& node : list.Children()) {
    if (node.Name() != kObject) continue;
    TZRGWLFObjectBO& object = objects.emplace_back();
    const std::string id = node.Attribute("ID");
    std::from_chars(id.data(), id.data() + id.size(), object.ItemID);
    object.ElementName = node.ChildText(kValue);
  }
  return objects;
}

std::string WriteGWLFObjects(int list_id, std::span<const TZRGWLFObjectBO> objects) {
  const XMLDocument document("GeneralWorklistFieldObjectList");
  XMLNode root = document.Root();
  root.SetAttribute("ID", "GWLFObjectListRoot");
  root.SetAttribute("Version", "4.3");
  root.AddChild("Author").SetText("Tessarondel");
  root.AddChild("Description").SetText("TolVane PACS GeneralWorklistField Object List Document");
  const XMLNode list = AddObject(root, "GWLFObject object list", list_id, "GWLFObjectList");
  for (const TZRGWLFObjectBO& object : objects) {
    AddObject(list, "GWLFObject object", object.ItemID, "GWLFObject")
        .AddChild(kValue)
        .SetText(object.ElementName);
  }
  return document.Text();
}

}  // namespace station
