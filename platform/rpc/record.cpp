#include "platform/rpc/record.h"

#include <fmt/format.h>

#include "platform/rpc/exceptions.h"
#include "platform/rpc/record_type.h"

namespace station {

RecordPointer::RecordPointer(const RecordPointer& other)
    : record_(other.record_ ? other.record_->type().clone(*other.record_) : nullptr) {}

void RecordList::Delete(std::int64_t index) {
  if (index < 0 || index >= static_cast<std::int64_t>(elements_.size())) {
    throw EROException(fmt::format("Invalid index {}", index));
  }
  elements_.erase(elements_.begin() + index);
}

void ThrowIndexError(std::int64_t index) {
  throw EROException(fmt::format("Array index out of bounds ({}).", index));
}

}  // namespace station
