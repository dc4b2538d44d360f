#pragma once

#include <string>

#include "contract/tessarondel.h"
#include "contract/zrcommontypes.h"
#include "data/access/sql.h"

namespace station {

// Active users whom a study may name, as pick lists of study forms offer them while somebody types.

struct PhysicianSearch {
  std::string
      text;  // "Smith", "Smith^Jo" or "Smith, Jo"; also the beginning of a number or login name
  TStudyPlayerType role{};
  // He has to belong to all of these facilities and may see patients of all these issuers.
  StringArray facilities = {};
  StringArray issuers = {};
  bool also_without_facility = true;
  bool all = false;  // more than searches usually show
};
TRISPhysicianSummaryInfoList FindPhysicians(DbClient& db, const PhysicianSearch& wanted);

// Those who may have ordered a laboratory test: reading and performing physicians of that name or
// number, all when there is none.
TRISPhysicianSummaryInfoList FindOrderingPhysicians(DbClient& db, const std::string& text);

// To whom a report can be sent: referring physicians and the people of its study, of that facility
// or of none. Without a facility it is -1.
TRISPhysicianSummaryInfoList FindRecipients(DbClient& db, const std::string& name, int facility,
                                            TPhysicianQueryType by, const std::string& study_uid);

}  // namespace station
