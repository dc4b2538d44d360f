#pragma once

#include <string_view>

#include "data/access/sql.h"
#include "database/connection/db_statement.h"

namespace station {

// Searches for what a user has typed. A text with "%" is a pattern; any other text matches whole
// values or their beginning. An empty text, or one of wildcards only, adds no condition.
enum class Match { Whole, Beginning };
Sql SearchText(const Sql& column, std::string_view text, Match match = Match::Beginning);

// The same for values that most sources store in capitals, such as patient IDs: searches for the
// text as typed and in capitals.
Sql SearchCapitals(const Sql& column, std::string_view text, Match match = Match::Beginning);

// Searches for patients by the number of a registration that was merged into theirs: it still
// stands on cards and letters. Adds no condition where nobody had it. Whoever names an issuer means
// the number there; the search for patients of that issuer is the caller's.
Sql HadNumber(DbClient& db, const Sql& patient_column, std::string_view number,
              std::string_view issuer = {});

enum class Accents { Count, Ignored };

// The same for people's names, of which only the letters count, in either case: "ONEILL" is
// "O'Neill". The database knows them sorted without accents, so that it has to be asked in that way
// too where they count.
Sql SearchName(const Sql& column, std::string_view text, Accents accents,
               Match match = Match::Beginning);

// What lists show behind a person's family name and a comma: "Jane Mary Jr. Dr.". The table has the
// other names as MIDDLENAME, NAMESUFFIX and NAMEPREFIX.
Sql NamesBehindComma(SqlName table, SqlName given_name);

// Searches for given names, or for several names as lists show them behind the family name.
Sql SearchGivenNames(SqlName table, SqlName given_name, std::string_view text, Accents accents,
                     Match match = Match::Beginning);

}  // namespace station
