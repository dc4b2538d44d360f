// The windows that users choose by name: their own and those of the practice.

#include "contract/window_level_service.h"

#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/batch_save.h"

namespace station {
namespace {

const Table<TWindowLevelInfo> kPresets{{.name = "WINDOWLEVEL",
                                        .key = "WindowLevelID",
                                        .exchangeable = "PresetName",
                                        .renamed = {{"WindowLevelID", "ENTRYID"},
                                                    {"PresetName", "PRESET"},
                                                    {"BodyPart", "BODYPARTEXAMINED"},
                                                    {"Level", "WINLEVEL"}},
                                        .joined = {{"UserName", "U.USERNAME"}},
                                        .joins = "LEFT JOIN USERLIST U ON U.USERID = T.USERID",
                                        .owner = "USERID"}};

// The user and those of the same facilities.
constexpr SqlPattern<int, int> kColleaguesSql =
    "SELECT M.INTERNALUSERID FROM USERTOFACILITYMAP M JOIN USERTOFACILITYMAP O"
    " ON O.INTERNALFACILITYID = M.INTERNALFACILITYID WHERE O.INTERNALUSERID = ?"
    " UNION SELECT U.USERID FROM USERLIST U WHERE U.USERID = ?";

class TWindowLevelService : public TZRSecureRemoteADODataModule, public IWindowLevelService {
 public:
  TWindowLevelInfoList GetWindowLevelList(int UserID, bool IsSystemWideAdmin, bool IsAdmin,
                                          TColorMapInfoList& ColorMappingList,
                                          TUserInfoList& UserList) override {
    const int user = ActingFor(UserID);
    Sql whose{"= ?", user};
    if (IsSystemWideAdmin && HasRight("ISSYSWIDEADMIN")) {
      whose = {"> -1"};
    } else if (IsAdmin && HasRight("ISADMIN")) {
      whose = {"IN (%s)", Sql(kColleaguesSql, user, user)};
    }
    ColorMappingList =
        Rows<TColorMapInfoList>(*this,
                                "SELECT NAME AS COLORMAPNAME, PALETTEID AS COLORMAPID FROM "
                                "COLORMAPPING ORDER BY NAME COLLATE UNICODE_CI_AI");
    UserList = Rows<TUserInfoList>(
        *this, Sql("SELECT USERID AS INTERNALUSERID, USERNAME FROM USERLIST WHERE USERID %s"
                   " ORDER BY USERNAME COLLATE UNICODE_CI_AI",
                   whose));
    return ReadAll(
        *this, kPresets,
        {"WHERE T.USERID = -1 OR T.USERID = ? OR T.USERID %s ORDER BY T.USERID", user, whose});
  }

  void PostWindowLevelList(const TWindowLevelInfoList& AUpdatesAndInserts, int,
                           const IntArray& ADeletionIDs, TWindowLevelInfoList& SuccessModels,
                           TWindowLevelInfoList& FailureModels, IntArray& OldSuccessIDs,
                           TDBPostResultInfo& DBPostResultInfo) override {
    TWindowLevelInfoList presets = AUpdatesAndInserts;
    for (TWindowLevelInfo& preset : presets) {
      if (preset.UserID == 0) preset.UserID = SessionUserID();  // nobody else would be offered it
    }
    DBPostResultInfo = BatchSave(
        *this, kPresets, presets, ADeletionIDs, SuccessModels, FailureModels, OldSuccessIDs,
        {.owner = MayActForOthers() ? 0 : SessionUserID(),
         .details = RequireName(&TWindowLevelInfo::PresetName, "A preset needs a name")});
  }

  StringArray GetWindowLevelNameList() override {
    return Column<StringArray>(*this, "SELECT PRESET FROM WINDOWLEVEL");
  }

  void CheckUserShortCut(int UserID, int ShortCutKey, TZRShortCutInfo& ShortCutInfo,
                         std::string& UserName) override {
    const Sql whose = UserID < 0 ? Sql("S.USERID <> -1") : Sql("S.USERID = ?", ActingFor(UserID));
    OpenQuery taken(*this, {"SELECT N.NAME, U.USERNAME FROM SHORTCUTS S"
                            " JOIN SHORTCUTNAMELIST N ON N.SHORTCUTNAMEID = S.SHORTCUTNAMEID"
                            " LEFT JOIN USERLIST U ON U.USERID = S.USERID"
                            " WHERE S.SHORTCUTKEY = ? AND %s",
                            ShortCutKey, whose});
    if (!taken.Fetch()) return;
    ShortCutInfo.Name = taken[0].AsString();
    UserName = taken[1].AsString();
  }
};

const ServiceRegistration<TWindowLevelService> registration{"WindowLevelService"};

}  // namespace
}  // namespace station
