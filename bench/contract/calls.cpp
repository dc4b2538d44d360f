// A call of a service within the process, beside the virtual call that it comes down to.

#include <benchmark/benchmark.h>

#include "contract/priority.h"
#include "platform/rpc/bin_message.h"

namespace station {
namespace {

class Priorities : public IPriorityService, public ObjectActivation {
 public:
  void Activate(const Guid&, Message&, Transport&) override {}
  void Authorize(const Operation&) override {}
  void Deactivate(const Guid&, bool) override {}

  TZRPriorityInfoList GetPriorities() override { return {}; }
  bool GetPriorityName(std::int32_t value, std::string&) override { return value > 0; }
  bool GetPriorityValue(const std::string&, std::int32_t&) override { return false; }
  void PostPriorities(const TZRPriorityInfoList&, const IntArray&, TZRPriorityInfoList&,
                      TZRPriorityInfoList&, IntArray&, TDBPostResultInfo&) override {}
  TZRPriorityInfoList GetPrioritiesOrderByID() override { return {}; }
};

class DirectChannel : public TransportChannel {
  bool DoMarshalling() const override { return false; }
  void IntDispatch(std::span<const std::byte>, LocalBuffer&) override {}
};

void CallWithinProcess(benchmark::State& state) {
  RegisterService<Priorities>("PriorityService", 10);
  CoPriorityService service({std::make_shared<BinMessage>(), std::make_shared<DirectChannel>()});
  std::string name;
  for (auto _ : state) benchmark::DoNotOptimize(service.GetPriorityName(1, name));
}
BENCHMARK(CallWithinProcess)->ThreadRange(1, 8);

void CallVirtually(benchmark::State& state) {
  Priorities priorities;
  IPriorityService* service = &priorities;
  std::string name;
  for (auto _ : state) {
    benchmark::DoNotOptimize(service);
    benchmark::DoNotOptimize(service->GetPriorityName(1, name));
  }
}
BENCHMARK(CallVirtually);

}  // namespace
}  // namespace station
