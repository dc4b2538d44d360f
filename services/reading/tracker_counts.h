#pragma once

#include "contract/patient_study_tracker_service.h"
#include "contract/tessarondel.h"
#include "database/connection/db_statement.h"

namespace station {

// What a client shows beside a study or a patient that somebody has open.

// Who the study's people are by now, its status and version.
TStudySourceUpdateInfo ReadStudySource(DbClient& db, int study);
// Without a key when there is no such patient.
TPatientSourceUpdateInfo ReadPatientSource(DbClient& db, int patient);

// How much there is in each of the studies.
TTrackerAdditionalNotificationInfoList CountContents(DbClient& db, const IntArray& studies);

// Images that are here, with or without scanned paper.
void CountImages(DbClient& db, int study, bool with_scans, int& images, int& videos);

// Diagnostic reports, and all other documents, of a study with its group and of its patient.
struct DocumentCounts {
  int reports = 0;
  int others = 0;
};
DocumentCounts CountDocuments(DbClient& db, int patient, int study);

}  // namespace station
