#include "services/messages/attachment_files.h"

#include <cctype>
#include <filesystem>
#include <span>

#include "data/storage/dicom_file_system.h"
#include "database/connection/pools.h"
#include "foundation/files.h"
#include "foundation/guid.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "platform/rpc/exceptions.h"
#include "services/base/rows.h"

namespace station {
namespace {

std::vector<NamedAttachmentFile> ReadFiles(DbClient& db, const Sql& condition) {
  std::vector<NamedAttachmentFile> files;
  for (OpenQuery row(db, {"SELECT ATTACHMENTGUID, VOLUMEID, LOCALFILEID FROM MESSAGEATTACHMENTLIST"
                          " WHERE %s AND FILEEXISTS = 'Y' AND LOCALFILEID > ''",
                          condition});
       row.Fetch();) {
    files.push_back(
        {{row["VOLUMEID"].AsString(), row["LOCALFILEID"].AsString()}, row[0].AsString()});
  }
  return files;
}

// Should the station break off before the file has its row, nothing else would name it. Once this
// is due, a file that has one stays.
void DeleteUnlessRecorded(const AttachmentFile& file) {
  const LentConnection connection = BorrowConnection(*GetADODBPool());
  DbStatement(*connection,
              "EXECUTE PROCEDURE DELETE_FILE("
              "NULL, :VOLUMEID, :FILENAME, NULL, DATEADD(1 HOUR TO UTC_NOW()))")
      .Execute({{"VOLUMEID", file.volume_id}, {"FILENAME", file.name}});
}

}  // namespace

NewAttachmentFiles::~NewAttachmentFiles() {
  for (const AttachmentFile& file : files_)
    GlobalDICOMFileSystem().DeleteFile(file.volume_id, file.name);
}

AttachmentFile NewAttachmentFiles::Save(const TMessageAttachmentInfo& attachment,
                                        const std::string& from) {
  std::string name(kAttachmentFolder);
  for (const unsigned char c : from) {
    if (c < 128 && std::isalnum(c)) name += static_cast<char>(std::toupper(c));
  }
  name += "\\" + CreateGUIDStr();
  // Of the client's name only an ordinary extension comes along.
  const std::string extension = std::filesystem::path(attachment.FileName).extension().string();
  for (const unsigned char c : extension) {
    if (c == '.' || std::isalnum(c)) name += static_cast<char>(c);
  }
  if (attachment.FileContent.empty()) {
    if (attachment.FileSize > 0)
      throw EROException("The content of " + attachment.FileName + " is missing");
    return {.volume_id = "", .name = name};
  }
  const std::string volume = GlobalDICOMFileSystem().Save(
      std::as_bytes(std::span(attachment.FileContent)), "", name, TransferUrgency::Foreground);
  const AttachmentFile file = files_.emplace_back(volume, name);
  DeleteUnlessRecorded(file);
  return file;
}

std::string FittingFileName(const std::string& name) {
  constexpr std::size_t kLongest = 128, kLongestExtension = 16;
  const std::string extension = std::filesystem::path(name).extension().string();
  if (TrimAndTruncate(name, kLongest) == Trim(name) || extension.size() > kLongestExtension) {
    return name;
  }
  return TrimAndTruncate(name, kLongest - extension.size()) + extension;
}

std::optional<Binary> ReadAttachment(const AttachmentFile& file) {
  const TZRDICOMFileSystem& files = GlobalDICOMFileSystem();
  Binary content;
  if (file.volume_id.empty()) {
    content.MakePresent();
    return content;
  }
  if (files.FileExists(file.volume_id, file.name) &&
      files.GetFileBytes(file.volume_id, file.name, 0, files.GetFileSize(file.volume_id, file.name),
                         content)) {
    return content;
  }
  LogMsg("An attachment has no file: " + file.volume_id + ", " + file.name);
  return std::nullopt;
}

void MoveAttachment(const AttachmentFile& file, const std::string& new_volume_id) {
  TZRDICOMFileSystem& files = GlobalDICOMFileSystem();
  if (files.HasSameBasePath(file.volume_id, new_volume_id)) {
    throw EZRDiskException("The volumes " + file.volume_id + " and " + new_volume_id +
                           " are the same folder");
  }
  const auto content = ReadAttachment(file);
  if (!content) throw EZRDiskException("It has no file");
  DeleteUnlessRecorded({new_volume_id, file.name});
  files.SaveToVolume(std::as_bytes(std::span(*content)), new_volume_id, file.name,
                     /*verification=*/true);
  const LentConnection connection = BorrowConnection(*GetADODBPool());
  DbStatement(*connection, "MIGRATE_ATTACHMENT")
      .Execute({{"OLDVOLUMEID", file.volume_id},
                {"NEWVOLUMEID", new_volume_id},
                {"LOCALFILEID", file.name}});
}

std::vector<NamedAttachmentFile> FilesOfMessage(DbClient& db, int message_id) {
  return ReadFiles(db, {"MESSAGEID = ?", message_id});
}

void DeleteUnusedFiles(DbClient& db, const std::vector<NamedAttachmentFile>& files) {
  for (const NamedAttachmentFile& file : files) {
    if (Call(db, "CHECKATTACHMENTFILESHARED",
             {{"ATTACHMENTGUID", ""}, {"FILENAME", file.name}})["EXIST"]
            .AsBoolean()) {
      continue;
    }
    Execute(db, {"INSERT INTO FILEDELETEQUEUE (BASEPATH, FILENAME, MSGATTACHMENTGUID, FAILURES)"
                 " SELECT BASEPATH, ?, ?, 0 FROM VOLUMES WHERE VOLUMEID = ?",
                 file.name, file.guid, file.volume_id});
  }
}

void DeleteForgottenAttachments(DbClient& db) {
  RequireChangeScope(db);
  const auto files = ReadFiles(
      db, {"MESSAGEID IS NULL AND INSERTIONTIME < DATEADD(-1 DAY TO CAST('NOW' AS TIMESTAMP))"});
  for (const NamedAttachmentFile& file : files) {
    Execute(db, {"DELETE FROM MESSAGEATTACHMENTLIST WHERE ATTACHMENTGUID = ? AND MESSAGEID IS NULL",
                 file.guid});
  }
  DeleteUnusedFiles(db, files);
}

}  // namespace station
