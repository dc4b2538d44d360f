#pragma once

#include <string_view>

#include "data/access/sql.h"

namespace station {

// How a search takes what a user has typed. A text that holds "%" is a pattern; any other one is
// the whole value or its beginning. Nothing, or nothing but wildcards, gives no condition.
enum class Match { Whole, Beginning };
Sql SearchText(const Sql& column, std::string_view text, Match match = Match::Beginning);

// The same for what most sources store in capitals, such as patient IDs: it is found as it was
// typed and in capitals.
Sql SearchCapitals(const Sql& column, std::string_view text, Match match = Match::Beginning);

enum class Accents { Count, Ignored };

// The same for people's names. The database knows them sorted without accents and case, so that it
// has to be asked in that way too where they count.
Sql SearchName(const Sql& column, std::string_view text, Accents accents,
               Match match = Match::Beginning);

}  // namespace station
