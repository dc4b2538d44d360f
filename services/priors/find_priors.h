#pragma once

#include <string>

#include "database/connection/db_statement.h"
#include "platform/rpc/client.h"

namespace station {

// Finds the priors of a study at all sources of a routing rule, this station or archives, and sends
// them to the rule's destinations. What isn't here yet is requested from its archive and goes out
// once it has come (match_jobs.h). A source may be limited to a number of priors.
//
// A failure is logged and changes nothing.
void ProcessRelevantPriors(DbClient& db, const ServiceConnection& neighbours,
                           const std::string& study_uid, const std::string& rule_id);

}  // namespace station
