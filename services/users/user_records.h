#pragma once

#include <string>

#include "contract/tessarondel.h"
#include "database/connection/db_statement.h"

namespace station {

// Users as those see them who administer them.

// Who changes users' records.
struct UserEditor {
  int user_id = -1;
  std::string name;
  bool edits_users = false;  // also others, and what their accounts allow
  bool is_administrator = false;
  std::string session;
};

// What others than its owner and administrators see of a password. Saving it changes nothing.
std::string HiddenPassword();

// Has the InternalUserID -1 when there is no such user, or one without a group or a role.
TUserInfo ReadUserInfo(DbClient& db, int user_id);
TUserFacilityArray ReadUserFacilities(DbClient& db, int user_id);

// By ISADMIN or ISSYSWIDEADMIN: whoever has either may also give the other.
bool IsAdminRole(DbClient& db, int role_id);

// Adds a user, who has to choose another password at once. Without any he can't log in. Returns his
// ID.
int InsertUserInfo(DbClient& db, const TUserInfo& user, const UserEditor& editor);

// A user's account is what he may do and see, and how he logs in: his name, login name, status,
// group, role, facilities, address for messages and password. It changes only for editors of users,
// and that of an administrator only for administrators, who alone make somebody one; but everybody
// may choose his own password. For others the rest of the record is saved. A password that somebody
// has set has to be changed by its owner. Returns whether the account could change. Throws
// EZRRemoteException when the user is gone.
bool UpdateUserInfo(DbClient& db, const TUserInfo& user, const UserEditor& editor);

// Only administrators delete administrators.
void DeleteUserRow(DbClient& db, int user_id, const UserEditor& editor);

// The same for records as other services have them, which lack some of the columns. Changes the
// user of that ID, or adds him; answers his ID. Only for administrators.
int SaveUser(DbClient& db, const TUser& user, const UserEditor& editor);

// By what name a facility knows the user: records of the TUser kind come without it.
enum class FacilityNames { Sent, Kept };

// Puts these facilities in place of the user's own. `current` tells which one is being saved.
void ReplaceUserFacilities(DbClient& db, int user_id, const TUserFacilityArray& facilities,
                           int& current, FacilityNames names = FacilityNames::Sent);

}  // namespace station
