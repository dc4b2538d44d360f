#include "database/callers.h"

#include <fmt/format.h>

#include <algorithm>
#include <cctype>
#include <chrono>
#include <condition_variable>
#include <map>
#include <optional>
#include <set>
#include <sstream>

#include "database/connection/prepared_statement.h"
#include "database/station_schema.h"
#include "foundation/crypt.h"
#include "foundation/text.h"
#include "platform/lock.h"

namespace station {

namespace {

constexpr int kUnknownLogin = 335544472;  // isc_login

class CallersDBPool : public DbPool {
 public:
  CallersDBPool() : DbPool({.name = "CallersDBPool"}) {}
};

struct Login {
  std::string name;
  std::string password;
};

std::optional<Login> ReadLogin(FirebirdTransaction& transaction) {
  FirebirdStatement login(transaction, "SELECT USERNAME, USERPASSWORD FROM CALLERLOGIN");
  login.Open(transaction);
  if (!login.Fetch()) return std::nullopt;
  return Login{login[0].AsString(), DecryptStoredText(login[1].AsString())};
}

// Databases on one server share its users, so each has one of its own.
Login MakeLogin(FirebirdTransaction& transaction) {
  Login login{"CALLER_" + TZRCrypt::FIPSCompliantGenRandom(8),
              TZRCrypt::FIPSCompliantGenRandom(16)};
  std::ranges::transform(login.name, login.name.begin(),
                         [](unsigned char c) { return std::toupper(c); });
  const DbValue name = login.name;
  const DbValue password = EncryptStoredText(login.password);
  const DbValue* const values[] = {&name, &password};
  FirebirdStatement(transaction, "INSERT INTO CALLERLOGIN (USERNAME, USERPASSWORD) VALUES (?, ?)")
      .Execute(transaction, values);
  return login;
}

// What a routine reads and changes is checked against its caller's grants.
constexpr const char* kGrantSql = R"(
  EXECUTE BLOCK AS
    DECLARE CHANGE VARCHAR(200);
  BEGIN
    FOR SELECT IIF(EXISTS(SELECT 1 FROM RDB$RELATIONS
                           WHERE RDB$RELATION_NAME = 'LISTS_' || R.RDB$RELATION_NAME),
                   'REVOKE SELECT ON "' || TRIM(RDB$RELATION_NAME) || '" FROM',
                   'GRANT SELECT ON "' || TRIM(RDB$RELATION_NAME) || '" TO')
          FROM RDB$RELATIONS R WHERE RDB$SYSTEM_FLAG = 0
        UNION ALL
        SELECT 'GRANT EXECUTE ON PROCEDURE "' || TRIM(RDB$PROCEDURE_NAME) || '" TO'
          FROM RDB$PROCEDURES WHERE RDB$SYSTEM_FLAG = 0
        UNION ALL
        SELECT 'GRANT EXECUTE ON FUNCTION "' || TRIM(RDB$FUNCTION_NAME) || '" TO'
          FROM RDB$FUNCTIONS WHERE RDB$SYSTEM_FLAG = 0
        INTO CHANGE
    DO EXECUTE STATEMENT CHANGE || ' USER {0}';
  END)";

// A routine that reads a table with secrets, but none of these, does so for callers, too. The views
// have all columns of their tables but the secret ones.
constexpr const char* kGrantRoutinesSql = R"(
  EXECUTE BLOCK AS
    DECLARE CHANGE VARCHAR(200);
  BEGIN
    FOR WITH ROUTINES AS (
          SELECT 'PROCEDURE' AS KIND, RDB$PROCEDURE_NAME AS NAME, RDB$PROCEDURE_SOURCE AS SOURCE
            FROM RDB$PROCEDURES
          UNION ALL
          SELECT 'FUNCTION', RDB$FUNCTION_NAME, RDB$FUNCTION_SOURCE FROM RDB$FUNCTIONS),
        READING AS (
          SELECT R.KIND, TRIM(R.NAME) AS NAME, TRIM(D.RDB$DEPENDED_ON_NAME) AS TABLENAME,
                 IIF(D.RDB$FIELD_NAME IS NULL OR F.RDB$BASE_FIELD IS NOT NULL, 0, 1) AS IS_SECRET
            FROM ROUTINES R
            JOIN RDB$DEPENDENCIES D ON D.RDB$DEPENDENT_NAME = R.NAME
            JOIN RDB$RELATIONS V ON V.RDB$RELATION_NAME = 'LISTS_' || D.RDB$DEPENDED_ON_NAME
            LEFT JOIN RDB$RELATION_FIELDS F ON F.RDB$RELATION_NAME = V.RDB$RELATION_NAME
                                           AND F.RDB$FIELD_NAME = D.RDB$FIELD_NAME
           WHERE R.SOURCE NOT CONTAINING 'EXECUTE STATEMENT')
        SELECT 'GRANT SELECT ON "' || TABLENAME || '" TO ' || TRIM(KIND) || ' "' || NAME || '"'
          FROM READING GROUP BY KIND, NAME, TABLENAME HAVING MAX(IS_SECRET) = 0
          INTO CHANGE
    DO EXECUTE STATEMENT CHANGE;
  END)";

// The engine in this process lets every user name in. A server has to know the user.
FirebirdLogin AdmittedLogin(const FirebirdLogin& station) {
  FirebirdAttachment attachment(station);
  FirebirdTransaction transaction(attachment);
  const std::optional<Login> login = ReadLogin(transaction);
  if (!login) throw EZRADODBException("The database has no user for callers");
  FirebirdLogin callers = station;
  callers.user = login->name;
  callers.password = login->password;
  try {
    FirebirdAttachment probe(callers);
  } catch (const FirebirdError& error) {
    if (!error.Has(kUnknownLogin)) throw;
    transaction.Execute(
        fmt::format("CREATE OR ALTER USER {} PASSWORD '{}'", login->name, login->password));
    transaction.Commit();
  }
  return callers;
}

// Whatever may be a name, in capitals.
std::set<std::string> NamesIn(std::string_view sql) {
  constexpr std::size_t kLongestName = 31;
  std::set<std::string> names;
  std::string name;
  for (const char c : std::string(sql) + ' ') {
    if (std::isalnum(static_cast<unsigned char>(c)) || c == '_' || c == '$') {
      name += UpperCase(c);
      continue;
    }
    if (!name.empty() && name.size() <= kLongestName) names.insert(name);
    name.clear();
  }
  return names;
}

struct Callers {
  Mutex mutex;
  DbPoolOptions options GUARDED_BY(mutex);
  std::shared_ptr<DbPool> pool GUARDED_BY(mutex);
};

Callers& TheCallers() {
  static Callers& callers = *new Callers;  // never destroyed, like the other pools
  return callers;
}

// The places of callers' queries. A caller who waits for one holds a connection of the station
// meanwhile. Quick queries soon let the next ones in; behind slow ones only few may wait for long.
class Places {
 public:
  // False when no place became free.
  bool Take(int user_id) {
    constexpr int kMostWaiting = 16;
    constexpr int kMostWaitingOfOne = 8;
    MutexLock lock(mutex_);
    Use& own = users_[user_id];
    if (all_.waiting == kMostWaiting || own.waiting == kMostWaitingOfOne) return false;
    const bool is_crowded =
        all_.waiting >= kMostCallersQueries || own.waiting >= kMostCallersQueriesOfOne;
    const std::chrono::milliseconds patience(is_crowded ? 1000 : 5000);
    ++all_.waiting;
    ++own.waiting;
    const bool is_free = changed_.wait_for(lock, patience, [&]() REQUIRES(mutex_) {
      return all_.running < kMostCallersQueries && own.running < kMostCallersQueriesOfOne;
    });
    --all_.waiting;
    --own.waiting;
    all_.running += is_free;
    own.running += is_free;
    return is_free;
  }

  void GiveBack(int user_id) {
    {
      const MutexLock lock(mutex_);
      --all_.running;
      --users_[user_id].running;
    }
    changed_.notify_all();
  }

 private:
  struct Use {
    int running = 0;
    int waiting = 0;
  };
  Mutex mutex_;
  std::condition_variable_any changed_;
  Use all_ GUARDED_BY(mutex_);
  std::map<int, Use> users_ GUARDED_BY(mutex_);
};

Places& ThePlaces() {
  static Places& places = *new Places;  // never destroyed: calls may outlive the station
  return places;
}

// The first two words, in capitals. A comment before them counts as one.
std::string Beginning(std::string_view sql) {
  std::istringstream words{std::string(sql)};
  std::string first, second;
  words >> first >> second;
  return ZRUpperCase(first + ' ' + second);
}

bool IsSingleChange(std::string_view sql) {
  const std::string beginning = Beginning(sql);
  return beginning == "EXECUTE PROCEDURE" || beginning.starts_with("INSERT ") ||
         beginning.starts_with("UPDATE ") || beginning.starts_with("DELETE ");
}

constexpr const char* kRoutinesSql = R"(
  SELECT TRIM(RDB$PROCEDURE_NAME) FROM RDB$PROCEDURES
  UNION ALL SELECT TRIM(RDB$FUNCTION_NAME) FROM RDB$FUNCTIONS)";

// Of one routine. To read them all would take longer than most changes.
constexpr const char* kRoutineSql = R"(
  SELECT P.RDB$PROCEDURE_SOURCE CONTAINING 'EXECUTE STATEMENT', TRIM(D.RDB$DEPENDED_ON_NAME),
         TRIM(D.RDB$FIELD_NAME)
    FROM RDB$PROCEDURES P
    LEFT JOIN RDB$DEPENDENCIES D ON D.RDB$DEPENDENT_NAME = P.RDB$PROCEDURE_NAME
   WHERE P.RDB$PROCEDURE_NAME = :NAME
  UNION ALL
  SELECT FALSE, TRIM(D.RDB$DEPENDED_ON_NAME), TRIM(D.RDB$FIELD_NAME)
    FROM RDB$FUNCTIONS F
    JOIN RDB$DEPENDENCIES D ON D.RDB$DEPENDENT_NAME = F.RDB$FUNCTION_NAME
   WHERE F.RDB$FUNCTION_NAME = :NAME)";

// Routines read and change whatever the station may. One that puts its statements together would
// run what the caller gives it, and one that reads a secret could hand it out.
bool IsRisky(DbConnection& connection, const std::string& routine) {
  DbStatement row(connection, kRoutineSql);
  row.Open({{"NAME", routine}});
  while (row.Fetch()) {
    if (row[0].AsBoolean() || IsSecret(row[1].AsString(), row[2].AsString())) return true;
  }
  return false;
}

// What a caller's change names and mustn't, wherever in the text that stands.
std::string ForbiddenName(DbConnection& connection, std::string_view sql) {
  std::set<std::string> secret_tables;
  for (const auto& [table, view] : ViewsWithoutSecrets()) secret_tables.insert({table, view});
  const std::set<std::string> names = NamesIn(sql);
  for (const std::string& name : names) {
    const bool is_of_system =
        name.starts_with("RDB$") || name.starts_with("MON$") || name.starts_with("SEC$");
    if ((is_of_system && name != "RDB$DATABASE") || secret_tables.contains(name)) return name;
  }
  DbStatement routines(connection, kRoutinesSql);
  routines.Open();
  while (routines.Fetch()) {
    const std::string name = routines[0].AsString();
    if (names.contains(name) && IsRisky(connection, name)) return name;
  }
  return {};
}

}  // namespace

void AdmitCallers(FirebirdAttachment& attachment) {
  FirebirdTransaction transaction(attachment);
  const std::optional<Login> known = ReadLogin(transaction);
  const Login login = known ? *known : MakeLogin(transaction);
  transaction.Execute(fmt::format(kGrantSql, login.name));
  transaction.Execute(kGrantRoutinesSql);
  transaction.Commit();
}

std::string OtherTable(DbClient& db, std::string_view sql, std::string_view others) {
  const std::set<std::string> known = NamesIn(others);
  BoundSql search;
  for (const std::string& name : NamesIn(sql)) {
    if (known.contains(name)) continue;
    search.text += search.text.empty() ? "?" : ", ?";
    search.values.emplace_back(name);
  }
  if (search.text.empty()) return {};
  search.text =
      "SELECT FIRST 1 TRIM(NAME) FROM (SELECT RDB$RELATION_NAME AS NAME FROM RDB$RELATIONS"
      " UNION ALL SELECT RDB$PROCEDURE_NAME FROM RDB$PROCEDURES) WHERE NAME IN (" +
      search.text + ")";
  DbStatement query(&db);
  query.Open(search);
  return query.Fetch() ? query[0].AsString() : std::string();
}

std::string WithoutSecrets(std::string_view sql) {
  static const std::map<std::string, std::string> views = ViewsWithoutSecrets();
  return RenameTables(sql, views);
}

void UseCallersDBPool(const DbPoolOptions& options) {
  const MutexLock lock(TheCallers().mutex);
  TheCallers().options = options;
}

static std::shared_ptr<DbPool> GetCallersDBPool() {
  Callers& callers = TheCallers();
  const MutexLock lock(callers.mutex);
  if (!callers.pool) {
    DbPoolOptions options = callers.options;
    options.login = AdmittedLogin(options.login);
    const auto pool = std::make_shared<CallersDBPool>();
    pool->Init(options);
    pool->StartConnectionCloseThread();
    callers.pool = pool;
  }
  return callers.pool;
}

CallersConnection::CallersConnection(int user_id) : user_id_(user_id) {
  if (!ThePlaces().Take(user_id)) {
    throw EZRADODBException("Too many queries of callers are under way");
  }
  try {
    connection_ = BorrowConnection(*GetCallersDBPool());
  } catch (...) {
    ThePlaces().GiveBack(user_id);
    throw;
  }
}

CallersConnection::~CallersConnection() {
  connection_.reset();
  ThePlaces().GiveBack(user_id_);
}

void CheckCallersChange(DbConnection& connection, std::string_view sql) {
  if (!IsSingleChange(sql)) {
    throw std::invalid_argument("Only INSERT, UPDATE, DELETE and EXECUTE PROCEDURE are run");
  }
  const std::string forbidden = ForbiddenName(connection, sql);
  if (!forbidden.empty()) throw std::invalid_argument("A change must not name " + forbidden);
}

void ReleaseCallersDBPool() {
  std::shared_ptr<DbPool> last;  // destroyed without the lock
  const MutexLock lock(TheCallers().mutex);
  last = std::move(TheCallers().pool);
}

}  // namespace station
