#pragma once

#include <string>
#include <vector>

#include "contract/file_deletion_service.h"
#include "contract/replication_service.h"
#include "platform/rpc/client.h"

namespace station {

// The replicas of this station, named in "Replica Station Names", as they are at this moment. Their
// databases follow this one by themselves, but their files don't.
class ReplicaStations {
 public:
  explicit ReplicaStations(const ServiceConnection& station);

  // Deletes a file on the replicas that this station has deleted. If the object has another file by
  // now, the replicas receive that one first. Throws if one of them fails; the call can be
  // repeated.
  void DeleteFile(const TFileDeletionInfo& file);

 private:
  void DeleteFile(const TReplicationStationInfo& replica, const TFileDeletionInfo& file);

  const ServiceConnection& station_;
  std::vector<TReplicationStationInfo> replicas_;
  std::string failure_;  // of one that can't be reached
};

}  // namespace station
