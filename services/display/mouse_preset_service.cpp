// What the buttons and the wheel of the mouse do, in presets that users choose from.

#include "contract/mouse_preset_service.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/batch_save.h"

namespace station {
namespace {

const Table<TMousePresetInfo> kPresets{
    {.name = "MOUSEPRESETDEF", .key = "PresetID", .exchangeable = "PresetName"}};

class TMousePresetService : public TZRSecureRemoteADODataModule, public IMousePresetService {
 public:
  TMousePresetInfoList GetMousePresetList() override {
    return ReadAll(*this, kPresets, {"ORDER BY PRESETID"});
  }

  TMouseBehaviorInfoList GetBehaviorList() override {
    return Rows<TMouseBehaviorInfoList>(*this,
                                        "SELECT * FROM MOUSEBEHAVIORDEF ORDER BY DESCRIPTION");
  }

  void PostMousePresetList(const TMousePresetInfoList& AUpdatesAndInserts,
                           const IntArray& ADeletionIDs, TMousePresetInfoList& SuccessModels,
                           TMousePresetInfoList& FailureModels, IntArray& OldSuccessIDs,
                           TDBPostResultInfo& DBPostResultInfo) override {
    DBPostResultInfo =
        BatchSave(*this, kPresets, AUpdatesAndInserts, ADeletionIDs, SuccessModels, FailureModels,
                  OldSuccessIDs,
                  {.details = RequireName(&TMousePresetInfo::PresetName, "A preset needs a name")});
  }

  TUserMousePresetInfo GetUserMousePreset(int UserID) override {
    return *Row<TUserMousePresetInfo>(
        *this, {"SELECT USERID, PREFEREDMOUSEPRESETID AS PRESETID,"
                " RESETAFTERMANIPULATION AS RESETDEFAULTTOOL FROM MOUSEPRESETUSERPREFERENCE"
                " WHERE USERID = ?",
                ActingFor(UserID)});
  }

  TDBPostResultInfo PostUserMousePreset(const TUserMousePresetInfo& UserMousePresetInfo) override {
    const int user = ActingFor(UserMousePresetInfo.UserID);
    if (UserMousePresetInfo.PresetID == 0 && !UserMousePresetInfo.ResetDefaultTool) {
      Execute(*this, {"DELETE FROM MOUSEPRESETUSERPREFERENCE WHERE USERID = ?", user});
      return {};
    }
    Execute(*this, {"UPDATE OR INSERT INTO MOUSEPRESETUSERPREFERENCE"
                    " (USERID, PREFEREDMOUSEPRESETID, RESETAFTERMANIPULATION) VALUES (?, ?, ?)",
                    user, UserMousePresetInfo.PresetID, UserMousePresetInfo.ResetDefaultTool});
    return {};
  }
};

const ServiceRegistration<TMousePresetService> registration{"MousePresetService"};

}  // namespace
}  // namespace station
