#pragma once

#include <string>

#include "contract/tessarondel.h"
#include "contract/zrcommontypes.h"
#include "data/access/sql.h"

namespace station {

// Finds users for the pick lists of forms, while somebody types: active ones, except as stated.

struct PhysicianSearch {
  std::string
      text;  // "Smith", "Smith^Jo" or "Smith, Jo"; also the beginning of a number or login name
  TStudyPlayerType role{};
  // The user has to belong to all of these facilities, and to see patients of all these issuers.
  StringArray facilities = {};
  StringArray issuers = {};
  bool also_without_facility = true;
  bool all = false;  // more than searches usually show
};
TRISPhysicianSummaryInfoList FindPhysicians(DbClient& db, const PhysicianSearch& wanted);

// A condition on USERLIST U: whether the names of a user begin like "Smith", "Smith^Jo" or "Smith,
// Joan Lee MD Dr.". One word may be any of the names. Empty without a name.
Sql IsNamed(const std::string& text);

// Returns physicians who may have ordered a laboratory test: those who read or perform studies and
// have that name or number, also if they have left since. An empty text finds all of them.
TRISPhysicianSummaryInfoList FindOrderingPhysicians(DbClient& db, const std::string& text);

// Returns the users to whom a report can be sent: referring physicians and the people of its study
// who belong to the facility or to none. -1 stands for any facility.
TRISPhysicianSummaryInfoList FindRecipients(DbClient& db, const std::string& name, int facility,
                                            TPhysicianQueryType by, const std::string& study_uid);

}  // namespace station
