// Studies on a disc, whose records were made by the station that wrote it. What objects say beyond
// those comes from their files when a study is opened for the first time. Studies that lie
// elsewhere stay as they are: their files don't know of corrections.

#include "contract/viewer_storage_service.h"
#include "database/connection/retry.h"
#include "dicom/import/import_manager.h"
#include "dicom/object_file.h"
#include "foundation/log.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "platform/lock.h"
#include "services/base/rows.h"

namespace station {
namespace {

class TViewerStorageService : public TZRSecureRemoteDataModule, public IViewerStorageService {
 public:
  void UpdateObjects(const std::string& StudyInstanceUID) override {
    const std::string uid = TrimAndTruncate(StudyInstanceUID, 64);
    // A second window that opens the study waits until it is complete.
    static Mutex updating;
    const MutexLock lock(updating);
    if (Value<std::string>(*this, {"SELECT NEEDSUPDATE FROM GETVIEWERSTUDYUPDATEINFO(?)", uid}) !=
        "Y") {
      return;
    }
    // Nobody else changes the rows of a disc, and a commit for each takes longer than all the rest.
    ChangeScope([&] { UpdateRowsOf(uid); });
    MarkAsUpdated(uid);
  }

 private:
  void UpdateRowsOf(const std::string& study) {
    for (const std::string& file : Column<StringArray>(
             *this, {"SELECT O.LOCALFILEID FROM GENERALSERIES G JOIN SERIESOBJECTS O"
                     " ON O.SERIESINSTANCEUID = G.SERIESINSTANCEUID AND O.VOLUMEID = 'CD'"
                     " WHERE G.STUDYINSTANCEUID = ?",
                     study})) {
      try {
        const auto object = OpenFileOn("CD", file).object;
        GetImportModule(object->SeriesObjectAttribute.SOPClassUID())
            .UpdateRows(*Connection(), *object);
      } catch (const std::exception& failure) {  // the others can be shown all the better
        LogMsgFmt("TViewerStorageService.UpdateObjects - %s - %s", file, failure.what());
      }
    }
  }

  // Where several windows open the study at the same moment, one of them marks it.
  void MarkAsUpdated(const std::string& uid) {
    try {
      Call(*this, "SETVIEWERSTUDYUPDATEINFO", {{"STUDYINSTANCEUID", uid}});
    } catch (const FirebirdError& refusal) {
      if (!MayPass(refusal)) throw;
    }
  }
};

const ServiceRegistration<TViewerStorageService> registration{"ViewerStorageService"};

}  // namespace
}  // namespace station
