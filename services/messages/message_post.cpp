#include "services/messages/message_post.h"

#include <algorithm>
#include <map>
#include <optional>
#include <utility>

#include "data/access/or_null.h"
#include "foundation/dates.h"
#include "foundation/guid.h"
#include "foundation/text.h"
#include "foundation/utc_offset.h"
#include "platform/rpc/exceptions.h"
#include "services/base/rows.h"

namespace station {
namespace {

constexpr int kMixedMessage = 2;  // MESSAGETYPE: for telephones as well
constexpr int kPhoneMessage = 1;

constexpr int kLongestSubject = 250;

TDateTime NowInUTC() {
  return ConvertTimeToUTC(GetLocalUTCOffset(), Now());
}

std::string NewGUID() {
  return "{" + CreateGUIDStrWithDashes() + "}";
}

bool IsSent(int status) {
  return status == 2 || status == 3 || status == 4 || status == 6;
}
bool HasFailed(int status) {
  return status == 5 || status == 7;
}

bool IsLocal(const TMessageToUserInfo& recipient) {
  return recipient.AddressType <= kMailboxAddress;
}

// What a row in the list of all recipients doesn't have: a message of its own.
const DbValue kNone;

using Recipients = std::vector<const TMessageToUserInfo*>;

// When the message was sent, by its status.
DbValue SendTimeOf(const TMessageInfo& message) {
  if (message.Status == kDraftMessage || message.Status < 0) return {};
  if (message.Status < kSentMessage || message.SendTime <= 0) return NowInUTC();
  return ConvertTimeToUTC(GetLocalUTCOffset(), message.SendTime);
}

int InsertRecipient(DbClient& db, const TMessageInfo& message, TMessageToUserInfo recipient,
                    const ColumnValues& also) {
  recipient.InternalMessageToUserID = 0;
  // Who has opened the draft has read nobody's copy.
  if (message.Status == kReceivedMessage)
    recipient.FirstReadTime = recipient.RecentReadTime = kNoDate;
  ColumnValues values{{"SUBJECT", message.Subject}, {"USERID", recipient.UserID}};
  values.insert(values.end(), also.begin(), also.end());
  return kMessageRecipients.Insert(db, recipient, values);
}

int InsertMessage(DbClient& db, const TMessageInfo& message, const Recipients& recipients,
                  const AttachmentFiles& files, int recipient_list = 0) {
  TMessageInfo stored = message;
  stored.UTCOffset = GetLocalUTCOffset();
  const bool is_new = message.MessageID < 1;
  ColumnValues also{
      {"CREATETIME", is_new ? NowInUTC() : ConvertTimeToUTC(stored.UTCOffset, message.CreateTime)},
      {"SENDTIME", SendTimeOf(message)},
      {"RECIPIENTLIST", OrNull(recipient_list)}};
  if (!is_new) also.push_back({"MESSAGEID", message.MessageID});
  const int id = kMessages.Insert(db, stored, also);

  for (const TMessageToUserInfo* each : recipients) {
    InsertRecipient(db, message, *each, {{"MESSAGEID", id}});
  }
  for (const TMessageAttachmentInfo& each : message.AttachmentList) {
    const AttachmentFile& file = files.at(each.AttachmentGUID);
    TMessageAttachmentInfo attachment = each;
    attachment.InternalAttachmentID = 0;
    attachment.MessageID = id;
    attachment.FileExists = true;
    attachment.FileName = FittingFileName(attachment.FileName);
    // An attachment of a changed message keeps the name by which clients know it.
    if (is_new) attachment.AttachmentGUID = NewGUID();
    kMessageAttachments.Insert(db, attachment,
                               {{"VOLUMEID", file.volume_id}, {"LOCALFILEID", file.name}});
  }
  return id;
}

Recipients All(const TMessageInfo& message) {
  Recipients all;
  for (const TMessageToUserInfo& recipient : message.ToUserList) all.push_back(&recipient);
  return all;
}

// A colleague or a mailbox: ADDRESSTYPE and USERID.
using Owner = std::pair<int, int>;

// Who has which copy of a message, behind the key `after`. Copies share its GUID. Joined so, the
// database looks for them first, and then for their owners.
std::map<Owner, int> Copies(DbClient& db, const std::string& guid, int after = 0) {
  std::map<Owner, int> copies;
  for (OpenQuery row(db, {"SELECT T.ADDRESSTYPE, T.USERID, M.MESSAGEID FROM MESSAGES M"
                          " LEFT JOIN MESSAGETOUSERLIST T ON T.MESSAGEID = M.MESSAGEID"
                          " WHERE M.MESSAGEGUID = ? AND M.STATUS = 0 AND M.MESSAGEID + 0 > ?",
                          guid, after});
       row.Fetch();) {
    if (row[1].IsNull()) continue;
    copies.try_emplace({row[0].AsInteger(), row[1].AsInteger()}, row[2].AsInteger());
  }
  return copies;
}

// Who has which copy of the message that is answered; its sender has the message itself.
std::map<Owner, int> AnsweredCopies(DbClient& db, int answered) {
  if (answered < 1) return {};
  const auto guid =
      Value<std::string>(db, {"SELECT MESSAGEGUID FROM MESSAGES WHERE MESSAGEID = ?", answered});
  if (!guid || guid->empty()) return {};
  std::map<Owner, int> copies = Copies(db, *guid);
  for (OpenQuery row(db, {"SELECT FROMUSERID, MESSAGEID FROM MESSAGES"
                          " WHERE MESSAGEGUID = ? AND STATUS > 0 AND FROMUSERID IS NOT NULL",
                          *guid});
       row.Fetch();) {
    copies.try_emplace({kUserAddress, row[0].AsInteger()}, row[1].AsInteger());
  }
  return copies;
}

// Names all recipients of a message in a list that its copies share: a list in each of hundreds
// would take seconds to write. Returns the places in it.
IntArray InsertRecipientList(DbClient& db, const TMessageInfo& copy, int list) {
  IntArray places;
  for (const TMessageToUserInfo& each : copy.ToUserList) {
    // Somebody else may get a colleague's former name. Messages follow the names of mailboxes.
    const DbValue user = each.AddressType == kUserAddress ? DbValue(each.UserID) : kNone;
    places.push_back(InsertRecipient(
        db, copy, each, {{"MESSAGEID", kNone}, {"USERID", user}, {"RECIPIENTLIST", list}}));
  }
  return places;
}

// Whose copy the recipient's is, if the station brings it there. To a Direct address an agent does,
// until the message has arrived: then it is for whom the address belongs to.
std::optional<Owner> FindOwner(DbClient& db, const TMessageInfo& message,
                               const TMessageToUserInfo& recipient) {
  if (IsLocal(recipient)) return Owner{recipient.AddressType, recipient.UserID};
  if (message.Status != kReceivedMessage) return {};
  OpenQuery row(db,
                {"SELECT 0, INTERNALUSERID FROM DIRECTREGISTERED"
                 " WHERE UPPER(DIRECTADDRESS) = UPPER(?) AND INTERNALUSERID > 0 AND ? = 2"
                 " UNION ALL SELECT 1, MAILBOXID FROM MAILBOXADDRESS"
                 " WHERE UPPER(MESSAGINGADDRESS) = UPPER(?)",
                 recipient.MessagingAddress, recipient.AddressType, recipient.MessagingAddress});
  if (!row.Fetch()) return {};
  return Owner{row[0].AsInteger(), row[1].AsInteger()};
}

// Gives each colleague and each mailbox a copy, unless there is one with a key behind `after`.
// Returns the first one's key.
int Deliver(DbClient& db, const TMessageInfo& message, const AttachmentFiles& files,
            int after = 0) {
  std::map<Owner, int> copies = Copies(db, message.MessageGUID, after);
  const std::map<Owner, int> answered = AnsweredCopies(db, message.ReplyMessageID);
  const bool has_list = message.ToUserList.size() > 1;
  int first = 0;
  IntArray places;
  for (std::size_t i = 0; i < message.ToUserList.size(); ++i) {
    const TMessageToUserInfo& recipient = message.ToUserList[i];
    const std::optional<Owner> owner = FindOwner(db, message, recipient);
    if (!owner || copies.contains(*owner)) continue;
    TMessageInfo copy = message;
    copy.MessageID = 0;
    copy.Status = kReceivedMessage;
    copy.MessageFolderID = kInboxFolder;
    const auto replied = answered.find(*owner);
    copy.ReplyMessageID = replied == answered.end() ? 0 : replied->second;
    const int id = InsertMessage(db, copy, {}, files, has_list ? first : 0);
    copies[*owner] = id;
    if (first == 0) first = id;
    if (has_list && places.empty()) {
      Execute(db, {"UPDATE MESSAGES SET RECIPIENTLIST = MESSAGEID WHERE MESSAGEID = ?", id});
      places = InsertRecipientList(db, copy, first);
    }
    InsertRecipient(db, copy, recipient,
                    {{"MESSAGEID", id}, {"LISTPLACE", has_list ? DbValue(places[i]) : kNone}});
  }
  return first;
}

bool HasPhone(DbClient& db, int user_id) {
  return Call(db, "GETUSERHASIM", {{"USERID", user_id}})["HASIM"].AsBoolean();
}

// The last key of the copies that don't keep the message, as it was stored, from going to their
// owners once more. Colleagues have theirs of one that failed or still waits. One that was sent
// goes to all again, but not for a second click.
int LastEarlierCopy(DbClient& db, const TMessageInfo& stored) {
  if (stored.Status < kSentMessage || HasFailed(stored.Status)) return 0;
  return Value<int>(db, {"SELECT MAX(MESSAGEID) FROM MESSAGES WHERE MESSAGEGUID = ?"
                         " AND CREATETIME < DATEADD(-10 SECOND TO UTC_NOW())",
                         stored.MessageGUID})
      .value_or(0);
}

// The same for a message that may have another text or other attachments now. One that has only
// other recipients goes to the new ones.
int LastOutdatedCopy(DbClient& db, const TMessageInfo& message) {
  const TMessageInfo stored = ReadMessage(db, message.MessageID, {.sees_all = true});
  TMessageInfo former = stored;
  former.Status = message.Status;
  if (!IsMessageChanged(former, message)) return LastEarlierCopy(db, stored);
  former.ToUserList = message.ToUserList;
  if (!IsMessageChanged(former, message)) return 0;
  return Value<int>(
             db, {"SELECT MAX(MESSAGEID) FROM MESSAGES WHERE MESSAGEGUID = ?", message.MessageGUID})
      .value_or(0);
}

std::string SentAt(const DbStatement& row) {
  return ZRDateTimeToStr(row["SENT"].AsDateTime());
}

// The stored row, which nobody changes until the scope ends.
Statement LockedRow(int id) {
  return {
      "SELECT STATUS, MESSAGETYPE, DATEADD(MINUTE, UTCOFFSET, SENDTIME) AS SENT,"
      " DATEADD(MINUTE, UTCOFFSET, LASTUPDATETIME) AS CHANGED"
      " FROM MESSAGES WHERE MESSAGEID = ? WITH LOCK",
      id};
}

}  // namespace

void TakeTurnToPost(DbClient& db) {
  RequireChangeScope(db);
  Value<int>(db, {"SELECT 1 FROM MESSAGEFOLDER WHERE MESSAGEFOLDERID = ? WITH LOCK", kInboxFolder});
}

std::string FindRecipients(DbClient& db, TMessageInfo& message) {
  if (message.Status == kQueuedMessage && message.AddressType == kFacilityAddress &&
      !Value<int>(db, "SELECT FIRST 1 1 FROM DIRECTREGISTERED WHERE INTERNALUSERID > 0")) {
    return "There is no physician direct address registered, So facility direct address cannot be"
           " used as from address!";
  }
  if (message.Status == kQueuedMessage && message.ToUserList.empty()) {
    return "Please choose who is to get the message.";
  }
  int direct_addresses = 0;
  for (TMessageToUserInfo& recipient : message.ToUserList) {
    const std::string& address = recipient.MessagingAddress;
    if (recipient.AddressType == kUserAddress) {
      // Whoever wrote the message that is answered may have another name by now, and somebody else
      // that one. Only an account that is gone gives way to the one that has its name.
      OpenQuery user(
          db, {"SELECT U.USERID, R.CANACCESSMESSAGING, U.USERNAME,"
               " IIF(U.STATUS = 'INACTIVE' OR U.MARKFORDELETION = 'Y', 'Y', 'N') FROM USERLIST U"
               " JOIN ROLELIST R ON R.ROLEID = U.ROLEID"
               " WHERE U.USERID = COALESCE("
               "(SELECT W.USERID FROM USERLIST W WHERE W.USERID = COALESCE(CAST(? AS INTEGER),"
               " (SELECT M.FROMUSERID FROM MESSAGES M WHERE M.MESSAGEID = ?"
               " AND M.ADDRESSTYPE = 0 AND M.FROMUSERADDRESS = ?))), USER_CALLED(?))",
               OrNull(recipient.UserID), message.ReplyMessageID, address, address});
      if (!user.Fetch()) return "Invalid address : " + address;
      if (user[1].AsString() != "Y")
        return "User " + user[2].AsString() + " has no messaging privilege";
      if (message.Status == kQueuedMessage && user[3].AsBoolean())
        return "The account of " + user[2].AsString() +
               " is inactive: nobody would read the message";
      recipient.UserID = user[0].AsInteger();
    } else if (recipient.AddressType == kMailboxAddress) {
      const bool is_known = recipient.UserID > 0 || recipient.UserID == kReferralsMailbox;
      const auto mailbox = Value<int>(
          db, is_known
                  ? Statement("SELECT MAILBOXID FROM MAILBOX WHERE MAILBOXID = ?", recipient.UserID)
                  : Statement("SELECT MAILBOXID FROM MAILBOX WHERE MAILBOXNAME = ?", address));
      const bool is_referral = ZRUpperCase(address) == kReferralsName;
      if (!mailbox && !is_referral) return "Invalid address : " + address;
      recipient.UserID = mailbox.value_or(kReferralsMailbox);
    } else if (recipient.AddressType == kDirectAddress ||
               recipient.AddressType == kFacilityAddress) {
      if (++direct_addresses > 1) return "Only one direct address allowed";
    }
  }
  return {};
}

bool IsOutrun(DbClient& db, const TMessageInfo& draft) {
  if (draft.MessageID < 1 || draft.Status != kDraftMessage) return false;
  OpenQuery row(db, LockedRow(draft.MessageID));
  return row.Fetch() && IsSent(row["STATUS"].AsInteger()) &&
         !IsSameTime(draft.SendTime, row["SENT"].AsDateTime()) &&
         IsSameTime(draft.LastUpdateTime, row["CHANGED"].AsDateTime());
}

std::string FindPostConflict(DbClient& db, const TMessageInfo& message) {
  if (message.MessageID < 1) return {};
  OpenQuery row(db, LockedRow(message.MessageID));
  if (!row.Fetch() || IsSameTime(row["CHANGED"].AsDateTime(), message.LastUpdateTime)) return {};
  const int status = row["STATUS"].AsInteger();
  if (IsSent(status)) return "The message has already been sent by someone at " + SentAt(row) + ".";
  if (HasFailed(status) && (message.Status == kDraftMessage ||
                            !IsSameTime(message.SendTime, row["SENT"].AsDateTime()))) {
    return "The message has already been sent at " + SentAt(row) + " and failed.";
  }
  return "The message has already been changed by someone at " +
         ZRDateTimeToStr(row["CHANGED"].AsDateTime()) + ".";
}

std::string FindResendConflict(DbClient& db, const TMessageStatusUpdateInfo& known) {
  OpenQuery row(db, LockedRow(known.MessageID));
  if (!row.Fetch()) return {};
  TMessageInfo message = ReadMessage(db, known.MessageID, {.sees_all = true});
  message.Status = kQueuedMessage;
  if (const std::string refusal = FindRecipients(db, message); !refusal.empty()) return refusal;
  if (row["MESSAGETYPE"].AsInteger() == kPhoneMessage) return {};
  const int status = row["STATUS"].AsInteger();
  const bool was_draft = known.Status == kDraftMessage;
  if ((was_draft || HasFailed(known.Status)) && IsSent(status))
    return "The message has already been sent by someone at " + SentAt(row) + ".";
  if (was_draft && HasFailed(status))
    return "The message has already been sent at " + SentAt(row) + " and failed.";
  return {};
}

bool IsMessageChanged(const TMessageInfo& stored, const TMessageInfo& message) {
  const auto facts = [](const TMessageInfo& m) {
    return std::tie(m.Status, m.FromUserAddress, m.Subject, m.MessageText, m.MessageHTML);
  };
  const auto is_same_recipient = [](const TMessageToUserInfo& a, const TMessageToUserInfo& b) {
    return a.MessagingAddress == b.MessagingAddress && a.AddressType == b.AddressType &&
           a.UserType == b.UserType;
  };
  const auto is_same_attachment = [](const TMessageAttachmentInfo& a,
                                     const TMessageAttachmentInfo& b) {
    // Each post gives them new keys. What was stored before keeps its name.
    return a.InternalAttachmentID == b.InternalAttachmentID ||
           (b.FileExists && a.AttachmentGUID == b.AttachmentGUID);
  };
  return stored.MessageID == 0 || facts(stored) != facts(message) ||
         !std::ranges::equal(stored.ToUserList, message.ToUserList, is_same_recipient) ||
         !std::ranges::equal(stored.AttachmentList, message.AttachmentList, is_same_attachment);
}

AttachmentFiles FindFiles(DbClient& db, TMessageInfo& message, const MessageReader& sender,
                          NewAttachmentFiles& saved) {
  AttachmentFiles files;
  for (TMessageAttachmentInfo& each : message.AttachmentList) {
    if (!each.FileExists) {
      each.AttachmentGUID = NewGUID();
      files[each.AttachmentGUID] = saved.Save(each, message.FromUserAddress);
      each.FileSize = static_cast<int>(each.FileContent.size());
      continue;
    }
    OpenQuery row(db, {"SELECT A.VOLUMEID, A.LOCALFILEID, A.FILENAME, A.FILESIZE"
                       " FROM MESSAGEATTACHMENTLIST A"
                       " LEFT JOIN MESSAGES M ON M.MESSAGEID = A.MESSAGEID"
                       " WHERE A.ATTACHMENTGUID = ? AND (A.MESSAGEID IS NULL OR %s)",
                       each.AttachmentGUID, SeenBy(sender)});
    if (!row.Fetch()) throw EROException("There is no such attachment: " + each.FileName);
    files[each.AttachmentGUID] = {row[0].AsString(), row[1].AsString()};
    // Front ends may name its GUID alone.
    if (each.FileName.empty()) each.FileName = row[2].AsString();
    if (each.FileSize == 0) each.FileSize = row[3].AsInteger();
  }
  return files;
}

int StoreMessage(DbClient& db, TMessageInfo message, const AttachmentFiles& files, int sender_id) {
  RequireChangeScope(db);
  const bool is_new = message.MessageID < 1;
  if (is_new || message.MessageGUID.empty()) message.MessageGUID = NewGUID();
  message.FromUserID = sender_id;
  message.FailSendTimes = 0;
  message.Subject = TrimAndTruncate(message.Subject, kLongestSubject);

  std::vector<NamedAttachmentFile> earlier;
  int outdated = 0;
  if (!is_new) {
    outdated = LastOutdatedCopy(db, message);
    earlier = FilesOfMessage(db, message.MessageID);
    Execute(db, {"DELETE FROM MESSAGES WHERE MESSAGEID = ?", message.MessageID});
  }
  if (message.Status == kReceivedMessage) {
    // Nobody's own row: only the recipients have it.
    const int id = std::ranges::any_of(message.ToUserList, IsLocal)
                       ? Deliver(db, message, files)
                       : InsertMessage(db, message, All(message), files);
    DeleteUnusedFiles(db, earlier);
    return id;
  }

  const bool is_sent = message.Status == kQueuedMessage;
  // It may still tell when an earlier attempt was, or the message that it forwards.
  if (is_sent) message.SendTime = 0;
  // So may its folder, which is where the message lies that it forwards.
  const int folder = message.MessageFolderID;
  if (is_sent && (folder <= kInboxFolder || folder == kDeletedFolder)) {
    message.MessageFolderID = kSentFolder;
  } else if (message.Status == kDraftMessage &&
             (folder == kInboxFolder || (is_new && folder <= kDeletedFolder))) {
    message.MessageFolderID = kDraftsFolder;
  }
  const bool is_mixed = is_sent && message.MessageType == kMixedMessage && HasPhone(db, sender_id);
  const bool waits_for_agent =
      std::ranges::any_of(message.ToUserList, [&](const TMessageToUserInfo& recipient) {
        return !IsLocal(recipient) && !(is_mixed && recipient.AddressType == kPhoneAddress);
      });
  if (is_sent && !waits_for_agent) message.Status = kSentMessage;
  const int id = InsertMessage(db, message, All(message), files);
  if (is_sent) Deliver(db, message, files, outdated);
  if (is_mixed) {
    TMessageInfo to_phones = message;
    to_phones.MessageID = 0;
    to_phones.MessageGUID = NewGUID();
    to_phones.Status = kQueuedMessage;
    to_phones.MessageType = kPhoneMessage;
    to_phones.AddressType = kPhoneAddress;
    Recipients phones = All(message);
    std::erase_if(phones, [](const auto* each) { return each->AddressType != kPhoneAddress; });
    InsertMessage(db, to_phones, phones, files);
  }
  DeleteUnusedFiles(db, earlier);
  return id;
}

void ResendStoredMessage(DbClient& db, int id) {
  RequireChangeScope(db);
  const TMessageInfo message = ReadMessage(db, id, {.sees_all = true});
  AttachmentFiles files;
  for (const NamedAttachmentFile& file : FilesOfMessage(db, id)) files[file.guid] = file;
  const bool waits_for_agent = !std::ranges::all_of(message.ToUserList, IsLocal);
  const int earlier = LastEarlierCopy(db, message);
  Execute(db, {"UPDATE MESSAGES SET STATUS = ?, MESSAGEFOLDERID = ?, SENDTIME = ?,"
               " FAILSENDTIMES = 0 WHERE MESSAGEID = ?",
               waits_for_agent ? kQueuedMessage : kSentMessage, kSentFolder, NowInUTC(), id});
  Deliver(db, message, files, earlier);
}

void DeleteStoredMessage(DbClient& db, int id) {
  RequireChangeScope(db);
  const std::vector<NamedAttachmentFile> files = FilesOfMessage(db, id);
  Execute(db, {"DELETE FROM MESSAGES WHERE MESSAGEID = ?", id});
  DeleteUnusedFiles(db, files);
}

}  // namespace station
