#include "contract/user_info_service.h"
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

 private:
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
