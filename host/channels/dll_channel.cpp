/*
 * Loads a service library with dlopen and passes service messages and station commands to its
 * exports. Load opens the module, Library looks up the functions by name, and the constructor
 * refuses a library that lacks one of the five that HasServices names; other missing functions are
 * simply not called. Strings go over as UTF-16 pointers that are valid only during the call.
 * Message blocks in both directions belong to the library's own allocator, so they are freed
 * through its LocalFree.
 */
#include "host/channels/dll_channel.h"

#include <dlfcn.h>

#include <cstdlib>
#include <cstring>
#include <string>

#include "foundation/log.h"
#include "include/vexdra.h"
#include "platform/rpc/exceptions.h"
#include "platform/unicode.h"

namespace station {
namespace {

using Module = std::unique_ptr<void, int (*)(void*)>;

Module Load(const std::filesystem::path& file) {
  if (!std::filesystem::exists(file)) throw EROException("Cannot locate " + file.string());
  // The absolute path makes dlopen take this very file instead of searching for a bare name.
  // RTLD_NOW lets unresolved symbols fail here and not at the first call. A failure is only
  // logged: the empty module makes all exports null, and HasServices then turns the library down.
  Module module(dlopen(std::filesystem::absolute(file).c_str(), RTLD_NOW | RTLD_LOCAL), dlclose);
  if (!module) LogMsgFmt("TZRDLLChannel.LoadDLL - Exception %s", dlerror());
  return module;
}

// A function that the library exports. One that it lacks does nothing.
template <typename Function>
class Export {
 public:
  // Without a module dlsym must not be called: with glibc a null handle means RTLD_DEFAULT and
  // would find symbols of this process.
  Export(const Module& module, const char* name)
      : function_(module ? reinterpret_cast<Function*>(dlsym(module.get(), name)) : nullptr) {}

  explicit operator bool() const { return function_; }

  template <typename... Args>
  auto operator()(Args... args) const {
    using Result = decltype(function_(args...));
    // Result() is null, 0 or false, or nothing for void. Initialize thus takes a missing
    // DLLInitialize for success.
    return function_ ? function_(args...) : Result();
  }

 private:
  Function* const function_;
};

}  // namespace

struct TZRDLLChannel::Library {
  explicit Library(const std::filesystem::path& file) : module(Load(file)) {}

  // Must stay the first member: the exports below are initialized from it, in order of
  // declaration.
  const Module module;
  const Export<decltype(::DLLProcessMessage)> ProcessMessage{module, "DLLProcessMessage"};
  const Export<decltype(::DLLSetMemoryManager)> SetMemoryManager{module, "DLLSetMemoryManager"};
  const Export<decltype(::LocalAlloc)> LocalAlloc{module, "LocalAlloc"};
  const Export<decltype(::LocalSize)> LocalSize{module, "LocalSize"};
  const Export<decltype(::LocalFree)> LocalFree{module, "LocalFree"};
  const Export<decltype(::DLLInitialize)> Initialize{module, "DLLInitialize"};
  const Export<decltype(::DLLStartup)> Startup{module, "DLLStartup"};
  const Export<decltype(::DLLTerminate)> Terminate{module, "DLLTerminate"};
  const Export<decltype(::DLLFinalize)> Finalize{module, "DLLFinalize"};
  const Export<decltype(::DLLSetLogFile)> SetLogFile{module, "DLLSetLogFile"};
  const Export<decltype(::DLLSetMaxLogFiles)> SetMaxLogFiles{module, "DLLSetMaxLogFiles"};
  const Export<decltype(::DLLLogMessage)> LogMessage{module, "DLLLogMessage"};
  const Export<decltype(::DLLSetAuthenticateClient)> SetAuthenticateClient{
      module, "DLLSetAuthenticateClient"};
  const Export<decltype(::DLLFreeMemory)> FreeMemory{module, "DLLFreeMemory"};

  bool HasServices() const {
    return ProcessMessage && SetMemoryManager && LocalAlloc && LocalSize && LocalFree;
  }
};

TZRDLLChannel::TZRDLLChannel(const std::filesystem::path& library, bool terminate_on_failure)
    : library_(std::make_unique<Library>(library)) {
  if (library_->HasServices()) return;
  if (terminate_on_failure) {
    LogMsg("TZRDLLChannel.LoadDLL - Terminate Application");
    // _Exit runs neither destructors nor atexit handlers.
    std::_Exit(EXIT_FAILURE);
  }
  LogMsg("TZRDLLChannel.LoadDLL - Not a RemObjects DLL");
  // The throw destroys library_, which closes the module again.
  throw EROException("Not a RemObjects DLL");
}

// Defined here because unique_ptr needs the complete Library to delete it.
TZRDLLChannel::~TZRDLLChannel() = default;

void TZRDLLChannel::Initialize(std::string_view db_name, std::string_view db_user_name,
                               std::string_view db_password) {
  const int failure =
      library_->Initialize(Utf8ToUtf16(db_name).c_str(), Utf8ToUtf16(db_user_name).c_str(),
                           Utf8ToUtf16(db_password).c_str());
  if (failure) {
    throw EROException("The station did not start; the standard error output and its log say why");
  }
}

void TZRDLLChannel::Startup() {
  library_->Startup();
}
void TZRDLLChannel::Terminate() {
  library_->Terminate();
}
void TZRDLLChannel::Finalize() {
  library_->Finalize();
}

void TZRDLLChannel::SetLogFile(std::string_view file_name) {
  library_->SetLogFile(Utf8ToUtf16(file_name).c_str());
}

void TZRDLLChannel::SetMaxLogFiles(int max_log_files) {
  library_->SetMaxLogFiles(max_log_files);
}

void TZRDLLChannel::LogMessage(std::string_view message) {
  library_->LogMessage(Utf8ToUtf16(message).c_str());
}

void TZRDLLChannel::SetAuthenticateClient(bool authenticate_client) {
  library_->SetAuthenticateClient(authenticate_client);
}

void TZRDLLChannel::FreeMemory(void* memory) {
  library_->FreeMemory(memory);
}

void TZRDLLChannel::IntDispatch(std::span<const std::byte> request, LocalBuffer& response) {
  const auto free = [this](void* block) { library_->LocalFree(block); };
  using Block = std::unique_ptr<void, decltype(free)>;
  // The block remains ours during the call and is freed even when something below throws.
  const Block sent(library_->LocalAlloc(LMEM_FIXED, request.size()), free);
  if (!sent) throw std::bad_alloc();
  std::ranges::copy(request, static_cast<std::byte*>(sent.get()));
  const Block answer(library_->ProcessMessage(sent.get()), free);
  // The answer's length isn't told separately; the size of its block stands for it.
  response.Append({static_cast<const std::byte*>(answer.get()), library_->LocalSize(answer.get())});
}

// No successful call renews this budget, unlike in TZRWinInetHTTPChannel.
bool TZRDLLChannel::Retry(const std::exception& failure, bool from_server) {
  return retries_.Take(failure, from_server);
}

}  // namespace station
