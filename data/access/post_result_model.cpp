#include "data/access/post_result_model.h"

namespace station {

namespace {

TDBPostResultModelStatus ToModelStatus(TDBResultStatus status) {
  using enum TDBPostResultModelStatus;
  switch (status) {
    case TDBResultStatus::dbrsSuccess:
      return dbrmsSuccess;
    case TDBResultStatus::dbrsKeyViolation:
      return dbrmsKeyViolation;
    case TDBResultStatus::dbrsUnknownDBError:
      return dbrmsUnknownDBError;
    case TDBResultStatus::dbrsCustomError:
      return dbrmsCustomError;
    default:
      return dbrmsUnknownError;
  }
}

}  // namespace

void DBPostResultInfoToModel(const TDBPostResultInfo& info, TDBPostResultModel& model) {
  model.ErrorMessage = info.ErrorMessage;
  model.ErrorCode = info.ErrorCode;
  model.IntegerReturnCode = info.IntegerReturnCode;
  model.IntegerReturnArray.insert(model.IntegerReturnArray.end(), info.IntegerReturnArray.begin(),
                                  info.IntegerReturnArray.end());
  model.StringReturnList.insert(model.StringReturnList.end(), info.StringReturnArray.begin(),
                                info.StringReturnArray.end());
  model.Status = ToModelStatus(info.Status);
}

}  // namespace station
