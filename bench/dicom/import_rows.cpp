// The database's part in importing CT images: all rows of an object in a transaction of its own.
// Beside it the limit: a transaction that inserts one small row. Both wait for the disk, as the
// station does.

#include <benchmark/benchmark.h>

#include <atomic>

#include "tests/dicom/import/import_rows.h"

namespace station {
namespace {

const TestDatabase& Database() {
  static const TestDatabase database;
  [[maybe_unused]] static const bool durable = [] {
    FirebirdAttachment::SetDurable(database.Login(), true);
    return true;
  }();
  return database;
}

DbConnectionOptions Options() {
  return {.login = Database().Login(), .lock_wait = std::chrono::seconds(10)};
}

void OneSmallRow(benchmark::State& state) {
  DbConnection connection(Options());
  connection.Open();
  DbStatement insert(connection, "INSERT INTO CACHEDISSUEROFPATIENTIDS VALUES ('CLINIC')");
  for (auto _ : state) insert.Execute();
  state.SetItemsProcessed(state.iterations());
}

// Each thread imports a study of one series; the argument says how many objects share a commit.
void ObjectRows(benchmark::State& state) {
  static std::atomic<int> next_study = 0;
  const std::string study = "1.2." + std::to_string(++next_study);
  DbConnection connection(Options());
  connection.Open();
  const TAbstractDicomImportModule module;
  ImportRules rules;
  std::optional<DbTransaction> batch;
  int number = 0;
  const auto import_next = [&] {
    auto object = MakeObject(++number);
    object->PatientAttribute.PatientID = study;
    object->StudyAttribute.StudyInstanceUID = study;
    object->StudyAttribute.AccessionNumber = study;
    object->SeriesAttribute.SeriesInstanceUID = study + ".1";
    object->SeriesObjectAttribute.SetSOPInstanceUID(study + ".1." + std::to_string(number));
    state.ResumeTiming();
    if (!batch) batch.emplace(connection);
    module.ProcessObject(connection, *object, {}, rules);
    if (number % state.range(0) == 0) {
      batch->Commit();
      batch.reset();
    }
    state.PauseTiming();
  };
  bool is_ready = false;
  for (auto _ : state) {
    state.PauseTiming();
    if (!std::exchange(is_ready, true)) import_next();  // prepares the statements
    import_next();
    state.ResumeTiming();
  }
  state.SetItemsProcessed(state.iterations());
}

BENCHMARK(OneSmallRow)->UseRealTime()->ThreadRange(1, 8);
BENCHMARK(ObjectRows)->UseRealTime()->Arg(1)->Arg(100)->Iterations(1000)->ThreadRange(1, 8);

}  // namespace
}  // namespace station
