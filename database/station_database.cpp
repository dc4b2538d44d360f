#include "database/station_database.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <optional>
#include <stdexcept>
#include <string_view>
#include <system_error>

#include "database/password_form.h"
#include "database/schema_update.h"
#include "foundation/crypt.h"
#include "platform/file_handle.h"
#include "platform/firebird_closure.h"

namespace station {

namespace {

namespace fs = std::filesystem;

void AddAdministrator(FirebirdAttachment& attachment, const FirstAdministrator& administrator) {
  FirebirdTransaction transaction(attachment);
  const std::string salt = TZRCrypt::FIPSCompliantGenRandom(16);
  const DbValue name = administrator.name;
  const DbValue password = MakePasswordForm(administrator.password, salt).current;
  const DbValue note = salt;
  const DbValue* const values[] = {&name, &password, &note, &name};
  FirebirdStatement insert(
      transaction,
      "INSERT INTO USERLIST (USERNAME, USERPASSWORD, ACCOUNTNOTE, LASTNAME,"
      " PASSWORDTIMESTAMP, GROUPID, GROUPNAME, ROLEID)"
      " SELECT ?, ?, ?, ?, LOCALTIMESTAMP, G.GROUPID, G.GROUPNAME, R.ROLEID"
      " FROM GROUPLIST G, ROLELIST R"
      " WHERE G.GROUPNAME = 'ADMINISTRATORS' AND R.ROLENAME = 'ADMINISTRATOR'");
  if (insert.Execute(transaction, values) != 1) {
    throw std::logic_error("The schema has no role for the first administrator");
  }
  transaction.Commit();
}

// The file of a database that this process has opened by itself; nothing when a server did.
std::optional<fs::path> OwnFile(FirebirdAttachment& attachment) {
  FirebirdTransaction transaction(attachment, {.read_only = true});
  FirebirdStatement file(transaction,
                         "SELECT MON$DATABASE_NAME FROM MON$DATABASE, MON$ATTACHMENTS"
                         " WHERE MON$ATTACHMENT_ID = CURRENT_CONNECTION"
                         " AND MON$REMOTE_PROTOCOL IS NULL");
  file.Open(transaction);
  if (!file.Fetch()) return std::nullopt;
  return fs::canonical(file[0].AsString());
}

[[noreturn]] void Fail(const std::string& what, const fs::path& path) {
  throw std::system_error(errno, std::generic_category(), what + " " + path.string());
}

// The copy gets the owner of the file. Otherwise, the owner's station couldn't open it.
void CopyWithOwner(const fs::path& file, const fs::path& copy) {
  fs::remove(copy);  // what a killed process left
  if (fs::space(file.parent_path()).available < fs::file_size(file)) {
    errno = ENOSPC;  // copying would tell of an input/output error
    Fail("Cannot copy", file);
  }
  fs::copy_file(file, copy);
  struct stat status;
  if (stat(file.c_str(), &status) != 0 || chown(copy.c_str(), status.st_uid, status.st_gid) != 0) {
    Fail("Cannot keep the owner of", file);
  }
}

void Sync(const fs::path& written) {
  const FileHandle handle(open(written.c_str(), O_RDONLY | O_CLOEXEC));
  if (!handle || fsync(handle.Get()) != 0) Fail("Cannot write", written);
}

// Gives a database its name once it is whole.
void MoveIntoPlace(const fs::path& finished, const fs::path& file) {
  Sync(finished);
  fs::rename(finished, file);
  Sync(fs::absolute(file).parent_path());
}

// The first column of the first row.
std::string Ask(FirebirdAttachment& attachment, std::string_view sql) {
  FirebirdTransaction transaction(attachment, {.read_only = true});
  FirebirdStatement query(transaction, sql);
  query.Open(transaction);
  return query.Fetch() ? query[0].AsString() : "";
}

bool IsClosed(FirebirdAttachment& attachment) {
  return Ask(attachment, "SELECT MON$SHUTDOWN_MODE FROM MON$DATABASE") != "0";
}

// gbak keeps a database closed until all of it is restored. It activates the indexes once all rows
// are there. An update on a server closes one, too, as administrators do, and leaves them alone.
void CheckIsWhole(FirebirdAttachment& attachment) {
  constexpr const char* kWaitingIndexes =
      "SELECT COUNT(*) FROM RDB$DATABASE"
      " WHERE EXISTS(SELECT 1 FROM RDB$INDICES WHERE RDB$INDEX_INACTIVE <> 0)"
      " OR NOT EXISTS(SELECT 1 FROM RDB$INDICES WHERE RDB$SYSTEM_FLAG = 0)";
  if (IsClosed(attachment) && Ask(attachment, kWaitingIndexes) != "0") {
    throw std::runtime_error(
        "This database lacks a part, since restoring it was cut off. Delete it, and restore the"
        " backup again");
  }
}

// Stations that work with half of a schema would write half of what belongs together, so they are
// kept out until all of it is there, however often the update has to be repeated.
bool UpdateOnServer(const FirebirdLogin& login, std::unique_ptr<FirebirdAttachment> attachment) {
  const bool is_current = HasCurrentSchema(*attachment);
  const bool is_closed = IsClosed(*attachment);
  if (is_current && !is_closed) return false;
  const std::string others = Ask(*attachment,
                                 "SELECT LIST(DISTINCT MON$REMOTE_HOST, ', ') FROM MON$ATTACHMENTS"
                                 " WHERE MON$ATTACHMENT_ID <> CURRENT_CONNECTION"
                                 " AND MON$SYSTEM_FLAG = 0");
  if (!others.empty()) {
    throw std::runtime_error("The database is in use. Stop all stations first; they run on " +
                             others);
  }
  attachment.reset();
  if (!is_closed) CloseFirebird(login);
  if (!is_current) ApplySchema(*std::make_unique<FirebirdAttachment>(login));
  ReopenFirebird(login);
  return !is_current;
}

}  // namespace

bool IsOnServer(const FirebirdLogin& login) {
  return login.database.find(':') != std::string::npos;
}

bool StationDatabaseExists(const FirebirdLogin& login) {
  if (!IsOnServer(login)) return fs::exists(login.database);
  try {
    FirebirdAttachment attachment(login);
    return true;
  } catch (const FirebirdError& error) {
    // A server tells in words alone why it can't open a file.
    constexpr int kCannotOpenFile = 335544344;
    const bool is_refused =
        std::string_view(error.what()).find("Permission denied") != std::string_view::npos;
    if (error.Code() != kCannotOpenFile || is_refused) throw;
    return false;  // if it is there after all, making it fails
  }
}

void CreateStationDatabase(const FirebirdLogin& login, const FirstAdministrator& administrator) {
  if (administrator.name.empty() || administrator.password.empty()) {
    throw std::invalid_argument("A new station needs an administrator with a password");
  }
  const bool on_server = IsOnServer(login);
  FirebirdLogin unfinished = login;
  if (!on_server) {
    if (fs::exists(login.database)) throw std::runtime_error(login.database + " exists already");
    unfinished.database += ".new";
    fs::remove(unfinished.database);  // what a killed process left
  }
  std::unique_ptr<FirebirdAttachment> attachment = FirebirdAttachment::Create(unfinished);
  try {
    ApplySchema(*attachment);
    AddAdministrator(*attachment, administrator);
  } catch (...) {
    FirebirdAttachment::Drop(std::move(attachment));
    throw;
  }
  attachment.reset();
  FirebirdAttachment::SetDurable(unfinished, true);
  if (!on_server) MoveIntoPlace(unfinished.database, login.database);
}

bool UpdateStationDatabase(const FirebirdLogin& login) {
  // Open until the new file is in place, so that no station writes into the old one; and without
  // cleaning up, which would change the file while it is copied.
  FirebirdLogin present = login;
  present.collect_garbage = false;
  auto attachment = std::make_unique<FirebirdAttachment>(present);
  const std::optional<fs::path> file = OwnFile(*attachment);
  CheckIsWhole(*attachment);
  if (!file) return UpdateOnServer(login, std::move(attachment));
  if (IsClosed(*attachment)) {
    attachment.reset();
    ReopenFirebird(login);
    attachment = std::make_unique<FirebirdAttachment>(present);
  }
  if (HasCurrentSchema(*attachment)) return false;
  const fs::path copy = file->string() + ".update";
  try {
    CopyWithOwner(*file, copy);
    FirebirdLogin updated = login;
    updated.database = copy;
    ApplySchema(*std::make_unique<FirebirdAttachment>(updated));
    MoveIntoPlace(copy, *file);
  } catch (...) {
    std::error_code ignored;  // the failure to report is the first one
    fs::remove(copy, ignored);
    throw;
  }
  return true;
}

}  // namespace station
