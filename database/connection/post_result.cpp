#include "database/connection/post_result.h"

#include <utility>

#include "platform/firebird.h"
#include "platform/full_message.h"

namespace station {
namespace {

// What callers know the two custom errors by.
constexpr int kBusyRow = 3;
constexpr int kForeignKey = 4;

}  // namespace

void SetDBPostResultInfo(const std::exception& failure, TDBPostResultInfo& info) {
  info.ErrorMessage = FullMessage(failure);
  const auto* refused = dynamic_cast<const FirebirdError*>(&failure);
  if (!refused) {
    info.Status = TDBResultStatus::dbrsUnknownError;
    return;
  }
  if (refused->IsConflict()) {
    info.Status = TDBResultStatus::dbrsCustomError;
    info.ErrorCode = kBusyRow;
    return;
  }
  switch (refused->Code()) {
    case firebird_status::kDuplicateIndexValue:
    case firebird_status::kUniqueKey:
      info.Status = TDBResultStatus::dbrsKeyViolation;
      break;
    case firebird_status::kForeignKey:
      info.Status = TDBResultStatus::dbrsCustomError;
      info.ErrorCode = kForeignKey;
      break;
    default:
      info.Status = TDBResultStatus::dbrsUnknownDBError;
  }
}

void Refuse(TDBPostResultInfo& info, int error_code, std::string message) {
  info.Status = TDBResultStatus::dbrsCustomError;
  info.ErrorCode = error_code;
  info.ErrorMessage = std::move(message);
}

}  // namespace station
