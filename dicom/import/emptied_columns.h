#pragma once

#include <string>
#include <vector>

#include "data/access/sql.h"
#include "database/connection/db_statement.h"
#include "dicom/modules/patient.h"

namespace station {

// What users may empty in the database, which keeps that in EMPTIEDCOLUMNS, and where objects have
// it.
struct EmptiedColumn {
  SqlName name;
  DcmTagKey tag;
};

inline constexpr EmptiedColumn kEmptiedOfPatient[] = {
    {"ADDRESS", {0x0010, 0x1040}},       {"CITY", {0x0010, 0x1040}},
    {"STATE", {0x0010, 0x1040}},         {"ZIPCODE", {0x0010, 0x1040}},
    {"COUNTRY", {0x0010, 0x2150}},       {"HOMEPHONE", {0x0010, 0x2154}},
    {"BUSINESSPHONE", {0x0010, 0x2154}}, {"EMAIL", {0x0010, 0x2155}},
    {"LANGUAGE", {0x0010, 0x0101}},      {"ETHNICITY", {0x0010, 0x2160}},
    {"SMOKINGSTATUS", {0x0010, 0x21A0}}, {"SSN", {0x0010, 0x1000}},
    {"ACCOUNTNUMBER", {0x0010, 0x0050}}, {"NOTES", {0x0010, 0x4000}},
    {"BIRTHDATE", {0x0010, 0x0030}},     {"SEX", {0x0010, 0x0040}}};

inline constexpr EmptiedColumn kEmptiedOfStudy[] = {{"STUDYDESCRIPTION", {0x0008, 0x1030}},
                                                    {"INSTITUTIONNAME", {0x0008, 0x0080}},
                                                    {"DEPARTMENTNAME", {0x0008, 0x1040}},
                                                    {"INTERNALDEPARTMENTID", {0x0008, 0x1040}},
                                                    {"STUDYID", {0x0020, 0x0010}},
                                                    {"REQPROCEDUREID", {0x0040, 0x1001}},
                                                    {"PATLOCDESC", {0x0038, 0x0300}},
                                                    {"PATLOCROOMDESC", {0x0038, 0x0400}},
                                                    {"SCHEDULEDEXAMROOM", {0x0032, 0x1020}},
                                                    {"COMMENTS", {0x0032, 0x4000}},
                                                    {"CLINICALNOTES", {0x0010, 0x21B0}},
                                                    {"SYMPTOM", {0x0032, 0x1030}},
                                                    {"SYMPTOM", {0x0040, 0x2001}},
                                                    {"SUSPECTEDDIAGNOSIS", {0x0032, 0x1030}},
                                                    {"SUSPECTEDDIAGNOSIS", {0x0040, 0x2001}},
                                                    {"ACCESSIONNUMBER", {0x0008, 0x0050}}};

inline constexpr EmptiedColumn kEmptiedOfSeries[] = {{"SERIESDESCRIPTION", {0x0008, 0x103E}},
                                                     {"BODYPARTEXAMINED", {0x0018, 0x0015}},
                                                     {"LATERALITY", {0x0020, 0x0060}}};

// As CORRECTEDROW.
inline constexpr int kVisitRow = 32;
inline constexpr EmptiedColumn kEmptiedOfVisit[] = {{"VISITDESCRIPTION", {0x0038, 0x4000}},
                                                    {"PATIENTCLASS", {0x0038, 0x0016}},
                                                    {"AMBULATORYSTATUS", {0x3135, 0x1010}}};

// Returns the columns that users have emptied in a row. `row` is its CORRECTEDROW.
std::vector<std::string> FindEmptiedColumns(DbConnection& connection, int row, const DbValue& key);

// The database knows the number as the first of the patient's other IDs. Without something in its
// place, the next one would count as it.
void RemoveSocialSecurityNumber(TZRPatientAttribute& patient);

}  // namespace station
