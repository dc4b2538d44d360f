#include "dicom/import/study_group_sync.h"

#include "contract/study_group_service.h"
#include "data/dicomtypes/person_name.h"
#include "database/connection/pools.h"
#include "database/connection/queries.h"
#include "foundation/log.h"
#include "host/server_connection.h"

namespace station {
namespace {

bool IsGrouped(const std::string& study) {
  const LentConnection connection = BorrowConnection(*GetADODBPool());
  TZRADOQuery group(*connection,
                    "SELECT 1 FROM STUDYGROUP G JOIN PATIENTSTUDY S"
                    " ON S.INTERNALSTUDYID = G.INTERNALSTUDYID WHERE S.STUDYINSTANCEUID = :STUDY");
  group.Open({{"STUDY", study}});
  return group.Fetch();
}

Ref<TStudyPlayerName> Player(const std::optional<std::string>& name) {
  if (!name) return nullptr;
  Ref<TStudyPlayerName> player;
  player->Name = DicomNameToName(TZRDicomName::FromFullName(*name));
  return player;
}

}  // namespace

void SyncStudyGroup(const TZRStudyGroupSyncAttributeModel& changes) {
  const bool has_players = changes.ReadingPhysician || changes.Transcriptionist;
  if (!changes.StudyStatusOrder && !has_players) return;
  try {
    if (!IsGrouped(changes.StudyInstanceUID)) return;
    const TZRServerConnectionImpl station = ServerConnection();
    CoStudyGroupService group(station);
    StringArray studies;
    studies.push_back(changes.StudyInstanceUID);
    if (changes.StudyStatusOrder) {
      group.SetStudyListStatusOrder(studies, *changes.StudyStatusOrder, changes.UserName, {}, true);
    }
    if (has_players) {
      group.SetStudyListStudyPlayer(studies, Player(changes.ReadingPhysician),
                                    Player(changes.Transcriptionist), changes.UserName, {});
    }
  } catch (const std::exception& failure) {
    LogMsgFmt("TZRDicomImportModuleMgr.HandleAfterProcessObject - Study %s - %s",
              changes.StudyInstanceUID, failure.what());
  }
}

}  // namespace station
