// Commands for the fax server of the practice, which reads them from the database.

#include "contract/active_fax_service.h"

#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/rows.h"

namespace station {
namespace {

class TActiveFaxService : public TZRSecureRemoteADODataModule, public IActiveFaxService {
 public:
  // For a queued fax, its own number and file count, whatever the caller names.
  bool IssueControlCommand(int DistributionID, const std::string& TransactionID,
                           const std::string& TempFileName,
                           const std::string& CommandString) override {
    std::string transaction = TransactionID, file = TempFileName;
    if (DistributionID != 0) {
      OpenQuery fax(*this, {"SELECT TRANSACTIONID, TEMPFAXFILE FROM FAXPOSTQUEUE"
                            " WHERE DISTRIBUTIONID = ?",
                            DistributionID});
      if (!fax.Fetch()) return true;
      transaction = fax[0].AsString();
      file = fax[1].AsString();
    }
    Call(*this, "ADD_ACTFAXCTLQUEUE",
         {{"ADISTRIBUTIONID", DistributionID},
          {"ATRANSACTIONID", transaction},
          {"ATEMPFILENAME", file},
          {"ACOMMAND", CommandString}});
    return true;
  }
};

const ServiceRegistration<TActiveFaxService> registration{"ActiveFaxService"};

}  // namespace
}  // namespace station
