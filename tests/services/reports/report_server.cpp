#include "contract/reportdistribution.h"
#include "host/server_connection.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"

namespace station {
namespace {

// The practice's server for reports, as tests play it: the one operation that the station calls.
class TReportExportStandIn : public TZRRemoteADODataModule, public CoReportExportService {
 public:
  TReportExportStandIn() : CoReportExportService(ServerConnection()) {}

  // Knows the text of each report but those that end with 9.
  bool GetReportContent(const TReportRequestInfo& ReportRequestInfo, Binary& ReportOutput,
                        TReportRequestError& ReportRequestError, std::string&, std::string&,
                        std::string&, TDateTime&, int&) override {
    const std::string& uid = ReportRequestInfo.SOPInstanceUID;
    if (uid.ends_with('9')) {
      ReportRequestError.ErrorCode = -3;
      ReportRequestError.ErrorString = "No such report";
      return false;
    }
    const std::string text = std::to_string(ReportRequestInfo.ExportType) + ": " + uid;
    const auto bytes = std::as_bytes(std::span(text));
    ReportOutput = Binary(bytes.begin(), bytes.end());
    return true;
  }
};
const ServiceRegistration<TReportExportStandIn> reports{"ReportExportService"};

}  // namespace
}  // namespace station
