#pragma once

#include <string>

#include "contract/zrcommontypes.h"
#include "database/connection/db_statement.h"

namespace station {

// A password as it is stored from now on, with a salt of its own.
struct SaltedPassword {
  explicit SaltedPassword(const std::string& password);

  std::string salt;
  std::string form;
};

// Returns the text that the legacy cipher has hidden; nothing if another cipher has, or if the text
// can't be read.
std::string LegacyText(const std::string& stored);

// The numbers by which callers know why a password was refused.
enum PasswordError {
  kPasswordAccepted = 0,
  kPasswordTooShort = 1,
  kPasswordNotStored = 2,
  kPasswordUnchanged = 3,
  kPasswordWrong = 6,  // the old one, or one of letters alone
};
TErrorResult PasswordResult(PasswordError error, const std::string& message = {});

// Checks that a new password is long enough and not too simple.
TErrorResult CheckNewPassword(const std::string& password);

// Returns false also if there is no such user, or none with a password. Wrong passwords count as in
// a login. Throws EZRRemoteException when there have been too many.
bool IsPasswordOfUser(DbClient& db, int user_id, const std::string& password);

// Lets users change their own password in their session. They have to know the old one.
TErrorResult ChangePassword(DbClient& db, int user_id, const std::string& old_password,
                            const std::string& new_password, const std::string& session);

// Ends all other sessions of the user, so that everybody in them has to know the new password.
void EndOtherSessions(DbClient& db, int user_id, const std::string& session);

}  // namespace station
