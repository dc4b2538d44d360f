#include "services/base/person.h"

namespace station {

TZRDicomName NameIn(const DbStatement& row, const NameColumns& columns) {
  return {.FamilyName = row[columns.family].AsString(),
          .GivenName = row[columns.given].AsString(),
          .MiddleName = row[columns.middle].AsString(),
          .Prefix = row[columns.prefix].AsString(),
          .Suffix = row[columns.suffix].AsString(),
          .OtherScripts = {}};
}

}  // namespace station
