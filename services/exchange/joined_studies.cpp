#include "services/exchange/joined_studies.h"

#include <algorithm>

#include "contract/tessarondel.h"
#include "services/base/rows.h"

namespace station {
namespace {

constexpr DcmTagKey kUID{0x0040, 0xA124};
constexpr DcmTagKey kLostUID{0x0040, 0xA171};

// Another study has one by now if an order that was merged by mistake has come again.
StringArray UIDsOfStudy(DbClient& db, const std::string& series, bool are_lost = false) {
  return Column<StringArray>(
      db, {"SELECT DISTINCT H.STUDYINSTANCEUID FROM GENERALSERIES G JOIN STUDYUIDHISTORY H"
           " ON H.INTERNALSTUDYID = G.INTERNALSTUDYID WHERE G.SERIESINSTANCEUID = ?"
           " AND IIF(EXISTS(SELECT 1 FROM PATIENTSTUDY S"
           " WHERE S.STUDYINSTANCEUID = H.STUDYINSTANCEUID"
           " AND S.INTERNALSTUDYID <> H.INTERNALSTUDYID), 'Y', 'N') = ?",
           series, are_lost});
}

void WriteUIDs(const StringArray& uids, DcmTagKey tag, TZRDicomObject& info) {
  info.DicomInfo().SetTagStr(tag, JoinValues({uids.begin(), uids.end()}));
}

}  // namespace

void WriteStudyUIDs(DbClient& db, const std::string& series, TZRDicomObject& info) {
  WriteUIDs(UIDsOfStudy(db, series), kUID, info);
  WriteUIDs(UIDsOfStudy(db, series, true), kLostUID, info);
}

bool HasStudyJoined(DbClient& db, const std::string& series, const TZRDicomObject& info) {
  if (!info.DicomInfo().TagExists(kUID)) return true;  // earlier versions don't tell
  const auto there = info.DicomInfo().GetTagStrArray(kUID);
  return std::ranges::any_of(UIDsOfStudy(db, series), [&](const std::string& uid) {
    return std::ranges::count(there, uid) > 0;
  });
}

void JoinOrders(DbClient& db, const std::string& series, const TZRDicomObject& info) {
  if (!info.DicomInfo().TagExists(kUID) || !HasStudyJoined(db, series, info)) return;
  for (const std::string& uid : info.DicomInfo().GetTagStrArray(kUID)) {
    Call(db, "JOIN_ORDER", {{"SERIESINSTANCEUID", series}, {"ORDERUID", uid}});
  }
}

void LeaveOrders(DbClient& db, const std::string& series, const TZRDicomObject& info) {
  for (const std::string& uid : info.DicomInfo().GetTagStrArray(kLostUID)) {
    Execute(db, {"UPDATE STUDYUIDHISTORY H SET STUDYINSTANCEUID = (SELECT S.STUDYINSTANCEUID"
                 " FROM PATIENTSTUDY S WHERE S.INTERNALSTUDYID = H.INTERNALSTUDYID)"
                 " WHERE STUDYINSTANCEUID = ? AND FORMERKEY IS NOT NULL AND INTERNALSTUDYID ="
                 " (SELECT INTERNALSTUDYID FROM GENERALSERIES WHERE SERIESINSTANCEUID = ?)",
                 uid, series});
  }
}

}  // namespace station
