#pragma once

#include <functional>

#include "services/base/batch_save.h"
#include "services/base/details.h"

namespace station {

// What a user has done to one list, with the lists that tell how it went.
template <class R>
struct ListChanges {
  const Table<R>& table;
  const List<R>& records;
  const IntArray& deletions;
  List<R>& saved;
  List<R>& refused;
  IntArray& sent_keys;
  std::function<void(R&)> check = {};  // throws ERecordRefused

  TDBPostResultInfo Save(DbClient& db) const {
    return BatchSave(db, table, records, deletions, saved, refused, sent_keys, {.details = check});
  }
};
template <class R>
ListChanges(const Table<R>&, const List<R>&, const IntArray&, List<R>&, List<R>&, IntArray&)
    -> ListChanges<R>;

// Which of these masters have a detail that the changes give to another one.
template <class D>
IntArray MastersToLeave(DbClient& db, const ListChanges<D>& details, std::int32_t D::*master,
                        const IntArray& masters) {
  IntArray left;
  if (masters.empty()) return left;
  for (const D& stored : ReadAll(db, details.table)) {
    if (masters.IndexOf(stored.*master) < 0) continue;
    for (const D& detail : details.records) {
      if (details.table.Key(detail) == details.table.Key(stored) &&
          detail.*master != stored.*master) {
        left.push_back(stored.*master);
      }
    }
  }
  return left;
}

// Saves masters, then their details, which name them by `master`. Details of a new master that is
// refused are refused with it. The result tells the worse failure, or that of the masters.
//
// Details go with their master. One that some of them leave goes after these, or stays with those
// that couldn't.
template <class M, class D>
TDBPostResultInfo SaveWithDetails(DbClient& db, const ListChanges<M>& masters,
                                  const ListChanges<D>& details, std::int32_t D::*master) {
  const auto without = [](IntArray keys, const IntArray& others) {
    std::erase_if(keys, [&](std::int32_t key) { return others.IndexOf(key) >= 0; });
    return keys;
  };
  const IntArray left = MastersToLeave(db, details, master, masters.deletions);
  const IntArray first = without(masters.deletions, left);
  const TDBPostResultInfo of_masters =
      ListChanges<M>{masters.table,   masters.records,   first,        masters.saved,
                     masters.refused, masters.sent_keys, masters.check}
          .Save(db);
  List<D> of_refused;
  const List<D> ready = Renumber(details.records, master, masters.table, masters.saved,
                                 masters.sent_keys, of_refused);
  const TDBPostResultInfo of_details =
      ListChanges{details.table, ready,           details.deletions,
                  details.saved, details.refused, details.sent_keys}
          .Save(db);
  for (const D& detail : of_refused) details.refused.Add(detail);
  using enum TDBResultStatus;
  if (!left.empty()) {
    List<M> none;
    IntArray no_keys;
    const TDBPostResultInfo of_left =
        BatchSave(db, masters.table, none, without(left, MastersToLeave(db, details, master, left)),
                  none, none, no_keys);
    if (of_left.Status != dbrsSuccess) return of_left;
  }
  const bool tells_masters =
      of_details.Status == dbrsSuccess ||
      (of_details.Status == dbrsKeyViolation && of_masters.Status != dbrsSuccess);
  return tells_masters ? of_masters : of_details;
}

}  // namespace station
