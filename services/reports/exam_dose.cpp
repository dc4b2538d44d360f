#include "services/reports/exam_dose.h"

#include <algorithm>
#include <map>

#include "dicom/documents/sr.h"
#include "dicom/factory.h"
#include "foundation/log.h"
#include "foundation/numbers.h"
#include "services/base/rows.h"
#include "services/reading/study_players.h"

namespace station {
namespace {

constexpr const char* kDoseReportsSql = R"(
  SELECT O.VOLUMEID, O.LOCALFILEID
    FROM GENERALSERIES G
    JOIN SERIESOBJECTS O ON O.SERIESINSTANCEUID = G.SERIESINSTANCEUID AND O.FILEEXISTS = 'Y'
   WHERE G.INTERNALSTUDYID IN %s AND G.MODALITY = 'SR'
     AND O.SOPCLASSUID = '1.2.840.10008.5.1.4.1.1.88.67')";

struct Scan {
  std::string uid;
  double length_product = 0;  // mGy·cm
  double index = 0;           // mGy, the mean CTDIvol
  double effective = 0;       // mSv
};

// Overviews may have none.
double Number(const std::string& text) {
  return text.empty() ? 0 : StrToFloatFixedFormat(text);
}

std::vector<Scan> ScansIn(const std::vector<ContentItem>& report) {
  std::vector<Scan> scans;
  for (const ContentItem& item : report) {
    const std::string& what = item.ConceptName.Code;
    if (what == "113819") scans.emplace_back();
    if (scans.empty()) continue;
    Scan& scan = scans.back();
    if (what == "113769") scan.uid = item.Text;
    if (what == "113838") scan.length_product = Number(item.Text);
    if (what == "113830") scan.index = Number(item.Text);
    if (what == "113839") scan.effective = Number(item.Text);
  }
  return scans;
}

}  // namespace

void ReadExamDose(DbClient& db, int study, TReportInfo& info) {
  try {
    // Devices repeat the scans of their earlier reports.
    std::map<std::string, Scan> scans;
    for (OpenQuery row(db, {kDoseReportsSql, InList(WithGroupedStudies(db, {study}))});
         row.Fetch();) {
      const auto object = ReadStoredDicomObject(row[0].AsString(), row[1].AsString());
      const auto* report = dynamic_cast<const TZRDicomSR*>(object.get());
      if (!report) continue;
      for (const Scan& scan : ScansIn(report->SRAttribute.Content())) scans[scan.uid] = scan;
    }
    for (const auto& [uid, scan] : scans) {
      info.DoseLengthProduct += scan.length_product;
      info.DoseIndex = std::max(info.DoseIndex, scan.index);
      info.EffectiveDose += scan.effective;
    }
  } catch (const std::exception& e) {
    LogMsgFmt("The dose of an exam can't be read - %s", e.what());
  }
}

}  // namespace station
