#include "host/db/station_database.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>
#include <map>
#include <set>
#include <sstream>
#include <stdexcept>

#include "foundation/crypt.h"
#include "host/db/schema.h"
#include "host/password_form.h"
#include "platform/embedded_text.h"

namespace station {

std::span<const EmbeddedText> SchemaFiles();  // generated from database/

namespace {

using Kind = SchemaStatement::Kind;

// The lines that say something, split at blanks.
std::vector<std::vector<std::string>> ReadLines(std::string_view text) {
  std::vector<std::vector<std::string>> lines;
  std::istringstream file{std::string(text)};
  for (std::string line; std::getline(file, line);) {
    std::istringstream words(line);
    std::vector<std::string> found{std::istream_iterator<std::string>(words), {}};
    if (!found.empty() && !found[0].starts_with('#')) lines.push_back(std::move(found));
  }
  return lines;
}

// keys.txt: "GEN_ALERTID  ALERTS.ALERTID".
void AddKeys(std::string_view text, std::vector<SchemaStatement>& schema) {
  for (const std::vector<std::string>& line : ReadLines(text)) {
    const std::string& procedure = line[0];
    const std::string name = procedure.substr(procedure.find('_') + 1);
    const std::string sequence = "G_" + name;
    schema.push_back({Kind::Sequence, "SEQUENCE", sequence,
                      fmt::format("CREATE SEQUENCE {} START WITH {}", sequence,
                                  line.size() > 2 ? line[2] : "0")});
    schema.push_back({Kind::Routine, "PROCEDURE", procedure,
                      fmt::format("CREATE OR ALTER PROCEDURE {} RETURNS (RESULT INTEGER) AS"
                                  " BEGIN RESULT = NEXT VALUE FOR {}; SUSPEND; END",
                                  procedure, sequence)});
    if (line.size() == 1) continue;
    const std::string table = line[1].substr(0, line[1].find('.'));
    const std::string column = line[1].substr(table.size() + 1);
    schema.push_back({Kind::Trigger, "TRIGGER", "KEY_" + name,
                      fmt::format("CREATE TRIGGER KEY_{0} FOR {1} BEFORE INSERT AS BEGIN"
                                  " IF (NEW.{2} IS NULL) THEN NEW.{2} = NEXT VALUE FOR {3}; END",
                                  name, table, column, sequence)});
  }
}

// owners.txt: "MAILBOXUSER.MAILBOXID  MAILBOX.MAILBOXID".
void AddOwners(std::string_view text, std::vector<SchemaStatement>& schema) {
  const auto split = [](const std::string& column) {
    const std::size_t dot = column.find('.');
    return std::pair(column.substr(0, dot), column.substr(dot + 1));
  };
  constexpr std::size_t kLongestName = 31;
  for (const std::vector<std::string>& line : ReadLines(text)) {
    const auto [table, column] = split(line.at(0));
    const auto [owner, key] = split(line.at(1));
    const std::string name = ("OWNER_" + table).substr(0, kLongestName);
    schema.push_back({Kind::Constraint, "CONSTRAINT", name,
                      fmt::format("ALTER TABLE {} ADD CONSTRAINT {} FOREIGN KEY ({}) REFERENCES {}"
                                  " ({}) ON DELETE CASCADE",
                                  table, name, column, owner, key)});
  }
}

// uses.txt: "USER_EXISTS(USERID)  USERLIST.USERID".
void AddUses(std::string_view text, std::vector<SchemaStatement>& schema) {
  for (const std::vector<std::string>& line : ReadLines(text)) {
    const std::size_t open = line[0].find('(');
    const std::string procedure = line[0].substr(0, open);
    const std::string key = line[0].substr(open + 1, line[0].size() - open - 2);
    std::string uses;
    for (std::size_t i = 1; i < line.size(); ++i) {
      const std::string table = line[i].substr(0, line[i].find('.'));
      uses += fmt::format("{}EXISTS(SELECT 1 FROM {} WHERE {} = :{})", i > 1 ? " OR " : "", table,
                          line[i], key);
    }
    schema.push_back(
        {Kind::Routine, "PROCEDURE", procedure,
         fmt::format("CREATE OR ALTER PROCEDURE {} ({} INTEGER) RETURNS (EXIST CHAR(1))"
                     " AS BEGIN EXIST = IIF({}, 'Y', 'N'); SUSPEND; END",
                     procedure, key, uses)});
  }
}

// rows.txt: a table with its columns, then indented lines with the values of a row each.
void AddRows(std::string_view text, std::vector<SchemaStatement>& schema) {
  std::string table;
  std::istringstream file{std::string(text)};
  for (std::string line; std::getline(file, line);) {
    if (line.empty() || line.starts_with('#')) continue;
    if (!line.starts_with(' ')) {
      table = line;
      continue;
    }
    schema.push_back({Kind::Rows, "TABLE", table.substr(0, table.find(' ')),
                      fmt::format("INSERT INTO {} VALUES ({})", table, line)});
  }
}

// roles.txt: "ADMINISTRATOR: ISADMIN CAN*", over any number of lines.
void AddRoles(std::string_view text, std::vector<SchemaStatement>& schema) {
  const auto rights = std::ranges::find(schema, "ROLELIST", &SchemaStatement::name);
  const std::vector<TableEntry> columns = TableEntries(rights->text);
  std::map<std::string, std::string> flags;
  for (const std::vector<std::string>& line : ReadLines(text)) {
    std::string role;
    for (const std::string& word : line) {
      if (!role.ends_with(':')) {
        role += (role.empty() ? "" : " ") + word;
      } else if (!word.ends_with('*')) {
        flags[role] += ", " + word;
      } else {
        for (const TableEntry& column : columns) {
          if (column.name.starts_with(word.substr(0, word.size() - 1))) {
            flags[role] += ", " + column.name;
          }
        }
      }
    }
  }
  for (const auto& [role, list] : flags) {
    std::string values;
    for (std::ptrdiff_t i = std::ranges::count(list, ','); i > 0; --i) values += ", 'Y'";
    schema.push_back({Kind::Rows, "TABLE", "ROLELIST",
                      fmt::format("INSERT INTO ROLELIST (ROLENAME{}) VALUES ('{}'{})", list,
                                  role.substr(0, role.size() - 1), values)});
  }
}

// "$EACH(WORKLISTDISPLAY, W.# = N.#)" stands for such a piece for each column of the table.
void SpellOutColumns(std::vector<SchemaStatement>& schema) {
  constexpr std::string_view kEach = "$EACH(";
  for (SchemaStatement& statement : schema) {
    for (std::size_t at; (at = statement.text.find(kEach)) != std::string::npos;) {
      const std::size_t comma = statement.text.find(", ", at);
      const std::size_t end = statement.text.find(')', comma);
      const std::string table = statement.text.substr(at + kEach.size(), comma - at - kEach.size());
      const std::string piece = statement.text.substr(comma + 2, end - comma - 2);
      const auto found = std::ranges::find(schema, table, &SchemaStatement::name);
      std::string pieces;
      for (const TableEntry& column : TableEntries(found->text)) {
        if (column.is_constraint) continue;
        pieces += pieces.empty() ? "" : ", ";
        for (const char c : piece) c == '#' ? pieces += column.name : pieces += c;
      }
      statement.text.replace(at, end + 1 - at, pieces);
    }
  }
}

// All statements in the order in which an empty database takes them.
std::vector<SchemaStatement> StationSchema() {
  std::vector<SchemaStatement> schema;
  for (const EmbeddedText& file : SchemaFiles()) {
    if (file.name.ends_with(".sql")) {
      std::ranges::move(ParseSchema(file.text), std::back_inserter(schema));
    }
  }
  for (const EmbeddedText& file : SchemaFiles()) {
    if (file.name == "keys.txt") AddKeys(file.text, schema);
    if (file.name == "owners.txt") AddOwners(file.text, schema);
    if (file.name == "uses.txt") AddUses(file.text, schema);
    if (file.name == "rows.txt") AddRows(file.text, schema);
    if (file.name == "roles.txt") AddRoles(file.text, schema);
  }
  SpellOutColumns(schema);
  std::ranges::stable_sort(schema, {}, &SchemaStatement::kind);
  return schema;
}

// What a database holds already.
class Catalog {
 public:
  explicit Catalog(FirebirdTransaction& transaction) {
    Read(transaction, Kind::Exception, "SELECT RDB$EXCEPTION_NAME FROM RDB$EXCEPTIONS");
    Read(transaction, Kind::Sequence, "SELECT RDB$GENERATOR_NAME FROM RDB$GENERATORS");
    Read(transaction, Kind::Constraint, "SELECT RDB$CONSTRAINT_NAME FROM RDB$RELATION_CONSTRAINTS");
    Read(transaction, Kind::Index, "SELECT RDB$INDEX_NAME FROM RDB$INDICES");
    Read(transaction, Kind::Table,
         "SELECT RDB$RELATION_NAME FROM RDB$RELATIONS"
         " WHERE RDB$VIEW_BLR IS NULL AND RDB$SYSTEM_FLAG = 0");
    Read(transaction, Kind::View,
         "SELECT RDB$RELATION_NAME FROM RDB$RELATIONS"
         " WHERE RDB$VIEW_BLR IS NOT NULL AND RDB$SYSTEM_FLAG = 0");
    Read(transaction, Kind::Routine,
         "SELECT RDB$PROCEDURE_NAME FROM RDB$PROCEDURES UNION ALL"
         " SELECT RDB$FUNCTION_NAME FROM RDB$FUNCTIONS");
    Read(transaction, Kind::Trigger,
         "SELECT RDB$TRIGGER_NAME FROM RDB$TRIGGERS WHERE RDB$SYSTEM_FLAG = 0");
    FirebirdStatement columns(transaction,
                              "SELECT TRIM(R.RDB$RELATION_NAME), TRIM(R.RDB$FIELD_NAME),"
                              " F.RDB$CHARACTER_LENGTH FROM RDB$RELATION_FIELDS R"
                              " JOIN RDB$FIELDS F ON F.RDB$FIELD_NAME = R.RDB$FIELD_SOURCE"
                              " WHERE R.RDB$SYSTEM_FLAG = 0");
    columns.Open(transaction);
    while (columns.Fetch()) {
      columns_[{columns[0].AsString(), columns[1].AsString()}] = columns[2].AsInteger();
    }
  }

  bool Has(Kind kind, const std::string& name) const { return names_.contains({kind, name}); }
  bool Has(const SchemaStatement& statement) const { return Has(statement.kind, statement.name); }

  // Characters of a text column, 0 for others; nothing when it isn't there.
  std::optional<int> Column(const std::string& table, const std::string& column) const {
    const auto found = columns_.find({table, column});
    return found == columns_.end() ? std::nullopt : std::optional(found->second);
  }

 private:
  void Read(FirebirdTransaction& transaction, Kind kind, std::string_view sql) {
    FirebirdStatement names(transaction, sql);
    names.Open(transaction);
    while (names.Fetch()) names_.emplace(kind, names[0].AsString());
  }

  std::set<std::pair<Kind, std::string>> names_;
  std::map<std::pair<std::string, std::string>, int> columns_;
};

int DeclaredCharacters(const std::string& column) {
  const std::size_t at = column.find("CHAR(");
  return at == std::string::npos ? 0 : std::stoi(column.substr(at + 5));
}

void Execute(FirebirdTransaction& transaction, const std::string& sql) {
  try {
    transaction.Execute(sql);
  } catch (const FirebirdError& error) {
    throw std::runtime_error(fmt::format("Schema: {}\n{}", error.what(), sql.substr(0, 400)));
  }
}

// Triggers and routines are made anew as a whole: their parameters can't change while others refer
// to them.
void DropOldCode(const std::vector<SchemaStatement>& schema, const Catalog& catalog,
                 FirebirdTransaction& transaction) {
  for (const Kind kind : {Kind::Trigger, Kind::View, Kind::Routine}) {
    for (const SchemaStatement& statement : schema) {
      if (statement.kind != kind || !catalog.Has(statement)) continue;
      Execute(transaction, fmt::format("DROP {} {}", statement.what, statement.name));
    }
  }
}

void ExtendTable(const SchemaStatement& table, const Catalog& catalog,
                 FirebirdTransaction& transaction) {
  const std::string alter = "ALTER TABLE " + table.name + " ";
  for (const TableEntry& entry : TableEntries(table.text)) {
    if (entry.is_constraint) {
      if (!catalog.Has(Kind::Constraint, entry.name)) {
        Execute(transaction, alter + "ADD " + entry.text);
      }
      continue;
    }
    const std::optional<int> characters = catalog.Column(table.name, entry.name);
    if (!characters) {
      Execute(transaction, alter + "ADD " + entry.text);
    } else if (const int wanted = DeclaredCharacters(entry.text); wanted > *characters) {
      Execute(transaction, fmt::format("{}ALTER COLUMN {} TYPE VARCHAR({})", alter,
                                       entry.text.substr(0, entry.text.find(' ')), wanted));
    }
  }
}

void ChangeStructure(const std::vector<SchemaStatement>& schema, FirebirdTransaction& transaction) {
  const Catalog catalog(transaction);
  DropOldCode(schema, catalog, transaction);
  for (const SchemaStatement& statement : schema) {
    if (statement.kind < Kind::Routine && !catalog.Has(statement)) {
      Execute(transaction, statement.text);
    } else if (statement.kind == Kind::Table) {
      ExtendTable(statement, catalog, transaction);
    }
  }
  // Routines refer to each other in any order, so all of them exist before one gets its body.
  for (const SchemaStatement& statement : schema) {
    if (statement.kind == Kind::Routine) Execute(transaction, WithoutBody(statement));
  }
  for (const SchemaStatement& statement : schema) {
    if (statement.kind >= Kind::Routine && statement.kind != Kind::Rows) {
      Execute(transaction, statement.text);
    }
  }
}

// Rows come into empty tables only: what the station's administrator removed stays removed.
void FillEmptyTables(const std::vector<SchemaStatement>& schema, FirebirdTransaction& transaction) {
  std::map<std::string, bool> empty;
  for (const SchemaStatement& rows : schema) {
    if (rows.kind != Kind::Rows) continue;
    const auto [table, is_new] = empty.try_emplace(rows.name);
    if (is_new) {
      FirebirdStatement any(transaction, "SELECT FIRST 1 1 FROM " + rows.name);
      any.Open(transaction);
      table->second = !any.Fetch();
    }
    if (table->second) Execute(transaction, rows.text);
  }
}

void AddAdministrator(FirebirdTransaction& transaction, const FirstAdministrator& administrator) {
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
}

// The version is written last, so that a change that was cut off is taken up again.
void ApplySchema(FirebirdAttachment& attachment, const FirstAdministrator* administrator) {
  const std::vector<SchemaStatement> schema = StationSchema();
  FirebirdTransaction structure(attachment);
  ChangeStructure(schema, structure);
  structure.Commit();
  FirebirdTransaction rows(attachment);
  FillEmptyTables(schema, rows);
  if (administrator) AddAdministrator(rows, *administrator);
  Execute(rows, "COMMENT ON DATABASE IS '" + SchemaVersion() + "'");
  rows.Commit();
}

}  // namespace

std::string SchemaVersion() {
  std::string all;
  for (const EmbeddedText& file : SchemaFiles()) all.append(file.text);
  return "station schema " + TZRCrypt::GetHashStringFromString(all, "SHA256");
}

void CreateStationDatabase(const FirebirdLogin& login, const FirstAdministrator& administrator) {
  if (administrator.name.empty() || administrator.password.empty()) {
    throw std::invalid_argument("A new station needs an administrator with a password");
  }
  std::unique_ptr<FirebirdAttachment> attachment = FirebirdAttachment::Create(login);
  try {
    ApplySchema(*attachment, &administrator);
  } catch (...) {
    FirebirdAttachment::Drop(std::move(attachment));
    throw;
  }
  attachment.reset();
  FirebirdAttachment::SetDurable(login, true);
}

bool UpdateStationDatabase(const FirebirdLogin& login) {
  FirebirdAttachment attachment(login);
  {
    FirebirdTransaction transaction(attachment, {.read_only = true});
    FirebirdStatement version(transaction, "SELECT RDB$DESCRIPTION FROM RDB$DATABASE");
    version.Open(transaction);
    if (version.Fetch() && version[0].AsString() == SchemaVersion()) return false;
  }
  ApplySchema(attachment, nullptr);
  return true;
}

}  // namespace station
