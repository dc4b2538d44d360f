#pragma once

// What the sources that are generated from contract/idl need besides their own header.

#include <cstddef>
#include <memory>
#include <utility>

#include "platform/rpc/client.h"
#include "platform/rpc/operation.h"
#include "platform/rpc/record_type.h"

// Records have virtual functions, so the language leaves it to the compiler whether offsetof works.
// Ours does, for all that inherits without "virtual".
#pragma GCC diagnostic ignored "-Winvalid-offsetof"

namespace station {

template <class T>
std::unique_ptr<CallValues> MakeCallValues() {
  return std::make_unique<T>();
}

// Stands for a record that someone else owns, while it is written to a message.
class LentRecord : public RecordPointer {
 public:
  explicit LentRecord(const Record& record) : RecordPointer(const_cast<Record*>(&record)) {}
  LentRecord(const LentRecord&) = delete;
  ~LentRecord() { Release(); }
};

}  // namespace station
