#include "services/exchange/replica_stations.h"

#include "contract/object_storage_service.h"
#include "foundation/config/config_main.h"
#include "foundation/config/dicom_settings.h"
#include "foundation/text.h"
#include "platform/rpc/exceptions.h"
#include "services/exchange/peer.h"

namespace station {

ReplicaStations::ReplicaStations(const ServiceConnection& station) : station_(station) {
  for (const TReplicationStationInfo& replica :
       CoReplicationService(station).GetReplicaStationInfo()) {
    try {
      // A station with a database of its own keeps what it has.
      if (CoObjectStorageService(ConnectToPeer(replica.URL)).IsReplicaDB()) {
        replicas_.push_back(replica);
      }
    } catch (const std::exception& failure) {
      failure_ = "Replica " + replica.AETitle + ": " + PeerFailure(failure);
    }
  }
}

void ReplicaStations::DeleteFile(const TFileDeletionInfo& file) {
  for (const TReplicationStationInfo& replica : replicas_) DeleteFile(replica, file);
  if (!failure_.empty()) throw EROException(failure_);
}

void ReplicaStations::DeleteFile(const TReplicationStationInfo& replica,
                                 const TFileDeletionInfo& file) {
  const std::string own_title = Trim(Configuration().Dicom().DICOMAETitle.GetValue());
  std::string error;
  if (!CoReplicationService(station_).ReplicateObject("", file.SOPInstanceUID, "", 0, own_title,
                                                      replica.AETitle, replica.URL, false, "",
                                                      error)) {
    throw EROException("Replica " + replica.AETitle + " doesn't get the present file: " + error);
  }
  if (!CoObjectStorageService(ConnectToPeer(replica.URL))
           .DeleteFileInReplica(file.BasePath, file.FileName, own_title, replica.AETitle)) {
    throw EROException("Replica " + replica.AETitle + " keeps " + file.FileName);
  }
}

}  // namespace station
