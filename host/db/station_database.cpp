#include "host/db/station_database.h"

#include <algorithm>
#include <filesystem>
#include <map>
#include <set>
#include <stdexcept>

#include "foundation/crypt.h"
#include "foundation/log.h"
#include "host/db/schema.h"
#include "platform/embedded_text.h"

namespace station {

std::span<const EmbeddedText> SchemaFiles();  // generated from database/

namespace {

using Kind = SchemaStatement::Kind;

// A line of keys.txt: "GEN_ALERTID  ALERTS.ALERTID".
void AddKeys(std::string_view lines, std::vector<SchemaStatement>& schema) {
  while (!lines.empty()) {
    const std::size_t end = std::min(lines.find('\n'), lines.size());
    const std::string line(lines.substr(0, end));
    lines.remove_prefix(std::min(end + 1, lines.size()));
    if (line.empty() || line.starts_with('#')) continue;

    const std::string procedure = line.substr(0, line.find(' '));
    const std::string sequence = "G" + procedure.substr(procedure.find('_'));
    schema.push_back({Kind::Sequence, sequence, "", "CREATE SEQUENCE " + sequence});
    schema.push_back({Kind::Routine, procedure, "",
                      "CREATE PROCEDURE " + procedure +
                          " RETURNS (RESULT INTEGER) AS"
                          " BEGIN RESULT = NEXT VALUE FOR " +
                          sequence + "; SUSPEND; END"});
    const std::size_t dot = line.find('.');
    if (dot == std::string::npos) continue;
    const std::size_t start = line.rfind(' ') + 1;
    const std::string table = line.substr(start, dot - start);
    const std::string column = "NEW." + line.substr(dot + 1);
    const std::string trigger = "KEY_" + sequence.substr(2);
    schema.push_back({Kind::Trigger, trigger, table,
                      "CREATE TRIGGER " + trigger + " FOR " + table +
                          " BEFORE INSERT AS BEGIN"
                          " IF (" +
                          column + " IS NULL) THEN " + column + " = NEXT VALUE FOR " + sequence +
                          "; END"});
  }
}

// All statements in the order in which an empty database takes them.
std::vector<SchemaStatement> StationSchema() {
  std::vector<SchemaStatement> schema;
  for (const EmbeddedText& file : SchemaFiles()) {
    if (file.name.ends_with(".txt")) {
      AddKeys(file.text, schema);
    } else {
      std::ranges::move(ParseSchema(file.text), std::back_inserter(schema));
    }
  }
  std::ranges::stable_sort(schema, {}, &SchemaStatement::kind);
  return schema;
}

std::string SchemaVersion() {
  std::string all;
  for (const EmbeddedText& file : SchemaFiles()) all.append(file.text);
  return "station schema " + TZRCrypt::GetHashStringFromString(all, "SHA256");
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

class SchemaChange {
 public:
  explicit SchemaChange(FirebirdTransaction& transaction)
      : transaction_(transaction), schema_(StationSchema()), catalog_(transaction) {}

  void Apply() {
    FindEmptyTables();
    DropOldCode();
    // Routines refer to each other in any order, so all of them exist before one gets its body.
    for (const SchemaStatement& statement : schema_) {
      if (statement.kind == Kind::Routine) routines_.push_back(&statement);
    }
    for (const SchemaStatement& statement : schema_) {
      if (statement.kind == Kind::Routine) {
        if (&statement == routines_.front()) MakeRoutines();
      } else {
        Apply(statement);
      }
    }
    Execute("COMMENT ON DATABASE IS '" + SchemaVersion() + "'");
  }

 private:
  void Execute(const std::string& sql) {
    try {
      transaction_.Execute(sql);
    } catch (const FirebirdError& error) {
      throw std::runtime_error("Schema: " + std::string(error.what()) + "\n" + sql.substr(0, 400));
    }
  }

  // Rows come into empty tables only: what the station's administrator removed stays removed.
  void FindEmptyTables() {
    for (const SchemaStatement& statement : schema_) {
      if (statement.kind != Kind::Rows || filled_.contains(statement.name)) continue;
      if (!catalog_.Has(Kind::Table, statement.name)) continue;
      FirebirdStatement any(transaction_, "SELECT FIRST 1 1 FROM " + statement.name);
      any.Open(transaction_);
      if (any.Fetch()) filled_.insert(statement.name);
    }
  }

  // Triggers and routines are made anew as a whole: their parameters can't change while others
  // refer to them.
  void DropOldCode() {
    for (const Kind kind : {Kind::Trigger, Kind::View, Kind::Routine}) {
      for (const SchemaStatement& statement : schema_) {
        if (statement.kind != kind || !catalog_.Has(statement)) continue;
        const bool is_function = statement.text.find(" FUNCTION ") < statement.text.find('\n');
        const char* what = kind == Kind::Trigger ? "TRIGGER "
                           : kind == Kind::View  ? "VIEW "
                           : is_function         ? "FUNCTION "
                                                 : "PROCEDURE ";
        Execute("DROP " + std::string(what) + statement.name);
      }
    }
  }

  void MakeRoutines() {
    for (const SchemaStatement* routine : routines_) Execute(WithoutBody(*routine));
    for (const SchemaStatement* routine : routines_) {
      const std::size_t create = routine->text.find("CREATE ");
      const bool alters = routine->text.starts_with("CREATE OR ALTER ");
      Execute(alters ? routine->text
                     : std::string(routine->text).replace(create, 7, "CREATE OR ALTER "));
    }
  }

  void Apply(const SchemaStatement& statement) {
    switch (statement.kind) {
      case Kind::Table:
        if (catalog_.Has(statement)) {
          ExtendTable(statement);
        } else {
          Execute(statement.text);
        }
        break;
      case Kind::Rows:
        if (!filled_.contains(statement.name)) Execute(statement.text);
        break;
      case Kind::Trigger:
      case Kind::View:
        Execute(statement.text);
        break;
      default:
        if (!catalog_.Has(statement)) Execute(statement.text);
    }
  }

  void ExtendTable(const SchemaStatement& table) {
    const std::string alter = "ALTER TABLE " + table.name + " ";
    for (const TableEntry& entry : TableEntries(table.text)) {
      if (entry.is_constraint) {
        if (!catalog_.Has(Kind::Constraint, entry.name)) Execute(alter + "ADD " + entry.text);
        continue;
      }
      const std::optional<int> characters = catalog_.Column(table.name, entry.name);
      if (!characters) {
        Execute(alter + "ADD " + entry.text);
      } else if (const int wanted = DeclaredCharacters(entry.text); wanted > *characters) {
        Execute(alter + "ALTER COLUMN " + entry.name + " TYPE VARCHAR(" + std::to_string(wanted) +
                ")");
      }
    }
  }

  FirebirdTransaction& transaction_;
  const std::vector<SchemaStatement> schema_;
  const Catalog catalog_;
  std::set<std::string> filled_;
  std::vector<const SchemaStatement*> routines_;
};

}  // namespace

void CreateStationDatabase(const FirebirdLogin& login, const FirstAdministrator& administrator) {
  if (administrator.name.empty() || administrator.password.empty()) {
    throw std::invalid_argument("A new station needs an administrator with a password");
  }
  const std::unique_ptr<FirebirdAttachment> attachment = FirebirdAttachment::Create(login);
  FirebirdTransaction transaction(*attachment);
  SchemaChange(transaction).Apply();
  transaction.Commit();
}

bool UpdateStationDatabase(const FirebirdLogin& login) {
  FirebirdAttachment attachment(login);
  FirebirdTransaction transaction(attachment);
  {
    FirebirdStatement version(transaction, "SELECT RDB$DESCRIPTION FROM RDB$DATABASE");
    version.Open(transaction);
    if (version.Fetch() && version[0].AsString() == SchemaVersion()) return false;
  }
  SchemaChange(transaction).Apply();
  transaction.Commit();
  return true;
}

}  // namespace station
