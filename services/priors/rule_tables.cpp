#include "services/priors/rule_tables.h"

namespace station {

const RuleTable<TConstraintField> kConstraintFields{
    .rules = Table<TConstraintField>(
        {.name = "CONSTRAINTFIELDDEFS",
         .key = "FieldID",
         .renamed = {{"FieldID", "CONSTRAINTFIELDID"}, {"DisplayName", "CONSTRAINTNAME"}}}),
    .key = "CONSTRAINTFIELDID",
    .order = "CONSTRAINTFIELDID",
    .links = "CONSTRAINTMAP",
    .owner = "CONSTRAINTID"};

const RuleTable<TConstraint> kConstraints{
    .rules = Table<TConstraint>({.name = "CONSTRAINTDEFS",
                                 .key = "ConstraintID",
                                 .renamed = {{"DisplayName", "CONSTRAINTNAME"}}}),
    .key = "CONSTRAINTID",
    .order = "CONSTRAINTID",
    .links = "CONSTRAINTGROUPMAP",
    .owner = "GROUPID"};

const RuleTable<TMatchingGroup> kMatchingGroups{
    .rules =
        Table<TMatchingGroup>({.name = "CONSTRAINTGROUPDEFS",
                               .key = "GroupID",
                               .renamed = {{"DisplayName", "GROUPNAME"}, {"Order", "GROUPORDER"}}}),
    .key = "GROUPID",
    .order = "GROUPORDER",
    .links = "QUERYMODELMAP",
    .owner = "MODELID"};

const RuleTable<TQueryModel> kQueryModels{
    .rules = Table<TQueryModel>(
        {.name = "QUERYMODELDEFS", .key = "ModelID", .renamed = {{"DisplayName", "MODELNAME"}}}),
    .key = "MODELID",
    .order = "MODELID"};

std::optional<TZRMatchingGroupMgr> GetMatchingGroupMgr(DbClient& db, int model_id) {
  const Ref<TQueryModel> model = ReadOne(db, kQueryModels.rules, {"WHERE T.MODELID = ?", model_id});
  if (!model) return std::nullopt;
  TZRMatchingGroupMgr manager{.QueryTags = model->QueryTags};
  for (const TMatchingGroup& group : ReadRules(db, kMatchingGroups, model_id)) {
    TZRMatchingGroup& of_model = manager.Groups.emplace_back();
    of_model.GroupID = group.GroupID;
    for (const TConstraint& constraint : ReadRules(db, kConstraints, group.GroupID)) {
      TZRConstraint& of_group = of_model.Constraints.emplace_back();
      for (const TConstraintField& field :
           ReadRules(db, kConstraintFields, constraint.ConstraintID)) {
        of_group.Fields.emplace_back(field);
      }
    }
  }
  return manager;
}

}  // namespace station
