#pragma once

#include <optional>
#include <string>
#include <vector>

#include "contract/tessarondel.h"
#include "database/connection/db_statement.h"

namespace station {

// Where the content of an attachment lies: an empty one on no volume, since these take no empty
// files. Copies of a message share its files.
struct AttachmentFile {
  std::string volume_id;
  std::string name;
};

// Saves contents that came with a call, and removes them again unless the call succeeds.
class NewAttachmentFiles {
 public:
  NewAttachmentFiles() = default;
  ~NewAttachmentFiles();
  NewAttachmentFiles(const NewAttachmentFiles&) = delete;

  // In the folder of the sender's address. Throws what TZRDICOMFileSystem::Save does.
  AttachmentFile Save(const TMessageAttachmentInfo& attachment, const std::string& from);
  // Their rows are committed.
  void Keep() { files_.clear(); }

 private:
  std::vector<AttachmentFile> files_;
};

// The name as it fits into its column. It keeps its extension, by which the reader's computer knows
// what to open it with.
std::string FittingFileName(const std::string& name);

// The content; nothing, with a line in the log, when the file isn't there. Throws when its volume
// can't be reached.
std::optional<Binary> ReadAttachment(const AttachmentFile& file);

// Takes a file to another volume, for all attachments that share it. Throws what keeps it from
// that.
void MoveAttachment(const AttachmentFile& file, const std::string& new_volume_id);

// The files of a message, by the GUIDs of its attachments.
struct NamedAttachmentFile : AttachmentFile {
  std::string guid;
};
std::vector<NamedAttachmentFile> FilesOfMessage(DbClient& db, int message_id);

// Has those files deleted that no attachment uses any more. To be called when the rows are gone.
void DeleteUnusedFiles(DbClient& db, const std::vector<NamedAttachmentFile>& files);

// Drops what came ahead of its message a day ago or earlier. The messages keep their attachments.
void DeleteForgottenAttachments(DbClient& db);

}  // namespace station
