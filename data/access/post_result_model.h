#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "contract/tessarondelrodltypes.h"
#include "platform/exported.h"

namespace station {

// Has two outcomes that a service never answers: they come from the user's side.
enum class TDBPostResultModelStatus {
  dbrmsSuccess,
  dbrmsOperationCancelled,
  dbrmsOperationNotPerformed,
  dbrmsKeyViolation,
  dbrmsUnknownDBError,
  dbrmsUnknownError,
  dbrmsCustomError
};

// How a change went that a service made for its caller.
struct TDBPostResultModel {
  TDBPostResultModelStatus Status = TDBPostResultModelStatus::dbrmsSuccess;
  std::string ErrorMessage;
  std::int32_t ErrorCode = 0;
  std::int32_t IntegerReturnCode = 0;
  std::vector<std::int32_t> IntegerReturnArray;
  std::vector<std::string> StringReturnList;
};

// Takes over what a service answered. Returned numbers and texts join those of earlier answers.
VEXDRA_EXPORTED void DBPostResultInfoToModel(const TDBPostResultInfo& info,
                                             TDBPostResultModel& model);

}  // namespace station
