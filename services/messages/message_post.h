#pragma once

#include <map>
#include <string>

#include "services/messages/attachment_files.h"
#include "services/messages/message_store.h"

namespace station {

// Storing and sending messages. Colleagues and mailboxes get a message at once, each a copy of its
// own, so that deleting one leaves the others. Messages to recipients outside the practice are
// queued for an agent that delivers them.

// Makes other senders wait until the scope ends, so that messages appear in the order of their
// keys: clients ask for what came after the last one that they have.
void TakeTurnToPost(DbClient& db);

// Fills in whom the addresses of the recipients mean. Returns why the message can't go to one of
// them, or nothing.
std::string FindRecipients(DbClient& db, TMessageInfo& message);

// Whether this draft was on its way to be stored when the message was sent, a moment ago: later
// ones are conflicts. Within a scope.
bool IsOutrun(DbClient& db, const TMessageInfo& draft);

// Returns why a message can't be changed or sent again: somebody did so since the caller read it,
// or one of those whom it is for can't get it. Within a scope, where the row stays locked until
// that ends.
std::string FindPostConflict(DbClient& db, const TMessageInfo& message);
std::string FindResendConflict(DbClient& db, const TMessageStatusUpdateInfo& known);

// Whether there is anything to store.
bool IsMessageChanged(const TMessageInfo& stored, const TMessageInfo& message);

// The files of a message's attachments: those that came along are saved, the others are files of
// messages that the sender sees, or such that came ahead. Throws when one of them is neither.
using AttachmentFiles = std::map<std::string, AttachmentFile>;
AttachmentFiles FindFiles(DbClient& db, TMessageInfo& message, const MessageReader& sender,
                          NewAttachmentFiles& saved);

// Stores a message, in place of the earlier version if it has a key, and delivers it if it is to be
// sent. Returns its key. Within a scope.
int StoreMessage(DbClient& db, TMessageInfo message, const AttachmentFiles& files, int sender_id);

// Sends a stored message again: to all if it was sent, otherwise to those who have no copy.
void ResendStoredMessage(DbClient& db, int id);

void DeleteStoredMessage(DbClient& db, int id);

}  // namespace station
