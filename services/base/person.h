#pragma once

#include "data/dicomtypes/person_name.h"
#include "database/connection/db_statement.h"

namespace station {

// The columns that hold the parts of a person's name.
struct NameColumns {
  const char* family;
  const char* given;
  const char* middle = "MIDDLENAME";
  const char* prefix = "NAMEPREFIX";
  const char* suffix = "NAMESUFFIX";
};
inline constexpr NameColumns kUserName{"LASTNAME", "FIRSTNAME"};  // physicians and others, too
inline constexpr NameColumns kPatientName{"FAMILYNAME", "GIVENNAME"};

TZRDicomName NameIn(const DbStatement& row, const NameColumns& columns);

}  // namespace station
