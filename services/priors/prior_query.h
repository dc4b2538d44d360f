#pragma once

#include <string>
#include <string_view>

#include "contract/tessarondelrodltypes.h"
#include "data/access/sql.h"

namespace station {

// The search for studies that may be relevant to the one to be read. This station's database and
// archives get the same query.

// Returns the study's attributes that a search can use, or null if there is no such study.
Ref<TDicomQueryInfo> GetDicomQueryInfo(DbClient& db, const std::string& study_uid);

// Makes a query from the tags of a model, such as "PatientID,Modality,StudyDate:52". A tag asks for
// the reference study's value, or for what stands behind ":". Throws EConvertError if the weeks
// behind StudyDate are no number.
TDicomQueryInfo ComposeDicomQuery(std::string_view query_tags, const TDicomQueryInfo& reference);

// Whether the query has no condition at all.
bool IsEmpty(const TDicomQueryInfo& query);

// Adds the query's conditions to a search in which S is WORKLISTDISPLAY.
void AddQueryCriteria(TSQLSelect& search, const TDicomQueryInfo& query);

}  // namespace station
