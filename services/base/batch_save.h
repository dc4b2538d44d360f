#pragma once

#include "contract/tessarondelrodltypes.h"
#include "services/base/table.h"

namespace station {

// The same for records of a type known at run time only.
TDBPostResultInfo BatchSaveRecords(DbClient& db, const RecordTable& table,
                                   const RecordList& records, const IntArray& deletions,
                                   RecordList& saved, RecordList& refused, IntArray& sent_keys);

// Saves what a user has done to a list: deletes the rows of `deletions`, updates those whose
// records are stored and inserts the others. These three steps are committed one by one.
//
// A record whose key or name another row has is refused: it goes to `refused` as it came, and the
// answer tells why the last one was. The others are saved and go to `saved`, new ones with the keys
// that they got; `sent_keys` tells with which keys they came. Any other failure undoes its step,
// ends the operation and is the answer.
//
//   DBPostResultInfo = BatchSave(*this, kPriorities, AUpdatesAndInserts, ADeletionIDs,
//                                SuccessModels, FailureModels, OldSuccessIDs);
template <class R>
TDBPostResultInfo BatchSave(DbClient& db, const Table<R>& table, const List<R>& records,
                            const IntArray& deletions, List<R>& saved, List<R>& refused,
                            IntArray& sent_keys) {
  return BatchSaveRecords(db, table, records, deletions, saved, refused, sent_keys);
}

}  // namespace station
