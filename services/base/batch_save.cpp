#include "services/base/batch_save.h"

#include <algorithm>

#include "host/db/post_result.h"

namespace station {
namespace {

using Records = Values<RecordPointer>;

class Batch {
 public:
  Batch(DbClient& db, const RecordTable& table, RecordList& saved, RecordList& refused,
        IntArray& sent_keys)
      : db_(db),
        table_(table),
        saved_(saved.Elements()),
        refused_(refused.Elements()),
        sent_keys_(sent_keys) {}

  void Delete(const IntArray& keys) {
    DbTransaction step(*db_.Connection());
    for (const std::int32_t key : keys) table_.Delete(db_, key);
    step.Commit();
  }

  // Rows can exchange their names only while none of them has its own. A refused record's row has
  // to keep its name from the beginning, so that the others are saved once more without it.
  void Update(Records records) {
    for (;;) {
      DbTransaction step(*db_.Connection());
      for (const RecordPointer& record : records) table_.Vacate(db_, *record.Get());
      const auto refused_one = std::ranges::find_if_not(records, [&](const RecordPointer& record) {
        return Accepts(record, [&] { return table_.Update(db_, *record.Get()); });
      });
      if (refused_one == records.end()) {
        step.Commit();
        break;
      }
      records.erase(refused_one);
    }
    for (const RecordPointer& record : records) AddSaved(record, table_.Key(*record.Get()));
  }

  void Insert(const Records& records) {
    Records inserted;
    std::vector<std::int32_t> keys;
    DbTransaction step(*db_.Connection());
    for (const RecordPointer& record : records) {
      const bool accepted = Accepts(record, [&] {
        keys.push_back(table_.Insert(db_, *record.Get()));
        return true;
      });
      if (accepted) inserted.push_back(record);
    }
    step.Commit();
    for (std::size_t i = 0; i < keys.size(); ++i) AddSaved(inserted[i], keys[i]);
  }

  // How the step ended that failed, or why the last refused record was.
  TDBPostResultInfo result;

 private:
  // Whether the database takes the record; one that it refuses is out of the batch.
  template <class Save>
  bool Accepts(const RecordPointer& record, Save&& save) {
    try {
      if (save()) return true;
      result.Status = TDBResultStatus::dbrsUnknownDBError;
      result.ErrorMessage = "The record has been deleted.";
    } catch (const FirebirdError& refusal) {
      SetDBPostResultInfo(refusal, result);
      if (result.Status != TDBResultStatus::dbrsKeyViolation) throw;
    }
    refused_.push_back(record);
    return false;
  }

  void AddSaved(const RecordPointer& record, std::int32_t key) {
    sent_keys_.push_back(table_.Key(*record.Get()));
    saved_.push_back(record);
    table_.SetKey(*saved_.back().Get(), key);
  }

  DbClient& db_;
  const RecordTable& table_;
  Records& saved_;
  Records& refused_;
  IntArray& sent_keys_;
};

}  // namespace

TDBPostResultInfo BatchSaveRecords(DbClient& db, const RecordTable& table,
                                   const RecordList& records, const IntArray& deletions,
                                   RecordList& saved, RecordList& refused, IntArray& sent_keys) {
  Records updates;
  Records inserts;
  for (const RecordPointer& record : records.Elements()) {
    if (record.Get()) (table.Key(*record.Get()) < 0 ? inserts : updates).push_back(record);
  }
  Batch batch(db, table, saved, refused, sent_keys);
  try {
    batch.Delete(deletions);
    batch.Update(updates);
    batch.Insert(inserts);
  } catch (const std::exception& failure) {
    SetDBPostResultInfo(failure, batch.result);
  }
  return batch.result;
}

}  // namespace station
