#pragma once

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

  TDBPostResultInfo Save(DbClient& db) const {
    return BatchSave(db, table, records, deletions, saved, refused, sent_keys);
  }
};
template <class R>
ListChanges(const Table<R>&, const List<R>&, const IntArray&, List<R>&, List<R>&, IntArray&)
    -> ListChanges<R>;

// Saves masters, then their details, which name them by `master`. Details of a new master that is
// refused are refused with it. The result tells the worse failure, or that of the masters.
template <class M, class D>
TDBPostResultInfo SaveWithDetails(DbClient& db, const ListChanges<M>& masters,
                                  const ListChanges<D>& details, std::int32_t D::*master) {
  const TDBPostResultInfo of_masters = masters.Save(db);
  List<D> of_refused;
  const List<D> ready = Renumber(details.records, master, masters.table, masters.saved,
                                 masters.sent_keys, of_refused);
  const TDBPostResultInfo of_details =
      ListChanges{details.table, ready,           details.deletions,
                  details.saved, details.refused, details.sent_keys}
          .Save(db);
  for (const D& detail : of_refused) details.refused.Add(detail);
  using enum TDBResultStatus;
  const bool tells_masters =
      of_details.Status == dbrsSuccess ||
      (of_details.Status == dbrsKeyViolation && of_masters.Status != dbrsSuccess);
  return tells_masters ? of_masters : of_details;
}

}  // namespace station
