/*
 * Turns a password into the text that is stored and compared: without a note it is only encrypted,
 * otherwise encrypted, joined with the note and hashed.
 */
#include "database/password_form.h"

#include "foundation/crypt.h"

namespace station {

PasswordForm MakePasswordForm(std::string_view password, std::string_view account_note) {
  const TZRCrypt crypt;
  if (account_note.empty()) return {crypt.EncryptUnicodeString(password), {}};
  const std::string salted =
      crypt.GetFIPSCompliantEncryptedStr(password, TZRCrypt::GetDefaultIV()).append(account_note);
  std::string old = TZRCrypt::GetDeprecatedFIPSCompliantHashedStr(salted);
  // An empty older digest becomes nullopt, so that it isn't taken for a form to accept.
  return {TZRCrypt::GetFIPSCompliantHashedStr(salted),
          old.empty() ? std::nullopt : std::optional(std::move(old))};
}

}  // namespace station
