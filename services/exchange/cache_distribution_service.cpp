// Which machines take studies from where: stations, their own caches and those that several share,
// each mapped to a path that leads to the server. Names are stored in capitals.

#include "contract/cache_distribution_service.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <set>
#include <string>
#include <string_view>

#include "data/access/long_list.h"
#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "host/config_viewer.h"
#include "host/exceptions.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/rows.h"
#include "services/exchange/connection_paths.h"
#include "services/exchange/machine_paths.h"

namespace station {
namespace {

using enum TZRConnectionItemTypes;

constexpr const char* kServer = "BRANDOLWICK";

constexpr auto kLongestSearch = std::chrono::seconds(10);

// Machines M, each with the path that it is on.
constexpr const char* kMachinesSql = R"(
  FROM CLIENTMACHINELIST M
  LEFT JOIN CLIENTCONNECTIONPATHMAPPINGS P ON P.CLIENTMACHINENAME = M.CLIENTMACHINENAME)";

Sql OfType(TZRConnectionItemTypes type) {
  return {"M.CLIENTTYPE = ?", static_cast<int>(type)};
}
Sql OfAnyOrType(TZRConnectionItemTypes type) {
  return type == ctUnknown ? Sql("1 = 1") : OfType(type);
}

const TConnectionItem& LastItem(const TConnectionPath& path) {
  return path.ConnectionItemArray[path.ConnectionItemArray.size() - 1];
}

TConnectionPath WithNamesInCapitals(TConnectionPath path) {
  for (TConnectionItem& item : path.ConnectionItemArray) {
    item.ConnectionItemName = ZRUpperCase(item.ConnectionItemName);
  }
  return path;
}

// Caches of stations may all be treated alike, whatever is stored of them.
bool HasDefaultSettings(const std::string& client) {
  return client.find("(CACHE)") != std::string::npos &&
         Configuration().System().UseDefaultCacheSettingsOnly.GetValue();
}

class TCacheDistributionService : public TZRSecureRemoteADODataModule,
                                  public ICacheDistributionService {
 public:
  bool AddClientMachine(const TConnectionItem& AConnectionItem, std::string& ClientKey) override {
    ClientKey = NewClientKey(AConnectionItem);
    SaveMachine(*this, AConnectionItem.ConnectionItemName, AConnectionItem, ClientKey);
    return true;
  }

  // A name that is taken gets a number, "PC1 (CACHE)" after "PC (CACHE)".
  bool AddNewClientMachine(const TConnectionItem& AConnectionItem,
                           std::string& NewClientMachineName, std::string& ClientKey) override {
    std::string name = ZRUpperCase(AConnectionItem.ConnectionItemName);
    const bool is_cache = name.ends_with(kCacheSuffix);
    if (is_cache) name.resize(name.size() - kCacheSuffix.size());
    const std::string key = NewClientKey(AConnectionItem);
    NewClientMachineName = name;
    const auto end = std::chrono::steady_clock::now() + kLongestSearch;
    for (int i = 1; std::chrono::steady_clock::now() < end; ++i) {
      std::string machine = NewClientMachineName;
      if (is_cache) machine += kCacheSuffix;
      if (AddMachine(*this, machine, AConnectionItem, key)) {
        ClientKey = key;
        return true;
      }
      NewClientMachineName = name + std::to_string(i);
    }
    LogMsgFmt("TCacheDistributionService.AddNewClientMachine - No free name for %s", name);
    NewClientMachineName.clear();
    return false;
  }

  void RemoveClientMachine(const std::string& AClientMachineName) override {
    Execute(*this, {"DELETE FROM CLIENTMACHINELIST WHERE CLIENTMACHINENAME = ?",
                    ZRUpperCase(AClientMachineName)});
  }

  TDBPostResultInfo UpdateClientMachine(const std::string& AClientMachineName,
                                        const TConnectionItem& AConnectionItem,
                                        std::string& ClientKey) override {
    return WriteBesideOthers([&](TDBPostResultInfo& result) {
      const auto stored = FindMachine(*this, AClientMachineName);
      if (!stored) {
        result.Status = TDBResultStatus::dbrsCustomError;
        result.ErrorMessage = "There is no machine " + AClientMachineName;
        return;
      }
      if (IsCache(AConnectionItem)) {
        ClientKey = stored->ClientKey.empty() ? NewClientKey(AConnectionItem) : stored->ClientKey;
      }
      ReplaceMachine(*stored, AConnectionItem, ClientKey);
    });
  }

  bool UpdateClientKey(const std::string& AClientMachineName, std::string& ANewClientKey) override {
    return ChangeBesideOthers([&] {
      const auto stored = FindMachine(*this, AClientMachineName);
      if (!stored || !IsCache(*stored)) return false;
      ANewClientKey = NewClientKey(*stored);
      ReplaceMachine(*stored, *stored, ANewClientKey);
      return true;
    });
  }

  Ref<TConnectionItem> GetClientMachineItem(const std::string& AClientMachineName) override {
    Ref<TConnectionItem> machine;
    if (HasDefaultSettings(AClientMachineName)) {
      const TConfigSystem& settings = Configuration().System();
      machine->ConnectionItemName = ZRUpperCase(AClientMachineName);
      machine->ConnectionItemType = ctLocalCache;
      machine->Location = kCacheLocation;
      machine->AlwaysActive = settings.DefaultCacheActiveAlways.GetValue();
      machine->PushTimeout = settings.PushToCacheTimeout.GetValue();
      return machine;
    }
    machine = FindMachine(*this, AClientMachineName);
    if (machine && !HasRight("ISADMIN")) machine->ClientKey.clear();
    return machine;
  }

  StringArray ReturnAllClients(TZRConnectionItemTypes AClientType) override {
    return Machines(OfAnyOrType(AClientType));
  }
  StringArray ReturnAllMappedClients(TZRConnectionItemTypes AClientType) override {
    return Machines({"%s AND P.CONNECTIONPATHNAME IS NOT NULL", OfType(AClientType)});
  }
  StringArray ReturnAllUnmappedClients(TZRConnectionItemTypes AClientType) override {
    return Machines({"%s AND P.CONNECTIONPATHNAME IS NULL", OfType(AClientType)});
  }

  ConnectionItemWithMappingInfoArray ReturnAllClientsWithMappingInfo(
      TZRConnectionItemTypes AClientType) override {
    return Rows<ConnectionItemWithMappingInfoArray>(
        *this,
        Sql("SELECT M.CLIENTMACHINENAME AS CONNECTIONITEMNAME, M.CLIENTTYPE AS CONNECTIONITEMTYPE,"
            " M.LOCATION, M.ALWAYSACTIVE, M.PUSHTIMEOUT,"
            " P.CONNECTIONPATHNAME AS ASSIGNEDCONNECTIONPATH %s WHERE %s",
            SqlName(kMachinesSql), OfAnyOrType(AClientType)));
  }

  TClientHellandorInfoList GetClientsConnectedHellandor() override {
    return Rows<TClientHellandorInfoList>(
        *this,
        "SELECT P.CLIENTMACHINENAME AS CLIENTNAME, D.CONNECTIONITEMNAME AS HELLANDORNAME"
        " FROM CONNECTIONPATHDETAILS D JOIN CLIENTCONNECTIONPATHMAPPINGS P"
        " ON P.CONNECTIONPATHNAME = D.CONNECTIONPATHNAME WHERE D.CONNECTIONITEMTYPE = 2");
  }

  // The machines on the old path go on with the new one, as far as it has a place for them.
  void UpdateConnectionPath(const TConnectionPath& AnOldConnectionPath,
                            const TConnectionPath& ANewConnectionPath,
                            bool& AllOldClientMappingsMigrated) override {
    AllOldClientMappingsMigrated = ChangeBesideOthers([&] {
      const std::string& old_name = AnOldConnectionPath.ConnectionPathName;
      StringArray clients;
      if (!old_name.empty()) {
        clients = Column<StringArray>(
            *this, {"SELECT M.CLIENTMACHINENAME FROM CLIENTMACHINELIST M"
                    " JOIN CLIENTCONNECTIONPATHMAPPINGS P"
                    " ON P.CLIENTMACHINENAME = M.CLIENTMACHINENAME"
                    " WHERE P.CONNECTIONPATHNAME = ? ORDER BY M.CLIENTTYPE, M.CLIENTMACHINENAME",
                    old_name});
        // Its machines may be on a path that somebody else has made of it.
        if (!DeletePath(*this, old_name)) {
          throw EDeletedMeanwhile("Another User has deleted " + old_name);
        }
      }
      InsertPath(*this, ANewConnectionPath);
      bool all = true;
      for (const std::string& client : clients) {
        all = TakeAlong(client, ANewConnectionPath.ConnectionPathName) && all;
      }
      AddCachesOf(ANewConnectionPath, AnOldConnectionPath);
      return all;
    });
  }

  void AddConnectionPath(const TConnectionPath& AConnectionPath) override {
    ChangeBesideOthers([&] {
      InsertPath(*this, AConnectionPath);
      AddCachesOf(AConnectionPath);
    });
  }

  void RemoveConnectionPath(const std::string& AConnectionPathName) override {
    const auto user = Value<std::string>(
        *this, {"SELECT FIRST 1 M.CLIENTMACHINENAME FROM CLIENTMACHINELIST M"
                " JOIN CLIENTCONNECTIONPATHMAPPINGS P ON P.CLIENTMACHINENAME = M.CLIENTMACHINENAME"
                " WHERE M.CLIENTTYPE = 0 AND P.CONNECTIONPATHNAME = ?",
                AConnectionPathName});
    if (user && AConnectionPathName != kDefaultPath) {
      throw ECacheDistribution("Cannot delete Connection Path which is currently used.");
    }
    DeletePath(*this, AConnectionPathName);
  }

  void AddClientConnectionPathMapping(const std::string& AClientName,
                                      const std::string& AConnectionPathName) override {
    ChangeBesideOthers([&] { MapMachine(*this, AClientName, AConnectionPathName); });
  }

  void RemoveClientConnectionPathMapping(const std::string& AClientName) override {
    const std::string client = ZRUpperCase(AClientName);
    const auto machine = FindMachine(*this, client);
    const bool is_station = machine && machine->ConnectionItemType == ctTessarondel;
    Execute(*this, {"DELETE FROM CLIENTCONNECTIONPATHMAPPINGS WHERE CLIENTMACHINENAME IN (?, ?)",
                    client, is_station ? CacheOf(client) : client});
  }

  void UpdateClientConnectionPathMapping(const TConnectionItem& AConnectionItem, const std::string&,
                                         const std::string& NewConnectionPathName) override {
    ChangeBesideOthers([&] {
      const std::string client = ZRUpperCase(AConnectionItem.ConnectionItemName);
      RegisterMachine(*this, client, AConnectionItem);
      if (FindMachine(*this, client)->ConnectionItemType == ctTessarondel) {
        TConnectionItem cache = AConnectionItem;
        cache.ConnectionItemType = ctLocalCache;
        cache.Location = kCacheLocation;
        RegisterMachine(*this, CacheOf(client), cache);
      }
      RemoveClientConnectionPathMapping(client);
      MapMachine(*this, client, NewConnectionPathName);
    });
  }

  StringArray GetConnectionList(const std::string& AClientName,
                                std::string& AConnectionPathName) override {
    const std::string client = ZRUpperCase(AClientName);
    const auto machine = FindMachine(*this, client);
    const auto path = HasDefaultSettings(client) ? nullptr : PathOf(*this, client);
    StringArray sources;
    if (machine && path) {
      AConnectionPathName = path->ConnectionPathName;
      std::set<std::string> visited;
      CollectSourceLocations(*machine, *path, visited, sources);
    } else {
      AConnectionPathName = kDefaultPath;
      sources.push_back(kServer);
    }
    return sources;
  }

  StringArray GetConnectionPathOptionsForClient(TZRConnectionItemTypes AClientType,
                                                const std::string& AClientName) override {
    const Sql type{"D.CONNECTIONITEMTYPE = ?", static_cast<int>(AClientType)};
    const Sql name{"COALESCE(D.CONNECTIONITEMNAME, '') IN ('', ?)", ZRUpperCase(AClientName)};
    return Column<StringArray>(
        *this, Sql("SELECT DISTINCT D.CONNECTIONPATHNAME FROM CONNECTIONPATHDETAILS D"
                   " WHERE %s AND %s ORDER BY D.CONNECTIONPATHNAME",
                   type, AClientType == ctStandAloneCache ? name : Sql("1 = 1")));
  }

  Ref<TConnectionPath> GetConnectionPathForClient(const std::string& AClientName) override {
    if (!HasDefaultSettings(AClientName)) return PathOf(*this, AClientName);
    Ref<TConnectionPath> path;
    path->ConnectionPathName = kDefaultPath;
    return path;
  }

  Ref<TConnectionPath> GetConnectionPath(const std::string& AConnectionPathName) override {
    return FindPath(*this, AConnectionPathName);
  }

  StringArray GetMappedClientsForConnectionPath(const std::string& AConnectionPathName,
                                                TZRConnectionItemTypes AClientTypeFilter) override {
    if (AClientTypeFilter == ctStandAloneCache) {
      return Column<StringArray>(
          *this,
          {"SELECT CONNECTIONITEMNAME FROM CONNECTIONPATHDETAILS WHERE CONNECTIONPATHNAME = ?"
           " AND CONNECTIONITEMTYPE = 2 ORDER BY CONNECTIONITEMORDER",
           AConnectionPathName});
    }
    return Machines(
        {"P.CONNECTIONPATHNAME = ? AND %s AND EXISTS(SELECT 1"
         " FROM CONNECTIONPATHDETAILS D WHERE D.CONNECTIONPATHNAME ="
         " P.CONNECTIONPATHNAME AND D.CONNECTIONITEMTYPE = M.CLIENTTYPE)",
         AConnectionPathName, OfAnyOrType(AClientTypeFilter)});
  }

  StringArray GetUnMappedClientsForConnectionPath(
      const std::string& AConnectionPathName, TZRConnectionItemTypes AClientTypeFilter) override {
    return Machines({"%s AND P.CONNECTIONPATHNAME IS DISTINCT FROM ?", OfType(AClientTypeFilter),
                     AConnectionPathName});
  }

  StringArray ReturnAllConnectionPaths() override {
    return Column<StringArray>(*this,
                               "SELECT CONNECTIONPATHNAME FROM CONNECTIONPATHS ORDER BY "
                               "CONNECTIONPATHNAME COLLATE UNICODE_CI_AI");
  }

  // The path on which all of them have a place; empty when there is none.
  std::string GetConnectionPathForClients(const StringArray& AClients,
                                          TZRConnectionItemTypes AClientType) override {
    StringArray names;
    for (const std::string& client : AClients) names.push_back(ZRUpperCase(client));
    const StringArray paths = Column<StringArray>(
        *this, Sql("SELECT DISTINCT D.CONNECTIONPATHNAME %s LEFT JOIN CONNECTIONPATHDETAILS D"
                   " ON D.CONNECTIONPATHNAME = P.CONNECTIONPATHNAME"
                   " AND D.CONNECTIONITEMTYPE = M.CLIENTTYPE"
                   " AND (M.CLIENTTYPE <> 2 OR D.CONNECTIONITEMNAME = M.CLIENTMACHINENAME)"
                   " WHERE %s AND %s",
                   SqlName(kMachinesSql), OfType(AClientType), IsIn("M.CLIENTMACHINENAME", names)));
    return paths.size() == 1 ? paths[0] : std::string();
  }

  bool DoesConnectionPathConnectToBrandolwick(const std::string& AConnectionPathName) override {
    std::set<std::string> visited;
    auto path = GetConnectionPath(AConnectionPathName);
    while (path && visited.insert(path->ConnectionPathName).second) {
      const TConnectionItem last = LastItem(*path);
      if (last.ConnectionItemType == ctBrandolwick) return true;
      path = PathFrom(last);
    }
    return false;
  }

  TErrorResult UpdateConnectionPathWithValidate(const TConnectionPath& AnOldConnectionPath,
                                                const TConnectionPath& ANewConnectionPath,
                                                bool& AllOldClientMappingsMigrated) override {
    return Validated([&](std::string& reasons) {
      const TConnectionPath path = WithNamesInCapitals(ANewConnectionPath);
      const auto with_item = [&](const std::string& name) {
        return PathsWithItemNamed(*this, name, AnOldConnectionPath.ConnectionPathName);
      };
      if (!IsValidConnectionPath(path, with_item, reasons)) return;
      UpdateConnectionPath(AnOldConnectionPath, path, AllOldClientMappingsMigrated);
    });
  }

  TErrorResult AddClientConnectionPathMappingWithValidate(
      const std::string& AClientName, const std::string& AConnectionPathName) override {
    return Validated([&](std::string& reasons) {
      if (!HasPlaceFor(*this, AConnectionPathName, AClientName, reasons)) return;
      AddClientConnectionPathMapping(AClientName, AConnectionPathName);
    });
  }

 private:
  StringArray Machines(const Sql& condition) {
    return Column<StringArray>(*this, Sql("SELECT M.CLIENTMACHINENAME %s WHERE %s"
                                          " ORDER BY M.CLIENTMACHINENAME",
                                          SqlName(kMachinesSql), condition));
  }

  void ReplaceMachine(const TConnectionItem& stored, const TConnectionItem& machine,
                      const std::string& key) {
    Execute(*this, {"UPDATE CLIENTMACHINELIST SET CLIENTMACHINENAME = ?, CLIENTTYPE = ?,"
                    " LOCATION = ?, ALWAYSACTIVE = ?, PUSHTIMEOUT = ?, CLIENTKEY = ?"
                    " WHERE CLIENTMACHINENAME = ?",
                    ZRUpperCase(machine.ConnectionItemName),
                    static_cast<int>(machine.ConnectionItemType), machine.Location,
                    machine.AlwaysActive, machine.PushTimeout, key, stored.ConnectionItemName});
  }

  // The first path that leads on from there.
  Ref<TConnectionPath> PathFrom(const TConnectionItem& machine) {
    for (const TConnectionPath& path :
         ReadPaths(*this, {"D.CONNECTIONPATHNAME IN (SELECT CONNECTIONPATHNAME"
                           " FROM CONNECTIONPATHDETAILS WHERE CONNECTIONITEMTYPE = ?)",
                           static_cast<int>(machine.ConnectionItemType)})) {
      std::string reasons;
      const bool has_place = machine.ConnectionItemType != ctStandAloneCache ||
                             IsValidClientConnectionPathMapping(machine, path, reasons);
      if (has_place && !IsSameItem(LastItem(path), machine)) return path;
    }
    return nullptr;
  }

  // False, without effect, when the path has no place for the machine.
  bool TakeAlong(const std::string& machine, const std::string& path) {
    try {
      std::string reasons;
      if (!HasPlaceFor(*this, path, machine, reasons)) return false;
      MapMachine(*this, machine, path);
      return true;
    } catch (const ECacheDistribution& refusal) {
      LogMsgFmt("TCacheDistributionService.UpdateConnectionPath - %s", refusal.what());
      return false;
    }
  }

  // Caches that nobody has registered yet come with the first path that names them, and go on along
  // it where that doesn't end with them. Of the others, the path may bring a new address.
  void AddCachesOf(const TConnectionPath& path, const TConnectionPath& replaced = {}) {
    for (const TConnectionItem& item : path.ConnectionItemArray) {
      if (item.ConnectionItemType != ctStandAloneCache) continue;
      RegisterMachine(*this, item.ConnectionItemName, item);
      const bool was_there = std::ranges::any_of(
          replaced.ConnectionItemArray,
          [&](const auto& old) { return IsSameItem(old, item) && old.Location == item.Location; });
      if (!was_there && !item.Location.empty()) {
        Execute(*this, {"UPDATE CLIENTMACHINELIST SET LOCATION = ? WHERE CLIENTMACHINENAME = ?",
                        item.Location, ZRUpperCase(item.ConnectionItemName)});
      }
      TakeAlong(item.ConnectionItemName, path.ConnectionPathName);
    }
  }

  // Where the machine finds its studies: in the caches behind its own place, and on the server.
  void CollectSourceLocations(const TConnectionItem& machine, const TConnectionPath& path,
                              std::set<std::string>& visited, StringArray& sources) {
    const auto& items = path.ConnectionItemArray;
    const std::size_t last = items.size() - 1;
    const auto is_own = [&](const TConnectionItem& item) {
      if (machine.ConnectionItemType == ctStandAloneCache) return IsSameItem(item, machine);
      return item.ConnectionItemType == machine.ConnectionItemType &&
             (item.Location.empty() || item.Location == machine.Location);
    };
    std::size_t place = 0;
    while (place < last && !is_own(items[place])) ++place;
    for (std::size_t i = place + 1; i < last; ++i) {
      if (!items[i].Location.empty()) sources.push_back(items[i].Location);
    }
    visited.insert(path.ConnectionPathName);
    const TConnectionItem& end = items[last];
    if (end.ConnectionItemType != ctBrandolwick && !end.Location.empty()) {
      const auto next = PathOf(*this, end.Location);
      if (next && !visited.contains(next->ConnectionPathName)) {
        return CollectSourceLocations(end, *next, visited, sources);
      }
    }
    sources.push_back(kServer);
  }

  // Does what the rules allow; otherwise their reasons are the result.
  template <class Work>
  static TErrorResult Validated(Work&& work) {
    enum { kInvalid = 1, kFailed, kDeletedMeanwhile };
    TErrorResult result;
    try {
      work(result.ErrorMessage);
      if (!result.ErrorMessage.empty()) result.ErrorCode = kInvalid;
    } catch (const EDeletedMeanwhile& failure) {
      result.ErrorCode = kDeletedMeanwhile;
      result.ErrorMessage = failure.what();
    } catch (const std::exception& failure) {
      result.ErrorCode = kFailed;
      result.ErrorMessage = failure.what();
    }
    return result;
  }
};

const ServiceRegistration<TCacheDistributionService> registration{"CacheDistributionService"};

}  // namespace
}  // namespace station
