// Hostile messages. The first two bytes choose a record class, whose members the rest is read as;
// 0xFFFF stands for a whole request. What could be read must come back when it is written.

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <span>

#include "platform/rpc/bin_message.h"

using namespace station;

namespace {

void ReadRequest(std::span<const std::byte> message) {
  BinRequest request(message);
  const ServiceType* service = FindServiceType(request.service);
  const Operation* operation = service ? service->Find(request.operation) : nullptr;
  if (operation) request.ReadParameters(*operation, *operation->make_values(), SIZE_MAX);
}

void ReadRecord(const RecordType& type, std::span<const std::byte> message) {
  const Member member{"Record", ValueKind::Record, false, 0, &type};
  RecordPointer record;
  ValueReader(message).Read(member, &record);

  LocalBuffer written;
  ValueWriter(written).Write(member, &record);
  RecordPointer again;
  ValueReader({written.data(), written.size()}).Read(member, &again);
  LocalBuffer rewritten;
  ValueWriter(rewritten).Write(member, &again);
  if (written.size() != rewritten.size() ||
      std::memcmp(written.data(), rewritten.data(), written.size()) != 0) {
    std::abort();
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  if (size < 2) return 0;
  const unsigned choice = data[0] | data[1] << 8;
  const auto message = std::as_bytes(std::span(data + 2, size - 2));
  try {
    if (choice == 0xFFFF) {
      ReadRequest(message);
    } else {
      ReadRecord(*AllRecordTypes()[choice % AllRecordTypes().size()], message);
    }
  } catch (const std::exception&) {
  }
  return 0;
}
