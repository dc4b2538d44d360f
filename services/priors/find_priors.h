#pragma once

#include <string>

#include "database/connection/db_statement.h"
#include "platform/rpc/client.h"

namespace station {

// Finds the priors of a study at all sources of a routing rule, this station or archives, and sends
// them to the rule's destinations. Studies in an archive are requested first, and sent when they
// have arrived (match_jobs.h). A rule may limit the number of priors from a source.
//
// Failures are logged; then nothing is changed.
void ProcessRelevantPriors(DbClient& db, const ServiceConnection& neighbours,
                           const std::string& study_uid, const std::string& rule_id);

}  // namespace station
