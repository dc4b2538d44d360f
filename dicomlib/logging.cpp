#include "dicomlib/logging.h"

#include <algorithm>
#include <atomic>
#include <string>
#include <string_view>

#include "dcmtk/oflog/appender.h"
#include "dcmtk/oflog/configrt.h"
#include "dcmtk/oflog/spi/logevent.h"
#include "dicomlib/call.h"
#include "dicomlib/item_access.h"
#include "quennic/base.h"

namespace quennic {
namespace log {

// The name is that of DCMTK's module for presentation states, which the library does not use.
constexpr const char* kStateChecks = "dcmtk.dcmpstat";

OFLogger dicomdir = OFLog::getLogger("zrs.dicomdorapiirservice.apps");
OFLogger directory_records = OFLog::getLogger("zrs.dicomdirservice.apps");
OFLogger presentation_states = OFLog::getLogger("zrgsps.service.apps");
OFLogger state_checks = OFLog::getLogger(kStateChecks);
OFLogger objects = OFLog::getLogger("zrmisc.service.apps");
OFLogger reading = OFLog::getLogger("dcmread.service.apps");
OFLogger items = OFLog::getLogger("dcmzritems.service.apps");
OFLogger codecs = OFLog::getLogger("imagecompression.service.apps");
OFLogger jpeg2000 = OFLog::getLogger("jp2.service.apps");
OFLogger reports = OFLog::getLogger("zrsscdoc.service.apps");
OFLogger updates = OFLog::getLogger("zrupdate.service.apps");
OFLogger writing = OFLog::getLogger("dcmwrite.service.apps");

}  // namespace log

namespace {

namespace oflog = dcmtk::log4cplus;

struct Level {
  std::string_view name;
  OFLogger::LogLevel level;
  std::string_view prefix;
};
constexpr Level kLevels[] = {
    {"trace", OFLogger::TRACE_LOG_LEVEL, "TRACE: "},
    {"debug", OFLogger::DEBUG_LOG_LEVEL, "DEBUG: "},
    {"info", OFLogger::INFO_LOG_LEVEL, "INFO: "},
    {"warn", OFLogger::WARN_LOG_LEVEL, "WARN: "},
    {"error", OFLogger::ERROR_LOG_LEVEL, "ERROR: "},
    {"fatal", OFLogger::FATAL_LOG_LEVEL, "FATAL: "},
};

// Hands every event to the host.
class HostAppender final : public oflog::Appender {
 public:
  explicit HostAppender(QuennicLogCallback callback) : callback_(callback) {}
  ~HostAppender() override { destructorImpl(); }
  void close() override { closed = true; }

 protected:
  void append(const oflog::spi::InternalLoggingEvent& event) override {
    const auto& message = event.getMessage();
    if (!callback_ || message.empty()) return;
    const auto level = std::find_if(std::begin(kLevels), std::end(kLevels),
                                    [&](const Level& l) { return l.level == event.getLogLevel(); });
    std::string text(level == std::end(kLevels) ? kLevels[0].prefix : level->prefix);
    text.append(message.c_str(), message.size());
    const OFString& logger = event.getLoggerName();
    if (!std::string_view(logger.c_str()).starts_with("dcmtk") || logger == log::kStateChecks)
      text += '\n';
    callback_(text.c_str(), static_cast<std::uint32_t>(text.size()));
  }

 private:
  QuennicLogCallback callback_;
};

}  // namespace
}  // namespace quennic

using namespace quennic;

void DCMInitialize(QuennicLogCallback callback, const char* level, bool verify_on_set, bool) {
  call(0, [&] {
    verify_texts_on_set = verify_on_set;
    std::string name(level ? level : "");
    std::transform(name.begin(), name.end(), name.begin(),
                   [](unsigned char c) { return std::tolower(c); });
    const auto known = std::find_if(std::begin(kLevels), std::end(kLevels),
                                    [&](const Level& l) { return l.name == name; });
    oflog::Logger root = oflog::Logger::getRoot();
    root.removeAllAppenders();
    root.addAppender(oflog::SharedAppenderPtr(new HostAppender(callback)));
    root.setLogLevel(known == std::end(kLevels) ? OFLogger::ERROR_LOG_LEVEL : known->level);
    OFLOG_INFO(log::objects, "DCMInitialize Logger Initialized");
    return 0;
  });
}

void DCMSetupUnitTestDICOMLog(const char* configuration_path, const char*) {
  if (!configuration_path) return;
  call(0, [&] {
    oflog::PropertyConfigurator(configuration_path).configure();
    return 0;
  });
}

void DCMFinalize(void) {}
void DCMInitMemLeakCheck(void) {}
void DCMThreadConnectionFinalize(void) {}
void TolvaneAssert(void) {}
