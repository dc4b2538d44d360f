#pragma once

#include "foundation/config/config_section.h"

namespace station {

// The way of a study from order to archive. The values of statuses are their places in that order.
// clang-format off
struct WorkflowSettings : ConfigSection {
  using ConfigSection::ConfigSection;

  IZRBoolean OverrideImportStudyStatus{station, "Override study status when import", true};
  IZRBoolean AlwaysOverwriteReplicatedStudyStatus{station, "Always overwrite study status when replicated", true};
  IZRBoolean DisableImportLockModificationStatus{station, "Disable Importing Objects to PreventModificationStatus Study", false};
  IZRBoolean SetStatusStartedWhenDigitize{station, "Set StudyStatus Started When Digitized or Scanned", false};
  IZRInteger LockDeleteStatus{station, "Prevent Delete Status", 200, {0}};
  IZRInteger LockModificationStatus{station, "Prevent Modification Status", 200, {0}};
  IZRInteger StartedStatus{station, "Started Status", 100, {0}};
  IZRInteger CancelledStatusValue{station, "CANCELLED status value", 70, {1, 999}};
  IZRInteger OrderedStatusValue{station, "ORDERED status value", 20, {1, 999}};
  IZRInteger HoldStatusValue{station, "HOLD status value", 130, {1, 999}};
  IZRInteger RejectionStatusValue{station, "REJECTED status value", 140, {1, 999}};
  IZRInteger ReadStatusValue{station, "READ status value", 180, {1, 999}};
  IZRInteger ReadStatusValueHigh{station, "READ status value highest in Workflow", 209, {1, 999}};
  IZRInteger SignedStatusValue{station, "SIGNED status value", 200, {1, 999}};
  IZRInteger ToBeAmendedStatusValue{station, "TO BE AMENDED status value", 170, {1, 999}};
  IZRInteger VerifiedStatusValue{station, "VERIFIED status value", 160, {1, 999}};
  IZRInteger TranscribedStatusValue{station, "TRANSCRIBED status value", 190, {1, 999}};
  IZRInteger DefaultImportStudyStatus{station, "Default import study status", 210, {0}};
  IZRInteger AutoDetectPriorStudyStatus{station, "Auto detect prior study status", 210, {0}};
  IZRInteger LockStudyStatus{station, "Lock Update Study Status", 10000, {-1, 10000}};
  IZRInteger LockAssignedPersonnelStatus{station, "Lock Update Assigned Personnel Status", 10000, {-1, 10000}};
  IZRInteger DefaultReplicatedStudyStatus{station, "Default replicated study status", 120, {0}};
  IZRInteger MinStatusOrderToBeGrouped{station, "Min status order for study group candidate", 120, {-5, 1000}};
  IZRInteger MaxStatusOrderToBeGrouped{station, "Max status order for study group candidate", 180, {-5, 1000}};
  IZRInteger ReportedStatus{station, "Reported Status", 190, {0}};
  IZRInteger NotYetConformedStatusValue{station, "Not yet confirmed study status", 30, {0}};
  IZRInteger ConformedStatusValue{station, "Confirmed status value", 50, {0}};
  IZRInteger NeedToRescheduleStatusValue{station, "Need to reschedule study status", 20, {0}};
  IZRInteger NoShowStatusValue{station, "No show study status", 70, {0}};
  IZRInteger ArrivedStatusValue{station, "Patient arrived study status", 80, {0}};
  IZRInteger ReadyForScanStatusValue{station, "Ready for scan study status", 90, {0}};
  IZRInteger MaxScheduleStatusValue{station, "Max study status for scheduling", 30, {0}};
  IZRInteger TransmitionInProgressStatusValue{station, "Transmition InProgress study status", 115, {0}};
  IZRInteger ExamInProgressStatusValue{station, "Exam InProgress study status", 100, {0}};
  IZRInteger ExamCompletedStatusValue{station, "Exam Completed study status", 105, {0}};
  IZRInteger ExamDisContinuedStatusValue{station, "Exam Discontinued study status", 110, {0}};
  IZRInteger DefaultNewStudyStatusOrder{station, "Default Status Order For New Study", 30, {-5, 1000}};
  IZRInteger MaxStatusForAutoAssignStudyPlayer{station, "Maximum Study Status for Automatically Assigning Study Players", 160, {1, 999}};
  IZRInteger StudyCompleteStatus{station, "Study Complete Status", 120, {0}};
  IZRInteger UnreadStatus{station, "Unread Status For Assigning Reading Physician", 160, {0}};

  IZRBoolean AutoPromptStudyGroupEnable{station, "Auto show Study Group dialog when dictate or report", true};
  IZRBoolean UseNewDateRanges{station, "Use New Date Ranges", true};
  IZRBoolean EnableAdditionalTracker{station, "Enable Additional Studyinfo Tracker", true};
  IZRBoolean SkipReadingPhyAssignmentWhenAssignedAsOtherPlayer{station, "Skip Reading Physician Assignment When Assigned as Other Player", true};
  IZRBoolean ConfirmAutoSetCriticalPriority{station, "Confirm Auto Set Critical Priority", true};
  IZRBoolean AutoOpenStudy{station, "Automatically Open Unique Study", false};
  IZRBoolean FilterByConsultingFacility{station, "Filter by Consulting Facility", false};
  IZRBoolean ShowCheckmarkForStudyPlayersOnly{station, "Show Checkmark For Study Players Only", false};
  IZRBoolean ShowStudyInfoOtherTab{station, "Show Study Info Other Tab", false};
  IZRBoolean AlwaysAllowModifyStudyDateTime{station, "Always Allow Modify Study Date Time", false};
  IZRInteger AutoDetectPriorStudyAge{station, "Auto detect prior study age in days", 180, {0}};
  IZRInteger GroupingPromptAutoDestroyInterval{station, "Grouping Prompt View Auto Destroy Interval (s)", 5, {1, 300}};
  IZRInteger MaxStudyProcessInterval{station, "Max Study Process Interval in seconds", 60, {0}};
  IZRInteger ProcStudyDetailMaxRecords{station, "Process StudyDetail Max Records Per Try", 500, {100}};
  IZRInteger ProcStudyDetailInterval{station, "Process StudyDetail Retry Interval(s)", 30, {1, 1800}};
  IZRInteger MaxPhysiciansQueryCountForRightClick{station, "Max Physicians Query Count For Right Click", 40, {0, 1000}};
  IZRInteger CriticalFindingStudyPriorityValue{station, "Critical Finding Study Priority Value", -10, {-1000, 1000}};
  IZRInteger DefaultNewStudyPriorityValue{station, "Default Priority Value For New Study", 20, {-1000, 1000}};
  IZRInteger CreateNewOrderDefaultPriorityValue{station, "Create new order default priority value", 20, {-1000, 1000}};
  IZRInteger MaxRuleBasedTaskProcessRecords{station, "Rule-Based Task Max records to process", 2000, {1, 50000}};
  IZRInteger RuleBasedTaskRefreshInterval{station, "Rule-Based Task Refresh Interval(s)", 30, {1, 1800}};
  IZRInteger ProcTrackerInterval{station, "Process Tracker List Interval(s)", 10, {1, 1800}};
  IZRInteger FuzzyMatchAcceptancePercentage{station, "Fuzzy Match Acceptance Percentage", 60, {0, 100}};
  IZRInteger PatientStudyTrackerTimeout{station, "Tracker List Timeout(m)", 5, {1, 1800}};
  IZRInteger ProcAdditionalTrackerInterval{station, "Process Additional Tracker Retry Interval(s)", 30, {1, 1800}};
  IZRInteger ProcCleanupStudyInterval{station, "Process Cleanup Study Interval(s)", 30, {1, 1800}};
  IZRInteger CriticalTestStudyPriorityValue{station, "Critical Test Study Priority Value", -5, {-1000, 1000}};
  IZRBoolean NeverConfirmSave{user, "Never ask me before saving", false};

  IZRBoolean EnableFilteredWorklistDisplay{station, "Enable Filtered Worklist Display", true};
  IZRBoolean DoPartialExactMatchOnSearch{station, "Exact match search against Accession Number or PatientID", false};
  IZRBoolean FilterModalityWorklistQueryOnly{station, "Filter Modality Worklist Query Only", false};
  IZRBoolean UseStartingWithProcAndDiagCodeQuery{station, "Use 'STARTING WITH' Query for Diagnostic and Procedure Codes", false};
  IZRBoolean SortAscStudyDateTime{station, "Get Least Recent Studies First for Study Searches", false};
  IZRBoolean WorklistPriorityAlertSort{station, "Enable Worklist default sort by Priority, Alert, Date", false};
  IZRBoolean ReadingPhysicianOpenWorklistStudyWithHighestSort{station, "Force Reading Physician to open worklist study with highest default sort", false};
  IZRInteger MaxQueryRecords{station, "Maximum Query Records", 50, {20, 50000}};
  IZRInteger MaxSearchQueryRecords{station, "Maximum Search Query Records", 25, {20, 50000}};
  IZRInteger MaxDICOMImageQueryRecords{station, "Maximum Dicom Image Query Records", 500, {100, 50000}};
  IZRInteger MaxDICOMQueryRecords{station, "Maximum Dicom Query Records", 100, {50, 50000}};
  IZRInteger SearchRefreshInterval{station, "Worklist Refresh Interval (s)", 300, {10, 600}};
  IZRInteger InboxRefreshInterval{station, "Inbox Refresh Interval (s)", 60, {10, 600}};
  IZRInteger MaxPatientAndStudyQueryRetryCount{station, "Patient And Study Query Max Iteration", 10, {1, 1000}};
  IZRInteger MaxNumberOfSearchThreads{station, "Max Number of Remote Search Threads", 3, {1}};
  IZRInteger WorklistTaskTaskProcess{station, "Worklist Task Max records to process", 500, {1, 50000}};
  IZRInteger WorklistTaskRefreshInterval{station, "Worklist Task Refresh Interval (s)", 5, {1, 1800}};
  IZRInteger MetaSearchMaxRecordNumber{station, "Maximum Record Number for MetaSearch", 100, {1, 5000}};
  IZRInteger MetaSearchMaxRecordNumberForReferringPhysicians{station, "Maximum Record Number for Referring Physicians MetaSearch", 500, {10, 5000}};
  IZRInteger MetaSearchCountQueueProcessInterval{station, "MetaSearch Count Queue Process Interval(s)", 30, {1, 1800}};
  IZRInteger WorklistFilterMinimumStatus{station, "Worklist Filter Minimum Status", -1, {-1, 999}};
  IZRInteger WorklistFilterStatus{station, "Worklist Filter Status", 200, {1, 999}};
  IZRInteger WorklistFilterLastAccessDays{station, "Worklist Filter LastAccess Days", 90, {1, 365}};
  IZRInteger FilteredWorklistPopulateTaskInterval{station, "Filtered Worklist Populate Task Interval", 300, {1, 86400}};
  IZRInteger FilteredWorklistPopulateChunkSize{station, "Filtered Worklist Populate Chunk Size", 1000, {1}};
  IZRInteger ReadingPhysicianOpenWorklistStudyWithHighestSortMinStatus{station, "Minimum study status for Force Reading Physician to open worklist study with highest default sort", -1, {-1, 999}};
  IZRInteger ReadingPhysicianOpenWorklistStudyWithHighestSortMaxStatus{station, "Maximum study status for Force Reading Physician to open worklist study with highest default sort", 999, {-1, 999}};
  IZRInteger ReadingPhysicianWrongStudyAlertTimeout{station, "Reading Physician wrong study alert timeout (ms)", 10000, {1, 60000}};
  IZRString ExcludedBodyPartsOpenWorklistStudyWithHighestSort{station, "Excluded Body Parts for Force Reading Physician to open worklist study with highest default sort"};
  IZRBoolean AlwaysExpandSearchGroups{user, "Always expand Search Groups", true};
  IZRBoolean SearchByScheduledModalityAndBodyPart{user, "Search by scheduled modality and body part", true};
  IZRBoolean GotoNextStudyWithHighestPriority{user, "Go to Next Study With Highest Priority ", true};
  IZRBoolean AlwaysExpandWorklistGroups{user, "Always expand Worklist Groups", false};
  IZRBoolean WorklistUpgradedToHaveBookmark{user, "Worklists upgraded to have bookmark column (Upgrade from Build 568 or earlier)", false};
  IZRBoolean WorklistUpgradedToHaveAlerts{user, "Worklists upgraded to have alert column", false};
  IZRBoolean WorklistUpgradedToHaveReportDictation{user, "Worklists upgraded to have report dictation column", false};
  IZRBoolean WorklistUpgradeToHaveAccess{user, "Worklists upgraded to have access column", false};
  IZRBoolean AutoSaveWorklistSettingsWhenLogout{user, "Auto Save Worklist Layout Settings When Logout", false};
  IZRInteger DefSearch{user, "Default Search", 0, {0, 4}};
  IZRInteger AdvancedSearchDefaultFieldIndex{user, "Advanced Search Default Field Index", 0, {0, 3}};

  IZRBoolean AudibleAlertEnabled{station, "Audible Alert Enabled", true};
  IZRInteger AlertSettingTaskTimerRes{station, "Alert Setting Task Timer Resolution (min)", 5, {1, 720}};
  IZRInteger AlertSettingStudyCountOfEachProcess{station, "Alert Setting Study Count of Each Process", 500, {100, 1000}};
  IZRInteger AlertRefreshInterval{station, "Alert Refresh Interval (s)", 10, {5, 600}};
  IZRInteger AudibleAlertSnoozeTime{station, "Audible Alert Snooze Length (min)", 5, {1, 1440}};
  IZRInteger AudibleAlertRefreshInterval{station, "Audible Alert Refresh Interval (s)", 60, {1, 1440}};
  IZRInteger PatientAlertCleanupInterval{station, "Patient Alert Cleanup Interval (s)", 300, {1, 1800}};
  IZRInteger PatientAlertRefreshInterval{station, "Patient Alert Refresh Interval (s)", 300, {1, 1800}};
  IZRInteger CriticalTestAlertRefreshInterval{station, "CriticalTest Alert Refresh Interval (s)", 300, {1, 1800}};
  IZRBoolean DesktopAlertsEnabled{user, "Enable Desktop Alerts for new Alerts", true};
  IZRInteger DesktopAlertsPosition{user, "Desktop Alerts Position", 0, {0, 4}};
  IZRInteger DesktopAlertsDisplayDuration{user, "Desktop Alerts Display Duration", 5, {1, 60}};
  IZRInteger DesktopAlertsTimerInterval{user, "Desktop Alerts Display Interval", 10, {1, 300}};

  IZRBoolean ShowScheduleOutofResourceTimeRangeWarning{station, "Show Schedule out of Resource Time Range Warning", true};
  IZRBoolean ShowExaminationSettings{station, "Use new Examination Settings configuration form", false};
  IZRBoolean EnableScheduleInPastTimeSlot{station, "Enable Schedule In Past Time Slot", false};
  IZRBoolean AllowBlockBeyondResourceTime{station, "Allow Block Beyond Resource Time", false};
  IZRInteger PriorBlockTimeIntervalInMinutes{station, "Prior BlockTime Interval In Minutes", 15, {1, 1400}};
  IZRInteger SchedulerMaxSelectionDays{station, "Scheduler Maximum Selection Days", 6, {1, 30}};

  IZRBoolean LogServerImports{station, "Log Server Imports", true};
  IZRBoolean ImportFilesSorted{station, "Sort Files Before Import", true};
  IZRBoolean ImportFolderLogAllScannedDir{station, "Import Folder Log All Scanned Dir", false};
  IZRBoolean SkipImportingOfFoldersInLogfile{station, "Skip Importing of Folders in Log File", false};
  IZRBoolean RelyUponDBInfoWhenProcessingDicomObject{station, "Rely Upon DB Information When Processing Dicom Object", false};
  IZRInteger MaxReceiveRecordsPerTimeoutTry{station, "Max Receive Records to Process TimeOut", 500, {1}};
  IZRInteger DefaultReceiveTimeout{station, "Default receive timeout(sec) value", 60, {10}};
  IZRString ImportLogFilesDefaultFolder{user, "Import Log Files Default Folder", R"(C:\)"};

  IZRBoolean RouteObjectIfExists{station, "Route Object if exists", true};
  IZRBoolean DisableRouting{station, "Disable Routing", false};
  IZRInteger TransferTimeWindow{station, "Study Transfer Time Window (min)", 30, {5, 180}};
  IZRInteger ReplicationServiceTimer{station, "Replication Service Interval", 30000, {5000, 300000}};
  IZRInteger ReplicationServiceNumOfCoordinator{station, "Replication Service number of Coordinator", 4, {1, 100}};
  IZRInteger ReplicationServiceNumOfWorker{station, "Replication Service number of Worker", 1, {1, 100}};
  IZRInteger ReplicationMaxTryCount{station, "Replication Max Try Count", 1, {10, 100}};
  IZRInteger ReplicationSleepInterval{station, "Replication Sleep Interval (ms)", 1, {500, 5000}};
  IZRInteger MaxReplicatedLogToDisplay{station, "Max Replicated Log Record to Display", 100, {10}};
  IZRInteger PriorStudyRoutingPriority{station, "Prior Study Routing Priority", 20, {0}};
  IZRInteger DBUpdateIntervalForReplicationObjectStatus{station, "DB Update Interval For Replication Object Status", 30, {1, 3600}};
  IZRInteger DBUpdateIntervalForArchiveObjectStatus{station, "DB Update Interval For Archive Object Status", 30, {1, 3600}};
  IZRInteger DBUpdateIntervalForDicomTransmitObjectStatus{station, "DB Update Interval For Dicom Transmit Object Status", 30, {1, 3600}};
};
// clang-format on

}  // namespace station
