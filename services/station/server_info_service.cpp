// What clients ask about the station itself: its clock, its version, its log.

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <filesystem>
#include <fstream>
#include <system_error>

#include "contract/server_info_service.h"
#include "foundation/dates.h"
#include "foundation/singleton_logger.h"
#include "foundation/text.h"
#include "foundation/utc_offset.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "platform/exceptions.h"
#include "platform/version.h"
#include "services/base/rows.h"

namespace station {
namespace {

// The same for every station of this make.
constexpr const char* kServerGUID = "{16313696-27EF-4F91-9C67-23DB5AF039F7}";

constexpr const char* kReleasesSql =
    "SELECT FIRST 11 TARGET, VERNUM, LASTUPDATED FROM TESSRELEASE"
    " WHERE TARGET >= 'MAJOR4' ORDER BY TARGET";

// What a line of the log is taken to have, and how many of them a client gets at most.
constexpr int kBytesPerLine = 125;
constexpr int kMaxLines = 25000;

struct EServerDummyException : EStationError {
  using EStationError::EStationError;
};

std::atomic<int> exception_count = 0;

std::string ServerVersion() {
  return std::string(StationVersion()) + "(" + StationRevision() + ")";
}

// The last lines of a file that may grow meanwhile, by what a line usually takes.
std::string Tail(const std::filesystem::path& path, int lines) {
  const auto size = static_cast<std::int64_t>(std::filesystem::file_size(path));
  const std::int64_t start = std::max<std::int64_t>(0, size - lines * kBytesPerLine);
  std::ifstream file(path, std::ios::binary);
  if (!file) throw std::system_error(errno, std::generic_category(), path.string());
  std::string text(size - start, '\0');
  file.seekg(start).read(text.data(), std::ssize(text));
  text.resize(file.gcount());
  if (start > 0) text.erase(0, text.find('\n') + 1);
  return text;
}

class TServerInfoService : public TZRSecureRemoteDataModule, public IServerInfoService {
 public:
  int GetTimeBias() override { return GetLocalUTCOffset(); }

  TDateTime GetCurServerTime() override { return Now(); }

  std::string GetServerGUID() override { return kServerGUID; }

  std::string GetServerVersion() override { return ServerVersion(); }

  std::string GetServerDatabaseVersion() override {
    std::string version = ServerVersion() + " TESS0 DB:";
    TDateTime last_updated = 0;
    OpenQuery release(*this, kReleasesSql);
    if (release.Eof()) return "Unknown";
    while (release.Fetch()) {
      version += FastStringReplace(release["TARGET"].AsString(), "MAJOR", "M") + ":" +
                 std::to_string(release["VERNUM"].AsInteger());
      last_updated = std::max(last_updated, release["LASTUPDATED"].AsDateTime());
    }
    if (last_updated >= 1) version += " DBUP:" + ZRDateTimeToStr(last_updated);
    return version;
  }

  // Faults are counted where a client asks for them, to try how it takes them.
  int GetServerException(int Index, std::string& ExceptionInformation) override {
    constexpr int kCount = -1;
    constexpr int kReset = -3;
    if (Index == kReset) {
      exception_count = 0;
      ExceptionInformation = "Exception counter manual reset.";
      return 0;
    }
    ExceptionInformation =
        Index == kCount ? "No exception count available." : "Exception information not available.";
    ExceptionInformation += " Exception handling code is not enabled. ";
    return -1;
  }

  bool GenerateServerException(const std::string& MessageText) override {
    throw EServerDummyException("Exception Within a RemObjects Method #" +
                                std::to_string(++exception_count) + "- " + MessageText);
  }

  void GetServerIDInfo(std::string& ServerGUID) override { ServerGUID = kServerGUID; }

  void GetServerLoggingData(int LineCounter, std::string& Data) override {
    Data.clear();
    const std::filesystem::path log = TZRSingletonLogger::GetInstance().FileName();
    if (log.empty()) return;
    try {
      Data = Tail(log, std::clamp(LineCounter, 0, kMaxLines)) + "~";
    } catch (const std::exception& e) {
      Data = std::string("Error:") + e.what();
    }
  }
};

const ServiceRegistration<TServerInfoService> registration{"ServerInfoService"};

}  // namespace
}  // namespace station
