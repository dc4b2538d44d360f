#pragma once

#include "contract/vodedero.h"
#include "database/connection/db_statement.h"

namespace station {

// Puts what a DICOM object is recorded with into a disc's database. Each function leaves it to its
// caller to commit.

// With the patient's races, by their codes or names in the disc's own list.
void SavePatient(DbClient& db, TCDPatientInfo patient);

// With its visit, codes and people.
void SaveStudy(DbClient& db, TCDStudyInfo study);

// The series gets a number that is free within its study. Its record doesn't tell when it was made,
// which its first object does.
void SaveSeries(DbClient& db, TCDGeneralSeriesInfo series, const TCDSeriesObjectInfo& first);

// What is recorded already stays as it is, so that an object can be saved again.
void SaveObject(DbClient& db, TCDSeriesObjectInfo object,
                const TCDSeriesObjectFramesInfoList& frames, const TSRObjectInfo& document,
                const TPSObjectInfo& presentation_state,
                const TCDKeyObjectMappingInfoList& key_objects,
                const TCDRefSeriesObjectsMappingInfoList& referenced_objects);

// Replaces the lists that all objects share.
void SaveLists(DbClient& db, const TCDViewportAnnotationInfoList& annotations,
               const TCDStatusInfoList& statuses, const TCDPriorityInfoList& priorities,
               const TCDBodyPartInfoList& body_parts, const TCDLateralityInfoList& lateralities,
               const TCDModalityInfoList& modalities,
               const TCDDocumentTypeInfoList& document_types);

}  // namespace station
