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

// What the callers know refused passwords by.
enum PasswordError {
  kPasswordAccepted = 0,
  kPasswordTooShort = 1,
  kPasswordNotStored = 2,
  kPasswordUnchanged = 3,
  kPasswordWrong = 6,  // the old one, or one of letters alone
};
TErrorResult PasswordResult(PasswordError error, const std::string& message = {});

// Whether a new password is long enough and not too simple.
TErrorResult CheckNewPassword(const std::string& password);

// False for a user who isn't there or has no password. Wrong ones count as in a login; throws
// EZRRemoteException when there have been too many.
bool IsPasswordOfUser(DbClient& db, int user_id, const std::string& password);

// For the user himself, who knows the old one, in his session.
TErrorResult ChangePassword(DbClient& db, int user_id, const std::string& old_password,
                            const std::string& new_password, const std::string& session);

// Whoever logged in with an old password has to show that he knows the new one.
void EndOtherSessions(DbClient& db, int user_id, const std::string& session);

}  // namespace station
