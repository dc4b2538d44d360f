#include "dicom/import/emptied_columns.h"

#include "foundation/text.h"

namespace station {

std::vector<std::string> FindEmptiedColumns(DbConnection& connection, int row, const DbValue& key) {
  DbStatement emptied(connection,
                      "SELECT COLUMNNAME FROM EMPTIEDCOLUMNS"
                      " WHERE CORRECTEDROW = :CORRECTEDROW AND ROWKEY = :ROWKEY");
  emptied.Open({{"CORRECTEDROW", row}, {"ROWKEY", key}});
  std::vector<std::string> columns;
  while (emptied.Fetch()) columns.push_back(emptied[0].AsString());
  return columns;
}

void RemoveSocialSecurityNumber(TZRPatientAttribute& patient) {
  constexpr DcmTagKey kOtherIDs{0x0010, 0x1000};
  if (ExtractDigits(patient.OtherPatientIDs()).empty()) return;
  if (SplitValues(patient.GetTagStr(kOtherIDs), /*skip_empty=*/true).size() > 1) {
    patient.OtherPatientIDs = "-";
  } else {
    patient.RemoveTag(kOtherIDs);
  }
}

}  // namespace station
