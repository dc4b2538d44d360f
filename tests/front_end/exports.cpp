/*
 * Calls the station's shared library as a foreign program would, through a channel for whole
 * service calls and through single exported functions looked up by name. The fixture gives each
 * test its own registry, folder and database, and a channel on the library; a test that needs the
 * station running initializes it itself. Memory that the library hands out goes back through the
 * library's own functions. Tearing down terminates the station while its database and folder still
 * exist.
 */
#include <dlfcn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>
#include <thread>
#include <vector>

#include "contract/login.h"
#include "contract/priority.h"
#include "foundation/crypt.h"
#include "foundation/process.h"
#include "gmock/gmock.h"
#include "host/channels/dll_channel.h"
#include "host/exceptions.h"
#include "include/vexdra.h"
#include "platform/rpc/bin_message.h"
#include "platform/unicode.h"
#include "tests/support/own_registry.h"
#include "tests/support/temp_folder.h"
#include "tests/support/test_database.h"

namespace station {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;
using ::testing::ThrowsMessage;

class ExportsTest : public ::testing::Test {
 protected:
  ExportsTest() {
    UseOwnRegistry();
    channel_ = std::make_shared<TZRDLLChannel>(library_);
    channel_->SetLogFile((folder_ / "station.log").string());
  }
  ~ExportsTest() override { channel_->Terminate(); }

  // Without a session, or with a text that is no Guid, the message carries an empty ClientID, as
  // needed for logging in.
  ServiceConnection Connect(const std::string& session = {}) const {
    auto message = std::make_shared<BinMessage>();
    message->ClientID = Guid::FromText(session).value_or(Guid{});
    return {message, std::make_shared<TZRDLLChannel>(library_)};
  }

  // Returns the session, or an empty text when the password is wrong. The flags that Login also
  // reports are dropped.
  std::string LogIn(const std::string& password = TestDatabase::kPassword) const {
    bool existing, locked_out, deactivated, expired;
    return CoLogin(Connect()).Login(TestDatabase::kAdministrator, password, false, existing,
                                    locked_out, "", deactivated, expired);
  }

  template <typename Function>
  Function* Exported(const char* name) const {
    // The library is opened once for each function type and never closed, so the pointers stay
    // valid for the rest of the process.
    static void* const module = dlopen(library_.c_str(), RTLD_NOW);
    return reinterpret_cast<Function*>(dlsym(module, name));
  }

  const std::filesystem::path library_ = GetProcessModuleFileName().parent_path() / "libVexdra.so";
  const TempFolder folder_;
  const TestDatabase database_;
  std::shared_ptr<TZRDLLChannel> channel_;
};

TEST_F(ExportsTest, TheStationAnswersFromInitializeToTerminate) {
  const auto log_in = [this] { LogIn(); };
  const auto not_up = ThrowsMessage<EROException>("Class factory for interface Login not found");
  EXPECT_THAT(log_in, not_up);
  // A failed start must leave nothing behind that stops the good one below.
  EXPECT_THROW(channel_->Initialize("/no/such/database.fdb", ""), EROException);
  // The second round shows that a terminated station can be started again in the same process.
  for (int start = 0; start < 2; ++start) {
    channel_->Initialize(database_.Name(), "SYSDBA");
    // This name would fail like the one above if it were opened. It is ignored because the station
    // is already up.
    channel_->Initialize("the station is up already", "");
    channel_->Startup();
    const std::string session = LogIn();
    EXPECT_TRUE(Guid::FromText(session));
    CoLogin(Connect()).KeepAlive(session);
    CoLogin(Connect()).Logout(session);
    EXPECT_EQ(LogIn("guess"), "");
    channel_->Terminate();
    EXPECT_THAT(log_in, not_up);
  }
}

TEST_F(ExportsTest, WhatIsNoMessageIsAnsweredWithAFault) {
  const auto process = Exported<decltype(DLLProcessMessage)>("DLLProcessMessage");
  const auto allocate = Exported<decltype(LocalAlloc)>("LocalAlloc");
  const auto size = Exported<decltype(LocalSize)>("LocalSize");
  const auto free = Exported<decltype(LocalFree)>("LocalFree");
  for (const std::size_t bytes : {0, 1, 28, 1000}) {
    void* request = allocate(LMEM_ZEROINIT, bytes);
    EXPECT_EQ(size(request), bytes);
    void* answer = process(request);
    // The length comes from LocalSize, since the answer need not end with a zero. Processing
    // doesn't take over the request, so both blocks are freed here.
    EXPECT_THAT(std::string(static_cast<char*>(answer), size(answer)),
                HasSubstr("This is no binary message"));
    free(answer);
    free(request);
  }
  void* answer = process(nullptr);
  EXPECT_GT(size(answer), 0u);
  free(answer);
}

TEST_F(ExportsTest, StreamsCarryTheSameMessages) {
  const auto allocate = Exported<decltype(DLLAllocMemoryStream)>("DLLAllocMemoryStream");
  const auto copy = Exported<decltype(DLLCopyMemory)>("DLLCopyMemory");
  const auto process =
      Exported<decltype(DLLProcessMessageFromDotNet)>("DLLProcessMessageFromDotNet");
  const auto free = Exported<decltype(DLLFreeMemoryStream)>("DLLFreeMemoryStream");

  const std::string request = "no message";
  // The stream is the handle to process and free; the memory is where its bytes go. Freeing the
  // handle is enough for both.
  void *stream = nullptr, *memory = nullptr, *answer = nullptr, *answer_memory = nullptr;
  std::int64_t answer_size = 0;
  allocate(request.size(), &stream, &memory);
  copy(request.data(), memory, request.size());
  process(stream, &answer, &answer_memory, &answer_size);
  EXPECT_THAT(std::string(static_cast<char*>(answer_memory), answer_size),
              HasSubstr("This is no binary message"));
  free(stream);
  free(answer);

  // An impossible size yields a null stream, and processing that gives the usual fault instead of
  // a crash.
  allocate(-1, &stream, &memory);
  EXPECT_EQ(stream, nullptr);
  process(stream, &answer, &answer_memory, &answer_size);
  EXPECT_THAT(std::string(static_cast<char*>(answer_memory), answer_size),
              HasSubstr("This is no binary message"));
  free(answer);
}

TEST_F(ExportsTest, WhatIsFreedTheWrongWayOrTwiceDoesNoHarm) {
  const auto allocate = Exported<decltype(LocalAlloc)>("LocalAlloc");
  const auto size = Exported<decltype(LocalSize)>("LocalSize");
  // Each of the four must accept a block from LocalAlloc, a second call for the same block, and
  // null. A size of 0 tells that the library no longer knows the block.
  for (const char* name : {"LocalFree", "DLLFreeMemory", "DLLFreeObject", "DLLFreeMemoryStream"}) {
    const auto free = Exported<void(void*)>(name);
    void* const block = allocate(LMEM_FIXED, 1000);
    free(block);
    EXPECT_EQ(size(block), 0u) << name;
    free(block);
    free(nullptr);
  }
}

// Python's multiprocessing does so. The child has no threads but the one that forked.
TEST_F(ExportsTest, AForkedProcessIsRefusedAndEnds) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "What the threads of the parent held counts as lost in the child";
#endif
  // This style runs the test binary anew for the death test, so the station starts in a process
  // that wasn't itself forked from one with threads.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto fork_and_end = [this] {
    channel_->Initialize(database_.Name(), "SYSDBA");
    channel_->Startup();
    LogIn();
    const pid_t child = fork();
    // A pending alarm isn't inherited by a child, so it is set after the fork, once in each
    // process. Whichever hangs is killed, and the exit code is no longer 0.
    alarm(20);
    if (child == 0) {
      // A running station answers null with a fault, as tested above. Here null comes back
      // instead, and initializing reports an error.
      const bool refused =
          !Exported<decltype(DLLProcessMessage)>("DLLProcessMessage")(nullptr) &&
          Exported<decltype(DLLInitialize)>("DLLInitialize")(nullptr, nullptr, nullptr) != 0;
      channel_->Terminate();
      // Runs the exit handlers too, so the child must also get through the library's own cleanup.
      std::exit(refused ? 0 : 1);
    }
    int status = 0;
    waitpid(child, &status, 0);
    // The parent's station must still work after the child has ended.
    if (status == 0) LogIn();
    std::exit(status ? 2 : 0);  // with the station up
  };
  EXPECT_EXIT(fork_and_end(), ::testing::ExitedWithCode(0), "");
}

TEST_F(ExportsTest, StoredTextsAreDecryptedIntoABufferThatHoldsThem) {
  const auto decrypt = Exported<decltype(DLLDecryptString)>("DLLDecryptString");
  const std::string text = "pässword";
  // Both forms in which a text may be stored have to decrypt to the same one.
  for (const std::string& stored :
       {EncryptStoredText(text), TZRCrypt().EncryptUnicodeString(text)}) {
    const std::u16string encoded = Utf8ToUtf16(stored);
    char16_t buffer[9] = u"untouch.";
    // The text has 8 UTF-16 units, so with its final zero it needs 9. Given 8, the call returns
    // the size needed and leaves the buffer alone; given 9, it returns 0.
    EXPECT_EQ(decrypt(encoded.c_str(), buffer, 8), 9);
    EXPECT_EQ(std::u16string(buffer), u"untouch.");
    EXPECT_EQ(decrypt(encoded.c_str(), buffer, 9), 0);
    EXPECT_EQ(Utf16ToUtf8(buffer), text);
  }
  char16_t buffer[2] = u"x";
  // What can't be decrypted becomes an empty text, not an error.
  EXPECT_EQ(decrypt(u"not encrypted, and longer than a legacy text is", buffer, 2), 0);
  EXPECT_EQ(buffer[0], u'\0');
  EXPECT_EQ(decrypt(nullptr, buffer, 2), 0);
}

TEST_F(ExportsTest, TheStationLearnsOfMonitors) {
  const auto set_monitors = Exported<decltype(DLLSetMonitors)>("DLLSetMonitors");
  const DLLMonitor monitors[] = {{0, 0, 1920, 1080}, {1920, 0, 3840, 1080}};
  set_monitors(monitors, 2, false);
  set_monitors(nullptr, 0, false);
  EXPECT_THAT(ReadWholeFile(folder_ / "station.log"),
              AllOf(HasSubstr("MonitorCount 2"), HasSubstr("Monitor Bounds 1=Left=0"),
                    HasSubstr("MonitorCount 0")));
}

TEST_F(ExportsTest, ManyThreadsCallAtOnceAfterTheProgramChangedItsFolder) {
  const std::filesystem::path folder = std::filesystem::current_path();
  // Relative names count from the folder that is current when they are passed. The program goes
  // back to its old folder at once, and neither the log nor the database may follow it.
  std::filesystem::current_path(database_.File().parent_path());
  const bool is_file = database_.Name() == database_.File();
  channel_->SetLogFile("logs/station.log");
  channel_->Initialize(is_file ? "station.fdb" : database_.Name(), "SYSDBA");
  std::filesystem::current_path(folder);
  std::this_thread::sleep_for(std::chrono::seconds(1));  // the log looks for its file again
  std::atomic<int> answered = 0;
  std::vector<std::jthread> threads;
  for (int i = 0; i < 16; ++i) {
    threads.emplace_back([&] {
      const ServiceConnection connection = Connect();
      for (int n = 0; n < 100; ++n) {
        // These sessions are unknown to the station. KeepAlive must put up with that, as an
        // exception leaving the thread would end the process.
        CoLogin(connection).KeepAlive(Guid::New().Text());
        ++answered;
      }
    });
  }
  // Joins the threads, so that all 16 * 100 calls are counted.
  threads.clear();
  EXPECT_EQ(answered, 1600);
  const std::string log = ReadWholeFile(database_.File().parent_path() / "logs/station.log");
  EXPECT_THAT(log, AllOf(HasSubstr("KeepAlive"), Not(HasSubstr("No such file"))));
}

}  // namespace
}  // namespace station
