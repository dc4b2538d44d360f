#include "database/schema_update.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <optional>
#include <set>
#include <stdexcept>

#include "database/callers.h"
#include "database/connection/retry.h"
#include "database/station_schema.h"
#include "platform/firebird_refusal.h"

namespace station {

namespace {

using Kind = SchemaStatement::Kind;
using Schema = std::vector<SchemaStatement>;

void Execute(FirebirdTransaction& transaction, const std::string& sql) {
  try {
    transaction.Execute(sql);
  } catch (const FirebirdError& error) {
    throw std::runtime_error(fmt::format("Schema: {}\n{}", OwnWords(error), sql.substr(0, 400)));
  }
}

// Whether old rows allow a new key shows only here.
void Commit(FirebirdTransaction& transaction) {
  try {
    transaction.Commit();
  } catch (const FirebirdError& error) {
    throw std::runtime_error("Schema: " + OwnWords(error));
  }
}

// The first column of all rows.
std::vector<std::string> Names(FirebirdTransaction& transaction, std::string_view sql) {
  std::vector<std::string> names;
  FirebirdStatement query(transaction, sql);
  query.Open(transaction);
  while (query.Fetch()) names.push_back(query[0].AsString());
  return names;
}

// What a database holds already.
class Catalog {
 public:
  explicit Catalog(FirebirdTransaction& transaction) {
    const struct {
      Kind kind;
      const char* names;
    } kinds[] = {
        {Kind::Exception, "SELECT TRIM(RDB$EXCEPTION_NAME) FROM RDB$EXCEPTIONS"},
        {Kind::Sequence, "SELECT TRIM(RDB$GENERATOR_NAME) FROM RDB$GENERATORS"},
        {Kind::Table,
         "SELECT TRIM(RDB$RELATION_NAME) FROM RDB$RELATIONS"
         " WHERE RDB$VIEW_BLR IS NULL AND RDB$SYSTEM_FLAG = 0"},
        {Kind::Constraint, "SELECT TRIM(RDB$CONSTRAINT_NAME) FROM RDB$RELATION_CONSTRAINTS"},
        {Kind::Index, "SELECT TRIM(RDB$INDEX_NAME) FROM RDB$INDICES"}};
    for (const auto& [kind, names] : kinds) {
      for (const std::string& name : Names(transaction, names)) names_.emplace(kind, name);
    }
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

  // Characters of a text column, 0 for others; nothing when it isn't there.
  std::optional<int> Column(const std::string& table, const std::string& column) const {
    const auto found = columns_.find({table, column});
    return found == columns_.end() ? std::nullopt : std::optional(found->second);
  }

 private:
  std::set<std::pair<Kind, std::string>> names_;
  std::map<std::pair<std::string, std::string>, int> columns_;
};

void DropAll(FirebirdTransaction& transaction, std::string_view names) {
  for (const std::string& name : Names(transaction, names)) Execute(transaction, "DROP " + name);
}

// Triggers, views and routines are made anew as a whole: their parameters can't change while others
// refer to them. Those that the schema no longer has go, too.
void DropCode(FirebirdTransaction& transaction) {
  DropAll(transaction, R"(
    SELECT 'TRIGGER "' || TRIM(RDB$TRIGGER_NAME) || '"' FROM RDB$TRIGGERS
     WHERE RDB$SYSTEM_FLAG = 0 UNION ALL
    SELECT 'VIEW "' || TRIM(RDB$RELATION_NAME) || '"' FROM RDB$RELATIONS
     WHERE RDB$VIEW_BLR IS NOT NULL AND RDB$SYSTEM_FLAG = 0 UNION ALL
    SELECT 'PROCEDURE "' || TRIM(RDB$PROCEDURE_NAME) || '"' FROM RDB$PROCEDURES
     WHERE RDB$SYSTEM_FLAG = 0 UNION ALL
    SELECT 'FUNCTION "' || TRIM(RDB$FUNCTION_NAME) || '"' FROM RDB$FUNCTIONS
     WHERE RDB$SYSTEM_FLAG = 0)");
}

// These refer to every column of their tables, which then can't change.
void DropViewsWithoutSecrets(FirebirdTransaction& transaction) {
  DropAll(transaction,
          "SELECT 'VIEW ' || RDB$RELATION_NAME FROM RDB$RELATIONS"
          " WHERE RDB$VIEW_BLR IS NOT NULL AND RDB$RELATION_NAME STARTING WITH 'LISTS_'");
}

// Indexes that the schema has no longer, or not in this form, go. Nothing is lost with them.
void DropOldIndexes(const Schema& schema, FirebirdTransaction& transaction) {
  const auto without_blanks = [](std::string text) {
    std::erase_if(text, [](char c) { return c == ' ' || c == '\n' || c == '"'; });
    return text;
  };
  std::set<std::string> wanted;
  for (const SchemaStatement& statement : schema) {
    if (statement.kind == Kind::Index) wanted.insert(without_blanks(statement.text));
  }
  FirebirdStatement indexes(transaction, R"(
    SELECT TRIM(I.RDB$INDEX_NAME),
           'CREATE ' || IIF(I.RDB$UNIQUE_FLAG = 1, 'UNIQUE ', '')
           || IIF(I.RDB$INDEX_TYPE = 1, 'DESCENDING ', '')
           || 'INDEX ' || TRIM(I.RDB$INDEX_NAME) || ' ON ' || TRIM(I.RDB$RELATION_NAME)
           || COALESCE('COMPUTED BY ' || I.RDB$EXPRESSION_SOURCE,
                       '(' || (SELECT LIST(TRIM(RDB$FIELD_NAME))
                                 FROM (SELECT RDB$FIELD_NAME FROM RDB$INDEX_SEGMENTS
                                        WHERE RDB$INDEX_NAME = I.RDB$INDEX_NAME
                                        ORDER BY RDB$FIELD_POSITION)) || ')')
      FROM RDB$INDICES I
     WHERE I.RDB$SYSTEM_FLAG = 0
       AND NOT EXISTS(SELECT 1 FROM RDB$RELATION_CONSTRAINTS C
                       WHERE C.RDB$INDEX_NAME = I.RDB$INDEX_NAME))");
  std::vector<std::string> old;
  indexes.Open(transaction);
  while (indexes.Fetch()) {
    if (!wanted.contains(without_blanks(indexes[1].AsString()))) {
      old.push_back(indexes[0].AsString());
    }
  }
  for (const std::string& name : old) Execute(transaction, "DROP INDEX \"" + name + "\"");
}

// Tables that are missing, and columns that older ones lack. Returns those as "TABLE.COLUMN".
std::set<std::string> AddTables(const Schema& schema, FirebirdTransaction& transaction) {
  const Catalog catalog(transaction);
  std::set<std::string> added;
  for (const SchemaStatement& table : schema) {
    if (table.kind != Kind::Table) continue;
    if (!catalog.Has(Kind::Table, table.name)) {
      Execute(transaction, table.text);
      continue;
    }
    for (const TableEntry& entry : TableEntries(table.text)) {
      if (entry.is_constraint || catalog.Column(table.name, entry.name)) continue;
      Execute(transaction, "ALTER TABLE " + table.name + " ADD " + entry.text);
      added.insert(table.name + "." + entry.name);
    }
  }
  return added;
}

// A row that a table has from the start, known by its first value.
struct FirstRow {
  explicit FirstRow(const SchemaStatement& insert)
      : table(insert.name),
        columns(TableEntries(insert.text)),
        values(TableEntries(std::string_view(insert.text).substr(insert.text.find(" VALUES (")))) {}

  std::string Name() const { return table + " " + values[0].text; }

  std::string table;
  std::vector<TableEntry> columns;
  std::vector<TableEntry> values;
};

// Rows that a table has from the start get the new columns' values, too: a right that comes with a
// new version belongs to the same roles in every station.
void FillNewColumns(const Schema& schema, const std::set<std::string>& added,
                    FirebirdTransaction& transaction) {
  for (const SchemaStatement& statement : schema) {
    if (statement.kind != Kind::Rows) continue;
    const FirstRow row(statement);
    for (std::size_t i = 1; i < row.columns.size(); ++i) {
      if (!added.contains(row.table + "." + row.columns[i].name)) continue;
      Execute(transaction,
              fmt::format("UPDATE {} SET {} = {} WHERE {} = {}", row.table, row.columns[i].text,
                          row.values[i].text, row.columns[0].text, row.values[0].text));
    }
  }
}

// What a database has had once and doesn't get again: changes and first rows, by their names.
using Steps = std::set<std::string>;

void Note(const std::string& step, FirebirdTransaction& transaction) {
  const DbValue name = step;
  const DbValue* const values[] = {&name};
  FirebirdStatement(transaction, "INSERT INTO SCHEMASTEPS (STEP) VALUES (?)")
      .Execute(transaction, values);
}

// Each is committed with its name, so that none is done twice. They correct nothing that other
// stations would have to hear of: it would count there as later than what users correct meanwhile.
// Rows keep their time, or images that were made before the update would no longer count.
void RunChanges(const Steps& done, bool is_new, FirebirdAttachment& attachment) {
  {
    FirebirdTransaction transaction(attachment);
    Execute(transaction,
            "EXECUTE BLOCK AS BEGIN RDB$SET_CONTEXT('USER_SESSION', 'ISCOMPLETION', 'Y');"
            " RDB$SET_CONTEXT('USER_SESSION', 'TIMEOFCHANGE', '1900-01-01'); END");
  }
  int number = 0;
  for (const std::string& change : SchemaChanges()) {
    const std::string name = fmt::format("CHANGE {}", ++number);
    if (done.contains(name)) continue;
    FirebirdTransaction transaction(attachment);
    if (!is_new) Execute(transaction, change);
    Note(name, transaction);
    Commit(transaction);
  }
}

int DeclaredCharacters(const std::string& column) {
  const std::size_t at = column.find("CHAR(");
  return at == std::string::npos ? 0 : std::stoi(column.substr(at + 5));
}

void ExtendTable(const SchemaStatement& table, const Catalog& catalog,
                 FirebirdTransaction& transaction) {
  const std::string alter = "ALTER TABLE " + table.name + " ";
  for (const TableEntry& entry : TableEntries(table.text)) {
    if (entry.is_constraint) {
      if (!catalog.Has(Kind::Constraint, entry.name)) {
        Execute(transaction, alter + "ADD " + entry.text);
      }
    } else if (const int wanted = DeclaredCharacters(entry.text);
               wanted > catalog.Column(table.name, entry.name)) {
      Execute(transaction, fmt::format("{}ALTER COLUMN {} TYPE VARCHAR({})", alter,
                                       entry.text.substr(0, entry.text.find(' ')), wanted));
    }
  }
}

void ChangeStructure(const Schema& schema, FirebirdTransaction& transaction) {
  const Catalog catalog(transaction);
  for (const SchemaStatement& statement : schema) {
    if (statement.kind == Kind::Table) {
      ExtendTable(statement, catalog, transaction);
    } else if (statement.kind < Kind::Routine && !catalog.Has(statement.kind, statement.name)) {
      Execute(transaction, statement.text);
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

// Whether there was such a row already, under a key that nobody else may have.
bool Insert(const SchemaStatement& row, FirebirdTransaction& transaction) {
  try {
    transaction.Execute(row.text);
    return true;
  } catch (const FirebirdError& error) {
    if (IsKeyTaken(error)) return false;
    throw std::runtime_error(fmt::format("Schema: {}\n{}", OwnWords(error), row.text));
  }
}

// Whether the practice has entered such a row itself. Few lists refuse a second one.
bool IsThere(const SchemaStatement& insert, FirebirdTransaction& transaction) {
  const FirstRow row(insert);
  return !Names(transaction, fmt::format("SELECT FIRST 1 1 FROM {} WHERE {} = {}", row.table,
                                         row.columns[0].text, row.values[0].text))
              .empty();
}

// Whether the table has ever got first rows.
bool HasNotes(const std::string& table, const Steps& done) {
  const auto first = done.lower_bound(table + " ");
  return first != done.end() && first->starts_with(table + " ");
}

void AddFirstRows(const Schema& schema, const Steps& done, FirebirdTransaction& transaction) {
  std::map<std::string, bool> complete;
  for (const SchemaStatement& statement : schema) {
    if (statement.kind != Kind::Rows) continue;
    const auto [table, is_first] = complete.try_emplace(statement.name);
    // A table that isn't empty before it gets its first rows has those of the practice.
    if (is_first && !HasNotes(statement.name, done)) {
      table->second = !Names(transaction, "SELECT FIRST 1 1 FROM " + statement.name).empty();
    }
    const std::string name = FirstRow(statement).Name();
    if (done.contains(name)) continue;
    if (!table->second && (done.empty() || !IsThere(statement, transaction))) {
      Insert(statement, transaction);
    }
    Note(name, transaction);
  }
}

// How often the schema has been renewed, for clients that ask which one the station has.
constexpr const char* kCountReleaseSql = R"(
  UPDATE OR INSERT INTO TESSRELEASE (TARGET, VERNUM, LASTUPDATED)
  VALUES ('MAJOR4', COALESCE((SELECT VERNUM FROM TESSRELEASE WHERE TARGET = 'MAJOR4'), 0) + 1,
          LOCALTIMESTAMP)
  MATCHING (TARGET))";

}  // namespace

// Changes of old rows may need new tables and columns, and new constraints and code the changed
// rows. The version comes last, so that an update that was cut off is taken up again.
void ApplySchema(FirebirdAttachment& attachment) {
  const Schema schema = StationSchema();
  const auto commit = [&](auto work) {
    FirebirdTransaction transaction(attachment);
    work(transaction);
    Commit(transaction);
  };
  bool is_new = false;
  std::set<std::string> new_columns;
  Steps done;
  commit([&](FirebirdTransaction& transaction) {
    is_new = Names(transaction, "SELECT 1 FROM RDB$RELATIONS WHERE RDB$SYSTEM_FLAG = 0").empty();
    DropViewsWithoutSecrets(transaction);
    DropOldIndexes(schema, transaction);
    new_columns = AddTables(schema, transaction);
  });
  commit([&](FirebirdTransaction& transaction) {
    FillNewColumns(schema, new_columns, transaction);
    const std::vector<std::string> steps = Names(transaction, "SELECT STEP FROM SCHEMASTEPS");
    done.insert(steps.begin(), steps.end());
  });
  RunChanges(done, is_new, attachment);
  // Until that is committed, the engine takes routines that the changes have run for the new ones.
  commit(DropCode);
  commit([&](FirebirdTransaction& transaction) { ChangeStructure(schema, transaction); });
  AdmitCallers(attachment);
  commit([&](FirebirdTransaction& transaction) {
    AddFirstRows(schema, done, transaction);
    Execute(transaction, kCountReleaseSql);
    Execute(transaction, "COMMENT ON DATABASE IS '" + SchemaVersion() + "'");
  });
}

bool HasCurrentSchema(FirebirdAttachment& attachment) {
  FirebirdTransaction transaction(attachment, {.read_only = true});
  return Names(transaction, "SELECT RDB$DESCRIPTION FROM RDB$DATABASE").at(0) == SchemaVersion();
}

}  // namespace station
