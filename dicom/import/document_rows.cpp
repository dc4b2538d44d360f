#include "dicom/import/document_rows.h"

#include <algorithm>

#include "dicom/import/rows/import_module.h"
#include "foundation/log.h"
#include "foundation/text.h"

namespace station {
namespace {

constexpr struct {
  int type;
  std::string_view name;
} kOwnReports[] = {{kDiagnosticReport, "DIAGNOSTIC REPORT"}, {90000, "DIAGNOSTIC PRELIMINARY"}};

// `name` is in capitals, but users may write theirs as they like.
std::optional<int> FindDocumentType(DbConnection& connection, const std::string& name) {
  for (const auto& own : kOwnReports) {
    if (name == own.name) return own.type;
  }
  const auto found = DbRow::Find(connection, tables::kDocumentType,
                                 "UPPER(DOCTYPENAME) = :NAME ORDER BY DOCTYPEID", {{"NAME", name}});
  return found ? std::optional(found->AsInteger("DOCTYPEID")) : std::nullopt;
}

// Types that come with a document for the first time are added to the station's list.
int DocumentTypeID(DbConnection& connection, const std::string& name, bool is_patient_level) {
  DbRow type(connection, tables::kDocumentType);
  type.AssignFieldValue("DOCTYPENAME", name);
  const std::string stored_name = type.AsString("DOCTYPENAME");
  std::optional<int> found = FindDocumentType(connection, stored_name);
  if (!found) {
    // Another transaction that is just adding the same type has to end first.
    DbStatement(connection, "UPDATE DOCUMENTTYPE SET DOCTYPEID = DOCTYPEID WHERE DOCTYPEID = 1")
        .Execute();
    found = FindDocumentType(connection, stored_name);
  }
  if (found) return *found;
  type.Set("PATIENTLEVEL", is_patient_level ? "Y" : "N");
  type.Post();
  LogMsgFmt("Add Document Type ID=[%d], Name=[%s], PatientDocument=[%s]",
            type.AsInteger("DOCTYPEID"), stored_name, type.AsString("PATIENTLEVEL"));
  return type.AsInteger("DOCTYPEID");
}

bool IsOtherText(const DbRow& row, std::string_view column, const std::string& text) {
  return !row.IsNull(column) && row.AsString(column) != row.Fit(column, text);
}

}  // namespace

std::string NameInDocuments(int type, const std::string& listed_name) {
  const auto* const own =
      std::ranges::find(kOwnReports, type, [](const auto& o) { return o.type; });
  return own == std::end(kOwnReports) ? listed_name : std::string(own->name);
}

int FiledAs(DbConnection& connection, int type) {
  const auto listed =
      DbRow::Find(connection, tables::kDocumentType, "DOCTYPEID = :ID", {{"ID", type}});
  if (!listed) return type;
  const std::string name = ZRUpperCase(NameInDocuments(type, listed->AsString("DOCTYPENAME")));
  return FindDocumentType(connection, name).value_or(type);
}

bool BecomesReport(DbConnection& connection, const TZRDicomPDF& pdf) {
  const std::string name = ZRUpperCase(pdf.GetDocumentType());
  const int type =
      name.empty() ? kDiagnosticReport : FindDocumentType(connection, name).value_or(0);
  return std::ranges::any_of(kOwnReports, [&](const auto& own) { return own.type == type; });
}

DbRow FindOrMakeRow(DbConnection& connection, const DbTable& table, const std::string& uid) {
  if (auto row = FindObjectRow(connection, table, uid)) return std::move(*row);
  DbRow row(connection, table);
  row.Set("SOPINSTANCEUID", uid);
  return row;
}

DbRow FindDocumentRow(DbConnection& connection, const DbTable& table, const std::string& uid) {
  if (auto row = FindObjectRow(connection, table, uid)) return std::move(*row);
  throw EDicomDB("Cannot find document with SOP UID " + uid);
}

DbRow ReferencedObjectRow(DbConnection& connection, const std::string& uid,
                          const std::string& referenced_class, const std::string& referenced_uid,
                          int frame) {
  DbRow row(connection, tables::kReferencedObject);
  row.Set("SOPINSTANCEUID", uid);
  row.AssignFieldValue("REFSOPCLASSUID", referenced_class);
  row.Set("REFSOPINSTANCEUID", referenced_uid);
  row.Set("REFFRAMENUMBER", frame);
  return row;
}

void AssignDocument(DbConnection& connection, DbRow& row, const IZRDicomDocument& document,
                    int no_type) {
  const bool is_patient_level = document.GetIsPatientLevelDocument();
  const std::string type = ZRUpperCase(document.GetDocumentType());
  if (!row.IsStored()) row.Set("DISTRIBUTED", "N");
  row.AssignFieldValue("TITLE", document.GetTitle());
  row.AssignFieldValue("ISPATIENTLEVELDOCUMENT", is_patient_level ? "Y" : "N");
  row.AssignFieldValue("DOCTYPEID",
                       type.empty() ? no_type : DocumentTypeID(connection, type, is_patient_level));
  if (is_patient_level) {
    AddPatientLevelDocumentMapping(connection, row.AsString("SOPINSTANCEUID"));
  }
}

void UpdateDocument(DbConnection& connection, const DbRow& row, IZRDicomDocument& document,
                    int no_type) {
  if (IsOtherText(row, "TITLE", document.GetTitle())) document.SetTitle(row.AsString("TITLE"));
  const int type_id = row.AsInteger("DOCTYPEID");
  if (type_id == no_type && document.GetDocumentType().empty()) return;
  const auto type =
      DbRow::Find(connection, tables::kDocumentType, "DOCTYPEID = :ID", {{"ID", type_id}});
  if (type) document.SetDocumentType(NameInDocuments(type_id, type->AsString("DOCTYPENAME")));
}

void TakeText(const DbRow& row, std::string_view column, Text& attribute) {
  if (IsOtherText(row, column, attribute())) attribute = row.AsString(column);
}

}  // namespace station
