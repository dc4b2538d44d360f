#include "services/messages/message_folders.h"

#include <algorithm>
#include <optional>
#include <set>
#include <utility>

#include "data/access/or_null.h"
#include "foundation/text.h"
#include "platform/rpc/exceptions.h"
#include "services/base/batch_save.h"
#include "services/messages/message_store.h"

namespace station {
namespace {

constexpr int kLastOwnFolder = 4;  // the station knows its folders by their numbers

// One whose name another folder has there gets its number behind it.
constexpr const char* kMoveFoldersSql = R"(
  UPDATE MESSAGEFOLDER F
     SET PARENTFOLDERID = :PARENT,
         MESSAGEFOLDERNAME =
             IIF(EXISTS(SELECT 1 FROM MESSAGEFOLDER O
                         WHERE O.MESSAGEFOLDERNAME = F.MESSAGEFOLDERNAME
                           AND O.PARENTFOLDERID IS NOT DISTINCT FROM CAST(:PARENT AS INTEGER)),
                 LEFT(F.MESSAGEFOLDERNAME, 50) || ' (' || F.MESSAGEFOLDERID || ')',
                 F.MESSAGEFOLDERNAME)
   WHERE F.PARENTFOLDERID = :DELETED)";

const Table<TMessageFolderInfo> kFolders{
    {.name = "MESSAGEFOLDER",
     .key = "MessageFolderID",
     .exchangeable = "FolderName",
     .renamed = {{"FolderName", "MESSAGEFOLDERNAME"}, {"FolderOrder", "MESSAGEFOLDERORDER"}},
     .references = {"ParentFolderID"},
     .joined = {{"ParentFolderName", "P.MESSAGEFOLDERNAME"}},
     .joins = "LEFT JOIN MESSAGEFOLDER P ON P.MESSAGEFOLDERID = T.PARENTFOLDERID"}};

// Null at the top, and for a folder that is gone.
std::optional<int> PlaceOf(DbClient& db, int id) {
  return Value<int>(db, {"SELECT PARENTFOLDERID FROM MESSAGEFOLDER WHERE MESSAGEFOLDERID = ?", id});
}

// All users see it. Front ends show folders below the one that they lie in.
void CheckIsFound(DbClient& db, const TMessageFolderInfo& folder) {
  if (Trim(folder.FolderName).empty()) throw ERecordRefused("A folder needs a name");
  if (folder.ParentFolderID > 0 && !KeepMessageFolder(db, folder.ParentFolderID)) {
    throw ERecordRefused("The folder that " + folder.FolderName + " lies in has been deleted.");
  }
  std::set<int> passed{folder.MessageFolderID};
  for (int place = folder.ParentFolderID; place > 0; place = PlaceOf(db, place).value_or(0)) {
    if (passed.insert(place).second) continue;
    throw ERecordRefused("The folder " + folder.FolderName + " can't lie within itself.");
  }
}

// Whether one of these new folders is to hold the folder. Some callers give -1 to the first new one
// and to all that lie nowhere.
bool IsInOneOf(const TMessageFolderInfoList& folders, const TMessageFolderInfo& folder) {
  return folder.ParentFolderID < 0 && std::ranges::any_of(folders, [&](const auto& other) {
           return other.MessageFolderID == folder.ParentFolderID &&
                  other.MessageFolderID != other.ParentFolderID;
         });
}

}  // namespace

TMessageFolderInfoList ReadMessageFolders(DbClient& db) {
  return ReadAll(db, kFolders, {"ORDER BY T.MESSAGEFOLDERORDER"});
}

bool KeepMessageFolder(DbClient& db, int id) {
  return Value<int>(db, {"SELECT 1 FROM MESSAGEFOLDER WHERE MESSAGEFOLDERID = ? WITH LOCK", id})
      .has_value();
}

TDBPostResultInfo SaveMessageFolders(DbClient& db, TMessageFolderInfoList folders,
                                     TMessageFolderInfoList& saved, TMessageFolderInfoList& refused,
                                     IntArray& sent_keys) {
  TDBPostResultInfo result;
  while (!folders.empty()) {
    TMessageFolderInfoList now, later;
    for (const TMessageFolderInfo& folder : folders) {
      if (IsInOneOf(folders, folder)) {
        later.Add(folder);
      } else if (IsInOneOf(refused, folder)) {
        refused.Add(folder);
      } else {
        int& place = now.Add(folder).ParentFolderID;
        const int holder = place < 0 ? sent_keys.IndexOf(place) : -1;
        if (holder >= 0) place = saved[holder].MessageFolderID;
        if (!kFolders.Contains(db, place)) place = 0;  // a colleague has deleted it
      }
    }
    if (later.size() == folders.size()) std::swap(now, later);  // each lies in another one
    const std::size_t refused_before = refused.size();
    const TDBPostResultInfo step =
        BatchSave(db, kFolders, now, {}, saved, refused, sent_keys,
                  {.details = [&](TMessageFolderInfo& each) { CheckIsFound(db, each); }});
    if (step.Status != TDBResultStatus::dbrsSuccess) result = step;
    if (step.Status != TDBResultStatus::dbrsSuccess && refused.size() == refused_before) break;
    folders = std::move(later);
  }
  return result;
}

void DeleteMessageFolderRow(DbClient& db, int id) {
  if (id <= kLastOwnFolder) throw EROException("This folder can't be deleted");
  KeepMessageFolder(db, id);  // until those are done who are just filing something there
  Execute(db, {"UPDATE MESSAGES SET MESSAGEFOLDERID = ? WHERE MESSAGEFOLDERID = ?", kDeletedFolder,
               id});
  const int parent = PlaceOf(db, id).value_or(0);
  kFolders.Delete(db, id);
  // Where no two have one name.
  Execute(db, kMoveFoldersSql, {{"PARENT", OrNull(parent)}, {"DELETED", id}});
}

}  // namespace station
