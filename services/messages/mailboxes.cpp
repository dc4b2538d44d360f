#include "services/messages/mailboxes.h"

#include <map>

#include "foundation/text.h"
#include "services/base/batch_save.h"
#include "services/base/details.h"
#include "services/messages/direct_addresses.h"
#include "services/messages/message_store.h"

namespace station {
namespace {

const Table<TMailboxInfo> kMailboxes{
    {.name = "MAILBOX",
     .key = "MailboxID",
     .exchangeable = "MailboxName",
     .exchanges_changed_only = true,
     .references = {"FacilityID"},
     .joined = {{"FacilityName", "F.FACILITYNAME"}},
     .joins = "LEFT JOIN FACILITIES F ON F.INTERNALFACILITYID = T.FACILITYID"}};

constexpr const char* kMembersSql = R"(
SELECT B.MAILBOXID, U.USERID, U.USERNAME, U.LASTNAME, U.FIRSTNAME, U.MIDDLENAME,
       U.NAMEPREFIX AS PREFIX, U.NAMESUFFIX AS SUFFIX
  FROM MAILBOXUSER B JOIN USERLIST U ON U.USERID = B.USERID
 ORDER BY U.USERNAME COLLATE UNICODE_CI_AI)";

std::string InMailbox(const TMailboxAddressInfo& address, const std::string& mailbox) {
  return address.MessagingAddress + " is already in mailbox: " + mailbox;
}

// Returns the mailbox that has one of the addresses, unless that goes or is the same.
std::string FindHolder(DbClient& db, const TMailboxInfo& mailbox, const IntArray& deletions) {
  for (const TMailboxAddressInfo& address : mailbox.AddressList) {
    for (OpenQuery holder(db, {"SELECT A.MAILBOXID, M.MAILBOXNAME FROM MAILBOXADDRESS A"
                               " JOIN MAILBOX M ON M.MAILBOXID = A.MAILBOXID"
                               " WHERE UPPER(A.MESSAGINGADDRESS) = UPPER(?)",
                               address.MessagingAddress});
         holder.Fetch();) {
      const int id = holder[0].AsInteger();
      if (id == mailbox.MailboxID || deletions.IndexOf(id) >= 0) continue;
      return InMailbox(address, holder[1].AsString());
    }
  }
  return {};
}

// Callers may have the mailbox from a summary, which leaves its lists absent: then they stay as
// they are.
void SaveDetails(DbClient& db, const TMailboxInfo& mailbox) {
  if (Trim(mailbox.MailboxName).empty()) throw ERecordRefused("The mailbox has no name.");
  // Others may be giving the same address to another mailbox at this moment, so all take turns.
  Value<int>(db, {"SELECT 1 FROM MAILBOX WHERE MAILBOXID = ? WITH LOCK", kReferralsMailbox});
  if (const std::string holder = FindHolder(db, mailbox, {}); !holder.empty())
    throw ERecordRefused(holder);
  const int id = mailbox.MailboxID;
  if (mailbox.UserList.IsPresent()) {
    Execute(db, {"DELETE FROM MAILBOXUSER WHERE MAILBOXID = ?", id});
  }
  for (const TMailboxUserInfo& user : mailbox.UserList) {
    Execute(db, {"UPDATE OR INSERT INTO MAILBOXUSER (MAILBOXID, USERID) VALUES (?, ?)", id,
                 user.UserID});
  }
  if (mailbox.AddressList.IsPresent()) {
    Execute(db, {"DELETE FROM MAILBOXADDRESS WHERE MAILBOXID = ?", id});
  }
  for (const TMailboxAddressInfo& address : mailbox.AddressList) LinkToMailbox(db, id, address);
}

}  // namespace

TMailboxInfoList ReadMailboxSummaries(DbClient& db, const Sql& condition) {
  return ReadAll(db, kMailboxes,
                 {"WHERE %s ORDER BY T.MAILBOXNAME COLLATE UNICODE_CI_AI", condition});
}

TMailboxInfoList ReadMailboxes(DbClient& db, const Sql& condition) {
  TMailboxInfoList mailboxes = ReadMailboxSummaries(db, condition);
  HandOut(Rows<TMailboxUserInfoList>(db, kMembersSql), &TMailboxUserInfo::MailboxID, mailboxes,
          &TMailboxInfo::MailboxID, &TMailboxInfo::UserList);
  HandOut(ReadDirectAddresses(
              db, {"WHERE M.MAILBOXID IS NOT NULL ORDER BY D.DIRECTADDRESS COLLATE UNICODE_CI_AI"},
              "LEFT JOIN"),
          &TMailboxAddressInfo::MailboxID, mailboxes, &TMailboxInfo::MailboxID,
          &TMailboxInfo::AddressList);
  return mailboxes;
}

TDBPostResultInfo SaveMailboxes(DbClient& db, const TMailboxInfoList& mailboxes,
                                const IntArray& deletions, TMailboxInfoList& saved,
                                TMailboxInfoList& refused, IntArray& sent_keys) {
  // An address belongs to one mailbox, or messages to it would be read by another practice's staff.
  std::map<std::string, const TMailboxInfo*> holders;  // among the mailboxes to save
  for (const TMailboxInfo& mailbox : mailboxes) {
    TDBPostResultInfo result;
    result.ErrorMessage = FindHolder(db, mailbox, deletions);
    for (const TMailboxAddressInfo& address : mailbox.AddressList) {
      // A mailbox names an address once for each of its registrations.
      const TMailboxInfo* const holder =
          holders.emplace(ZRUpperCase(Trim(address.MessagingAddress)), &mailbox).first->second;
      if (holder != &mailbox) result.ErrorMessage = InMailbox(address, holder->MailboxName);
    }
    if (result.ErrorMessage.empty()) continue;
    result.Status = TDBResultStatus::dbrsKeyViolation;
    refused.Add(mailbox);
    return result;
  }
  if (deletions.IndexOf(kReferralsMailbox) >= 0) {
    TDBPostResultInfo result;
    result.Status = TDBResultStatus::dbrsCustomError;
    result.ErrorMessage = "The mailbox of referrals can't be deleted";
    return result;
  }
  return BatchSave(db, kMailboxes, mailboxes, deletions, saved, refused, sent_keys,
                   {.stored_key = kReferralsMailbox,
                    .details = [&](TMailboxInfo& mailbox) { SaveDetails(db, mailbox); }});
}

}  // namespace station
