#define VEXDRA_BUILD
#include "include/vexdra.h"

#include <cstring>
#include <exception>
#include <filesystem>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <system_error>
#include <utility>
#include <vector>

#include "dicomlib/c_locale.h"
#include "foundation/config/config_main.h"
#include "foundation/config/drawing_settings.h"
#include "foundation/crypt.h"
#include "foundation/log.h"
#include "foundation/singleton_logger.h"
#include "host/dll_server.h"
#include "host/forked_process.h"
#include "host/startup.h"
#include "platform/handed_out.h"
#include "platform/local_memory.h"
#include "platform/rpc/server.h"
#include "platform/unicode.h"

namespace station {
namespace {

std::string Text(const char16_t* text) {
  return text ? Utf16ToUtf8(text) : std::string();
}

// A front end may change its folder while the station opens further connections to its database,
// which is a file or "host:path".
std::string KeepPlace(const std::string& database) {
  std::error_code error;
  return std::filesystem::exists(database, error) ? std::filesystem::absolute(database).string()
                                                  : database;
}

// What a failure must not do is leave the library: it is logged, and the caller gets `otherwise`.
// So does a process that was forked off the station's.
template <typename Result, typename Work>
Result Guarded(std::string_view function, Result otherwise, Work&& work) noexcept {
  if (IsForkedFromStation()) return otherwise;
  const quennic::CLocale locale;
  try {
    return work();
  } catch (const std::exception& error) {
    LogMsgFmt("%s - Exception %s", function, error.what());
  }
  return otherwise;
}

template <typename Work>
void Guarded(std::string_view function, Work&& work) noexcept {
  Guarded(function, 0, [&] {
    work();
    return 0;
  });
}

std::span<const std::byte> BytesOf(const void* block) {
  return {static_cast<const std::byte*>(block), LocalBlockSize(block)};
}

// A stream at the boundary is a LocalBuffer by its address.
HandedOut& Streams() {
  static HandedOut& streams = *new HandedOut;
  return streams;
}

LocalBuffer* HandOutStream(std::unique_ptr<LocalBuffer> stream) {
  Streams().Add(stream.get());
  return stream.release();
}

std::span<const std::byte> BytesOfStream(void* stream) {
  if (!Streams().Has(stream)) return {};
  const auto& buffer = *static_cast<LocalBuffer*>(stream);
  return {buffer.data(), buffer.size()};
}

// Front ends mix up the functions that free, so each of them frees whatever is there.
void Free(std::string_view function, void* address) {
  Guarded(function, [&] {
    if (Streams().Remove(address)) {
      delete static_cast<LocalBuffer*>(address);
    } else {
      FreeLocal(address);
    }
  });
}

}  // namespace
}  // namespace station

using namespace station;

extern "C" {

int32_t DLLInitialize(const char16_t* DBName, const char16_t* DBUserName,
                      const char16_t* DBPassword) {
  return Guarded("DLLInitialize", 1, [&] {
    LogMsg("DLLInitialize Start");
    InitializeHandler({.DBName = KeepPlace(Text(DBName)),
                       .DBUserName = Text(DBUserName),
                       .disc_writing = Text(DBPassword) == "WRITECD_DB"});
    LogMsg("DLLInitialize End");
    return 0;
  });
}

void DLLStartup() {
  Guarded("DLLStartup", StartupHandler);
}
void DLLTerminate() {
  Guarded("DLLTerminate", TerminateHandler);
}
void DLLFinalize() {}

void* LocalAlloc(uint32_t Flags, size_t Bytes) {
  return Guarded<void*>("LocalAlloc", nullptr, [&] {
    void* block = AllocateLocal(Bytes);
    if (block && (Flags & LMEM_ZEROINIT)) std::memset(block, 0, Bytes);
    return block;
  });
}

size_t LocalSize(const void* Block) {
  return Guarded<size_t>("LocalSize", 0, [&] { return LocalBlockSize(Block); });
}
void LocalFree(void* Block) {
  Free("LocalFree", Block);
}

void* DLLProcessMessage(void* aRequest) {
  return Guarded<void*>("DLLProcessMessage", nullptr, [&] {
    LocalBuffer response;
    DispatchMessage(DLLServer(), BytesOf(aRequest), response);
    return response.Release();
  });
}

void DLLAllocMemoryStream(int64_t AStreamSize, void** AStream, void** AMemory) {
  *AStream = *AMemory = nullptr;
  Guarded("DLLAllocMemoryStream", [&] {
    auto stream = std::make_unique<LocalBuffer>();
    *AMemory = stream->Extend(static_cast<std::size_t>(AStreamSize));
    *AStream = HandOutStream(std::move(stream));
  });
}

void DLLCopyMemory(const void* Source, void* Dest, int64_t Size) {
  if (Size > 0) std::memmove(Dest, Source, static_cast<std::size_t>(Size));
}

void DLLProcessMessageFromDotNet(void* ARequestStream, void** AResponseStream,
                                 void** AResponseMemory, int64_t* AResponseSize) {
  *AResponseStream = nullptr;
  Guarded("DLLProcessMessageFromDotNet", [&] {
    LocalBuffer* const response = HandOutStream(std::make_unique<LocalBuffer>());
    *AResponseStream = response;
    DispatchMessage(DLLServer(), BytesOfStream(ARequestStream), *response);
    *AResponseMemory = response->data();
    *AResponseSize = static_cast<int64_t>(response->size());
  });
}

void DLLFreeMemoryStream(void* AStream) {
  Free("DLLFreeMemoryStream", AStream);
}
void DLLFreeObject(void* AObject) {
  Free("DLLFreeObject", AObject);
}
void DLLFreeMemory(void* AMemory) {
  Free("DLLFreeMemory", AMemory);
}

void DLLSetLogFile(const char16_t* FileName) {
  Guarded("DLLSetLogFile", [&] {
    std::filesystem::path file_name = Text(FileName);
    if (file_name.has_parent_path()) file_name = absolute(file_name);
    TZRSingletonLogger::GetInstance().SetFileName(file_name);
    LogMsgFmt("DLLSetLogFile called, Log File configured as %s", file_name.native());
  });
}

void DLLSetMaxLogFiles(int32_t MaxLogFiles) {
  Guarded("DLLSetMaxLogFiles", [&] { TZRSingletonLogger::GetInstance().SetMaxFiles(MaxLogFiles); });
}

void DLLLogMessage(const char16_t* LogMessage) {
  Guarded("DLLLogMessage", [&] { LogMsg(Text(LogMessage)); });
}

void DLLSetAuthenticateClient(bool AAuthenticateClient) {
  Guarded("DLLSetAuthenticateClient", [&] {
    LogMsgFmt("DLLSetAuthenticateClient AAuthenticateClient %s",
              AAuthenticateClient ? "True" : "False");
    DLLServer().AuthenticateClient = AAuthenticateClient;
  });
}

int32_t DLLDecryptString(const char16_t* EncodedString, char16_t* OutputBuffer,
                         int32_t OutputBufferLength) {
  constexpr int32_t kFailed = -1;
  const int32_t result = Guarded("DLLDecryptString", kFailed, [&] {
    const std::u16string plain = Utf8ToUtf16(DecryptStoredText(Text(EncodedString)));
    const auto needed = static_cast<int32_t>(plain.size() + 1);
    if (needed > OutputBufferLength) {
      LogMsgFmt("DLLDecryptString OutputBufferLength %d too small", OutputBufferLength);
      return needed;
    }
    std::memcpy(OutputBuffer, plain.c_str(), plain.size() * sizeof(char16_t) + sizeof(char16_t));
    return 0;
  });
  if (result != kFailed) return result;
  if (OutputBuffer && OutputBufferLength > 0)
    *OutputBuffer = u'\0';  // 0 tells the caller to read it
  return 0;
}

void DLLSetMonitors(const DLLMonitor* Monitors, int32_t Count, bool IsRemoteSession) {
  Guarded("DLLSetMonitors", [&] {
    std::vector<TRect> bounds;
    for (int32_t i = 0; i < Count; ++i) {
      bounds.push_back({Monitors[i].Left, Monitors[i].Top, Monitors[i].Right, Monitors[i].Bottom});
    }
    Configuration().Drawing().SetupMonitors(std::move(bounds), IsRemoteSession);
  });
}

void DLLStartupWithInitDICOM(bool) {}
void DLLStartupEx(int32_t, int32_t, int32_t, bool, int32_t) {}
void DLLStartupWithInitDICOMEx(int32_t, int32_t, int32_t, bool, int32_t, bool) {}
void DLLSetKOMFileSystem(bool) {}
void DLLSetMemoryManager(void*) {}

}  // extern "C"
