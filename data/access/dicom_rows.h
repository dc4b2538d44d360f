#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "data/access/db_row.h"
#include "data/dicomtypes/person_name.h"

namespace station {

// The tables that hold DICOM objects and what they belong to.
namespace tables {
extern const DbTable kPatient;
extern const DbTable kVisit;
extern const DbTable kAllergy;
extern const DbTable kStudy;
extern const DbTable kStudyPlayer;
extern const DbTable kSeries;
extern const DbTable kObject;
extern const DbTable kFrame;
// What only some kinds of objects have, found by their SOPINSTANCEUID.
extern const DbTable kReport;
extern const DbTable kPresentationState;
extern const DbTable kPDFDocument;
extern const DbTable kReferencedObject;  // several an object
extern const DbTable kKeyObject;         // several an object
extern const DbTable kDocumentType;
}  // namespace tables

std::optional<DbRow> FindPatient(DbConnection& connection, std::string_view patient_id,
                                 std::string_view issuer);
std::optional<DbRow> FindPatient(DbConnection& connection, int internal_patient_id);
// By its UID, or one that it had earlier.
std::optional<DbRow> FindStudy(DbConnection& connection, std::string_view study_instance_uid);
// Where there is none, the one that the patient has under the accession number.
std::optional<DbRow> FindStudy(DbConnection& connection, std::string_view study_instance_uid,
                               std::string_view patient_id, std::string_view issuer,
                               std::string_view accession_number);
std::optional<DbRow> FindStudy(DbConnection& connection, int internal_study_id);
// What stands in place of the numbers that the study came without, here or at the station that had
// it first.
std::string MadeNumber(const DbRow& study);
std::optional<DbRow> FindSeries(DbConnection& connection, std::string_view series_instance_uid);
// Rows of one object in any table that has its SOPINSTANCEUID; the second in the order of the key.
std::optional<DbRow> FindObjectRow(DbConnection& connection, const DbTable& table,
                                   std::string_view sop_instance_uid);
std::vector<DbRow> ListObjectRows(DbConnection& connection, const DbTable& table,
                                  std::string_view sop_instance_uid);
// Makes these the object's only rows in the table.
void ReplaceObjectRows(DbConnection& connection, const DbTable& table,
                       std::string_view sop_instance_uid, std::vector<DbRow> rows);

// Whether the exam was made. Letters and reports may be kept with it before.
bool HasImages(DbConnection& connection, const DbRow& study);
// Whether somebody has ordered or entered the exam, rather than an import made it.
bool WasEntered(DbConnection& connection, const DbRow& study);

// The department of a study, as the station's list calls it, or else as it came.
std::string GetDepartmentName(DbConnection& connection, const DbRow& study);

// The people of a study by PLAYERTYPE, a TStudyPlayerType. All from 5 on are consulting physicians.
std::vector<DbRow> ListStudyPlayers(DbConnection& connection, int internal_study_id);
TZRDicomName PlayerName(const DbRow& player);
// Whether it is the name that the person came with, or the one that the user bears today.
bool IsPlayerNamed(DbConnection& connection, const DbRow& player, const TZRDicomName& name);

// Statuses of studies by their names: 0 and the empty text for what there isn't.
int GetStatusValue(DbConnection& connection, std::string_view name);
std::string GetStatusName(DbConnection& connection, int status_order);

// The folder below which a patient's files lie on every volume; empty for an unknown patient.
std::string GetPatientPath(DbConnection& connection, std::string_view patient_id,
                           std::string_view issuer);
// Sends an object to where the station's routing rules want its study, but not back to its sender.
void AddRoutingObjectQueue(DbConnection& connection, std::string_view sop_instance_uid,
                           std::string_view study_instance_uid, std::string_view sender = {});
// Makes a document one of the patient, not only of its study.
void AddPatientLevelDocumentMapping(DbConnection& connection, std::string_view sop_instance_uid);
// Remember that two documents are the same one, and which one a document has replaced. Neither
// needs to be stored here.
void AddIdenticalDocument(DbConnection& connection, std::string_view sop_instance_uid,
                          std::string_view identical_uid);
void AddPredecessorDocument(DbConnection& connection, std::string_view sop_instance_uid,
                            std::string_view predecessor_uid);

}  // namespace station
