#include "contract/db_regeneration_service.h"

#include "dicom/import/folder_import.h"
#include "host/exceptions.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"

namespace station {
namespace {

// The front end's way to the import of folders.
class TDBRegenerationService : public TZRSecureRemoteDataModule, public IDBRegenerationService {
 public:
  void ImportFolder(const std::string& FolderName) override { FolderImports().Start(FolderName); }
  void StopImport() override { FolderImports().Stop(); }
  bool CheckImportComplete() override { return FolderImports().IsStopped(); }

  bool GetImportStatus(std::int64_t& ProcessedCount, std::int64_t& SkippedCount,
                       std::string& ProcessingFileName, StringArray& ErrorMessages) override {
    TZRFolderImportMgr& imports = FolderImports();
    // First, so that the counts of a finished import are whole.
    const bool stopped = imports.IsStopped();
    const TZRFolderImportMgr::Progress progress = imports.GetStatus();
    ProcessedCount = progress.ProcessedCount;
    SkippedCount = progress.SkippedCount;
    ProcessingFileName = progress.ProcessingFileName;
    ErrorMessages = imports.GetErrorLog();
    return stopped;
  }

  // A database can't be made anew from its volumes yet.
  void RegenerateDB(bool, TDateTime, const StringArray&) override { RefuseRegeneration(); }
  bool GetRegenerationStatus(const std::string&, std::int64_t&, std::int64_t&, std::string&,
                             StringArray&) override {
    RefuseRegeneration();
  }
  void StopDBRegeneration() override { RefuseRegeneration(); }
  bool CheckRegenerateComplete() override { return true; }
  void StartDBInit() override { RefuseRegeneration(); }
  void StopDBInit() override { RefuseRegeneration(); }
  bool GetDBInitStatus(std::string&) override { RefuseRegeneration(); }

 private:
  [[noreturn]] static void RefuseRegeneration() {
    throw EZRRemoteException("This station has no database regeneration");
  }
};

const ServiceRegistration<TDBRegenerationService> registration{"DBRegenerationService"};

}  // namespace
}  // namespace station
