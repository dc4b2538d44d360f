/*
 * Tests the storage of image files in an Azure blob container, both through the volume itself and
 * through the file system that chooses among volumes. Most tests start a small HTTP server whose
 * handler plays the account: it cuts, refuses, changes or counts answers, and the test checks what
 * the caller gets. The handler runs beside the test, so what both touch during a transfer is
 * atomic or guarded by promises. The last test repeats the main operations against the Azurite
 * emulator, which checks real signatures, and is skipped where that isn't installed.
 */
#include "data/storage/azure_volume.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <atomic>
#include <future>

#include "data/storage/azure_transfer.h"
#include "data/storage/dicom_file_system.h"
#include "foundation/encoding.h"
#include "foundation/exceptions.h"
#include "foundation/files.h"
#include "tests/support/azurite.h"
#include "tests/support/blob_account.h"
#include "tests/support/http_server.h"

namespace station {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using Request = HttpServer::Request;

constexpr std::string_view kName = "\\AAAAAAAB\\AAAAAAAC\\1.2.3.dcm";
constexpr auto kForeground = TransferUrgency::Foreground;
constexpr auto kBackground = TransferUrgency::Background;

// Bytes of which no two parts are the same.
std::string Content(std::size_t size, char salt = 'a') {
  std::string content(size, salt);
  for (std::size_t i = 0; i < size; ++i) content[i] += char(i * 31 + (i >> 13));
  return content;
}

std::string Text(std::span<const std::byte> bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// The container's address takes the place of a base folder, and account and key are those of the
// emulator.
TVolumeRecord Cloud(const std::string& url, std::int64_t reserve = 0) {
  return {"CLOUD", url, reserve, Azurite::kAccount, Azurite::kKey, TVolumeRecord::kAzure};
}

TEST(AzureVolume, ReadsOneVersionOfABlobThatIsReplacedMeanwhile) {
  const std::string old_content = Content(10 << 20, 'a'), new_content = Content(9 << 20, 'b');
  std::atomic<int> requests = 0;
  const HttpServer server([&](const Request& request) {
    // The first two requests see the old blob and later ones the new. A file of this size needs
    // several requests, so the change falls into the middle of a read.
    return ServeBlob(++requests < 3 ? old_content : new_content, request);
  });
  const TZRAzureVolume volume(Cloud(server.Url()));
  // The byte already in the buffer must survive: what is read is appended to it. Offset and length
  // 0 ask for the whole file.
  std::vector<std::byte> bytes(1);
  EXPECT_TRUE(volume.GetFileBytes(kName, 0, 0, bytes, kForeground));
  // Any old part left in would show here, as would the old length, which is 1 MiB more.
  EXPECT_TRUE(Text(bytes).substr(1) == new_content);
}

TEST(AzureVolume, ReadsRangesAndNothingElse) {
  const std::string content = Content(6 << 20);
  // Counts what the server sends, to show that a short range doesn't fetch the whole blob.
  std::atomic<std::size_t> sent = 0;
  const HttpServer server([&](const Request& request) {
    const std::string answer = ServeBlob(content, request);
    sent += answer.size();
    return answer;
  });
  const TZRAzureVolume volume(Cloud(server.Url()));
  // Length 0 means up to the end, so the last offset gives one byte. A range that starts at the
  // end, or reaches one byte past it, counts as absent and leaves the buffer empty.
  const struct {
    std::int64_t offset, length;
    bool is_there;
  } cases[] = {{100, 50, true},
               {100, 5 << 20, true},  // in parts
               {(6 << 20) - 1, 0, true},
               {6 << 20, 0, false},
               {(6 << 20) - 1, 2, false}};
  for (const auto& c : cases) {
    std::vector<std::byte> bytes;
    sent = 0;
    EXPECT_EQ(volume.GetFileBytes(kName, c.offset, c.length, bytes, kForeground), c.is_there);
    const std::size_t length = c.length ? c.length : std::string::npos;
    EXPECT_TRUE(Text(bytes) == (c.is_there ? content.substr(c.offset, length) : ""));
    // The 1000 bytes leave room for the headers of the answers.
    EXPECT_LT(sent, bytes.size() + 1000);
  }
}

TEST(AzureVolume, TakesNothingThatWasChangedOnItsWay) {
  for (const std::size_t size : {100, 5 << 20}) {  // in one part, and in the last of two
    const std::string content = Content(size);
    const HttpServer server([&](const Request& request) {
      std::string answer = ServeBlob(content, request);
      // Only the answer that holds the end of the file is changed, so with 5 MiB the first part
      // arrives intact. The length stays right, and a check of sizes alone wouldn't notice.
      if (answer.ends_with(content.substr(size - 10))) ++answer.back();
      return answer;
    });
    std::vector<std::byte> bytes;
    EXPECT_THROW(TZRAzureVolume(Cloud(server.Url())).GetFileBytes(kName, 0, 0, bytes, kForeground),
                 EAzureError);
  }
}

TEST(AzureVolume, GoesOnAfterACutAndLeavesNothingWhenTheLinkIsGone) {
  const std::string content = Content(9 << 20);
  std::atomic<int> requests = 0;
  std::atomic<bool> is_linked = true;
  const HttpServer server([&](const Request& request) {
    const std::string answer = ServeBlob(content, request);
    // While the link is up, each odd request breaks off after half its answer, so the transfer has
    // to resume again and again. Without the link the answers are empty.
    return !is_linked ? "" : ++requests % 2 ? answer.substr(0, answer.size() / 2) : answer;
  });
  const TZRAzureVolume volume(Cloud(server.Url()));
  auto file = volume.ReadFileAndReturnStream(kName, kForeground);
  ASSERT_TRUE(file);
  EXPECT_TRUE(Text(file->ReadAll()) == content);
  // The path is noted before the stream is released, as nothing may be left there afterwards.
  const std::filesystem::path path = file->Path();
  file.reset();
  EXPECT_FALSE(std::filesystem::exists(path));

  is_linked = false;
  // The three bytes show that a failed read leaves the caller's buffer at its former size.
  std::vector<std::byte> bytes(3);
  EXPECT_THROW(volume.GetFileBytes(kName, 0, 0, bytes, kForeground), EZRWinHttpException);
  EXPECT_EQ(bytes.size(), 3u);
  EXPECT_THROW(volume.ReadFileAndReturnStream(kName, kBackground), EZRWinHttpException);
}

TEST(AzureVolume, ReadsWhatABusyAccountHasRefusedAtFirst) {
  const std::string content = Content(9 << 20);
  std::atomic<int> requests = 0;
  const HttpServer server([&](const Request& request) {
    // Uploads succeed and aren't counted, so the refusals below fall on the reading requests.
    if (request.verb == "PUT") return HttpServer::Answer("201 Created", "");
    const int read = ++requests;
    // Refusing the first and the third request hits both the start of an operation and its
    // continuation.
    if (read == 1 || read == 3) return HttpServer::Answer("503 Server Busy", "<Error/>");
    if (request.verb == "HEAD") return HttpServer::Answer("200 OK", content);
    if (request.path.find("comp=list") == std::string::npos) return ServeBlob(content, request);
    return HttpServer::Answer("200 OK", "<EnumerationResults><Blobs/></EnumerationResults>");
  });
  TZRAzureVolume volume(Cloud(server.Url()));
  auto file = volume.ReadFileAndReturnStream(kName, kForeground);
  ASSERT_TRUE(file);
  EXPECT_TRUE(Text(file->ReadAll()) == content);
  // The count starts anew before each operation, so that each of them meets a refusal first.
  requests = 0;
  // With verification the stored file is checked after the upload, and a refusal of that check
  // must not make the save fail.
  EXPECT_NO_THROW(volume.Save(AsBytes(content), kName, /*verification=*/true, kForeground));
  requests = 0;
  std::vector<std::byte> bytes(1);
  EXPECT_TRUE(volume.GetFileBytes(kName, 0, 0, bytes, kForeground));
  EXPECT_TRUE(Text(bytes).substr(1) == content);
  requests = 0;
  EXPECT_TRUE(volume.FileExists(kName));
  requests = 0;
  EXPECT_NO_THROW(volume.RegenerateVolume([](const std::string&, TDateTime) {}));
}

TEST(AzureVolume, FetchesAFileOnceForAllWhoLookAtIt) {
  std::atomic<char> version = 'a';
  std::atomic<int> transfers = 0;
  const HttpServer server([&](const Request& request) {
    const std::string answer = ServeBlob(Content(1000, version), request);
    // Only an answer that carries the 1000 bytes of content is longer than 1000, so mere questions
    // about the version aren't counted.
    transfers += answer.size() > 1000;
    return answer;
  });
  const TZRAzureVolume volume(Cloud(server.Url()));
  // Gives the inode of the local copy while the stream is still held. Equal numbers mean that
  // readers share one file.
  const auto inode = [&] {
    const auto file = volume.ReadFileAndReturnStream(kName, kForeground);
    EXPECT_TRUE(Text(file->ReadAll()) == Content(1000, version));
    struct stat status {};
    stat(file->Path().c_str(), &status);
    return status.st_ino;
  };
  std::vector<std::future<ino_t>> readers;
  for (int i = 0; i < 8; ++i) readers.push_back(std::async(std::launch::async, inode));
  // This read runs beside the eight others, and all nine must end up with the same file after one
  // transfer.
  const ino_t first = inode();  // by which decoded frames are known
  for (auto& reader : readers) EXPECT_EQ(reader.get(), first);
  EXPECT_EQ(transfers, 1);

  // A new version on the server must be noticed on the next read and fetched into a file of its
  // own, or old decoded frames would be shown for it.
  version = 'b';
  EXPECT_NE(inode(), first);
  EXPECT_EQ(transfers, 2);
}

TEST(AzureVolume, TakesNoRefusalForAnAbsentFile) {
  // The handler reads this variable by reference, so each assignment below decides how the account
  // answers from then on.
  std::string answer;
  const HttpServer server([&](const Request&) { return answer; });
  TZRAzureVolume volume(Cloud(server.Url()));
  answer = kBlobNotFound;
  // For an absent blob the answers are size 0, no stream and false, and deleting it succeeds
  // because nothing is left to delete.
  EXPECT_EQ(volume.GetFileSize(kName), 0);
  EXPECT_FALSE(volume.ReadFileAndReturnStream(kName, kForeground));
  std::vector<std::byte> bytes;
  EXPECT_FALSE(volume.GetFileBytes(kName, 0, /*length=*/1, bytes, kForeground));
  EXPECT_NO_THROW(volume.DeleteFileWithException(kName));

  // A 404 with another error code must not pass for an absent file, as an image would then seem
  // lost. The reason in the header decides, not the number alone.
  for (const char* status : {"403 Forbidden", "404 Nowhere", "503 Busy"}) {
    answer = HttpServer::Answer(status, "", "x-ms-error-code: Reason\r\n");
    EXPECT_THROW(volume.FileExists(kName), EAzureError) << status;
    EXPECT_THROW(volume.ReadFileAndReturnStream(kName, kForeground), EAzureError) << status;
    EXPECT_THROW(volume.RegenerateVolume([](const std::string&, TDateTime) {}), EAzureError);
    EXPECT_THROW(volume.DeleteFileWithException(kName), EZRDiskException) << status;
    try {
      volume.Save(AsBytes("x"), kName, false, kForeground);
      ADD_FAILURE() << status;
    } catch (const ESaveDicom& e) {
      // The message of a failed save must carry the status and the account's reason.
      EXPECT_THAT(e.what(), HasSubstr(std::string(status) + " (Reason)"));
    }
  }
}

// Nothing is committed unless every block has arrived.
TEST(AzureVolume, StoresLargeFilesInBlocks) {
  // One byte more than 4 MiB gives two blocks, the second with a single byte.
  const std::string content = Content((4 << 20) + 1);
  std::map<std::string, std::string> blocks;
  std::string stored;
  bool refuses = false;
  const HttpServer server([&](const Request& request) {
    const std::size_t id = request.path.find("blockid=");
    if (id != std::string::npos) {
      // The refusal begins once a block has been stored, so the upload fails halfway.
      if (refuses && !blocks.empty()) return HttpServer::Answer("500 Broken", "");
      // The ID is the 32 characters after "blockid=".
      blocks[request.path.substr(id + 8, 32)] = request.body;
    } else {
      // The closing request lists the block IDs, and their order there makes the content, whatever
      // order they arrived in. An ID that wasn't uploaded makes at() throw.
      for (std::size_t at = 0; (at = request.body.find("<Latest>", at)) != std::string::npos;
           ++at) {
        stored += blocks.at(request.body.substr(at + 8, 32));
      }
    }
    return HttpServer::Answer("201 Created", "");
  });
  TZRAzureVolume volume(Cloud(server.Url()));
  volume.Save(AsBytes(content), kName, false, kForeground);
  EXPECT_EQ(blocks.size(), 2u);
  EXPECT_TRUE(stored == content);

  // An empty file has no bytes to ask its source for, and must still be stored and verified.
  UploadBlob(TZRAzureBlobStorage(server.Url(), Azurite::kAccount, Azurite::kKey), "empty", {},
             /*verification=*/true, {});

  // The handler's state is cleared first, since blocks left from the earlier upload would trigger
  // the refusal at once.
  stored.clear();
  blocks.clear();
  refuses = true;
  EXPECT_THROW(volume.Save(AsBytes(content), kName, false, kForeground), ESaveDicom);
  // No block list was sent, so no partial file can appear under the name.
  EXPECT_EQ(stored, "");
}

TEST(AzureVolume, ListsPageAfterPage) {
  const auto blob = [](const char* name, int size) {
    return "<Blob><Name>60dicomstore/" + std::string(name) +
           "</Name><Properties><Last-Modified>Thu, 24 Dec 2026 12:00:00 GMT</Last-Modified>"
           "<Content-Length>" +
           std::to_string(size) + "</Content-Length></Properties></Blob>";
  };
  const HttpServer server([&](const Request& request) {
    // The marker "2/x" must come back percent-encoded. Sent otherwise, it would get the first page
    // again.
    const bool is_second = request.path.find("marker=2%2Fx") != std::string::npos;
    return HttpServer::Answer("200 OK", "<?xml version=\"1.0\"?><EnumerationResults><Blobs>" +
                                            (is_second ? blob("P/S/3&amp;4.dcm", 5)
                                                       : blob("P/S/1.dcm", 3) + blob("e", 0)) +
                                            "</Blobs><NextMarker>" + (is_second ? "" : "2/x") +
                                            "</NextMarker></EnumerationResults>");
  });
  std::vector<std::string> names;
  TZRAzureVolume(Cloud(server.Url()))
      .RegenerateVolume([&](const std::string& name, TDateTime time) {
        names.push_back(name);
        // The server's time is noon GMT. The tolerance of 0.6 days, or 14.4 hours, covers whatever
        // time zone the machine is in.
        EXPECT_NEAR(time, EncodeDate(2026, 12, 24) + 0.5, 0.6);
      });
  // Names lose the "60dicomstore/" prefix, get backslashes and have "&amp;" decoded. The empty
  // entry "e" isn't reported.
  EXPECT_THAT(names, ElementsAre("\\P\\S\\1.dcm", "\\P\\S\\3&4.dcm"));
}

// Where there is no other volume, a short interruption costs no image.
TEST(AzureVolume, AnAccountIsTriedAgainAtOnceWhenItRefusesAtOnce) {
  std::atomic<int> requests = 0;
  const HttpServer server([&](const Request&) {
    // Fifteen requests end without an answer before one succeeds, so the save has to outlast
    // several rounds of attempts.
    return ++requests <= 15 ? "" : HttpServer::Answer("201 Created", "");
  });
  TZRDICOMFileSystem files({Cloud(server.Url())});
  EXPECT_EQ(files.Save(AsBytes("x"), "CLOUD", kName), "CLOUD");
}

TEST(AzureVolume, EndsATransferForAnotherThread) {
  // "asked" tells the test that the request has arrived, and "over" holds back the answer until
  // the reader has been stopped. Each can be set once, so the handler serves a single request.
  std::promise<void> asked, over;
  const HttpServer server([&](const Request&) {
    asked.set_value();
    over.get_future().wait();
    return std::string();
  });
  TZRAzureVolume volume(Cloud(server.Url()));
  std::atomic<pid_t> reader = 0;
  auto reading = std::async(std::launch::async, [&] {
    // The ID is stored before the transfer starts, so it is known by the time the server reports
    // the request.
    reader = gettid();
    volume.ReadFileAndReturnStream(kName, kForeground);
  });
  asked.get_future().wait();
  volume.TerminateInProgressOperation(reader);
  EXPECT_THROW(reading.get(), ETransferTerminated);
  // The server may answer only now: an earlier answer could end the transfer before it is
  // terminated.
  over.set_value();
}

TEST(AzureVolume, IsRefusedWhereItCantWork) {
  // No server stands behind these addresses, so the refusals can't come from an answer.
  TVolumeRecord record = Cloud("https://x.example/c");
  // A blank and "!" don't occur in Base64, so this key can't be decoded.
  record.AccountKey = "no key!";
  EXPECT_THROW(TZRAzureVolume{record}, std::invalid_argument);
  EXPECT_THROW(TZRAzureVolume{Cloud("/a/folder")}, std::invalid_argument);
  EXPECT_FALSE(TZRAzureVolume(Cloud("https://x.example/c", /*reserve=*/5)).HasRoom(1));
  // The ".." parts would lead out of the folder the volume works in.
  EXPECT_THROW(TZRAzureVolume(Cloud("https://x.example/c")).GetFileSize("\\..\\..\\d\\x"),
               EZRDiskException);
}

// A user may copy the address with a "/" at its end, or in other letters.
TEST(AzureVolume, AContainerIsTheSameHoweverItsAddressIsWritten) {
  TVolumeRecord plain = Cloud("https://x.example/c"), copied = Cloud("https://X.example/c/");
  copied.ID = "COPIED";
  const TZRDICOMFileSystem files({copied});
  // An address the file system has made itself must lead back to its volume, even though the
  // record spells the container differently.
  EXPECT_TRUE(files.GetVolumeFromFileURL(files.GetWriteFileURL(kName)));
  EXPECT_TRUE(TZRDICOMFileSystem({plain, copied}).HasSameBasePath("CLOUD", "COPIED"));
}

TEST(AzureVolume, AnAccountOutOfReachGivesWayAndIsWaitedForOnce) {
  std::atomic<int> requests = 0;
  const HttpServer server([&](const Request&) {
    ++requests;
    return std::string();
  });
  const TempFolder folder;
  const TVolumeRecord cloud = Cloud(server.Url()), disk{.ID = "DISK", .BasePath = folder.Path()};
  TZRDICOMFileSystem files({cloud, disk});
  // The account isn't asked at all here, so the name has to count as taken; calling it free might
  // overwrite an image.
  EXPECT_TRUE(files.IsNameTaken(kName));  // for all that is known here
  EXPECT_EQ(requests, 0);
  EXPECT_EQ(files.Save(AsBytes("x"), "CLOUD", kName), "DISK");
  // The second save must go straight to the disk: the failure is remembered, and nobody waits for
  // the account again.
  const int tried = requests;
  EXPECT_EQ(files.Save(AsBytes("y"), "CLOUD", kName), "DISK");
  EXPECT_EQ(requests, tried);
  // An account that can't be reached proves nothing about its files, so the image isn't reported
  // as missing.
  EXPECT_FALSE(files.IsMissing("CLOUD", kName));
  EXPECT_EQ(files.GetVolumeIDFromFileName(kName), "DISK");
  // This file isn't on the disk and might be in the cloud, so an error is the honest answer.
  EXPECT_THROW(files.GetVolumeIDFromFileName("\\other.dcm"), EZRWinHttpException);
}

// What a real account makes of our signatures, names and blocks.
TEST(AzureVolume, WorksWithAnAccount) {
  const Azurite azurite;
  if (!azurite.IsInstalled()) GTEST_SKIP() << "azurite-blob isn't on the PATH";
  const std::string url = azurite.URL() + "/station";
  const TZRAzureBlobStorage storage(url, Azurite::kAccount, Azurite::kKey);
  // The emulator starts without the container, which must exist before files can be stored.
  const TZRAzureBlobStorage::Request create{.verb = "PUT", .query = {{"restype", "container"}}};
  TZRAzureBlobStorage::Expect(201, storage.Send(create, {}, {}), create);

  const TempFolder folder;
  TZRDICOMFileSystem files({Cloud(url), {.ID = "DISK", .BasePath = folder.Path()}});
  // Blank, "#", "+", "&", "%" and "ü" must all be encoded in the address, and in the same way for
  // the signature, or the account refuses the request.
  const std::string odd_name = "\\AAAAAAAB\\AAAAAAAD\\1 #2 ü+&%.dcm";
  const std::string large = Content(10 << 20);
  files.SaveToVolume(AsBytes("small"), "CLOUD", kName, /*verification=*/true);
  // The second round replaces the file of the first, so both urgencies are tested for writing and
  // for reading.
  for (const auto urgency : {kBackground, kForeground}) {
    files.SaveToVolume(AsBytes(large), "CLOUD", odd_name, /*verification=*/true, urgency);
    EXPECT_EQ(files.GetFileSize("CLOUD", odd_name), 10 << 20);
    const auto file = files.ReadFileAndReturnStream("CLOUD", odd_name, urgency);
    ASSERT_TRUE(file);
    EXPECT_TRUE(Text(file->ReadAll()) == large);
  }

  const auto volume = files.GetVolumeByID("CLOUD");
  std::vector<std::byte> nothing;
  // "small" has five bytes, so offset 5 is just past the last one.
  EXPECT_FALSE(volume->GetFileBytes(kName, 5, 0, nothing, kForeground)) << "it ends there";

  std::vector<std::string> found;
  const auto list = [&](const std::string& name, TDateTime) { found.push_back(name); };
  volume->RegenerateVolume(list);
  EXPECT_THAT(found, ElementsAre(std::string(kName), odd_name));
  found.clear();
  // The folder limits the listing to the files below it.
  volume->RegenerateVolume(list, "\\AAAAAAAB\\AAAAAAAD");
  EXPECT_THAT(found, ElementsAre(odd_name));
  found.clear();
  // Serves for both levels of folders. The parent of a top folder is empty, which gives the entry
  // that begins with "/".
  const auto list_folder = [&](const std::string& parent, const std::string& name) {
    found.push_back(parent + "/" + name);
  };
  volume->RegenerateInit(list_folder, list_folder);
  EXPECT_THAT(found, ElementsAre("/AAAAAAAB", "AAAAAAAB/AAAAAAAC", "AAAAAAAB/AAAAAAAD"));

  // Addresses for others, who have no key.
  const std::string read_url = files.GetReadFileURL("CLOUD", odd_name, /*has_no_expiry=*/true);
  EXPECT_EQ(files.GetVolumeFromFileURL(read_url), volume);
  // Stores five bytes with the address alone, without account or key. The blob name is empty
  // because the address already names the file.
  const auto write = [](const std::string& url) {
    UploadBlob(TZRAzureBlobStorage(url), "",
               {5,
                [](std::uint64_t offset, std::span<std::byte> buffer) {
                  std::ranges::copy(AsBytes("other").subspan(offset, buffer.size()),
                                    buffer.begin());
                }},
               /*verification=*/false, {});
  };
  write(files.GetWriteFileURLByVolume("CLOUD", odd_name));
  std::string read;
  const BlobSink keep{
      [](std::uint64_t) {},
      [&](std::uint64_t, std::span<const std::byte> bytes) { read += Text(bytes); }};
  EXPECT_EQ(DownloadBlob(TZRAzureBlobStorage(read_url), "", 0, 0, keep, {}).outcome,
            BlobDownload::Complete);
  EXPECT_EQ(read, "other");
  // An address given out for reading must not allow writing.
  EXPECT_THROW(write(read_url), EAzureError);

  // Each entry names the source file and its volume, then the target file and its volume. Size 5
  // shows that the file just overwritten with "other" was moved, and the source must be gone each
  // time.
  files.MoveFiles({{odd_name, "CLOUD", odd_name, "DISK"}});
  EXPECT_FALSE(files.FileExists("CLOUD", odd_name));
  EXPECT_EQ(files.GetFileSize("DISK", odd_name), 5);
  files.MoveFiles({{odd_name, "DISK", odd_name, "CLOUD"}});
  EXPECT_EQ(files.GetFileSize("CLOUD", odd_name), 5);
  EXPECT_FALSE(files.FileExists("DISK", odd_name));
}

}  // namespace
}  // namespace station
