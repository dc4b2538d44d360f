#pragma once

#include <optional>
#include <string>

#include "services/base/rows.h"

namespace station {

// The key of a film by its size, such as "14INX17IN", which is all that some forms know of it.
inline std::optional<int> FindFilmSize(DbClient& db, const std::string& size) {
  return Value<int>(db, {"SELECT FILMSIZEID FROM DICOMFILMSIZE WHERE FILMSIZE = ?", size});
}

}  // namespace station
