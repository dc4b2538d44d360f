#pragma once

#include "foundation/config/config_section.h"

namespace station {

// Mail, messages and connections to the systems of others.
// clang-format off
struct MessageSettings : ConfigSection {
  using ConfigSection::ConfigSection;

  IZRBoolean EmailSmtpClientRequireAuthentication{station, "SmtpClient Require Authentication", true};
  IZRBoolean EmailSmtpClientHtmlEmail{station, "SmtpClient Html Email", true};
  IZRInteger EmailSmtpClientPort{station, "SmtpClient Port", 465, {1, 50000}};
  IZRInteger EmailSmtpClientTimeOut{station, "SmtpClient Time Out", 10000, {-1}};
  IZRInteger EmailReportMethod{station, "SmtpClient Email Report Method", 0, {0, 1}};
  IZRInteger EmailDefaultPriority{station, "Default Priority Value For Email Sending Password", 20, {-1000, 1000}};
  IZRInteger EmailExpiredDays{station, "Email Expired Day(s)", 7, {1, 365}};
  IZRString EmailSmtpClientHost{station, "SmtpClient Host"};
  IZRString EmailSmtpClientUserName{station, "SmtpClient UserName"};
  IZRString EmailSmtpClientFromAddress{station, "SmtpClient From Address"};
  IZRString PwdResetConfirmationDefaultEmail{station, "Default Email Address for Password Reset Confirmation"};
  IZRString DBTransactionIDWarningEmail{station, "Email to receive warning on database transaction ID usage"};
  IZRString EmailToReceivePlenoricAlerts{station, "Email to receive Plenoric Alerts"};
  IZRString EmailSmtpClientPassword{station_secret, "SmtpClient Password"};

  IZRBoolean QliqsoftIntegrationEnabled{station, "QliqSOFT Integration Enabled", false};
  IZRBoolean AllowUnregisterDAUsedByUserAndFacility{station, "Allow Unregister Direct Address Which Used by Users and Facilities", false};
  IZRInteger MaxMessageAttachmentFiles{station, "Maximum number of attachment files in one message", 5, {1, 50}};
  IZRInteger MaxMessageAttachmentFilesTotalSize{station, "Maximum size(M) of attachment files in one message", 20, {1}};
  IZRInteger MaxMessageAttachmentFileSize{station, "Maximum size(M) of one attachment file in message", 20, {1}};
  IZRInteger DirectMessageSyncInterval{station, "Direct Message Sync Interval in Seconds", 60, {1}};
  IZRInteger DirectMessageReSendInterval{station, "Direct Message Resend Interval(h)", 8, {1}};
  IZRInteger MaxTryCountOfSendDirectMessage{station, "Send Direct Message Max Try Count", 10, {1}};
  IZRString DefaultDirectAddressForReportDistribution{station, "Default Direct Address For Report Distribution"};
  IZRString QliqsoftMessagingAPIKey{station_secret, "QliqSOFT Messaging API Key"};
  IZRString QliqsoftMessagingAPIURL{station, "QliqSOFT Messaging API URL"};
  IZRString DirectAddressDomain{station, "Direct Address Domain for Production"};
  IZRString DirectAddressDomainForPreProduction{station, "Direct Address Domain for Pre-Production"};

  IZRInteger AuditLogQueryMaxRecords{station, "Audit Log Query Max Records", 100, {1, 50000}};
  IZRInteger CommErrorLogQueryMaxRecords{station, "Comm Error LogQuery Max Records", 100, {1, 50000}};
  IZRInteger CommReportExportListQueryMaxRecords{station, "Comm Report Export List Query Max Records", 100, {1, 50000}};
  IZRInteger CommReportExportFailedListQueryMaxRecords{station, "Comm Report Export Failed List Query Max Records", 100, {1, 50000}};
  IZRInteger CommReportExportLogQueryMaxRecords{station, "Comm Report Export Log Query Max Records", 100, {1, 50000}};
  IZRInteger CommEmailListQueryMaxRecords{station, "Comm Email List Query Max Records", 100, {1, 50000}};
  IZRInteger CommEmailFailedListQueryMaxRecords{station, "Comm Email Failed List Query Max Records", 100, {1, 50000}};
  IZRInteger CommEmailLogQueryMaxRecords{station, "Comm Email Log Query Max Records", 100, {1, 50000}};
  IZRInteger CommFaxListQueryMaxRecords{station, "Comm Fax List Query Max Records", 100, {1, 50000}};
  IZRInteger CommFaxFailedListQueryMaxRecords{station, "Comm Fax Failed List Query Max Records", 100, {1, 50000}};
  IZRInteger CommFaxLogQueryMaxRecords{station, "Comm Fax Log Query Max Records", 100, {1, 50000}};
  IZRInteger CommPrintListQueryMaxRecords{station, "Comm Print List Query Max Records", 100, {1, 50000}};
  IZRInteger CommPrintLogQueryMaxRecords{station, "Comm Print Log Query Max Records", 100, {1, 50000}};
  IZRInteger CommReceiveListQueryMaxRecords{station, "Comm Receive List Query Max Records", 100, {1, 50000}};
  IZRInteger CommReceiveLogQueryMaxRecords{station, "Comm Receive Log Query Max Records", 100, {1, 50000}};
  IZRInteger CommRequestListQueryMaxRecords{station, "Comm Request List Query Max Records", 100, {1, 50000}};
  IZRInteger CommRequestLogQueryMaxRecords{station, "Comm Request Log Query Max Records", 100, {1, 50000}};
  IZRInteger CommTransmitListQueryMaxRecords{station, "Comm Transmit List Query Max Records", 100, {1, 50000}};
  IZRInteger CommTransmitLogQueryMaxRecords{station, "Comm Transmit Log Query Max Records", 100, {1, 50000}};
  IZRInteger CommStorageCommitListQueryMaxRecords{station, "Comm Storage Commitment List Query Max Records", 100, {1, 50000}};
  IZRInteger CommStorageCommitLogQueryMaxRecords{station, "Comm Storage Commitment Log Query Max Records", 100, {1, 50000}};
  IZRInteger CommMPPSListQueryMaxRecords{station, "Comm MPPS List Query Max Records", 100, {1, 50000}};
  IZRInteger CommMPPSLogQueryMaxRecords{station, "Comm MPPS Log Query Max Records", 100, {1, 50000}};
  IZRInteger CommReplicationListQueryMaxRecords{station, "Comm Replication List Query Max Records", 100, {1, 50000}};
  IZRInteger CommReplicationLogQueryMaxRecords{station, "Comm Replication Log Query Max Records", 100, {1, 50000}};
  IZRInteger CommArchivePostListQueryMaxRecords{station, "Comm Archive Post List Query Max Records", 100, {1, 50000}};
  IZRInteger CommArchivePostLogQueryMaxRecords{station, "Comm Archive Post Log Query Max Records", 100, {1, 50000}};
  IZRInteger CommArchiveRetrieveListQueryMaxRecords{station, "Comm Archive Retrieve List Query Max Records", 100, {1, 50000}};
  IZRInteger CommArchiveRetrieveLogQueryMaxRecords{station, "Comm Archive Retrieve Log Query Max Records", 100, {1, 50000}};
  IZRInteger CommUserUpdateListQueryMaxRecords{station, "Comm User Update List Query Max Records", 100, {1, 50000}};

  IZRInteger TCPConnectionTimeout{station, "TCP Connection Timeout (s)", 30, {1}};
  IZRInteger TestCacheConnectionInterval{station, "Test Cache Connection Interval (sec)", 30, {1, 3600}};
  IZRInteger ServerAzureIOThreads{station, "Server Max Azure IO Threads", 256, {32, 64000}};
  IZRInteger ServerAzureIOThreadsPerOperation{station, "Server Max Azure IO Threads Per Operation", 20, {1, 256}};
  IZRInteger CacheAzureIOThreads{station, "Cache Max Azure IO Threads", 256, {32, 64000}};
  IZRInteger CacheAzureIOThreadsPerOperation{station, "Cache Max Azure IO Threads Per Operation", 20, {1, 256}};
  IZRBoolean UseAutoProxy{machine_key, "Use Auto Proxy", false};
  IZRInteger HttpConnectTimeout{machine_key, "Http Connect Timeout", 30000, {1000}};
  IZRInteger HttpSendReceiveTimeout{machine_key, "Http Send/Receive Timeout", 300000, {5000}};
  IZRString CacheChannel{machine_key, "Cache Connect Channel", "TCP"};

  IZRBoolean NetSuiteEnabled{station, "Netsuite Enabled", false};
  IZRInteger NetSuiteMaxNumberToQuery{station, "NetSuite Max Number To Query", 10, {5, 5000}};
  IZRInteger NetSuiteMinStatusOrder{station, "NetSuite Min Status Order", 120, {0}};
  IZRInteger NetSuiteTechSOOnlyStatusOrder{station, "NetSuite Technology Service Only Status Order", 210, {0}};
  IZRInteger NetSuiteOrderCreateDateSelection{station, "NetSuite Order Created Date Selection", 0, {0}};
  IZRInteger NetSuiteMaxPendingLogToQuery{station, "NetSuite Max Pending Log Record To Display", 100, {10}};
  IZRInteger NetsuiteMaxLogToDisplay{station, "NetSuite Max Log Record to Display", 100, {10}};
  IZRInteger NetsuiteMaxErrorLogToDisplay{station, "NetSuite Max Error Log Record to Display", 100, {10}};
  IZRInteger NetsuitePostingDelayTime{station, "NetSuite Posting Delay Time(Hr)", 24, {0}};
  IZRString NetSuiteLoginEmail{station, "NetSuite Login Email"};
  IZRString NetSuiteLoginAccountNumber{station, "NetSuite Login Account Number"};
  IZRString NetSuiteLoginPassword{station_secret, "NetSuite Login Password"};

  IZRBoolean VisageLockPatient{station, "Visage Integration Lock Patient", true};
  IZRBoolean VisageHideImportScreen{station, "Visage Integration Hide Import Screen", true};
  IZRBoolean VisageIntegrationEnabled{station, "Visage Integration Enabled", false};
  IZRBoolean VisageUsePacsLogin{station, "Visage Integration Use Pacs Login", false};
  IZRBoolean VisageEnableAutoRetrieve{station, "Visage Integration Enable Auto Retrieve", false};
  IZRString VisageServerURL{station, "Visage Integration Server URL"};
  IZRString VisageUserName{station, "Visage Integration User Name"};
  IZRString VisagePassword{station_secret, "Visage Integration Password"};
  IZRString VisageAutoRetrieveServer{station, "Visage Integration Auto Retrieve Server"};

  IZRBoolean PocketHealthSendCheckBoxEnabled{station, "Default Send to PocketHealth Checkbox Value", true};
  IZRBoolean EnableEMCArchiveSimulation{station, "Enable EMC Archive Simulation", false};
  IZRBoolean EnableKodakPOCSimulation{station, "Enable KodakPOC Simulation", false};
  IZRBoolean PlenoricBIEnabled{station, "Plenoric BI Enabled", false};
  IZRBoolean MirthHL7Enabled{station, "Mirth HL7 Enabled", false};
  IZRBoolean PocketHealthIntegrationEnabled{station, "PocketHealth Integration Enabled", false};
  IZRString EMCArchiveSimulationBaseDirectory{station, "EMC Archive Simulation Base Directory", R"(C:\TestArchive)"};
  IZRString KodakPOCSimulationBaseDirectory{station, "KodakPOC Simulation Base Directory", R"(C:\KodakPOC)"};
  IZRString DefaultCountryCodeForMyFax{station, "Default Country Code For MyFax", "1"};
  IZRString CCDInterfaceServiceURL{station, "CCD Interface Service URL"};
  IZRBoolean MedkenIntegrationEnabled{machine_key, "Medken Integration Enabled", false};
};
// clang-format on

}  // namespace station
