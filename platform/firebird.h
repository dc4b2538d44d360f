#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/db_value.h"
#include "platform/exceptions.h"

namespace station {

// What the database refused and why: the message for people, the status codes for programs.
class FirebirdError : public EStationError {
 public:
  FirebirdError(const std::string& message, std::vector<int> codes, std::string sql_state,
                std::size_t taken_key = 0)
      : EStationError(message),
        codes_(std::move(codes)),
        sql_state_(std::move(sql_state)),
        taken_key_(taken_key) {}

  // The first status code, which names the kind of failure (335544665: a key exists already).
  int Code() const { return codes_.empty() ? 0 : codes_.front(); }
  bool Has(int code) const;
  // Another transaction was in the way: the same change may succeed a moment later.
  bool IsConflict() const;
  // The server, the database or the connection has gone away.
  bool ConnectionLost() const;
  const std::string& SqlState() const { return sql_state_; }
  // Tells a key that another row has from others, which the message doesn't. 0: it is none.
  std::size_t TakenKey() const { return taken_key_; }

 private:
  std::vector<int> codes_;
  std::string sql_state_;
  std::size_t taken_key_;
};

// Status codes that the station decides by.
namespace firebird_status {
inline constexpr int kConversion = 335544334;
inline constexpr int kDeadlock = 335544336;
inline constexpr int kLockConflict = 335544345;
inline constexpr int kDuplicateIndexValue = 335544349;
inline constexpr int kReadOnlyTransaction = 335544361;
inline constexpr int kForeignKey = 335544466;
inline constexpr int kLockTimeout = 335544510;
inline constexpr int kException = 335544517;
inline constexpr int kUniqueKey = 335544665;
inline constexpr int kWriteFailed = 335544737;  // as on a full disk
inline constexpr int kCancelled = 335544794;
inline constexpr int kTextTooLong = 335544914;
}  // namespace firebird_status

// Which database, and who opens it. A path opens the file in this process, which then has it for
// itself; "host:path" asks the Firebird server on that host.
struct FirebirdLogin {
  std::string database;
  std::string user = "SYSDBA";
  std::string password{};
  std::chrono::seconds connect_timeout{0};  // of a server; 0: the client library's own
  bool collect_garbage = true;
};

class FirebirdTransaction;
class FirebirdStatement;

// An open connection to a database. One thread at a time uses it and what belongs to it; only
// Cancel may come from another one. It outlives its transactions and statements.
class FirebirdAttachment {
 public:
  explicit FirebirdAttachment(const FirebirdLogin& login);
  ~FirebirdAttachment();
  FirebirdAttachment(const FirebirdAttachment&) = delete;
  FirebirdAttachment& operator=(const FirebirdAttachment&) = delete;

  // Makes a new, empty database. The file must not exist. It is not durable yet.
  static std::unique_ptr<FirebirdAttachment> Create(const FirebirdLogin& login);
  // Whether a commit waits until the disk has it. Without, writing is several times faster, and a
  // crash of the machine may damage the database.
  static void SetDurable(const FirebirdLogin& login, bool durable);
  // Deletes the database.
  static void Drop(std::unique_ptr<FirebirdAttachment> attachment);

  // Statements that run longer are cancelled and raise kCancelled. 0: no limit.
  void SetCommandTimeout(std::chrono::seconds limit);
  // Ends the running statement, which raises kCancelled.
  void Cancel();
  // False once the server is gone or the database was shut down.
  bool IsAlive();

  struct Impl;
  Impl& impl() { return *impl_; }

 private:
  explicit FirebirdAttachment(std::unique_ptr<Impl> impl);
  std::unique_ptr<Impl> impl_;
};

struct FirebirdTransactionOptions {
  bool read_only = false;
  // Sees only what was committed before it began, and keeps all of that from being cleared away.
  bool snapshot = false;
  // How long to wait for another transaction that changed the same row: 0 fails at once.
  std::chrono::seconds lock_wait{0};
  // Nobody changes this table meanwhile. Fails when somebody is doing so.
  std::string kept_table{};
};

// A transaction that sees what others committed before each statement. A long text that it has
// found may be cleared away before it is read, once others have replaced it: a snapshot keeps it.
// Undone when it is destroyed without Commit.
class FirebirdTransaction {
 public:
  explicit FirebirdTransaction(FirebirdAttachment& attachment,
                               const FirebirdTransactionOptions& options = {});
  ~FirebirdTransaction();
  FirebirdTransaction(const FirebirdTransaction&) = delete;
  FirebirdTransaction& operator=(const FirebirdTransaction&) = delete;

  void Commit();
  void Rollback();
  // Runs a statement without parameters and results, such as a savepoint or a definition.
  void Execute(std::string_view sql);

  struct Impl;
  const std::shared_ptr<Impl>& impl() { return impl_; }

 private:
  std::shared_ptr<Impl> impl_;
};

enum class DbType { Integer, Float, Boolean, Date, Time, Timestamp, Text, TextBlob, BinaryBlob };

// A column of a result, or a parameter of a statement.
struct DbColumn {
  std::string name;   // the alias where the statement gives one
  std::string table;  // empty for an expression
  DbType type = DbType::Integer;
  int size = 0;       // characters of a text
  std::string field;  // what the table calls it
};

// One field of a statement's current row, read before the next row is fetched. A null reads as 0,
// false or the empty text.
class DbField {
 public:
  DbField(const FirebirdStatement& statement, std::size_t column)
      : statement_(&statement), column_(column) {}

  bool IsNull() const;
  int AsInteger() const { return static_cast<int>(AsInt64()); }
  std::int64_t AsInt64() const;
  double AsFloat() const;
  // Days since 1899-12-30, as TDateTime counts them.
  double AsDateTime() const { return AsFloat(); }
  // True for "Y", for a number other than 0 and for the database's own true.
  bool AsBoolean() const;
  // UTF-8, or the bytes of a binary blob. Texts of fixed length come without their padding.
  std::string AsString() const;
  // The value as it is, ready to be bound to another statement.
  DbValue AsValue() const;
  const DbColumn& Column() const;

 private:
  const FirebirdStatement* statement_;
  std::size_t column_;
};

// The values of a statement's parameters, in order.
using DbValues = std::span<const DbValue* const>;

// A prepared statement with "?" for its parameters. It outlives transactions: prepare once, then
// run it as often as needed.
class FirebirdStatement {
 public:
  FirebirdStatement(FirebirdTransaction& transaction, std::string_view sql);
  ~FirebirdStatement();
  FirebirdStatement(const FirebirdStatement&) = delete;
  FirebirdStatement& operator=(const FirebirdStatement&) = delete;

  const std::vector<DbColumn>& Parameters() const;
  const std::vector<DbColumn>& Columns() const;
  // It returns rows and is run by Open and Fetch; all others are run by Execute.
  bool IsQuery() const;
  // It changes rows by itself. A query or a procedure may do so through the procedures it uses.
  bool IsChange() const;

  void Open(FirebirdTransaction& transaction, DbValues values = {});
  // Moves to the next row, the first one after Open. False after the last row.
  bool Fetch();
  // Lets go of the rows. Without an open query it does nothing.
  void Close();
  bool IsOpen() const;

  // Runs the statement; returns the number of rows it changed. The results of a procedure or of
  // RETURNING are then the current row.
  std::int64_t Execute(FirebirdTransaction& transaction, DbValues values = {});

  DbField operator[](std::size_t column) const { return DbField(*this, column); }

  struct Impl;
  const Impl& impl() const { return *impl_; }

 private:
  std::unique_ptr<Impl> impl_;
};

// The lines that the database's own tool prints about the file's first page: page size,
// transaction counters, attributes.
std::vector<std::string> FirebirdHeaderStatistics(const FirebirdLogin& login);

}  // namespace station
