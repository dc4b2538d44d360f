#pragma once

#include <string>

#include "contract/tessarondel.h"
#include "database/connection/db_statement.h"
#include "foundation/dates.h"
#include "services/base/table.h"

namespace station {

// Reads and changes the records of users for administrators.

// The user who changes records of users.
struct UserEditor {
  int user_id = -1;
  std::string name;
  bool edits_users = false;  // also others, and what their accounts allow
  bool is_administrator = false;
  std::string session;
};

// What users who are no administrators see of others' passwords. Saving it changes nothing.
std::string HiddenPassword();
// False for none, and for a stored password that comes back, also when another one has taken its
// place meanwhile.
bool IsTypedPassword(const std::string& password);
// What a new password changes in the row of its user.
void AddNewPassword(ColumnValues& columns, const std::string& typed, TDateTime changed = Now());

// Returns a record with the InternalUserID -1 if there is no such user with a group and a role.
TUserInfo ReadUserInfo(DbClient& db, int user_id);
TUserFacilityArray ReadUserFacilities(DbClient& db, int user_id);

// A role is an administrator's with either ISADMIN or ISSYSWIDEADMIN: each may grant the other.
bool IsAdminRole(DbClient& db, int role_id);

// Adds a user, who has to choose another password at once, and returns the ID. Users without a
// password can't log in.
int InsertUserInfo(DbClient& db, const TUserInfo& user, const UserEditor& editor);

// An account is what a user may do and see, and how the user logs in: name, login name, status,
// group, role, facilities, address for messages and password. Only editors of users change
// accounts, and only administrators change those of administrators or make somebody one. All users
// may choose their own password. If the account can't change, the rest of the record is saved. A
// password that somebody else has set has to be changed by its owner. Returns whether the account
// could change. Throws EZRRemoteException if the user is gone.
bool UpdateUserInfo(DbClient& db, const TUserInfo& user, const UserEditor& editor);

// Only administrators delete administrators.
void DeleteUserRow(DbClient& db, int user_id, const UserEditor& editor);

// Changes or adds a user whose record comes from another service and lacks some of the columns.
// Returns the ID. Only for administrators.
int SaveUser(DbClient& db, const TUser& user, const UserEditor& editor);

// Whether the list tells under which name each facility knows the user. TUser records don't.
enum class FacilityNames { Sent, Kept };

// Puts these facilities in place of the user's own. `current` tells which one is being saved.
void ReplaceUserFacilities(DbClient& db, int user_id, const TUserFacilityArray& facilities,
                           int& current, FacilityNames names = FacilityNames::Sent);

}  // namespace station
