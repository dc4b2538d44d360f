#pragma once

#include "contract/message_service.h"
#include "host/services/secure_data_module.h"

namespace station {

// What the message service does with Direct addresses. Its other operations are those of the
// classes that build on this one.
class DirectAddressOperations : public TZRSecureRemoteADODataModule, public IMessageService {
 public:
  TFacilitySummaryInfoList GetDirectAddressListFromFacility() override;
  TPatientSummaryInfoList GetDirectAddressListFromPatient() override;
  TDBPostResultInfo RemoteSearchDirectAddressBook(
      const TMessageDirectAddressInfo& ASearchCriteriaInfo,
      TMessageDirectAddressInfoList& MessageDirectAddressList) override;
  TDBPostResultInfo RegisterDirectAddress(const TMailboxAddressInfo& ADirectInfo, bool AIsRegister,
                                          TMailboxAddressInfo& RegisteredDirectInfo) override;
  TDBPostResultInfo PostDirectAddressActive(const std::string& ADirectAddress,
                                            bool AActive) override;
  TDBPostResultInfo ClearDirectAddressFromUsersAndFacilities(
      const std::string& ADirectAddress) override;
  TDBPostResultInfo SetDirectAddressToUser(const std::string& ADirectAddress, int AUserID) override;
  TDBPostResultInfo SetDirectAddressToFacility(const std::string& ADirectAddress,
                                               int AFacilityID) override;
  TMailboxAddressInfoList GetExistDirectAddress(const std::string& ADirectAddress, int AFacilityID,
                                                int AUserID) override;
  bool CanUnregisterPrescriber(const std::string& ADirectAddress) override;
  bool CheckPrescriber() override;
  bool CheckPrescriberByUserID(int AInternalUserID) override;
  bool CheckPrescriberByFacilityID(int AInternalFacilityID) override;
  TMailboxAddressInfoList GetRegisteredDirectAddressList(
      const std::string& ASearchCriteria) override;
  TMailboxAddressInfoList GetUnlinkedRegisteredDirectAddressList(const std::string& ASearchCriteria,
                                                                 const IntArray& AUserIDs) override;

 protected:
  DirectAddressOperations() : TZRSecureRemoteADODataModule({.always_verify = true}) {}
};

}  // namespace station
