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

  // Has them delete a file that this station has deleted. Where its object only lies elsewhere by
  // now, they get that file first. Throws when one of them can't; it can be asked again.
  void DeleteFile(const TFileDeletionInfo& file);

 private:
  void DeleteFile(const TReplicationStationInfo& replica, const TFileDeletionInfo& file);

  const ServiceConnection& station_;
  std::vector<TReplicationStationInfo> replicas_;
  std::string failure_;  // of one that can't be reached
};

}  // namespace station
