// What a user asks other DICOM stations for, and waits for. The station itself speaks no DICOM on
// the network. The program that does keeps the user's activity in the database; here the user
// learns of it or ends it.

#include "contract/dicom_connection_services.h"
#include "foundation/log.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/rows.h"

namespace station {
namespace {

constexpr int kAnyActivity = 0;

template <class Interface>
class TDicomConnectionService : public TZRSecureRemoteADODataModule, public Interface {
 public:
  void Terminate() override {
    try {
      Call(*this, "END_ACTIVITY", Activity());
    } catch (const std::exception& failure) {
      LogMsgFmt("%s.EndActivity - Exception %s", this->Name(), failure.what());
    }
  }
  bool IsActivityInProgress() override {
    try {
      return Call(*this, "VERIFY_ACTIVITY", Activity())["RESULT"].AsInteger() == 1;
    } catch (const std::exception& failure) {
      LogMsgFmt("%s.VerifyActivity - Exception %s", this->Name(), failure.what());
      return false;
    }
  }

 private:
  // By the GUID that the client itself has, since that program knows no other.
  std::vector<DbParam> Activity() const {
    return {{"CLIENTGUID", this->Neighbours().message->ClientID.Text()},
            {"ACTIVITYTYPE", kAnyActivity}};
  }
};

template <class Interface>
class TDicomFindService : public TDicomConnectionService<Interface> {
 public:
  bool Execute(const TStationArray&, const TDicomQueryInfo&, const std::string&,
               std::string& ErrorString) override {
    ErrorString.clear();
    return true;
  }
};

// Says that the request is taken, not that the other station has answered.
class TDicomEchoService : public TDicomConnectionService<IDicomEchoService> {
 public:
  bool Execute(int) override { return true; }
};

class TDicomPrinterStatusService : public TDicomConnectionService<IDicomPrinterStatusService> {
 public:
  void Execute(int, std::string& PrinterNameOut, std::string& PrinterStatus,
               std::string& PrinterInfo) override {
    PrinterNameOut = PrinterStatus = PrinterInfo = "";
  }
};

class TArchiveFindService : public TDicomConnectionService<IArchiveFindService> {
 public:
  bool Execute(const TDicomQueryInfo&) override { return true; }
  void FoundArchiveStudyTest(const std::string&, const std::string&, const std::string&,
                             const std::string&, const std::string&, const std::string&,
                             const std::string&, const std::string&, const std::string&,
                             const std::string&, const std::string&, const std::string&,
                             const std::string&, const std::string&) override {}
  bool PullStudyFromArchive(const std::string&, int& ArchiveServiceID,
                            std::string& ArchiveServiceName) override {
    ArchiveServiceID = -1;
    ArchiveServiceName.clear();
    return false;
  }
  int GetArchiveRequestStatus(const std::string&, int) override { return 0; }
};

const ServiceRegistration<TDicomConnectionService<IDicomConnectionService>> connection{
    "DicomConnectionService"};
const ServiceRegistration<TDicomFindService<IDicomFindService>> find{"DicomFindService"};
const ServiceRegistration<TDicomFindService<IDicomWorklistFindService>> worklist_find{
    "DicomWorklistFindService"};
const ServiceRegistration<TDicomEchoService> echo{"DicomEchoService"};
const ServiceRegistration<TDicomPrinterStatusService> printer{"DicomPrinterStatusService"};
const ServiceRegistration<TArchiveFindService> archive{"ArchiveFindService"};

}  // namespace
}  // namespace station
