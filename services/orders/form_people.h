#pragma once

#include "contract/ris_study_info_service.h"
#include "contract/tessarondel.h"
#include "contract/zrcommontypes.h"
#include "database/connection/db_statement.h"

namespace station {

// The people of a study as orders and study forms show and name them.

// Fills in everybody whom the study has, with the facilities that he may act for and the issuers of
// the patients that he sees. Whoever is no user has the key -1, and so has nobody.
void ReadPeople(DbClient& db, TPatientStudyInfo& study);
TRISPhysicianSummaryInfoList ReadConsultants(DbClient& db, int study);

// Forms name people more freely than a study keeps them: a user by his key, anybody else by name,
// or only the facility where somebody has the role. The functions below are part of a larger
// change, after LockStudies.

// Puts the person in the place of whoever had the role; nobody when nothing is known of him.
// Whoever has it already keeps the time when he got it.
void AssignPerson(DbClient& db, TStudyPlayerType role, const TRISPhysicianSummaryInfo& person,
                  int study);

// Adds those who aren't among the consulting physicians of the study yet.
void AddConsultants(DbClient& db, const TRISPhysicianSummaryInfoList& people, int study);

}  // namespace station
