#pragma once

#include <string>

#include "contract/tessarondelrodltypes.h"
#include "data/access/sql.h"
#include "host/exceptions.h"

namespace station {

class DbClient;

// The machines that receive studies from the server, the paths to the server, and the path of each
// machine. Names of machines are stored in capitals; callers may use any case.

// What the cache of a viewer station has behind the station's name.
inline constexpr std::string_view kCacheSuffix = " (CACHE)";
inline constexpr const char* kCacheLocation = "LOCALCACHE";
std::string CacheOf(const std::string& station);

// The path of machines that have not been assigned one. It can't be deleted.
inline constexpr const char* kDefaultPath = "DEFAULT";

// A machine can't receive its studies along the requested path.
struct ECacheDistribution : EZRRemoteException {
  using EZRRemoteException::EZRRemoteException;
};

// Somebody else has deleted the machine or the path that were to be brought together.
struct EDeletedMeanwhile : EZRRemoteException {
  using EZRRemoteException::EZRRemoteException;
};

bool IsCache(const TConnectionItem& machine);
// What a cache identifies itself with; empty for other machines.
std::string NewClientKey(const TConnectionItem& machine);

Ref<TConnectionItem> FindMachine(DbClient& db, const std::string& name);
// Replaces one of the same name.
void SaveMachine(DbClient& db, const std::string& name, const TConnectionItem& machine,
                 const std::string& key);
// False when the name is taken.
bool AddMachine(DbClient& db, const std::string& name, const TConnectionItem& machine,
                const std::string& key);
// Known machines stay as they are, and keep their keys.
void RegisterMachine(DbClient& db, const std::string& name, const TConnectionItem& machine);

// Paths in the order of their names. The condition is one on their items, "D.CONNECTIONITEMTYPE =
// 2", and chooses items, too. Items have the location of the machine that they name.
List<TConnectionPath> ReadPaths(DbClient& db, const Sql& condition);
Ref<TConnectionPath> FindPath(DbClient& db, const std::string& name);
// The one that the machine is on.
Ref<TConnectionPath> PathOf(DbClient& db, const std::string& machine);
// Those that have an item of this name. The first item of the path that is to be replaced doesn't
// count, since the new path may begin with it, too.
List<TConnectionPath> PathsWithItemNamed(DbClient& db, const std::string& name,
                                         const std::string& replaced_path);

// Throws ECacheDistribution when the name is taken, or there is none.
void InsertPath(DbClient& db, const TConnectionPath& path);
// With what is mapped to it. False when there is no such path. Throws ECacheDistribution for the
// default path.
bool DeletePath(DbClient& db, const std::string& name);

// Whether the path has a place for the machine; adds to `reasons` why not. Throws
// ECacheDistribution when there is no such machine or path.
bool HasPlaceFor(DbClient& db, const std::string& path, const std::string& machine,
                 std::string& reasons);
// Puts a machine on a path, and the cache of a viewer station with it where it has a place there.
// Throws ECacheDistribution when the machine would end up taking its studies from itself, and
// EDeletedMeanwhile.
void MapMachine(DbClient& db, const std::string& machine, const std::string& path);

}  // namespace station
