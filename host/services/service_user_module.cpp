#include "host/services/service_user_module.h"

#include <algorithm>

namespace station {

bool TServiceUserModule::HasRight(std::string_view right) {
  static constexpr std::string_view kGranted[] = {
      "CanAccessPublicTemplates",
      "CanAccessUserTemplates",
      "CanAdvanceStudy",
      "CanAmendReport",
      "CanArchive",
      "CanAssignReadingPhysician",
      "CanAssignStudyPlayers",
      "CanBurnCD",
      "CanChangeAfterPreventStatus",
      "CanChangeStatus",
      "CanCreateDoc",
      "CanCreateNewPatient",
      "CanCreateNewStudy",
      "CanCreateNewStudyPlayer",
      "CanDeleteAU",
      "CanDeleteDoc",
      "CanDeleteHC",
      "CanDeleteImages",
      "CanDeleteKey",
      "CanDeletePR",
      "CanDeletePatients",
      "CanDeletePatientsStudiesSeries",
      "CanDeleteSR",
      "CanDeleteSeries",
      "CanDeleteStudies",
      "CanDicomPrint",
      "CanDictate",
      "CanImportDicom",
      "CanMakeNewOrder",
      "CanMergeStudies",
      "CanModifyDescriptions",
      "CanModifyWindowOptions",
      "CanNewPatient",
      "CanOpenStudy",
      "CanResolveConflicts",
      "CanSaveHC",
      "CanSaveImages",
      "CanSend",
      "CanServerPrint",
      "CanShowAlert",
      "CanTranscribe",
      "CanUpdatePatientInfo",
      "CanUpdateStudyInfo",
      "CanUseIdleTimer",
      "CanViewDoc",
      "HasAdmin",
      "HasIT",
      "HasSystemwideAdmin",
  };
  return std::ranges::find(kGranted, right) != std::end(kGranted);
}

}  // namespace station
