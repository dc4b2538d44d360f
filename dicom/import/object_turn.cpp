#include "dicom/import/object_turn.h"

#include <condition_variable>
#include <set>

#include "database/connection/db_statement.h"
#include "database/connection/pools.h"
#include "foundation/log.h"
#include "platform/lock.h"

namespace station {
namespace {

struct BusyObjects {
  Mutex mutex;
  std::condition_variable_any freed;
  std::set<std::string> uids GUARDED_BY(mutex);
};

BusyObjects& Busy() {
  static BusyObjects& busy = *new BusyObjects;
  return busy;
}

}  // namespace

ObjectFileTurn::ObjectFileTurn(const std::string& sop_instance_uid) : uid_(sop_instance_uid) {
  BusyObjects& busy = Busy();
  MutexLock lock(busy.mutex);
  busy.freed.wait(lock, [&]() REQUIRES(busy.mutex) { return busy.uids.insert(uid_).second; });
}

std::unique_ptr<ObjectFileTurn> ObjectFileTurn::TakeIfFree(const std::string& sop_instance_uid) {
  BusyObjects& busy = Busy();
  const MutexLock lock(busy.mutex);
  if (!busy.uids.insert(sop_instance_uid).second) return nullptr;
  return std::unique_ptr<ObjectFileTurn>(new ObjectFileTurn(sop_instance_uid, Taken()));
}

bool ObjectFileTurn::IsTaken(const std::string& sop_instance_uid) {
  BusyObjects& busy = Busy();
  const MutexLock lock(busy.mutex);
  return busy.uids.contains(sop_instance_uid);
}

ObjectFileTurn::~ObjectFileTurn() {
  BusyObjects& busy = Busy();
  {
    const MutexLock lock(busy.mutex);
    busy.uids.erase(uid_);
  }
  busy.freed.notify_all();
}

bool TakeTurnOfStation(DbConnection& connection, const std::string& sop_instance_uid) {
  DbStatement take(connection, "TAKE_OBJECTTURN");
  take.Execute({{"SOPINSTANCEUID", sop_instance_uid}});
  return take["RESULT"].AsString() == "Y";
}

void EndTurnOfStation(DbConnection& connection, const std::string& sop_instance_uid) {
  DbStatement(connection,
              "DELETE FROM OBJECTTURN WHERE SOPINSTANCEUID = :UID AND STATION = ASKING_STATION()")
      .Execute({{"UID", sop_instance_uid}});
}

void FreeTurnOfStation(const std::string& sop_instance_uid) noexcept {
  try {
    EndTurnOfStation(*BorrowConnection(*GetADODBPool()), sop_instance_uid);
  } catch (const std::exception& e) {
    LogMsgFmt("FreeTurnOfStation - %s: %s", sop_instance_uid, e.what());
  }
}

}  // namespace station
