#pragma once

#include "foundation/config/config_section.h"

namespace station {

// The station's DICOM identity, associations, time-outs and queues.
// clang-format off
struct TConfigDicom : ConfigSection {
  using ConfigSection::ConfigSection;

  IZRBoolean LockIssuerOfPID{station, "Lock Issuer of PatientID", true};
  IZRBoolean QueryArchive{station, "Automatically Query Archive Server", true};
  IZRBoolean AutoResendStorageCommitFailedObjects{station, "Auto Resend StorageCommit Failed Objects", true};
  IZRBoolean TransmitUnresolvedConflictPatientInfo{station, "Transmit Unresolved Conflict Patient Info", true};
  IZRBoolean ValidateWindowLevel{station, "Validate Window Level", true};
  IZRBoolean EnableMultiAssociationDicomService{station, "Enable Multiple Association Dicom Service", true};
  IZRBoolean AutoApplySIGMOIDForGEMammo{station, "Apply SIGMOID for GE Mammo", true};
  IZRBoolean ImageLevelQueryFillAllUIDs{station, "Fill All UIDs for Image Level C-FIND Request", true};
  IZRBoolean AllowValidationUncompressedImages{station, "Allow Validation of Uncompressed Images", true};
  IZRBoolean AllowValidationStringElements{station, "Allow Validation of String Elements", true};
  IZRBoolean UseQueryRange{station, "Use Query Range to Archive", false};
  IZRBoolean PromiscuousReceive{station, "Allow Promiscuous Receiving", false};
  IZRBoolean TurnTLSDebuggingOn{station, "Turn TLS Debugging On", false};
  IZRInteger QueryArchiveRange{station, "Range to Query Archive Server", 3, {1, 150}};
  IZRInteger DICOMPort{station, "DICOM TCP/IP Port", 104, {1}};
  IZRInteger ListenBackLog{station, "DICOM TCP/IP Listen Backlog", 50, {1, 1024}};
  IZRInteger MaxPDUSize{station, "DICOM Max PDU Size", 65536, {4096, 131072}};
  IZRInteger DICOMTLSPort{station, "DICOM TLS Port", 2762, {1}};
  IZRInteger DICOMTimeout{station, "DICOM Timeout", 900, {1, 3600}};
  IZRInteger DICOMReceiveTimeout{station, "DICOM Receive Timeout", 10, {1, 3600}};
  IZRInteger DicomScriptTimeout{station, "DICOM Script Execution Timeout", 300, {1, 3600}};
  IZRInteger DICOMMaxSCP{station, "DICOM Maximum concurrent server associations", 20, {1}};
  IZRInteger DICOMMaxTransmitAssocs{station, "DICOM Maximum concurrent transmit associations", 5, {1}};
  IZRInteger DICOMMaxRequestAssocs{station, "DICOM Maximum concurrent request associations", 5, {1}};
  IZRInteger DICOMMaxPrintAssocs{station, "DICOM Maximum concurrent print associations", 5, {1}};
  IZRInteger DicomMaxStorageCommitmentAssocs{station, "DICOM Maximum concurrent storage commitment associations", 5, {1}};
  IZRInteger DICOMTimer{station, "DICOM Send Retry Interval", 5000, {1000, 300000}};
  IZRInteger DICOMSendImages{station, "DICOM Send Image Selection", 0, {0, 4}};
  IZRInteger DICOMCapture{station, "DICOM Capture Format", 4, {0, 3}};
  IZRInteger TooManyFailedResetInterval{station, "Reset Interval for Too Many Failed Transaction", 5, {0, 1440}};
  IZRInteger WaitingStorageCommitResetInterval{station, "Reset Interval for Waiting Storage Commitment(hrs)", 48, {1}};
  IZRInteger DICOMPrintImages{station, "DICOM Print Image Selection", 0, {0, 4}};
  IZRInteger ProcessObjectMaxRetryNum{station, "Max retry number for process dicom object", 5, {1, 10}};
  IZRInteger HeartBeatInterval{station, "Dicom HeartBeat interval", 300000, {10000, 3600000}};
  IZRInteger StatsInterval{station, "Dicom Statistics Capture Interval", 300000, {10000, 3600000}};
  IZRInteger MaxAutoQueryRetrieveAssoc{station, "Maximum concurrent auto query-retrieve associations", 1, {1}};
  IZRInteger MaxRequestEntriesPerService{station, "Maximum Entries on Request Queue", 1000, {10}};
  IZRInteger AutoQueryRetrieveTimer{station, "Auto Query Retrieve Retry Interval", 30000, {1000, 300000}};
  IZRInteger AutoQueryTimeRange{station, "Auto Query Time Range", 24, {1, 24}};
  IZRInteger MaxRetrieveFailuresForAutoQuery{station, "Maximum Request Failures for Auto Query", 30, {0}};
  IZRInteger CheckCFINDResultMaxTryCount{station, "Max Try Count To Check C-FIND Result", 120, {1}};
  IZRInteger CheckCFINDResultSleepInterval{station, "Sleep Interval To Check C-FIND Result", 250, {1}};
  IZRInteger MaxExceptionCountAllowed{station, "Max Exception Count Allowed", 5, {1, 10000}};
  IZRInteger NumberOfCoordinators{station, "Number of Coordinators", 4, {1}};
  IZRInteger NumberOfWorkers{station, "Number of Workers", 1, {1}};
  IZRInteger DICOMRequestProcessorWorkers{station, "DICOM Request Number of Processors", 4, {1}};
  IZRDouble WorklistQueryHours{station, "Worklist Query Hours", 24};
  IZRDouble SendStartTime{station, "Station Transmission Start Time", 0.9583333333333334};
  IZRDouble SendEndTime{station, "Station Transmission End Time", 0.20833333333333334};
  IZRDouble PrintSendStartTime{station, "Printer Transmission Start Time", 0.9583333333333334};
  IZRDouble PrintSendEndTime{station, "Printer Transmission End Time", 0.20833333333333334};
  IZRString DefaultIssuerOfPID{station, "Default Issuer of PatientID", "UNKNOWN"};
  IZRString DICOMStationName{station, "DICOM Station Name", "Tolvane"};
  IZRString DICOMAETitle{station, "DICOM AE Title", "TOLVANE"};
  IZRString DicomDefaultStoreTransferSyntaxUID{station, "DICOM Default Store Transfer Syntax UID", "1.2.840.10008.1.2.4.90"};
  IZRString TLSCertificate{station, "TLS Certificate"};
  IZRString TLSKey{station, "TLS Key"};
  IZRString PeerCertificates{station, "Peer Certificates"};
  IZRString DefaultCodingSchemeDesignator{station, "Default Coding Scheme Designator", "99TOLVANE"};
  IZRString Ostravellin{station, "DICOM Server"};
  IZRString DICOMIngestionStation{station, "Station Name for Object Ingestion"};
  IZRString DICOMWorklistStation{station, "DICOM Worklist Station"};
  IZRString DICOMSendStation{station, "DICOM Send Station"};
  IZRString DICOMPrinter{station, "DICOM Printer Name"};
  IZRString CMoveExcludeNonImageFilesToAETitles{station, "C-MOVE exclude non image files AE Title"};

  IZRBoolean DicomReceiveOnly{machine_key, "DICOM Receive Only", false};
  IZRBoolean DicomServiceRestart{machine_key, "ZRDicomService.exe needs to restart", false};
  IZRInteger DICOMPortReg{machine_key, "DICOM TCP/IP Port", 104, {1}};
  IZRInteger MIRTHDICOMPortReg{machine_key, "MIRTH DICOM TCP/IP Port", 11114, {1}};
  IZRInt64 DicomServiceAffinityMask{machine_key, "DICOM Service Affinity Mask", 0, {0}};
  IZRString DICOMAETitleReg{machine_key, "DICOM AE Title", "TOLVANE"};
};
// clang-format on

}  // namespace station
