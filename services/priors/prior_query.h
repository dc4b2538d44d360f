#pragma once

#include <string>
#include <string_view>

#include "contract/tessarondelrodltypes.h"
#include "data/access/sql.h"

namespace station {

// How studies are searched that may be relevant to one that is to be read: the same query goes to
// this station's database and to archives.

// What the study could be searched by; absent when there is no such study.
Ref<TDicomQueryInfo> GetDicomQueryInfo(DbClient& db, const std::string& study_uid);

// Puts a query together from the tags of a model, such as "PatientID,Modality,StudyDate:52": what
// the reference study has, or what the tag says behind ":". Throws EConvertError for a number of
// weeks that is none.
TDicomQueryInfo ComposeDicomQuery(std::string_view query_tags, const TDicomQueryInfo& reference);

// A query without any condition.
bool IsEmpty(const TDicomQueryInfo& query);

// Adds the query's conditions to a search in which S is WORKLISTDISPLAY.
void AddQueryCriteria(TSQLSelect& search, const TDicomQueryInfo& query);

}  // namespace station
