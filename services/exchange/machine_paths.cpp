#include "services/exchange/machine_paths.h"

#include <fmt/format.h>

#include <set>

#include "foundation/crypt.h"
#include "foundation/text.h"
#include "platform/firebird.h"
#include "platform/rpc/exceptions.h"
#include "services/base/rows.h"
#include "services/exchange/connection_paths.h"

namespace station {
namespace {

using enum TZRConnectionItemTypes;

[[maybe_unused]] const bool reaches_callers = (RegisterException<ECacheDistribution>(), true);

constexpr const char* kMachineSql = R"(
  SELECT CLIENTMACHINENAME AS CONNECTIONITEMNAME, CLIENTTYPE AS CONNECTIONITEMTYPE, LOCATION,
         ALWAYSACTIVE, PUSHTIMEOUT, CLIENTKEY
    FROM CLIENTMACHINELIST WHERE CLIENTMACHINENAME = :NAME)";

// A path that ends with a cache goes on with that one's own.
void CheckLeadsElsewhere(DbClient& db, const std::string& machine, const std::string& path) {
  std::set<std::string> visited;
  auto next = FindPath(db, path);
  while (next && visited.insert(next->ConnectionPathName).second) {
    const auto& items = std::as_const(*next).ConnectionItemArray;
    const std::string last = items[items.size() - 1].ConnectionItemName;
    if (last == machine) {
      throw ECacheDistribution(fmt::format(
          "{} would take its studies from itself along Connection Path, {}", machine, path));
    }
    next = PathOf(db, last);
  }
}

void Map(DbClient& db, const std::string& machine, const std::string& path) {
  CheckLeadsElsewhere(db, machine, path);
  try {
    Execute(db, {"UPDATE OR INSERT INTO CLIENTCONNECTIONPATHMAPPINGS (CLIENTMACHINENAME,"
                 " CONNECTIONPATHNAME) VALUES (?, ?)",
                 machine, path});
  } catch (const FirebirdError& refusal) {
    if (!refusal.Has(firebird_status::kForeignKey)) throw;
    throw EDeletedMeanwhile("Another User has deleted " +
                            (FindMachine(db, machine) ? path : machine));
  }
}

void Write(DbClient& db, SqlName verb, const std::string& name, const TConnectionItem& machine,
           const std::string& key) {
  Execute(db, Sql("%s INTO CLIENTMACHINELIST (CLIENTMACHINENAME, CLIENTTYPE, LOCATION,"
                  " ALWAYSACTIVE, PUSHTIMEOUT, CLIENTKEY) VALUES (?, ?, ?, ?, ?, ?)",
                  verb, ZRUpperCase(name), static_cast<int>(machine.ConnectionItemType),
                  machine.Location, machine.AlwaysActive, machine.PushTimeout, key));
}

}  // namespace

std::string CacheOf(const std::string& station) {
  return ZRUpperCase(station) + std::string(kCacheSuffix);
}

bool IsCache(const TConnectionItem& machine) {
  return machine.ConnectionItemType == ctLocalCache ||
         machine.ConnectionItemType == ctStandAloneCache;
}

std::string NewClientKey(const TConnectionItem& machine) {
  return IsCache(machine) ? ZRUpperCase(TZRCrypt::FIPSCompliantGenRandom(8)) : std::string();
}

Ref<TConnectionItem> FindMachine(DbClient& db, const std::string& name) {
  return Row<TConnectionItem>(db, kMachineSql, {{"NAME", ZRUpperCase(name)}});
}

void SaveMachine(DbClient& db, const std::string& name, const TConnectionItem& machine,
                 const std::string& key) {
  Write(db, "UPDATE OR INSERT", name, machine, key);
}

bool AddMachine(DbClient& db, const std::string& name, const TConnectionItem& machine,
                const std::string& key) {
  if (FindMachine(db, name)) return false;
  try {
    Write(db, "INSERT", name, machine, key);
    return true;
  } catch (const FirebirdError& refusal) {  // somebody else has just taken it
    if (!refusal.Has(firebird_status::kUniqueKey)) throw;
    return false;
  }
}

void RegisterMachine(DbClient& db, const std::string& name, const TConnectionItem& machine) {
  AddMachine(db, name, machine, NewClientKey(machine));
}

List<TConnectionPath> ReadPaths(DbClient& db, const Sql& condition) {
  List<TConnectionPath> paths;
  RowReader reader(TConnectionItem::Type);
  for (OpenQuery row(db, Sql("SELECT D.CONNECTIONPATHNAME, D.CONNECTIONITEMNAME,"
                             " D.CONNECTIONITEMTYPE, M.LOCATION FROM CONNECTIONPATHDETAILS D"
                             " LEFT JOIN CLIENTMACHINELIST M"
                             " ON M.CLIENTMACHINENAME = D.CONNECTIONITEMNAME"
                             " WHERE %s ORDER BY D.CONNECTIONPATHNAME, D.CONNECTIONITEMORDER",
                             condition));
       row.Fetch();) {
    const std::string name = row["CONNECTIONPATHNAME"].AsString();
    if (paths.empty() || paths[paths.size() - 1].ConnectionPathName != name) {
      paths.Add().ConnectionPathName = name;
    }
    reader.Read(row, paths[paths.size() - 1].ConnectionItemArray.Add());
  }
  return paths;
}

Ref<TConnectionPath> FindPath(DbClient& db, const std::string& name) {
  Ref<TConnectionPath> path;
  for (TConnectionPath& found : ReadPaths(db, {"D.CONNECTIONPATHNAME = ?", name})) {
    *path = std::move(found);
  }
  return path;
}

Ref<TConnectionPath> PathOf(DbClient& db, const std::string& machine) {
  const auto path = Value<std::string>(
      db,
      {"SELECT CONNECTIONPATHNAME FROM CLIENTCONNECTIONPATHMAPPINGS WHERE CLIENTMACHINENAME = ?",
       ZRUpperCase(machine)});
  return path ? FindPath(db, *path) : Ref<TConnectionPath>();
}

List<TConnectionPath> PathsWithItemNamed(DbClient& db, const std::string& name,
                                         const std::string& replaced_path) {
  return ReadPaths(db, {"D.CONNECTIONPATHNAME IN (SELECT CONNECTIONPATHNAME"
                        " FROM CONNECTIONPATHDETAILS WHERE CONNECTIONITEMNAME = ?"
                        " AND (CONNECTIONPATHNAME <> ? OR CONNECTIONITEMORDER > 1))",
                        ZRUpperCase(name), replaced_path});
}

void InsertPath(DbClient& db, const TConnectionPath& path) {
  const std::string& name = path.ConnectionPathName;
  if (Trim(name).empty()) throw ECacheDistribution("A Connection Path needs a name.");
  if (Value<int>(db, {"SELECT 1 FROM CONNECTIONPATHS WHERE CONNECTIONPATHNAME = ?", name})) {
    throw ECacheDistribution(fmt::format(
        "A ConnectionPath with the name '{}' already exists. Please choose a different name.",
        name));
  }
  Execute(db, {"INSERT INTO CONNECTIONPATHS (CONNECTIONPATHNAME) VALUES (?)", name});
  int order = 0;
  for (const TConnectionItem& item : path.ConnectionItemArray) {
    Execute(db, {"INSERT INTO CONNECTIONPATHDETAILS (CONNECTIONPATHNAME, CONNECTIONITEMORDER,"
                 " CONNECTIONITEMTYPE, CONNECTIONITEMNAME) VALUES (?, ?, ?, ?)",
                 name, ++order, static_cast<int>(item.ConnectionItemType),
                 ZRUpperCase(item.ConnectionItemName)});
  }
}

bool DeletePath(DbClient& db, const std::string& name) {
  if (name == kDefaultPath) {
    throw ECacheDistribution("Cannot delete/alter DEFAULT Connection Path definition");
  }
  return Execute(db, {"DELETE FROM CONNECTIONPATHS WHERE CONNECTIONPATHNAME = ?", name}) > 0;
}

bool HasPlaceFor(DbClient& db, const std::string& path, const std::string& machine,
                 std::string& reasons) {
  const auto client = FindMachine(db, machine);
  if (!client) {
    throw ECacheDistribution(
        fmt::format("Cannot find client, {}, in database. Client mapping to"
                    " Connection Path, {}, failed.",
                    machine, path));
  }
  const auto definition = FindPath(db, path);
  if (!definition) {
    throw ECacheDistribution(
        fmt::format("Cannot find Connection Path definition, {}, in database."
                    " Client, {}, mapping to Connection Path failed.",
                    path, machine));
  }
  return IsValidClientConnectionPathMapping(*client, *definition, reasons);
}

void MapMachine(DbClient& db, const std::string& machine, const std::string& path) {
  Map(db, ZRUpperCase(machine), path);
  const auto client = FindMachine(db, machine);
  const std::string cache = CacheOf(machine);
  std::string reasons;
  if (client && client->ConnectionItemType == ctTessarondel && FindMachine(db, cache) &&
      HasPlaceFor(db, path, cache, reasons)) {
    Map(db, cache, path);
  }
}

}  // namespace station
