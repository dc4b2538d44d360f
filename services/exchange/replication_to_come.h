#pragma once

#include "contract/replication_service.h"
#include "platform/rpc/exceptions.h"

namespace station {

// What is still to be written. Each operation leaves this list for the service.
// clang-format off
struct ReplicationToCome : virtual IReplicationService {
  bool SetObjectStatus(const std::string&, const std::string&, std::int32_t, std::int32_t) override { throw EROException("SetObjectStatus is not there yet"); }
  bool SetStudyStatus(const std::string&, std::int32_t, std::int32_t, bool) override { throw EROException("SetStudyStatus is not there yet"); }
  void DelReplication(const std::string&, std::int32_t) override { throw EROException("DelReplication is not there yet"); }
  void DelStudyReplication(const std::string&, std::int32_t) override { throw EROException("DelStudyReplication is not there yet"); }
  TReplicationDisplayInfoArray GetStudiesToDisplay(std::int32_t) override { throw EROException("GetStudiesToDisplay is not there yet"); }
  void ProcessReplicatedQueue(std::int32_t, bool&) override { throw EROException("ProcessReplicatedQueue is not there yet"); }
  void SetPriority(const std::string&, std::int32_t, std::int32_t) override { throw EROException("SetPriority is not there yet"); }
  void ResetThreadID(const StringArray&, const std::string&, std::int32_t) override { throw EROException("ResetThreadID is not there yet"); }
  void ResetStudyReplications(const TReplicationStudyInfoArray&) override { throw EROException("ResetStudyReplications is not there yet"); }
  bool ProcessReplicationStudyDetailQueue(std::int32_t) override { throw EROException("ProcessReplicationStudyDetailQueue is not there yet"); }
  void SetObjectListStatus(const StringArray&, const std::string&, std::int32_t, std::int32_t) override { throw EROException("SetObjectListStatus is not there yet"); }
  TReplicationDisplayInfoArray GetReplicationList(bool, std::int32_t, std::int32_t) override { throw EROException("GetReplicationList is not there yet"); }
  TReplicationDisplayInfoArray GetReplicationLog(bool, std::int32_t, std::int32_t) override { throw EROException("GetReplicationLog is not there yet"); }
  void DeleteReplicationItemsFromQueue(const TReplicationStudyInfoArray&) override { throw EROException("DeleteReplicationItemsFromQueue is not there yet"); }
  TReplicationStationInfoList GetReplicaStationInfo() override { throw EROException("GetReplicaStationInfo is not there yet"); }
};
// clang-format on

}  // namespace station
