#pragma once

#include <optional>

#include "host/exceptions.h"
#include "services/base/table.h"
#include "services/priors/matching_rules.h"

namespace station {

// One level of the matching rules: where its rules are stored, and by which table they are linked
// to those of the level above. A rule may belong to several of these.
template <class R>
struct RuleTable {
  Table<R> rules;
  SqlName key;
  SqlName order;
  SqlName links = "";
  SqlName owner = "";
};

extern const RuleTable<TConstraintField> kConstraintFields;  // of constraints
extern const RuleTable<TConstraint> kConstraints;            // of groups
extern const RuleTable<TMatchingGroup> kMatchingGroups;      // of models
extern const RuleTable<TQueryModel> kQueryModels;

inline constexpr int kAllRules = -1;

// The rules that are linked to one of the level above.
template <class R>
List<R> ReadRules(DbClient& db, const RuleTable<R>& table, int owner_id = kAllRules) {
  const Sql order(" ORDER BY T.%s, T.%s", table.order, table.key);
  if (owner_id == kAllRules) return ReadAll(db, table.rules, order);
  return ReadAll(db, table.rules,
                 {"WHERE T.%s IN (SELECT L.%s FROM %s L WHERE L.%s = ?)%s", table.key, table.key,
                  table.links, table.owner, owner_id, order});
}

// Returns the new rule's key. A rule without one gets a free key.
template <class R>
int StoreRule(DbClient& db, const RuleTable<R>& table, const R& rule) {
  int key = table.rules.Key(rule);
  if (key <= 0) {
    do {
      key = Call(db, "GEN_STUDYMATCHID")["RESULT"].AsInteger();
    } while (table.rules.Contains(db, key));
  }
  return table.rules.Insert(db, rule, {{table.key, key}});
}

// Throws EExceptionMsg if the rule is gone.
template <class R>
void UpdateRule(DbClient& db, const RuleTable<R>& table, const R& rule) {
  if (!table.rules.Update(db, rule)) throw EExceptionMsg("The rule has been deleted.");
}

template <class R>
void LinkRule(DbClient& db, const RuleTable<R>& table, int owner_id, int key) {
  Execute(db, Sql("INSERT INTO %s (%s, %s) VALUES (?, ?)", table.links, table.owner, table.key,
                  owner_id, key));
}

template <class R>
void UnlinkRule(DbClient& db, const RuleTable<R>& table, int owner_id, int key) {
  Execute(db, Sql("DELETE FROM %s WHERE %s = ? AND %s = ?", table.links, table.owner, owner_id,
                  table.key, key));
}

// Returns a model with all its rules, or nothing if there is no such model. Throws EExceptionMsg if
// one of the rules makes no sense.
std::optional<TZRMatchingGroupMgr> GetMatchingGroupMgr(DbClient& db, int model_id);

}  // namespace station
