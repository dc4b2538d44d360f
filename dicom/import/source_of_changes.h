#pragma once

#include <exception>
#include <string>

#include "database/connection/db_statement.h"
#include "foundation/log.h"

namespace station {

// While it lasts the database knows from which station changes come, which needs no copy of them.
class SourceOfChanges {
 public:
  SourceOfChanges(DbConnection& connection, const std::string& ae_title) : connection_(connection) {
    if (!ae_title.empty()) Set(ae_title);
  }
  ~SourceOfChanges() {
    if (!is_set_) return;
    try {
      Set(nullptr);
    } catch (const std::exception& failure) {
      LogMsgFmt("SourceOfChanges - Exception %s", failure.what());
    }
  }

 private:
  void Set(const DbValue& ae_title) {
    DbStatement set(connection_,
                    "SELECT RDB$SET_CONTEXT('USER_SESSION', 'SOURCEAETITLE', CAST(:TITLE AS"
                    " VARCHAR(16))) FROM RDB$DATABASE");
    set.Open({{"TITLE", ae_title}});
    set.Fetch();
    is_set_ = true;
  }

  DbConnection& connection_;
  bool is_set_ = false;
};

}  // namespace station
