#include "services/exchange/replica.h"

#include <optional>
#include <utility>

#include "data/dicomtypes/dicom_errors.h"
#include "data/storage/dicom_file_system.h"
#include "database/connection/pools.h"
#include "dicom/factory.h"
#include "foundation/log.h"
#include "host/startup.h"
#include "host/station_database.h"
#include "platform/lock.h"
#include "services/base/rows.h"

namespace station {
namespace {

// The database tells it on its first page, which is read when somebody asks.
struct Role {
  Mutex mutex;
  std::optional<bool> is_replica GUARDED_BY(mutex);
};
Role role;

const StartupStep replica{
    {.phase = StartupPhase::kDatabase, .name = "Replica", .initialize = [](const StationOptions&) {
       const MutexLock lock(role.mutex);
       role.is_replica.reset();
     }}};

struct Place {
  std::string VolumeID, LocalFileID;
};

// Throws EDicomDB for an object that has no place.
Place FindPlace(DbClient& db, const Binary& data) {
  const std::string uid = ReadDicomObject(std::span(data))->SeriesObjectAttribute.SOPInstanceUID();
  OpenQuery row(db, {"SELECT O.VOLUMEID, O.LOCALFILEID, V.BASEPATH FROM SERIESOBJECTS O"
                     " LEFT JOIN VOLUMES V ON V.VOLUMEID = O.VOLUMEID WHERE O.SOPINSTANCEUID = ?",
                     uid});
  if (!row.Fetch() || row["BASEPATH"].IsNull()) {
    throw EDicomDataset("Could not locate received object " + uid + " in DB");
  }
  return {row["VOLUMEID"].AsString(), row["LOCALFILEID"].AsString()};
}

template <class Work>
TStoreResult ResultOf(Work&& work) {
  TStoreResult result;
  try {
    work();
  } catch (const std::exception& failure) {
    result.StoreStatus = TStoreStatus::ssError;
    result.Message = failure.what();
    LogMsgFmt("Replica - %s", result.Message);
  }
  return result;
}

}  // namespace

bool IsReplica() {
  const MutexLock lock(role.mutex);
  if (!role.is_replica) role.is_replica = IsReplicaDB(StationDatabase());
  return *role.is_replica;
}

TStoreResult PlaceInReplica(DbClient& db, const Binary& object) {
  return ResultOf([&] {
    const Place place = FindPlace(db, object);
    try {
      GlobalDICOMFileSystem().SaveToVolume(std::span(object), place.VolumeID, place.LocalFileID,
                                           false, TransferUrgency::Foreground);
    } catch (const std::exception& failure) {
      throw ESaveDicom(std::string("Could not save received DICOM object - ") + failure.what());
    }
  });
}

TStoreResult FindPlaceInReplica(DbClient& db, const Binary& header, std::string& file_name,
                                std::string& write_url) {
  return ResultOf([&] {
    Place place = FindPlace(db, header);
    write_url = ReplicaWriteURL(place.VolumeID, place.LocalFileID);
    file_name = std::move(place.LocalFileID);
  });
}

std::string ReplicaWriteURL(const std::string& volume_id, const std::string& file_name) {
  const auto remote = GlobalDICOMFileSystem().GetRemoteVolume(volume_id);
  return remote ? remote->GetWriteFileURL(file_name) : "";
}

bool DeleteInReplica(const std::string& base_path, const std::string& file_name) {
  TZRDICOMFileSystem& files = GlobalDICOMFileSystem();
  const auto volume = files.GetVolumeFromBasePath(base_path);
  if (!volume) {
    LogMsgFmt("TObjectStorageService.DeleteFileInReplica - BasePath %s is not in Volume List",
              base_path);
    return false;
  }
  if (!files.DeleteFile(volume->ID(), file_name)) return false;
  const auto remote = files.GetRemoteVolume(volume->ID());
  return !remote || remote->ID() == volume->ID() || files.DeleteFile(remote->ID(), file_name);
}

}  // namespace station
