#include "database/callers.h"

#include <fmt/format.h>

#include <algorithm>
#include <cctype>
#include <optional>
#include <set>

#include "database/connection/prepared_statement.h"
#include "database/station_schema.h"
#include "foundation/crypt.h"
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

// The engine in this process takes everybody's word for who he is. A server has to know him.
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

}  // namespace

void AdmitCallers(FirebirdAttachment& attachment) {
  FirebirdTransaction transaction(attachment);
  const std::optional<Login> known = ReadLogin(transaction);
  const Login login = known ? *known : MakeLogin(transaction);
  transaction.Execute(fmt::format(kGrantSql, login.name));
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

std::shared_ptr<DbPool> GetCallersDBPool() {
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

void ReleaseCallersDBPool() {
  std::shared_ptr<DbPool> last;  // destroyed without the lock
  const MutexLock lock(TheCallers().mutex);
  last = std::move(TheCallers().pool);
}

}  // namespace station
