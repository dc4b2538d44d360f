#include "client/pictures.h"

#include "contract/provider_services.h"
#include "data/access/client_dataset.h"

namespace station {
namespace {

// Only the column that the setting is kept in counts. Front ends store settings without saying
// which.
ConfigRow ToRow(const DataRow& stored) {
  ConfigRow row{.UserName = stored.AsString("USERNAME"), .Item = stored.AsString("ITEM")};
  if (!stored.IsNull("STRVALUE")) row.StrValue = stored.AsString("STRVALUE");
  if (!stored.IsNull("INTVALUE")) row.IntValue = stored.AsInteger("INTVALUE");
  if (!stored.IsNull("FLOATVALUE")) row.FloatValue = stored.AsFloat("FLOATVALUE");
  if (!stored.IsNull("BOOLVALUE")) row.BoolValue = stored.AsString("BOOLVALUE") == "Y";
  if (!stored.IsNull("BLOBSTRING")) row.BlobString = stored.AsString("BLOBSTRING");
  return row;
}

// By the kinds of TSystemConfigInfo::ValueType.
TSystemConfigInfo ToItem(const ConfigRow& row) {
  TSystemConfigInfo item;
  item.UserName = row.UserName;
  item.Item = row.Item;
  const auto take = [&](int type, const auto& value) {
    if (!value) return;
    item.ValueType = type;
    item.Value = *value;
  };
  take(1, row.StrValue);
  take(2, row.IntValue);
  take(3, row.FloatValue);
  take(4, row.BoolValue);
  take(5, row.BlobString);
  return item;
}

class StationSettings : public ConfigSource {
 public:
  explicit StationSettings(const ServiceConnection& connection)
      : settings_(connection), lists_(connection, "AdminProviderService") {}

  std::vector<ConfigRow> Fetch(const std::string& user_name) override {
    std::vector<ConfigRow> rows;
    TZRClientDataSet stored(&lists_, "ConfigProvider");
    for (bool found = stored.Open({{"USERNAME", user_name}}); found; found = stored.Next()) {
      ConfigRow& row = rows.emplace_back(ToRow(*stored));
      if (row.UserName != "SYSTEM") row.UserName = user_name;  // as the caller writes it
    }
    return rows;
  }

  std::vector<ConfigRow> Apply(const std::vector<ConfigRow>& changes) override {
    std::vector<ConfigRow> refused;
    for (const ConfigRow& change : changes) {
      if (!Save(change)) refused.push_back(change);
    }
    return refused;
  }

 private:
  bool Save(const ConfigRow& change) {
    TSystemConfigInfoList items, saved, failed;
    items.Add(ToItem(change));
    TDBPostResultInfo result;
    try {
      settings_.PostList(change.UserName, items, saved, failed, result);
    } catch (const EROException&) {  // the user may not change it
      return false;
    }
    return !saved.empty();
  }

  CoConfigProviderService settings_;
  TZRCDSModule lists_;
};

}  // namespace

std::vector<TAnnotations> ReadAnnotationTemplates(const ServiceConnection& connection) {
  TZRCDSModule display(connection, "DisplayProviderService");
  TZRClientDataSet rows(&display, "AnnotationsProvider");
  std::vector<TAnnotations> templates;
  for (bool found = rows.Open(); found; found = rows.Next()) {
    TAnnotations& each = templates.emplace_back();
    each.Modality = rows->AsString("MODALITY");
    each.Level = rows->AsInteger("ANNOLEVEL");
    for (std::size_t i = 0; i < each.List.size(); ++i) {
      each.List[i] = rows->AsString("DISPLAY" + std::to_string(i + 1));
    }
  }
  return templates;
}

std::unique_ptr<ConfigSource> PictureSettingsOf(const ServiceConnection& connection) {
  return std::make_unique<StationSettings>(connection);
}

}  // namespace station
