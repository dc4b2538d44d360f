#pragma once

#include <string>

#include "contract/message_service.h"
#include "data/access/sql.h"
#include "database/connection/db_statement.h"
#include "services/base/table.h"

namespace station {

// MESSAGES.STATUS. Recipients see rows with status 0 only, each a copy of its own; the others are
// the sender's.
enum MessageStatus {
  kReceivedMessage = 0,
  kDraftMessage = 1,
  kQueuedMessage = 2,  // for a recipient outside, whom an agent of the practice serves
  kSentMessage = 3,
};

// What an address is: MESSAGES.ADDRESSTYPE of the sender's, MESSAGETOUSERLIST.ADDRESSTYPE of a
// recipient's.
enum AddressKind {
  kUserAddress = 0,
  kMailboxAddress = 1,
  kDirectAddress = 2,
  kFacilityAddress = 3,
  kPhoneAddress = 4,
};

enum MessageFolder { kDraftsFolder = 0, kInboxFolder = 1, kSentFolder = 3, kDeletedFolder = 4 };

// The in-box of referral requests.
inline constexpr int kReferralsMailbox = -100;
inline constexpr const char* kReferralsName = "REFERRALS";

extern const Table<TMessageInfo> kMessages;
extern const Table<TMessageToUserInfo> kMessageRecipients;
extern const Table<TMessageAttachmentInfo> kMessageAttachments;

// The user who reads messages. System-wide administrators see everybody's.
struct MessageReader {
  int user_id = 0;
  bool sees_all = false;
};

// The messages that the reader may see: as a FROM clause with MESSAGES M, for lists, where messages
// up to the key `after` may be left out, and as a condition on M, for messages that are known by a
// key.
Sql MessagesOf(const MessageReader& reader, int after = 0);
Sql SeenBy(const MessageReader& reader);

// The messages of a folder that the reader may see and that match the text, as a FROM clause with
// MESSAGES M.
Sql MessagesIn(int folder, const std::string& search, const MessageReader& reader);

// Whole messages, in the order of the keys. Those that aren't there are left out.
TMessageInfoList ReadMessages(DbClient& db, const IntArray& ids);

// Returns an empty record if there is none that the reader may see.
TMessageInfo ReadMessage(DbClient& db, int id, const MessageReader& reader);

}  // namespace station
