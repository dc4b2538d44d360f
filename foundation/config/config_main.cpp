/*
 * Builds the configuration on the registry and the CONFIG table, keeps the table fresh, and hands
 * out the one instance of the process. Construction finds the registry keys and creates the
 * sections on a shared ConfigStorage. OpenConfig then attaches the table to its source and starts
 * a timer that calls Refresh; CloseConfig undoes this in reverse and flushes both keys.
 * Configuration() creates the instance on first use unless SetConfiguration has put one in place.
 */
#include "foundation/config/config_main.h"

#include <atomic>
#include <chrono>
#include <exception>
#include <string_view>
#include <utility>

#include "foundation/config/archiving_settings.h"
#include "foundation/config/audio_export_settings.h"
#include "foundation/config/compression_settings.h"
#include "foundation/config/config_storage.h"
#include "foundation/config/dicom_settings.h"
#include "foundation/config/drawing_settings.h"
#include "foundation/config/help_settings.h"
#include "foundation/config/plugin_settings.h"
#include "foundation/config/printing_settings.h"
#include "foundation/config/scanning_settings.h"
#include "foundation/config/system_settings.h"
#include "foundation/log.h"
#include "foundation/thread_timer.h"
#include "platform/lock.h"
#include "platform/registry_store.h"

namespace station {

namespace {

constexpr std::string_view kServerKey = R"(\SOFTWARE\Tolvane\PACS\Server)";
constexpr std::string_view kPrintingKey = R"(\SOFTWARE\Tolvane\PACS)";
constexpr const char* kServerUrl = "PACS Server URL (Local)";
constexpr auto kRefreshInterval = std::chrono::minutes(30);

// A missing value, an empty one and a failed read all count as no URL, so that ServerKey can go on
// to the other view.
bool HasServerUrl(const TZRRegistry& key) {
  try {
    const auto url = key.Read(kServerUrl, std::string());
    return url && !std::get<std::string>(*url).empty();
  } catch (const std::exception& e) {
    LogMsgFmt("TConfigMain.Create - Exception %s", e.what());
    return false;
  }
}

// The machine's key in the view that an installation has filled.
TZRRegistry ServerKey() {
  // The 64-bit view is tried first. When neither view has the URL, the key stays on the 32-bit one
  // and construction goes on with that.
  TZRRegistry key(std::make_shared<RegistryStore>(), RegistryRoot::Machine, kServerKey, rv64Bit);
  if (!HasServerUrl(key)) {
    key = key.OfMachine(rv32Bit);
    if (!HasServerUrl(key)) {
      LogMsgFmt("TConfigMain.Create - could not find entry for %s", kServerUrl);
    }
  }
  LogMsgFmt("TConfigMain.Create - RegistryView is %d", key.RegistryView());
  return key;
}

std::unique_ptr<ConfigStorage> InstalledStorage() {
  const TZRRegistry machine = ServerKey();
  // The user's key is opened in the same view in which the machine's was found.
  return std::make_unique<ConfigStorage>(
      machine, machine.At(RegistryRoot::User, kServerKey, machine.RegistryView()));
}

template <class Section, class... More>
std::unique_ptr<Section> MakeSection(const char* name, ConfigStorage& storage, More&&... more) {
  // The section is announced before its constructor runs, so whatever its settings tell the table
  // while they are built comes under this name.
  storage.table.BeginSection(name);
  return std::make_unique<Section>(storage.Stores(), std::forward<More>(more)...);
}

// Exceptions end here because CloseConfig also runs in the destructor, where one that got out
// would end the process. It also lets the second key be flushed when the first one fails.
void Flush(TZRRegistry& registry) {
  try {
    registry.Flush();
  } catch (const std::exception& e) {
    LogMsgFmt("TConfigMain.CloseConfig - Exception %s", e.what());
  }
}

}  // namespace

TConfigMain::TConfigMain() : TConfigMain(InstalledStorage()) {}

// The base is initialised first, while `storage` still owns the object; only then does storage_
// take it over. The sections follow in the order of their declaration, after storage_, since they
// refer to its stores. On destruction they therefore go before it.
TConfigMain::TConfigMain(std::unique_ptr<ConfigStorage> storage)
    : ConnectionSettings(storage->Stores()),
      storage_(std::move(storage)),
      system_(MakeSection<TConfigSystem>("System", *storage_)),
      dicom_(MakeSection<TConfigDicom>("DICOM", *storage_)),
      md_intouch_(MakeSection<TConfigMDIntouch>("Audio Export", *storage_)),
      compression_(MakeSection<TConfigCompression>("Compression", *storage_)),
      drawing_(MakeSection<TConfigDrawing>("Drawing", *storage_)),
      archiving_(MakeSection<TConfigArchiving>("Archiving", *storage_)),
      printing_(MakeSection<TConfigPrinting>(
          "Printing", *storage_, storage_->table,
          storage_->user_registry.At(RegistryRoot::User, kPrintingKey))),
      scanning_(MakeSection<TConfigScanning>("Scanning", *storage_)),
      plugin_(MakeSection<TConfigPlugin>("Plug-ins", *storage_)),
      help_(MakeSection<TConfigHelp>("Help", *storage_)) {}

TConfigMain::~TConfigMain() {
  CloseConfig();
}

void TConfigMain::OpenConfig(std::unique_ptr<ConfigSource> source, std::string user_name) {
  // When the table is already open, the new source and user name are dropped.
  if (storage_->table.IsOpen()) return;
  LogMsg("TConfigMain.OpenConfig - Start");
  try {
    storage_->table.Open(std::move(source), std::move(user_name));
  } catch (const std::exception& e) {
    LogMsgFmt("TConfigMain.RetrieveConfigFromServer Exception - %s", e.what());
    throw;
  }
  // The timer is made only after a successful fetch, so a failed OpenConfig leaves none behind.
  // Its callback holds `this`, hence the timer must not outlive the object.
  refresh_timer_ = std::make_unique<TZRThreadTimer>("TConfigModule", kRefreshInterval,
                                                    [this](std::stop_token) { Refresh(); });
  refresh_timer_->StartTimer();
  LogMsg("TConfigMain.OpenConfig - End");
}

void TConfigMain::Refresh() {
  storage_->table.Refresh();
}

void TConfigMain::ApplyUpdates() {
  storage_->table.ApplyUpdates();
}

void TConfigMain::CloseConfig() {
  LogMsg("TConfigMain.CloseConfig - Start");
  // The timer goes first, since its callback works on the table that is closed next. Without a
  // timer this does nothing, so closing a configuration that was never opened gets past here too.
  refresh_timer_.reset();
  storage_->table.Close();
  Flush(storage_->machine_registry);
  Flush(storage_->user_registry);
  LogMsg("TConfigMain.CloseConfig - End");
}

TConfigModule& TConfigMain::Module() {
  return storage_->table;
}

namespace {

Mutex configuration_change;
// Never destroyed: a process may end, or be forked off one, whose configuration is still open.
std::unique_ptr<TConfigMain>& configuration_owner GUARDED_BY(configuration_change) =
    *new std::unique_ptr<TConfigMain>;
// The same instance as configuration_owner, readable without the lock. Writes happen only under
// the lock.
std::atomic<TConfigMain*> configuration{nullptr};

}  // namespace

TConfigMain& Configuration() {
  TConfigMain* current = configuration.load(std::memory_order_acquire);
  // The usual path takes no lock: the acquire load pairs with the release store, so a caller who
  // sees the pointer also sees the finished object.
  if (current) return *current;
  const MutexLock lock(configuration_change);
  // Checked again under the lock, as another thread may have created the instance in the meantime.
  // If the constructor throws, the owner stays null and the next call tries anew.
  if (!configuration_owner) {
    configuration_owner = std::make_unique<TConfigMain>();
    configuration.store(configuration_owner.get(), std::memory_order_release);
  }
  return *configuration_owner;
}

void SetConfiguration(std::unique_ptr<TConfigMain> replacement) {
  const MutexLock lock(configuration_change);
  // The pointer changes before the assignment below destroys the old instance, so calls made while
  // that one closes already get the new one. References obtained earlier must not be used
  // afterwards. After a null replacement, the next call of Configuration() creates a plain
  // TConfigMain.
  configuration.store(replacement.get(), std::memory_order_release);
  configuration_owner = std::move(replacement);
}

}  // namespace station
