#pragma once

#include <cassert>
#include <string>
#include <type_traits>

#include "contract/report_info_service.h"
#include "database/connection/db_statement.h"

namespace station {

// Reports know up to three insurances of a patient, each by members that begin with its level.
inline constexpr const char* kInsuranceLevels[] = {"Primary", "Secondary", "Tertiary"};

// The member of a name that is put together.
template <class T, class Info>
auto& MemberOf(Info& info, const std::string& name) {
  const Member* const member = std::remove_const_t<Info>::Type.Find(name);
  assert(member);
  if constexpr (std::is_const_v<Info>) {
    return *static_cast<const T*>(member->In(&info));
  } else {
    return *static_cast<T*>(member->In(&info));
  }
}

// Everything that the head of a report may tell about a study: its patient, payers and staff. Lists
// cover all studies of its group, everything else the study itself. Returns false if there is no
// such study.
bool ReadReportHeader(DbClient& db, const std::string& study_uid, TReportInfo& info);

// The same as finished texts, by the names of a template's bookmarks.
TReportBookmarkInfo MakeBookmarkInfo(DbClient& db, const std::string& study_uid,
                                     const TReportInfo& header, const TBookmarkRetrieveInfo& ask);

}  // namespace station
