#pragma once

#include <filesystem>
#include <memory>
#include <string_view>

#include "host/channels/retry_budget.h"
#include "platform/rpc/transport_channel.h"

namespace station {

// Calls the services of a service library that this process loads: the caller's side of
// vexdra.h.
class TZRDLLChannel : public TransportChannel {
 public:
  // Loads the library. Throws EROException when there is none or it has no services; with
  // `terminate_on_failure` the process ends instead.
  explicit TZRDLLChannel(const std::filesystem::path& library, bool terminate_on_failure = false);
  ~TZRDLLChannel() override;

  // Control the station in the library. Functions that an older library lacks do nothing.
  // Initialize throws EROException when the station does not start.
  void Initialize(std::string_view db_name, std::string_view db_user_name,
                  std::string_view db_password = {});
  void Startup();
  void Terminate();
  void Finalize();

  void SetLogFile(std::string_view file_name);
  void SetMaxLogFiles(int max_log_files);
  void LogMessage(std::string_view message);
  void SetAuthenticateClient(bool authenticate_client);
  void FreeMemory(void* memory);

 protected:
  void IntDispatch(std::span<const std::byte> request, LocalBuffer& response) override;
  // Six times in all, whatever calls they fall to: a library that fails that often will not
  // recover.
  bool Retry(const std::exception& failure, bool from_server) override;

 private:
  struct Library;
  const std::unique_ptr<Library> library_;
  // For all calls together: a library that fails that often will not recover.
  RetryBudget retries_{"TZRDLLChannel"};
};

}  // namespace station
