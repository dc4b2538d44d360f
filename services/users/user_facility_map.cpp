#include "services/users/user_facility_map.h"

#include <algorithm>
#include <utility>

namespace station {
namespace {

using Model = TZRUserFacilityMapModel;

template <class Condition>
const Model* Find(const std::vector<Model>& list, const Condition& condition) {
  const auto found = std::ranges::find_if(list, condition);
  return found == list.end() ? nullptr : &*found;
}

void Erase(std::vector<Model>& list, const Model* model) {
  if (model) list.erase(list.begin() + (model - list.data()));
}

auto OfFacility(int id) {
  return [id](const Model& model) { return model.InternalFacilityID == id; };
}

}  // namespace

Model& TZRUserFacilityMapListModel::Add(Model model) {
  return list_.emplace_back(std::move(model));
}

void TZRUserFacilityMapListModel::ClearUserIDs() {
  for (Model& model : list_) model.UserID.clear();
}

void TZRUserFacilityMapListModel::Delete(int internal_user_id, int internal_facility_id) {
  Erase(list_, SearchModelByID(internal_user_id, internal_facility_id));
}

void TZRUserFacilityMapListModel::Delete(int internal_facility_id) {
  Erase(list_, Find(list_, OfFacility(internal_facility_id)));
}

const Model* TZRUserFacilityMapListModel::SearchModelByID(int internal_user_id,
                                                          int internal_facility_id) const {
  return Find(list_, [&](const Model& model) {
    return model.InternalUserID == internal_user_id &&
           model.InternalFacilityID == internal_facility_id;
  });
}

const Model* TZRUserFacilityMapListModel::SearchModelByName(int internal_user_id,
                                                            std::string_view facility_name) const {
  return Find(list_, [&](const Model& model) {
    return model.InternalUserID == internal_user_id && model.FacilityName == facility_name;
  });
}

bool TZRUserFacilityMapListModel::ContainsFacility(int internal_facility_id) const {
  return Find(list_, OfFacility(internal_facility_id));
}

bool TZRUserFacilityMapListModel::ContainsUser(int internal_user_id) const {
  return Find(list_, [&](const Model& model) { return model.InternalUserID == internal_user_id; });
}

}  // namespace station
