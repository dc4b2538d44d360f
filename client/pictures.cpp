#include "client/pictures.h"

#include "contract/provider_services.h"
#include "data/access/client_dataset.h"

namespace station {
namespace {

ConfigRow ToRow(const TSystemConfigInfo& item) {
  ConfigRow row{.UserName = item.UserName, .Item = item.Item};
  if (const auto* number = std::get_if<std::int32_t>(&item.Value)) {
    row.IntValue = *number;
  } else if (const auto* fraction = std::get_if<double>(&item.Value)) {
    row.FloatValue = *fraction;
  } else if (const auto* flag = std::get_if<bool>(&item.Value)) {
    row.BoolValue = *flag;
  } else if (const auto* text = std::get_if<std::string>(&item.Value)) {
    row.StrValue = row.BlobString = *text;  // long texts and short ones
  }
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
  explicit StationSettings(const ServiceConnection& connection) : settings_(connection) {}

  std::vector<ConfigRow> Fetch(const std::string& user_name) override {
    TSystemConfigInfoList of_station, of_user;
    settings_.GetList(of_station);
    settings_.GetListByUserName(user_name, of_user);
    std::vector<ConfigRow> rows;
    for (const TSystemConfigInfo& item : of_station) rows.push_back(ToRow(item));
    for (const TSystemConfigInfo& item : of_user) {
      rows.push_back(ToRow(item));
      rows.back().UserName = user_name;  // as the caller writes it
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
