#include "services/exchange/former_patients.h"

#include <algorithm>
#include <memory>

#include "data/access/or_null.h"
#include "data/dicomtypes/dicom_dates.h"
#include "data/patients/patient_identity.h"
#include "dcmtk/dcmdata/dctk.h"
#include "dicom/parent_info_object.h"
#include "foundation/dates.h"
#include "foundation/text.h"
#include "services/base/rows.h"

namespace station {
namespace {

constexpr DcmTagKey kOtherPatientIDs{0x0010, 0x1002};
constexpr DcmTagKey kStudyInstanceUID{0x0020, 0x000D};  // marks who had the study
constexpr DcmTagKey kTypeOfPatientID{0x0010, 0x0022};   // marks what came by a merge
constexpr const char* kMerged = "MERGED";

constexpr const char* kFormerSql = R"(
  SELECT DISTINCT '' AS STUDY, IIF(H.MERGEDPATIENTID IS NULL, 'N', 'Y') AS ISMERGED,
         H.PATIENTID, H.ISSUEROFPATIENTID, H.FAMILYNAME, H.GIVENNAME, H.BIRTHDATE
    FROM GENERALSERIES G
    JOIN PATIENTSTUDY S ON S.INTERNALSTUDYID = G.INTERNALSTUDYID
    JOIN PATIENTIDHISTORY H ON H.INTERNALPATIENTID = S.INTERNALPATIENTID
   WHERE G.SERIESINSTANCEUID = :SERIES AND H.HASNEWOWNER IS NULL AND H.ISBORROWED IS NULL
  UNION ALL
  SELECT DISTINCT G.STUDYINSTANCEUID, 'N',
         H.PATIENTID, H.ISSUEROFPATIENTID, H.FAMILYNAME, H.GIVENNAME, H.BIRTHDATE
    FROM GENERALSERIES G
    JOIN STUDYPATIENTHISTORY H ON H.INTERNALSTUDYID = G.INTERNALSTUDYID
   WHERE G.SERIESINSTANCEUID = :SERIES)";

constexpr const char* kRememberOwnerSql = R"(
  INSERT INTO STUDYPATIENTHISTORY (
    INTERNALSTUDYID, PATIENTID, ISSUEROFPATIENTID, FAMILYNAME, GIVENNAME, BIRTHDATE)
  SELECT G.INTERNALSTUDYID, :ID, :ISSUER, :LASTNAME, :FIRSTNAME, :BIRTHDATE
    FROM GENERALSERIES G
   WHERE G.SERIESINSTANCEUID = :SERIES
     AND NOT EXISTS(SELECT 1 FROM STUDYPATIENTHISTORY H
                     WHERE H.INTERNALSTUDYID = G.INTERNALSTUDYID AND H.PATIENTID = :ID
                       AND H.ISSUEROFPATIENTID = :ISSUER
                       AND H.FAMILYNAME IS NOT DISTINCT FROM :LASTNAME
                       AND H.GIVENNAME IS NOT DISTINCT FROM :FIRSTNAME
                       AND H.BIRTHDATE IS NOT DISTINCT FROM :BIRTHDATE))";

DbValue BirthDate(const TPatientRegistrationInfo& patient) {
  return patient.BirthDate > 0 ? DbValue(TDateTime(patient.BirthDate)) : DbValue();
}

// But for capitals, accents, and what stands beside the first and last name. A script that changes
// only these hides nobody.
bool IsSameName(const std::string& a, const std::string& b) {
  const auto name = TZRDicomName::FromStoredName(a), other = TZRDicomName::FromStoredName(b);
  return CompareTextIgnoreAccents(name.FamilyName, other.FamilyName) == 0 &&
         CompareTextIgnoreAccents(name.GivenName, other.GivenName) == 0;
}

void CopyIdentity(const TZRPatientAttribute& from, TZRPatientAttribute& to) {
  to.PatientID = from.PatientID();
  to.IssuerOfPatientID = from.IssuerOfPatientID();
  to.PatientsName = from.PatientsName();
  to.PatientsBirthDate = from.PatientsBirthDate();
}

// Those who had the study before may be patients of whom no image goes on, or under another name.
void PassFormerOwners(TZRDicomObject& info, const PassObject& pass) {
  TDicomInfo& told = info.DicomInfo();
  for (DcmItem* const item : told.ListTagSQ(kOtherPatientIDs)) {
    TZRPatientAttribute owner(told.File(), item);
    if (!owner.TagExists(kStudyInstanceUID)) continue;
    TZRDicomParentInfo former(std::make_shared<DicomFile>(DCMCopyFileFormat(info.Handle())));
    CopyIdentity(owner, former.PatientAttribute);
    if (pass(former)) {
      CopyIdentity(former.PatientAttribute, owner);
    } else {
      delete static_cast<::DcmSequenceOfItems*>(item->getParent())->remove(item);
    }
  }
}

}  // namespace

bool HasID(const std::vector<TPatientRegistrationInfo>& patients, const std::string& patient_id,
           const std::string& issuer) {
  return std::ranges::any_of(patients, [&](const TPatientRegistrationInfo& patient) {
    return patient.PatientID == patient_id && patient.IssuerOfPatientID == issuer;
  });
}

void WriteFormerPatients(DbClient& db, const std::string& series, TZRDicomObject& info) {
  TDicomInfo& told = info.DicomInfo();
  for (OpenQuery row(db, kFormerSql, {{"SERIES", series}}); row.Fetch();) {
    TZRPatientAttribute former(told.File(), told.AppendItem(kOtherPatientIDs));
    former.PatientID = row["PATIENTID"].AsString();
    former.IssuerOfPatientID = row["ISSUEROFPATIENTID"].AsString();
    former.PatientsName = row["FAMILYNAME"].AsString() + "^" + row["GIVENNAME"].AsString();
    if (!row["BIRTHDATE"].IsNull()) {
      former.PatientsBirthDate = ConvertDateTimeToDicomDA(row["BIRTHDATE"].AsDateTime());
    }
    const std::string study = row["STUDY"].AsString();
    if (!study.empty()) former.SetTagStr(kStudyInstanceUID, study);
    if (row["ISMERGED"].AsBoolean()) former.SetTagStr(kTypeOfPatientID, kMerged);
  }
}

bool PassWithFormerPatients(TZRDicomObject& info, const PassObject& pass) {
  PassFormerOwners(info, pass);
  const TZRPatientAttribute& patient = info.PatientAttribute;
  const std::string id = patient.PatientID(), issuer = patient.IssuerOfPatientID();
  const std::string name = patient.PatientsName(), birth_date = patient.PatientsBirthDate();
  if (!pass(info)) return false;
  TDicomInfo& told = info.DicomInfo();
  if (patient.PatientID() != id || patient.PatientsBirthDate() != birth_date ||
      !IsSameName(name, patient.PatientsName())) {
    told.ClearTagSQ(kOtherPatientIDs);
  } else if (patient.IssuerOfPatientID() != issuer) {
    for (DcmItem* const item : told.ListTagSQ(kOtherPatientIDs)) {
      TZRPatientAttribute(told.File(), item).IssuerOfPatientID = patient.IssuerOfPatientID();
    }
  }
  return true;
}

FormerPatients ToldFormerPatients(const TZRDicomObject& info) {
  const TDicomInfo& told = info.DicomInfo();
  FormerPatients patients;
  for (DcmItem* const item : told.ListTagSQ(kOtherPatientIDs)) {
    const TZRPatientAttribute former(told.File(), item);
    const TZRDicomName name = TZRDicomName::FromStoredName(former.PatientsName());
    TPatientRegistrationInfo patient;
    patient.PatientID = former.PatientID();
    patient.IssuerOfPatientID = former.IssuerOfPatientID();
    patient.LastName = name.FamilyName;
    patient.FirstName = name.GivenName;
    patient.BirthDate = TryDicomDAToDate(former.PatientsBirthDate()).value_or(kNoDate);
    const bool is_merged = former.GetTagStr(kTypeOfPatientID) == kMerged;
    (former.TagExists(kStudyInstanceUID) ? patients.of_study
     : is_merged                         ? patients.merged
                                         : patients.of_patient)
        .push_back(std::move(patient));
    patients.are_told = true;
  }
  return patients;
}

void RememberFormerPatient(DbClient& db, const std::string& series, const FormerPatients& former) {
  const auto patient = Value<int>(db, {"SELECT S.INTERNALPATIENTID FROM GENERALSERIES G"
                                       " JOIN PATIENTSTUDY S USING (INTERNALSTUDYID)"
                                       " WHERE G.SERIESINSTANCEUID = ?",
                                       series});
  if (!patient) return;
  for (const TPatientRegistrationInfo& each : former.of_patient) {
    RememberPatient(*db.Connection(), *patient, each);
  }
}

bool WasStudyOf(DbClient& db, const std::string& series,
                const std::vector<TPatientRegistrationInfo>& patients) {
  OpenQuery row(db, {"SELECT H.PATIENTID, H.ISSUEROFPATIENTID FROM GENERALSERIES G"
                     " JOIN STUDYPATIENTHISTORY H USING (INTERNALSTUDYID)"
                     " WHERE G.SERIESINSTANCEUID = ?",
                     series});
  while (row.Fetch()) {
    if (HasID(patients, row[0].AsString(), row[1].AsString())) return true;
  }
  return false;
}

void RememberFormerOwners(DbClient& db, const std::string& series,
                          const std::vector<TPatientRegistrationInfo>& owners) {
  for (const TPatientRegistrationInfo& owner : owners) {
    Execute(db, kRememberOwnerSql,
            {{"SERIES", series},
             {"ID", owner.PatientID},
             {"ISSUER", owner.IssuerOfPatientID},
             {"LASTNAME", OrNull(owner.LastName)},
             {"FIRSTNAME", OrNull(owner.FirstName)},
             {"BIRTHDATE", BirthDate(owner)}});
  }
}

}  // namespace station
