#include "database/connection/post_result.h"

#include <string_view>
#include <utility>

#include "platform/firebird.h"

namespace station {
namespace {

// What callers know the two custom errors by.
constexpr int kBusyRow = 3;
constexpr int kForeignKey = 4;

// Of what the database's own rules raise, the words that are for people: of "exception
// 4\n-NAME\n-text \n-At trigger …" the third line.
std::string ReasonOf(std::string_view message) {
  for (int line = 1; line < 3; ++line) {
    const std::size_t end = message.find('\n');
    if (end == message.npos) return std::string(message);
    message.remove_prefix(end + 1);
  }
  message = message.substr(0, message.find('\n'));
  return std::string(message.substr(message.starts_with('-')));
}

}  // namespace

void SetDBPostResultInfo(const std::exception& failure, TDBPostResultInfo& info) {
  info.ErrorMessage = failure.what();
  const auto* refused = dynamic_cast<const FirebirdError*>(&failure);
  if (!refused) {
    info.Status = TDBResultStatus::dbrsUnknownError;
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
    case firebird_status::kLockConflict:
    case firebird_status::kLockTimeout:
    case firebird_status::kDeadlock:
      info.Status = TDBResultStatus::dbrsCustomError;
      info.ErrorCode = kBusyRow;
      info.ErrorMessage = "Another user is currently updating the same record. Please retry.";
      break;
    case firebird_status::kException:
      info.Status = TDBResultStatus::dbrsUnknownDBError;
      info.ErrorMessage = ReasonOf(info.ErrorMessage);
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
