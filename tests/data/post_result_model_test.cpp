/*
 * Checks that a post result is copied into its model with the matching status, the latest error
 * code and the returned strings.
 */
#include "data/access/post_result_model.h"

#include <gtest/gtest.h>

namespace station {
namespace {

TEST(PostResultModelTest, StatusesPassByNameAndReturnedValuesAddUp) {
  const std::pair<TDBResultStatus, TDBPostResultModelStatus> cases[] = {
      {TDBResultStatus::dbrsSuccess, TDBPostResultModelStatus::dbrmsSuccess},
      {TDBResultStatus::dbrsKeyViolation, TDBPostResultModelStatus::dbrmsKeyViolation},
      {TDBResultStatus::dbrsUnknownDBError, TDBPostResultModelStatus::dbrmsUnknownDBError},
      {TDBResultStatus::dbrsUnknownError, TDBPostResultModelStatus::dbrmsUnknownError},
      {TDBResultStatus::dbrsCustomError, TDBPostResultModelStatus::dbrmsCustomError},
      {TDBResultStatus{99}, TDBPostResultModelStatus::dbrmsUnknownError},
  };
  // One model serves all rounds: status and error code are replaced each time, while returned
  // strings are appended, one "key" per round.
  TDBPostResultModel model;
  for (const auto& [status, expected] : cases) {
    TDBPostResultInfo info;
    info.Status = status;
    info.ErrorCode = 4;
    info.StringReturnArray.push_back("key");
    DBPostResultInfoToModel(info, model);
    EXPECT_EQ(model.Status, expected);
  }
  EXPECT_EQ(model.ErrorCode, 4);
  EXPECT_EQ(model.StringReturnList.size(), std::size(cases));
}

}  // namespace
}  // namespace station
