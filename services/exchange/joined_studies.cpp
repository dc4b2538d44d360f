#include "services/exchange/joined_studies.h"

#include <algorithm>

#include "contract/tessarondel.h"
#include "services/base/rows.h"

namespace station {
namespace {

constexpr DcmTagKey kUID{0x0040, 0xA124};

// None that another study has by now: an order that was merged by mistake may have come again.
StringArray UIDsOfStudy(DbClient& db, const std::string& series) {
  return Column<StringArray>(
      db, {"SELECT DISTINCT H.STUDYINSTANCEUID FROM GENERALSERIES G JOIN STUDYUIDHISTORY H"
           " ON H.INTERNALSTUDYID = G.INTERNALSTUDYID WHERE G.SERIESINSTANCEUID = ?"
           " AND NOT EXISTS(SELECT 1 FROM PATIENTSTUDY S"
           " WHERE S.STUDYINSTANCEUID = H.STUDYINSTANCEUID"
           " AND S.INTERNALSTUDYID <> H.INTERNALSTUDYID)",
           series});
}

}  // namespace

void WriteStudyUIDs(DbClient& db, const std::string& series, TZRDicomObject& info) {
  const StringArray uids = UIDsOfStudy(db, series);
  info.DicomInfo().SetTagStr(kUID, JoinValues({uids.begin(), uids.end()}));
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

}  // namespace station
