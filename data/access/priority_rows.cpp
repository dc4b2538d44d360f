// Apart from priority_model.cpp, which front ends have without the database.

#include "data/access/priority_model.h"
#include "database/connection/db_statement.h"

namespace station {

TZRPriorityListModel TZRPriorityListModel::Read(DbConnection& connection) {
  TZRPriorityListModel model;
  DbStatement query(connection,
                    "SELECT PRIORITYID, PRIORITYNAME, PRIORITYVALUE, FONTCOLOR FROM PRIORITY"
                    " ORDER BY PRIORITYVALUE");
  for (query.Open(); query.Fetch();) {
    TZRPriorityInfo& priority = model.priorities.Add();
    priority.PriorityID = query[0].AsInteger();
    priority.PriorityName = query[1].AsString();
    priority.PriorityValue = query[2].AsInteger();
    priority.FontColor = query[3].AsInteger();
  }
  return model;
}

}  // namespace station
