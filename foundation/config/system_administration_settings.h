#pragma once

#include "foundation/config/config_section.h"

namespace station {

// The station itself: its users, its upkeep and its logs.
// clang-format off
struct AdministrationSettings : ConfigSection {
  using ConfigSection::ConfigSection;

  IZRInteger TaskTimerRes{station, "Task Timer Resolution", 15, {1, 60}};
  IZRInteger SystemUpdateStatusTimerRes{station, "System Update Status Timer Resolution", 5, {1, 60}};
  IZRString LangTrans{station, "Translation Language"};
  IZRString Institution{station, "Institution Name"};
  IZRString AllowClientAutoUpdateStartTime{station, "Allow clients to auto update start time", "12:00 AM"};
  IZRString AllowClientAutoUpdateEndTime{station, "Allow clients to auto update end time", "6:00 AM"};
  IZRString FormConfigDirectory{station, "Form Config Directory"};
  IZRString ServerURL{station, "Server URL"};
  IZRString DefaultDelimiterSymbol{station, "Default Delimiter Symbol", R"(\)"};
  IZRString QuillmarshHelpURL{station, "Quillmarsh Help URL"};
  IZRString GatewayHelpURL{station, "Gateway Help URL"};
  IZRString GatewayRouterHelpURL{station, "Gateway Router Help URL"};
  IZRString BrandolwickPACSHelpURL{station, "Brandolwick PACS Help URL"};
  IZRString BrandolwickRISPACSHelpURL{station, "Brandolwick RISPACS Help URL"};
  IZRString MaintenanceHelpURL{station, "Maintenance Help URL"};
  IZRInteger LockTimeoutInterval{machine_key, "Task Service Lock Timeout Interval", 3600, {600}};
  IZRString ClientMachineName{machine_key, "Client Machine Name"};
  IZRBoolean LocalSetupDone{seeded_key, "Local Setup Done", false};
  IZRString DefaultModality{seeded_key, "Default Modality", "RG"};

  IZRBoolean UseIdleTimer{station, "Idle Timer Enabled", true};
  IZRBoolean EnableUserListModification{station, "Enable User List Modification", false};
  IZRBoolean UseGroupDefaultRole{station, "Use Group Default Role", false};
  IZRBoolean ADSpecifyCredentials{station, "Active Directory Specify Credentials", false};
  IZRBoolean AllowCachePassword{station, "Allow Password to be Cached", false};
  IZRInteger PasswordLength{station, "Password Length", 3, {3, 12}};
  IZRInteger PasswordExpiry{station, "Password Expiry Days", 90, {1, 365}};
  IZRInteger PasswordLockout{station, "Password Lockout Days", 120, {-1, 365}};
  IZRInteger MaxPasswordRetryCount{station, "Maximum Password Retry Count", 5, {-1, 20}};
  IZRInteger KeepAliveTimeout{station, "Time out value (min)", 60, {1, 1440}};
  IZRInteger KeepAliveTimer{station, "Keep Alive Timer (min)", 5, {1, 1440}};
  IZRInteger UserUpdateInterval{station, "User Update Retry Interval(s)", 30, {1, 1800}};
  IZRInteger MaxUserUpdateQueryRecords{station, "Maximum records to retrieve", 250, {1, 50000}};
  IZRInteger UpdateAuditTrailAuthenticationInterval{station, "Update Audit Trail Authentication Interval(s)", 30, {1, 1800}};
  IZRInteger IdleTimer{station, "Idle Timer (Min)", 60, {1, 720}};
  IZRInteger ExternalAuthenticationMethod{station, "External Authentication Method", 1, {0, 1}};
  IZRString RefPhysicianDefaultGroup{station, "Referring Physician Default Group", "REFERRING"};
  IZRString RefPhysicianDefaultRole{station, "Referring Physician Default Role", "REFERRING MD"};
  IZRString ReadingPhysicianDefaultGroup{station, "Reading Physician Default Group", "ALL STUDIES"};
  IZRString ReadingPhysicianDefaultRole{station, "Reading Physician Default Role", "INTERPRETING MD"};
  IZRString PerformingPhysicianDefaultGroup{station, "Performing Physician Default Group", "ALL STUDIES"};
  IZRString PerformingPhysicianDefaultRole{station, "Performing Physician Default Role", "PERFORMING MD"};
  IZRString PerformTechDefaultGroup{station, "Performing Technologist Default Group", "ALL STUDIES"};
  IZRString PerformTechDefaultRole{station, "Performing Technologist Default Role", "TECHNOLOGIST"};
  IZRString TranscriptionistDefaultGroup{station, "Transcriptionist Default Group", "ALL STUDIES"};
  IZRString TranscriptionistDefaultRole{station, "Transcriptionist Default Role", "TRANSCRIPTIONIST"};
  IZRString ADServerPath{station, "Active Directory Server Path", "LDAP://domain"};
  IZRString ADUserName{station, "Active Directory UserName"};
  IZRString ADPassword{station_secret, "Active Directory Password"};
  IZRString RefPhysicianDefaultPassword{station_secret, "Referring Physician Default Password"};

  IZRBoolean ObjectMigrationCompleted{station, "Object Migration Completed", true};
  IZRBoolean EnableIncrementalBackup{station, "Enable Incremental Backup", false};
  IZRBoolean ObjectBackupEnabled{station, "Object Backup Enabled", false};
  IZRInteger DBBackupNumber{station, "Database Backup File number", 0, {0}};
  IZRInteger DBBackupMaxNumber{station, "Database Max Backups", 7, {1, 30}};
  IZRInteger CleanupDate{station, "Cleanup Date", 0, {0}};
  IZRInteger AutoDeleteMax{station, "Auto Delete Max %", 90, {1, 100}};
  IZRInteger AutoDeleteMin{station, "Auto Delete Min %", 80, {1, 100}};
  IZRInteger BackupDataAge{station, "Data age(days) for backup", 7, {1, 365}};
  IZRInteger AutoDeleteTimeout{station, "Auto Delete Service TimeOut", 21600000, {3600000}};
  IZRInteger RuleBasedPurgeTimeout{station, "Rule-based Purge TimeOut", 7200000, {3600000}};
  IZRInteger RuleBasedCompressionTimeout{station, "Rule-based Compression Service TimeOut", 7200000, {3600000}};
  IZRInteger GarbageCollectionInterval{station, "Database Garbage Collection Interval (min)", 60, {1, 1440}};
  IZRInteger IncrementalBackupLevel0BackupNumber{station, "Incremental Backup Max Number of Level-0 Backup to Keep", 7, {1, 30}};
  IZRInteger IncrementalBackupProcessRetryInterval{station, "Incremental Backup Process Interval Minutes", 15, {1, 1400}};
  IZRInteger IncrementalBackupMaxWaitingMinutes{station, "Incremental Backup Max Waiting Minutes", 720, {1, 1400}};
  IZRInteger ObjectMigrationNumWorkers{station, "Object Migration Number of Workers", 8, {1, 64}};
  IZRInteger ObjectMigrationMaxRecords{station, "Object Migration Max Records", 50000, {500, 500000}};
  IZRInteger ObjectBackupNumWorkers{station, "Object Backup Number of Workers", 8, {1, 64}};
  IZRInteger ObjectBackupMaxRecords{station, "Object Backup Max Records", 50000, {500, 500000}};
  IZRInteger ObjectBackupTimerInterval{station, "Object Backup Timer Interval", 60000, {10000, 600000}};
  IZRInteger RegenerationNumWorkers{station, "DB Regeneration Number of Workers", 8, {1, 64}};
  IZRInteger MaxFileDeletionQueryRecords{station, "Maximum FileDeletionQueue Table Query Records", 500, {10}};
  IZRInteger FileDeletionTaskInterval{station, "File Deletion Task Interval (sec)", 5, {1, 86400}};
  IZRString DBBackupPath{station, "Database Backup Path", R"(C:\Program Files\Tolvane\DB)"};
  IZRString DBBackupName{station, "Database Backup File name", "pacs"};
  IZRString ObjectMigrationVolumeID{station, "Object Migration Volume ID"};
  IZRString ObjectBackupVolumeID{station, "Object Backup Volume ID"};
  IZRString ArchiveSiteID{station, "Archive SiteID"};
  IZRString ArchiveProvider{station, "Archive Provider"};
  IZRBoolean IncrementalBackupUsingnBackup{machine_key, "Use nBackup to run incremental backup", true};
  IZRBoolean IncrementalBackupRestoreUsingnBackup{machine_key, "Use nBackup to restore a backup", true};
  IZRBoolean IncrementalBackupWriteBackupFileDirectly{machine_key, "Write incremental backup directly to backup folder", false};
  IZRBoolean ForceLevelZeroNBackup{machine_key, "Force Level 0 Incremental Backup", false};
  IZRInteger TransactionDiffAlert{machine_key, "Transaction Differences to Send Alerts", 250000, {1}};
  IZRInteger TransactionDiffRunDBSweep{machine_key, "Transaction Differences to Run DB Sweep", 250000, {1}};
  IZRInteger ForceRunDBSweepThreadTimeInterval{machine_key, "Force Run DB Sweep Time Interval (Mins)", 60, {1}};

  IZRString BackupLogFilePath{station, "Backup filepath for communication and system log"};
  IZRBoolean DicomServiceDLLBugReportEnable{machine_key, "DicomService DLL BugReport Enable", true};
  IZRBoolean TaskServiceDLLBugReportEnable{machine_key, "Task Service DLL BugReport Enable", true};
  IZRInteger MaxNumLogFiles{machine_key, "Max Number of Log Files", 10, {1}};
  IZRString LocalCacheLog{machine_key, "LocalCache Log"};
  IZRString DicomServiceLog{machine_key, "DicomService Log"};
  IZRString DicomServiceDLLLog{machine_key, "DicomService DLL Log"};
  IZRString DicomDLLLogLevel{machine_key, "Dicom DLL Log Level", "error"};
  IZRString HL7ServiceDLLLog{machine_key, "HL7 Service DLL Log"};
  IZRString HL7ServiceLog{machine_key, "HL7 Service Log"};
  IZRString ArchiveServiceLog{machine_key, "ArchiveService Log"};
  IZRString ArchiveServiceDLLLog{machine_key, "ArchiveService DLL Log"};
  IZRString MDInTouchServiceLog{machine_key, "MDInTouchService Log"};
  IZRString MDInTouchServiceDLLLog{machine_key, "MDInTouchService DLL Log"};
  IZRString TessReaderLog{machine_key, "TessReader Log"};
  IZRString TaskServiceLog{machine_key, "Task Service Log"};
  IZRString TaskServiceDLLLog{machine_key, "Task Service DLL Log"};
  IZRString ReportDistributionServiceLog{machine_key, "Report Distribution Service Log"};
  IZRString ReportDistributionServiceDLLLog{machine_key, "Report Distribution Service DLL Log"};
  IZRString ReplicationServiceLog{machine_key, "ReplicationService Log"};
  IZRString ReplicationServiceDLLLog{machine_key, "ReplicationService DLL Log"};
  IZRString JavaScriptLogLevel{user_key, "JavaScript Log Level", "error"};
  IZRBoolean DiagnosticsMode{seeded_key, "Diagnostics Mode", false};
};
// clang-format on

}  // namespace station
