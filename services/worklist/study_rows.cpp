#include "services/worklist/study_rows.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <unordered_map>

#include "data/dicomtypes/person_name.h"
#include "foundation/dates.h"
#include "foundation/numbers.h"
#include "foundation/text.h"
#include "services/base/rows.h"
#include "services/reading/study_players.h"

namespace station {
namespace {

// Studies are read so many at once, always with the same statement.
constexpr std::size_t kBatch = 50;

constexpr char kStudySql[] = R"(
  SELECT S.FAMILYNAME, S.GIVENNAME, S.MIDDLENAME, S.NAMEPREFIX, S.NAMESUFFIX, S.INTERNALSTUDYID,
         S.STUDYINSTANCEUID, S.PATIENTID, S.ISSUEROFPATIENTID, S.BIRTHDATE, S.REFERRINGFACILITY,
         S.READINGFACILITY, S.TRANSCRIPTIONFACILITY, S.STUDYDATETIME, S.STUDYDATETIMEUTC,
         PM.HOMEPHONE, PM.COUNTRY, PM.ADDRESS, COALESCE(SF.STATUS, -9999) AS FAXSTATUS,
         SF.STATUSTIMESTAMP AS FAXTIMESTAMP, PS.STUDYDESCRIPTION, S.STUDYID, S.PRIORITY,
         S.ACCESSIONNUMBER, S.PROCEDURECODE, S.STATUSORDER, PS.REQPROCEDUREID,
         IIF(PS.STUDYDATETIME IS NULL, S.UTCOFFSET, PS.UTCOFFSET) AS UTCOFFSET,
         S.INSTITUTIONNAME, PS.STUDYVERSION, PM.PATIENTVERSION, PS.INTERNALVISITID,
         PM.NOTES AS PATIENTNOTES, PM.EMAIL, PM.SENDTOPOCKETHEALTH, PM.CELLPHONE,
         S.AUTHORIZATIONNUMBER, S.AUTHORIZATIONSTARTDATE, S.AUTHORIZATIONENDDATE, S.INSURANCESTATUS,
         COALESCE(NULLIF(PS.PATIENTCLASS, ''), PV.PATIENTCLASS) AS PATIENTCLASS,
         PM.PATIENTBALANCE, PS.COMMENTS, PS.PATLOCROOMCODE, S.ROOM AS PATLOCROOMDESC,
         PS.PATLOCFACILITYCODE, PV.WEIGHT, PV.HEIGHT, PM.SSN, S.ACCOUNTNUMBER, PS.PATLOCCODE,
         S.LOCATION AS PATLOCDESC, S.SCHEDULEDMODALITY,
         S.SCHEDULEDBODYPARTEXAMINED, S.SCHEDULEDLATERALITY, S.RECEIVEDTIME, S.RECEIVEDTIMESTUDY,
         S.SEX, S.INTERNALPATIENTID, V.STATUS, V.TRANSITIONMIN, V.TRANSITIONMAX, S.MODALITIES,
         S.BODYPARTS, S.STUDYDATETIMEREAD AS DATEREAD, S.STUDYDATETIMEREADUTC,
         (SELECT COUNT(*) FROM CONFLICTTABLE
           WHERE NEWPATIENTID = S.PATIENTID
             AND NEWISSUEROFPATIENTID = S.ISSUEROFPATIENTID) AS CONFLICT,
         DSC.NUMIMAGES, DSC.NUMOBJECTS, DSC.NUMVIDEOS, DSC.NUMDOCUMENTS AS FILESETID,
         (SELECT PRIMESTUDYNUMDIAGSR FROM GET_NUMDIAGSR(S.INTERNALSTUDYID)) AS NUMDIAGSR,
         S.SCHEDULEDEXAMROOM,
         (SELECT MAX(BOOKMARKID) FROM STUDYBOOKMARK
           WHERE STUDYUID = S.STUDYINSTANCEUID AND USERID = ?) AS BOOKMARKID,
         IIF(DSC.NUMDICTATIONS > 0, COUNT_DICTATIONS(S.INTERNALSTUDYID), 0) AS NUMDICTATIONS,
         DSC.NUMSERIES, ST.DESCRIPTION,
         IIF(A.APPOINTMENTID > 0, DATEDIFF(MINUTE FROM A.STARTTIME TO A.FINISHTIME), ST.DURATION)
           AS DURATION,
         (SELECT FIRST 1 1 FROM ALERTSNOOZED
           WHERE INTERNALSTUDYID = S.INTERNALSTUDYID AND USERID = ?) AS SNOOZE,
         G.PRIMARYINTERNALSTUDYID, PSG.STUDYINSTANCEUID AS PRIMARYSTUDYINSTANCEUID,
         PSG.MODALITIES AS PRIMARYSTUDYMODALITIES,
         PSG.ACCESSIONNUMBER AS PRIMARYSTUDYACCESSIONNUMBER, ST.STUDYTYPECODE,
         R.RESOURCENAME AS SCHEDULEDRESOURCE, S.FILM, S.BURNCD, S.COURIER, S.AUTOFAXLIST,
         S.AUTOEMAILLIST, S.ACCOUNTSTATUS, S.LANGUAGE, I.FINANCIALTYPE, S.STATE,
         (SELECT MAX(TIMEADDED) FROM PUSHQUEUE
           WHERE STUDYINSTANCEUID = S.STUDYINSTANCEUID
             AND UPPER(CLIENTMACHINENAME) IN (UPPER(?), UPPER(?) || ' (CACHE)')) AS PUSHEDTIME,
         I.INSURANCEPAYERS, I.INSURANCEEXPIRIES AS INSURANCEEXPIRES,
         I.INSURANCECOPAYS, S.CANCELLATIONREASON, S.HL7BILLED, S.POSTEDCHARGE,
         REFPHY.NOTES AS REFPHYNOTES,
         -- That somebody reads it counts more than an open form.
         COALESCE((SELECT FIRST 1 REASONFORACCESS FROM STUDYTRACKERLIST
                    WHERE INTERNALSTUDYID = S.INTERNALSTUDYID
                    ORDER BY REASONFORACCESS IN (0, 3) DESC, REASONFORACCESS), -1)
           AS REASONFORACCESS,
         (SELECT RISPROCCODE FROM GET_PROCCODENAME(S.INTERNALSTUDYID)) AS RISPROCCODES,
         (SELECT ALLERGIES FROM GET_PATIENTALLERGIES(S.INTERNALPATIENTID)) AS ALLERGIES,
         FA.INTERNALFACILITYID, S.DATETIMEORDERED, S.DATETIMEORDEREDUTC, S.DATETIMEVERIFIED,
         S.DATETIMEVERIFIEDUTC, S.DATETIMETRANSCRIBED, S.DATETIMETRANSCRIBEDUTC, S.DATETIMESIGNED,
         S.DATETIMESIGNEDUTC, S.DATETIMEADDENDUM, S.DATETIMEADDENDUMUTC, S.DATETIMELASTUPDATED,
         S.DATETIMELASTUPDATEDUTC, PS.SYMPTOM, PS.CLINICALNOTES, PS.CUSTOMEDIT1, PS.CUSTOMEDIT2,
         PS.CUSTOMEDIT3, PS.CUSTOMEDIT4, PS.CUSTOMEDIT5, PS.CUSTOMEDIT6, S.VISITNUMBER,
         REFPHY.ADDRESS AS REFPHYADDRESS, REFPHY.CITY AS REFPHYCITY, REFPHY.STATE AS REFPHYSTATE,
         REFPHY.COUNTRY AS REFPHYCOUNTRY, REFPHY.ZIPCODE AS REFPHYZIPCODE
    FROM WORKLISTDISPLAY S
    LEFT JOIN STUDYSTATUSVALUES V ON V.STATUSORDER = S.STATUSORDER
    LEFT JOIN PATIENTSTUDY PS ON PS.INTERNALSTUDYID = S.INTERNALSTUDYID
    LEFT JOIN PATIENTVISIT PV ON PV.INTERNALVISITID = PS.INTERNALVISITID
    LEFT JOIN PATIENTMODULE PM ON PM.INTERNALPATIENTID = S.INTERNALPATIENTID
    LEFT JOIN STUDYDETAILCOUNT DSC ON DSC.INTERNALSTUDYID = S.INTERNALSTUDYID
    LEFT JOIN STUDYFAXSTATUS SF ON SF.INTERNALSTUDYID = S.INTERNALSTUDYID
    LEFT JOIN STUDYTYPES ST ON ST.INTERNALSTUDYTYPEID = PS.INTERNALSTUDYTYPEID
    LEFT JOIN APPOINTMENTS A ON A.INTERNALSTUDYID = S.INTERNALSTUDYID
    LEFT JOIN RESOURCES R ON R.INTERNALRESOURCEID = A.RESOURCEID
    LEFT JOIN STUDYGROUP G ON G.INTERNALSTUDYID = S.INTERNALSTUDYID
    LEFT JOIN WORKLISTDISPLAY PSG ON PSG.INTERNALSTUDYID = G.PRIMARYINTERNALSTUDYID
    LEFT JOIN USERLIST REFPHY ON REFPHY.USERID = S.REFPHYUSERID
    LEFT JOIN FACILITIES FA ON FA.FACILITYNAME = S.INSTITUTIONNAME
    LEFT JOIN GETINSURANCEPAYERSFORSTUDY(S.INTERNALPATIENTID, S.STUDYDATETIME) I ON 1 = 1
   WHERE S.INTERNALSTUDYID IN %s)";

constexpr char kPlayersSql[] = R"(
  SELECT P.INTERNALSTUDYID, P.PLAYERTYPE, %s
    FROM STUDYPLAYERLIST P LEFT JOIN USERLIST U ON U.USERID = P.USERID
   WHERE P.INTERNALSTUDYID IN %s AND P.PLAYERTYPE BETWEEN 0 AND 4)";

// By type.
constexpr std::string TStudySourceInfo::*kPlayerNames[] = {
    &TStudySourceInfo::ReadPhyName, &TStudySourceInfo::RefPhyName, &TStudySourceInfo::PerPhyName,
    &TStudySourceInfo::PerTechName, &TStudySourceInfo::TransName};

// From five columns, of which the family name is the first.
std::string DicomName(const DbStatement& row, std::size_t column) {
  return TZRDicomName{row[column].AsString(), row[column + 1].AsString(),
                      row[column + 2].AsString(), row[column + 3].AsString(),
                      row[column + 4].AsString()}
      .FullName();
}

// "12 Long Road, Springfield, IL, US 62701" of what there is.
std::string Address(const DbStatement& row) {
  std::string address;
  const auto add = [&](const char* separator, const char* column) {
    const std::string part = Trim(row[column].AsString());
    if (!part.empty()) address += (address.empty() ? "" : separator) + part;
  };
  add("", "REFPHYADDRESS");
  add(", ", "REFPHYCITY");
  add(", ", "REFPHYSTATE");
  add(", ", "REFPHYCOUNTRY");
  add(" ", "REFPHYZIPCODE");
  return address;
}

// Amounts of money become plain numbers, "0.0" where there is none; shares such as "20%" stay.
std::string Copays(const std::string& list) {
  std::string result;
  for (std::size_t begin = 0; begin <= list.size() && !list.empty();) {
    const std::size_t end = std::min(list.find('\\', begin), list.size());
    std::string part = list.substr(begin, end - begin);
    if (part.find('%') == part.npos) {
      try {
        part = FloatToStrFixedFormat(StrToFloatFixedFormat(part));
      } catch (const EConvertError&) {
        part = "0.0";
      }
    }
    result += (begin == 0 ? "" : "\\") + part;
    begin = end + 1;
  }
  return result;
}

// At the study, or now when it has no date.
int AgeAt(TDateTime birth, TDateTime study) {
  if (std::abs(birth - kNoDate) < 2) return 0;
  return YearsBetweenDates(birth, std::abs(study - kNoDate) < 1 ? Now() : study);
}

void Fill(TStudySourceInfo& study, const DbStatement& row, RowReader& reader,
          const TZRPriorityListModel& priorities) {
  reader.Read(row, study);
  study.PatientName = DicomName(row, 0);
  study.PriorityStr = priorities.GetPriorityName(study.Priority);
  study.Age = AgeAt(study.BirthDate, study.StudyDateTime);
  study.RefPhyAddress = Address(row);
  study.InsuranceCopays = Copays(study.InsuranceCopays);
}

}  // namespace

TStudySourceInfoList ReadStudies(DbClient& db, std::span<const FoundStudy> studies, int user_id,
                                 const std::string& client_machine_name,
                                 const TZRPriorityListModel& priorities) {
  TStudySourceInfoList list;
  list.MakePresent();
  RowReader reader(TStudySourceInfo::Type);
  for (; !studies.empty(); studies = studies.subspan(std::min(kBatch, studies.size()))) {
    const auto batch = studies.first(std::min(kBatch, studies.size()));
    std::vector<DbValue> ids(kBatch);
    std::ranges::transform(batch, ids.begin(), &FoundStudy::InternalStudyID);

    std::unordered_map<int, TStudySourceInfo> found;
    OpenQuery row(db, Sql(kStudySql, user_id, user_id, client_machine_name, client_machine_name,
                          InList(ids)));
    while (row.Fetch()) {
      // Two appointments or faxes give a study two rows, which differ in nothing else.
      const auto [study, is_new] = found.try_emplace(row["INTERNALSTUDYID"].AsInteger());
      if (is_new) Fill(study->second, row, reader, priorities);
    }
    for (OpenQuery player(db, Sql(kPlayersSql, kPlayerName, InList(ids))); player.Fetch();) {
      const auto study = found.find(player[0].AsInteger());
      if (study != found.end()) {
        study->second.*kPlayerNames[player[1].AsInteger()] = DicomName(player, 2);
      }
    }
    for (const FoundStudy& wanted : batch) {
      const auto study = found.find(wanted.InternalStudyID);
      if (study == found.end()) continue;
      study->second.Alert = wanted.has_alert;
      list.Add(std::move(study->second));
    }
  }
  return list;
}

TStudySearchResponse FindStudies(DbClient& db, const TStudySearchRequest& request,
                                 const StudySearchUsers& users) {
  StudySearch search(db, request, users);
  const StudyPage page = ReadPage(search, request);
  TStudySearchResponse response;
  response.AllRecordsReceived = page.is_last;
  response.ReceivedFromTheFirstRecord = page.from_first;
  response.CurrentRecCountOnServer = page.end;
  response.StudySourceInfoList =
      ReadStudies(db, page.studies, users.requesting->UserID, request.ClientMachineName,
                  TZRPriorityListModel::Read(*db.Connection()));
  return response;
}

TStudySearchResponse FindAllStudies(DbClient& db, const TStudySearchRequest& request,
                                    const StudySearchUsers& users) {
  TStudySearchRequest all = request;
  all.NumberOfRecords = std::numeric_limits<int>::max();
  all.LastStudyInstanceUID.clear();
  TStudySearchResponse response = FindStudies(db, all, users);
  response.CurrentRecCountOnServer = 0;
  return response;
}

}  // namespace station
