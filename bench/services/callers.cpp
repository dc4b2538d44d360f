// A hundred callers at once, as in a large practice: each looks for patients by TCP and now and
// then orders an exam.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <atomic>
#include <chrono>

#include "bench/services/full_station.h"
#include "contract/login.h"
#include "contract/ris_patient_order_info_service.h"
#include "foundation/process.h"
#include "host/channels/tcp_server.h"
#include "host/server_connection.h"

namespace station {
namespace {

constexpr int kCallers = 100;

const TZRServerConnectionImpl& LoggedIn() {
  static const TZRServerConnectionImpl connection = [] {
    StationWithPatients();
    StationWithPatients().Fill(
        "INSERT INTO STUDYTYPES (INTERNALSTUDYTYPEID, STUDYTYPECODE, MODALITYID)"
        " SELECT 901, 'CT1', MODALITYID FROM MODALITIES WHERE MODALITYNAME = 'CT'");
    static const TZRIndyTCPServer server({.Port = 0, .KeepAlive = true, .DisableNagle = true});
    TZRServerConnectionImpl made("127.0.0.1:" + std::to_string(server.Port()));
    bool existing, locked_out, deactivated, expired;
    made.SetClientID(
        Guid::FromText(CoLogin(made).Login(TestDatabase::kAdministrator, TestDatabase::kPassword,
                                           false, existing, locked_out, "", deactivated, expired))
            .value());
    return made;
  }();
  return connection;
}

void Callers(benchmark::State& state) {
  static std::atomic<double> longest;
  const TZRServerConnectionImpl connection = LoggedIn();
  if (state.thread_index() == 0) longest = 0;
  CoRISPatientOrderInfoService service(connection);
  TRISPatientOrderInfo order, ordered;
  order.StudyTypeIDs = {901};
  int patient = 1 + state.thread_index();
  for (auto _ : state) {
    const auto start = std::chrono::steady_clock::now();
    patient = (patient + kCallers) % 90000 + 1;
    if (patient % 10 == 0) {
      order.InternalPatientID = patient;
      const auto result = service.PostOrders(order, ordered, 1, "", 0, -1, -1, false);
      if (!result.ErrorMessage.empty()) state.SkipWithError(result.ErrorMessage.c_str());
    } else {
      service.GetPatientsSimple("family" + std::to_string(patient % 5000), "", 1033);
    }
    const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
    for (double known = longest; known < time.count();) {
      if (longest.compare_exchange_weak(known, time.count())) break;
    }
  }
  if (state.thread_index() != 0) return;
  state.counters["longest s"] = longest.load();
  state.counters["MB"] = static_cast<double>(GetProcessMemoryUsage()) / (1 << 20);
}
BENCHMARK(Callers)->Threads(kCallers)->UseRealTime()->MinTime(20)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace station
