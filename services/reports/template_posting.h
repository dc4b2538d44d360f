#pragma once

#include "contract/template_manager_service.h"
#include "data/access/sql.h"
#include "database/connection/db_statement.h"

namespace station {

// The user who saves templates, and the user whose templates they are.
struct TemplateAuthor {
  int user_id;
  bool can_change_public;  // those of the practice
  bool can_change_everybody;
};

// Saves what somebody has done to a list of templates, with their documents. A document lies in its
// file before its row names it, and the one that it replaces goes only after that. Refused are new
// templates without a document, names that another template of the same scope has, files that
// belong to another one, and other people's templates.
TDBPostResultInfo PostTemplates(DbClient& db, const TemplateAuthor& author,
                                const TTemplateInfoList& templates, const IntArray& deletions,
                                TTemplateInfoList& saved, TTemplateInfoList& refused,
                                IntArray& sent_keys);

// With all that is saved of them but their documents: front ends send them back.
TTemplateInfoList ListTemplates(DbClient& db, const Sql& condition);

}  // namespace station
