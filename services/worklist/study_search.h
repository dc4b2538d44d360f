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

// On whose behalf studies are searched, and who asks for it. Each sees no more than the other may.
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

// A running search. It gives the studies one by one, those with an alert for the user first, and
// each only once. What is shown of them is read afterwards, so that a page costs what it is long.
class StudySearch {
 public:
  // `db` has to be within a transaction as long as the search runs.
  StudySearch(DbClient& db, const TStudySearchRequest& request, const StudySearchUsers& users,
              const StudyValues& values);

  // Nothing after the last one.
  std::optional<FoundStudy> Next();

 private:
  DbStatement query_;
  std::optional<Sql> others_;  // while the studies with an alert are read
  std::unordered_set<int> passed_;
};

// What one answer to a front end holds, which reads long lists page by page.
struct StudyPage {
  std::vector<FoundStudy> studies;
  bool from_first = true;  // the list begins anew: the last study of the page before is gone
  bool is_last = false;
  int end = 0;  // how many studies there are up to the end of this page
};
StudyPage ReadPage(StudySearch& search, const TStudySearchRequest& request);

}  // namespace station
