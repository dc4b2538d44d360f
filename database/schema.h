#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace station {

// One statement of the files in database/, with what it makes.
struct SchemaStatement {
  enum class Kind {
    // In the order in which an empty database takes them.
    Exception,
    Sequence,
    Table,
    Constraint,
    Index,
    Routine,  // a procedure or a function
    View,
    Trigger,
    Rows,  // what a table holds from the start
  };
  Kind kind;
  std::string what;  // the kind in SQL: "PROCEDURE", "FUNCTION" …
  std::string name;  // of what is made; of the table for rows
  std::string text;
};

// The statements of a file in the form that the database's own tools read, with SET TERM around
// routines and blocks.
std::vector<std::string> SplitStatements(std::string_view text);

// The same for a file that describes a part of the schema. Throws std::runtime_error on a statement
// of another kind than those above.
std::vector<SchemaStatement> ParseSchema(std::string_view text);

// What stands between the first brackets of a CREATE TABLE or an INSERT: columns and constraints,
// each with its name, or values.
struct TableEntry {
  std::string name;
  std::string text;
  bool is_constraint = false;
};
std::vector<TableEntry> TableEntries(std::string_view text);

// The statement that makes a routine with the same inputs and outputs but nothing in it, so that
// others can already refer to it.
std::string WithoutBody(const SchemaStatement& routine);

}  // namespace station
