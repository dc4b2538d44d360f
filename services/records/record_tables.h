#pragma once

#include "contract/tessarondelrodltypes.h"
#include "services/base/table.h"

namespace station {

// How patients, studies and series are stored.

extern const Table<TDetailedPatientRecord> kPatientRecords;
// The identity of its patient, which the database copies into each study, is only read. So is the
// number behind the word for its priority.
extern const Table<TDetailedStudyRecord> kStudyRecords;
extern const Table<TSeriesRecord> kSeriesRecords;

// A study's people but for the consulting physicians, who have a list.
struct StudyRole {
  TStudyPlayerType type;
  Ref<TName> TStudyRecord::*person;
};
inline constexpr StudyRole kStudyRoles[] = {
    {TStudyPlayerType::sptReadingPhysician, &TStudyRecord::ReadingPhysician},
    {TStudyPlayerType::sptReferringPhysician, &TStudyRecord::ReferringPhysician},
    {TStudyPlayerType::sptPerformingPhysician, &TStudyRecord::PerformingPhysician},
    {TStudyPlayerType::sptPerformingTechnologist, &TStudyRecord::PerformingTechnologist},
    {TStudyPlayerType::sptTranscriptionist, &TStudyRecord::Transcriptionist},
};

}  // namespace station
