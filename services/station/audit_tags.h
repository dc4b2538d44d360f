#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "data/access/sql.h"
#include "database/connection/db_statement.h"

namespace station {

// The rows of the audit are sealed: a tag in AUTHTAG is computed from what they say, with a key
// that the database doesn't hold. Somebody who changes a row there can't make its tag.

// What of a table's rows is sealed, in this order.
struct AuditTable {
  SqlName name;
  int access_level;  // by which UPDATEACCESSAUTHQUEUE knows the table
  std::vector<std::string_view> columns;
};
extern const AuditTable kStudyAccess;
extern const AuditTable kPatientAccess;
extern const AuditTable kActivityAudit;

// The tag of a text: 32 hexadecimal digits.
std::string ComposeAuthenticationHash(const std::string& seed);

// The tag of the current row, which needs all columns of its table.
std::string ComposeAuthTag(const AuditTable& table, const DbStatement& row);

// Stored tags may stand in single quotes.
bool AuthTagMatches(std::string_view composed, std::string_view stored);

// Whether the current row is as it was written. One that still waits for its tag counts as such;
// the query says so in the column CALCULATINGAUTHTAG.
bool IsIntact(const AuditTable& table, const DbStatement& row);

// Gives up to so many new rows their tags. Returns whether none is left.
bool SealAuditRows(int max_rows);

}  // namespace station
