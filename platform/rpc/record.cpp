#include "platform/rpc/record.h"

#include <fmt/format.h>

#include "platform/rpc/exceptions.h"
#include "platform/rpc/record_type.h"

namespace station {

RecordPointer::RecordPointer(const RecordPointer& other)
    : record_(other.record_ ? other.record_->type().clone(*other.record_) : nullptr) {}

void ThrowDeleteError(std::int64_t index) {
  throw EROException(fmt::format("Invalid index {}", index));
}

void ThrowIndexError(std::int64_t index) {
  throw EROException(fmt::format("Array index out of bounds ({}).", index));
}

}  // namespace station
