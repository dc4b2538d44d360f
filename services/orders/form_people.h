#pragma once

#include "contract/ris_study_info_service.h"
#include "contract/tessarondel.h"
#include "contract/zrcommontypes.h"
#include "database/connection/db_statement.h"

namespace station {

// The people of a study as orders and study forms show and name them.

// Fills in the study's people, each with the facilities that they may act for and the issuers of
// the patients that they see. People who aren't users have the key -1, and so have empty roles.
void ReadPeople(DbClient& db, TPatientStudyInfo& study);
TRISPhysicianSummaryInfoList ReadConsultants(DbClient& db, int study);

// Forms name people in three ways: users by key, others by name, and some only by the facility
// where they work. Call the functions below in a ChangeScope, after LockStudies.

// Returns whether the form names anybody for the role. A performing physician or technologist needs
// a name, others may be known by their facility alone.
bool HasPerson(TStudyPlayerType role, const TRISPhysicianSummaryInfo& person);

// Adds the names of users whom a form tells by key alone: forms that are compared know people by
// name.
void AddNamesOfUsers(DbClient& db, TPatientStudyInfo& study);

// Whether somebody whom the study names without an account has one by now.
bool NamesNewUser(DbClient& db, const TPatientStudyInfo& study);

// Gives the role to this person instead of the present one. An empty person leaves the role empty.
// If the person has the role already, the time of the assignment stays.
void AssignPerson(DbClient& db, TStudyPlayerType role, const TRISPhysicianSummaryInfo& person,
                  int study);

// Adds the people who aren't consulting physicians of the study yet.
void AddConsultants(DbClient& db, const TRISPhysicianSummaryInfoList& people, int study);

// Lets the study have these consulting physicians alone. If it has, devices may go on to correct
// them.
void ReplaceConsultants(DbClient& db, const TRISPhysicianSummaryInfoList& people, int study);

}  // namespace station
