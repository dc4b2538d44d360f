#pragma once

#include "contract/message_service.h"
#include "database/connection/db_statement.h"

namespace station {

// The folders in which users keep their messages. All users share them.

TMessageFolderInfoList ReadMessageFolders(DbClient& db);
// Keeps a folder from being deleted before the transaction ends. Returns false if there is none.
bool KeepMessageFolder(DbClient& db, int id);

// As BatchSave. Folders may be new together with the one that they lie in, which they name by the
// number that it came with.
TDBPostResultInfo SaveMessageFolders(DbClient& db, TMessageFolderInfoList folders,
                                     TMessageFolderInfoList& saved, TMessageFolderInfoList& refused,
                                     IntArray& sent_keys);

// Its messages are among the deleted ones then.
void DeleteMessageFolderRow(DbClient& db, int id);

}  // namespace station
