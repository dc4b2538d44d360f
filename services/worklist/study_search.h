#pragma once

#include <optional>
#include <string>
#include <unordered_set>
#include <vector>

#include "contract/tessarondelrodltypes.h"
#include "data/access/sql.h"
#include "database/connection/db_statement.h"
#include "services/base/visibility.h"
#include "services/worklist/study_criteria.h"

namespace station {

// The user for whom studies are searched, and the one who has logged in. Only studies that both may
// see are found.
struct StudySearchUsers {
  Ref<TDetailedUser> requesting;
  Ref<TDetailedUser> login;
};

// Limits a search in which S is WORKLISTDISPLAY to what both may see.
void AddVisibleStudies(TSQLSelect& search, const StudySearchUsers& users,
                       StudyScope scope = StudyScope::All);

struct FoundStudy {
  int InternalStudyID = 0;
  std::string StudyInstanceUID;
  bool has_alert = false;
};

// A running search. It returns each study once, those with an alert for the user first. What lists
// show of the studies is read later, so that a page costs no more than its own rows.
class StudySearch {
 public:
  // `db` must be in a transaction as long as the search runs.
  StudySearch(DbClient& db, const TStudySearchRequest& request, const StudySearchUsers& users);

  // Returns nothing after the last study.
  std::optional<FoundStudy> Next();

 private:
  DbStatement query_;
  std::optional<Sql> others_;  // while the studies with an alert are read
  std::unordered_set<int> passed_;
};

// A part of a long list, which front ends read page by page.
struct StudyPage {
  std::vector<FoundStudy> studies;
  bool from_first = true;  // the list begins anew: the last study of the page before is gone
  bool is_last = false;
  int end = 0;  // how many studies there are up to the end of this page
};
StudyPage ReadPage(StudySearch& search, const TStudySearchRequest& request);

}  // namespace station
