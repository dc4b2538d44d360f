#pragma once

#include "contract/patient_study_tracker_service.h"
#include "contract/tessarondel.h"
#include "database/connection/db_statement.h"

namespace station {

// What a client shows beside an open study or patient.

// The study's present people, status and version.
TStudySourceUpdateInfo ReadStudySource(DbClient& db, int study);
// Without a key when there is no such patient.
TPatientSourceUpdateInfo ReadPatientSource(DbClient& db, int patient);

// How much there is in each of the studies.
TTrackerAdditionalNotificationInfoList CountContents(DbClient& db, const IntArray& studies);

// Counts the images that are stored here, with or without scanned paper.
void CountImages(DbClient& db, int study, bool with_scans, int& images, int& videos);

// Diagnostic reports, and all other documents, of a study with its group and of its patient.
struct DocumentCounts {
  int reports = 0;
  int others = 0;
};
DocumentCounts CountDocuments(DbClient& db, int patient, int study);

}  // namespace station
