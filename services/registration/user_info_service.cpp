#include "contract/user_info_service.h"
#include "host/exceptions.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/users.h"

namespace station {
namespace {

class TUserInfoService : public TZRSecureRemoteADODataModule, public IUserInfoService {
 public:
  TUserInfoService() : TZRSecureRemoteADODataModule({.always_verify = true}) {}

  Ref<TDetailedUser> GetDetailedUserWithUserID(std::int32_t AUserID) override {
    return Shown(station::GetDetailedUserWithUserID(*this, AUserID));
  }
  Ref<TDetailedUser> GetDetailedUserWithUserName(const std::string& AUserName) override {
    return Shown(station::GetDetailedUserWithUserName(*this, AUserName));
  }
  Ref<TDetailedUser> GetDetailedUserWithName(const TName& AName) override {
    return Shown(station::GetDetailedUserWithName(*this, AName));
  }

  // These can't be done yet.
  TUserInfo GetUser(int) override { Refuse(__func__); }
  TUserInfo GetUserAndFormValidateModel(int, const std::string&, std::string&) override {
    Refuse(__func__);
  }
  TDBPostResultInfo UpdateUser(const TUserInfo&, Ref<TUserInfo>&) override { Refuse(__func__); }
  TDBPostResultInfo AddUser(const TUserInfo&, Ref<TUserInfo>&) override { Refuse(__func__); }
  TDBPostResultInfo DeleteUserInfo(const TUserIDs&) override { Refuse(__func__); }
  TZRReportDeliveryInfoList GetReportDeliveryDetails() override { Refuse(__func__); }
  std::string GetFormValidateContent(const std::string&) override { Refuse(__func__); }
  void GetIssuerFacility(int, StringArray&, StringArray&) override { Refuse(__func__); }
  TErrorResult ChangeUserPassword(int, const std::string&, const std::string&) override {
    Refuse(__func__);
  }
  TDBPostResultInfo KickOffUser(const std::string&) override { Refuse(__func__); }
  bool GetUserIntegration(int, const std::string&, TUserIntegrationInfo&) override {
    Refuse(__func__);
  }
  bool SetAllUserIntegration(int, const TUserIntegrationInfoList&) override { Refuse(__func__); }
  TUserIntegrationInfoList GetAllUserIntegration(int) override { Refuse(__func__); }
  TErrorResult ChangeIntegrationPassword(const std::string&, const std::string&, const std::string&,
                                         const std::string&) override {
    Refuse(__func__);
  }
  Ref<TRole> GetRoleWithRoleID(int) override { Refuse(__func__); }
  Ref<TRole> GetRoleWithRoleName(const std::string&) override { Refuse(__func__); }
  RoleArray GetRolesMatchingCriteria(const Ref<TPrivileges>&) override { Refuse(__func__); }
  Ref<TRole> SaveAndReturnUpdatedRole(const TRole&, int, int) override { Refuse(__func__); }
  Ref<TGroup> SaveAndReturnUpdatedGroup(const TGroup&, int) override { Refuse(__func__); }
  TRoleDependencyArray CheckExistRoleDependency(int) override { Refuse(__func__); }
  void DeleteRole(int, int) override { Refuse(__func__); }
  void DeleteGroup(int, int) override { Refuse(__func__); }
  TRoleSummaryInfoList GetAllRoleInfo() override { Refuse(__func__); }
  void GetAllGroupRoleInfo(TGroupSummaryInfoList&, TRoleSummaryInfoList&) override {
    Refuse(__func__);
  }
  void GetStudyPlayerGroupsAndRoles(int, GroupArray&, RoleArray&) override { Refuse(__func__); }
  Ref<TDetailedUser> SaveAndReturnUpdatedUser(const TUser&, int) override { Refuse(__func__); }
  void DeleteUser(int, int) override { Refuse(__func__); }
  void GetAllUserGroupRoleInfo(int, UserArray&, GroupArray&, RoleArray&) override {
    Refuse(__func__);
  }
  TUserSummaryList GetAllAccessableUserSummaryInfo(int) override { Refuse(__func__); }
  TUserSummaryList GetUserByDirectAddress(const std::string&) override { Refuse(__func__); }
  TUserSummaryList FindUsers(const std::string&) override { Refuse(__func__); }
  void GetUserShortcutsInfo(int, TZRShortCutInfoList&, TZRShortCutInfoList&) override {
    Refuse(__func__);
  }
  TDBPostResultInfo PostUserShortcuts(int, const TShortcutEntryInfoList&,
                                      const TShortcutEntryInfoList&, const TShortcutEntryInfoList&,
                                      TZRShortCutInfoList&) override {
    Refuse(__func__);
  }

 private:
  [[noreturn]] static void Refuse(const std::string& operation) {
    throw EZRRemoteException("This station's UserInfoService has no " + operation);
  }

  // The stored form of a password opens its account to who has time, so only the user himself and
  // administrators get it. It always has 128 characters, and saving these asterisks changes
  // nothing.
  Ref<TDetailedUser> Shown(Ref<TDetailedUser> user) {
    if (user && user->UserID != SessionUserID() && !HasRight("ISADMIN")) {
      user->UserPassword.assign(128, '*');
    }
    return user;
  }
};

const ServiceRegistration<TUserInfoService> registration{"UserInfoService"};

}  // namespace
}  // namespace station
