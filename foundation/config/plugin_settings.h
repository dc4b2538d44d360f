#pragma once

#include "foundation/config/config_section.h"
#include "foundation/files.h"

namespace station {

// Programs and services of others that the station works with.
// clang-format off
struct TConfigPlugin : ConfigSection {
  using ConfigSection::ConfigSection;

  IZRBoolean AutoOpenURL{station, "Auto Open URL", true};
  IZRBoolean InterFaxIsHighResolution{station, "Interfax High Resolution", true};
  IZRBoolean HVIncludeRadReport{station, "Health Vault Include Radiology Reports", true};
  IZRBoolean EnableAttachedEmail{station, "Enable Attached Email", false};
  IZRBoolean MyFaxPageTagUrgent{station, "Include Urgent Page Tag", false};
  IZRBoolean MyFaxPageTagReply{station, "Include Reply Page Tag", false};
  IZRBoolean MyFaxPageTagInformation{station, "Include Information Page Tag", false};
  IZRBoolean MyFaxPageTagPleaseComment{station, "Include Please Comment Page Tag", false};
  IZRBoolean MyFaxPageTagReplyASAP{station, "Include Reply ASAP Page Tag", false};
  IZRBoolean ActiveFaxEnabled{station, "ActiveFax Enabled", false};
  IZRBoolean InterFaxEnabled{station, "InterFax Enabled", false};
  IZRBoolean InterFaxIsFineRendering{station, "Interfax Fine Rendering", false};
  IZRBoolean ORSVisualGenerateTrace{station, "Generate ORS Trace file", false};
  IZRBoolean NCProductionEnvironment{station, "NewCrop Production Environment", false};
  IZRBoolean NCUseRxAdminAsNurse{station, "NewCrop Use RxAdmin As Nurse", false};
  IZRBoolean HVEnabled{station, "Health Vault Enabled", false};
  IZRInteger AutofaxRetryTimes{station, "Autofax Retry Times", 10, {1, 1000}};
  IZRInteger ActiveFaxResolution{station, "ActiveFax Cover Page", 0, {0, 2}};
  IZRInteger ActiveFaxAttemptTimes{station, "ActiveFax Attempt Times", 10, {1, 11}};
  IZRInteger ActiveFaxResendInactiveFaxTimeOut{station, "ActiveFax Resend Inactive Fax Time Out", 4, {0, 100}};
  IZRInteger InterFaxRetryTimes{station, "Interfax Retry Times", 5, {1, 20}};
  IZRInteger InterFaxChunkSizeKB{station, "Interfax Chunk Size", 150, {50, 3000}};
  IZRInteger MyFaxMaxNumOfStatusCheck{station, "Number of Records for InterFax Status Check", 100, {1, 10000}};
  IZRInteger MaxNumberOfDistributionTriggerCheck{station, "Number of Records for Distribution Trigger Check", 50, {1, 10000}};
  IZRInteger DistributionPostInterval{station, "Distribution Service Post Retry Interval", 30000, {1000, 300000}};
  IZRInteger DistributionCheckInterval{station, "Distribution Service Check Retry Interval", 30000, {1000, 3600000}};
  IZRInteger DistributionServiceNumOfWorker{station, "Number of Distribution Post Worker", 10, {1, 100}};
  IZRInteger ORSImageCountToCheckMemoryStatus{station, "Image Count To Check Memory Status", 10, {1}};
  IZRInteger HVFrequencySynchronization{station, "Health Vault Frequency of Syncronization in mins", 1, {1, 1440}};
  IZRInteger HVPatientApprovalWaitPeriod{station, "Health Vault Patient Approval Wait period in day", 5, {1, 365}};
  IZRInteger HVCCDUploadDelay{station, "Health Vault CCD Upload Delay", 12, {0, 188}};
  IZRInteger PracticeSuiteSessionTimeout{station, "PracticeSuite Session Timout (min)", 180, {1}};
  IZRString RISURL{station, "RIS URL"};
  IZRString CBWorksReminderMsg{station, "CBworks Reminder Message"};
  IZRString MyFaxUserID{station, "MyFax User ID"};
  IZRString MyFaxCoverPageName{station, "MyFax Cover Page Name"};
  IZRString MyFaxSubject{station, "MyFax Subject", "%PATIENT_DISPLAY_NAME%, Acc# %ACCESSION%"};
  IZRString MyFaxFaxSender{station, "MyFax Fax Sender", "%FACILITY%"};
  IZRString ActiveFaxTempFileFolder{station, "ActiveFax Temp File Folder"};
  IZRString ActiveFaxSubject{station, "ActiveFax Subject", "%PATIENT_DISPLAY_NAME%, Acc# %ACCESSION%"};
  IZRString ActiveFaxCoverPage{station, "ActiveFax Cover Page"};
  IZRString ActiveFaxUserName{station, "ActiveFax User Name"};
  IZRString InterFaxUserID{station, "InterFax User ID"};
  IZRString InterFaxSubject{station, "InterFax Subject", "%PATIENT_DISPLAY_NAME%, Acc# %ACCESSION%"};
  IZRString InterFaxPageHeader{station, "InterFax Page Header", "To: {To} From: {From} Pages: {TotalPages}"};
  IZRString InterFaxPageSize{station, "InterFax Page Size", "Letter"};
  IZRString InterFaxPageOrientation{station, "InterFax Orientation", "Portrait"};
  IZRString NCPartnerName{station, "NewCrop Partner Name", "Tolvane"};
  IZRString NCProductName{station, "NewCrop Partner Product Name", "Brandolwick"};
  IZRString NCProductVersion{station, "NewCrop Partner Product Version", "V 5.1"};
  IZRString NCPreProductionUserName{station, "NewCrop Pre-Production User Name", "Demo"};
  IZRString NCPreProductionUserPassword{station_secret, "NewCrop Pre-Production User Password"};
  IZRString NCProductionUserName{station, "NewCrop Production User Name", "Demo"};
  IZRString NCProductionUserPassword{station_secret, "NewCrop Production User Password"};
  IZRString NCPreProductionURL{station, "NewCrop Pre-Production URL"};
  IZRString NCPreProductionURLHeader{station, "NewCrop Pre-Production URL Header", "Content-Type: application/x-www-form-urlencoded"};
  IZRString NCProductionURL{station, "NewCrop Production URL"};
  IZRString NCProductionURLHeader{station, "NewCrop Production URL Header", "Content-Type: application/x-www-form-urlencoded"};
  IZRString NCAccountID{station, "NewCrop Account ID", "Tolvane"};
  IZRString HVFacilityDomainName{station, "Health Vault Facility Domain Name"};
  IZRString HVApplicationID{station, "Health Vault Application ID"};
  IZRString HVActionURL{station, "Health Vault Action URL"};
  IZRString CustomButtonCaption{station, "Custom Button Caption"};
  IZRString CustomButtonHint{station, "Custom Button Hint"};
  IZRString PracticeSuitePostDataURL{station, "PracticeSuite POST URL"};
  IZRString PracticeSuiteAccount{station, "PracticeSuite Account"};

  IZRString MyFaxPassword{station_secret, "MyFax Password"};
  IZRString InterFaxPassword{station_secret, "InterFax Password"};

  IZRString HVProductDescription{station_memo, "Health Vault Product Description"};
  IZRString HVAuthorizationReason{station_memo, "Health Vault Authorization Reason", "Tolvane Brandolwick RIS-PACS needs authorization in order to upload a clinical summary to your HealthVault Account."};
  IZRString HVPrivacyStatement{station_memo, "Health Vault Privacy Statement"};
  IZRString HVTermsOfUse{station_memo, "Health Vault Term of Use"};
  IZRString CustomButtonURL{station_memo, "Custom Button URL"};

  IZRStream HVFacilityLogo{station, "Health Vault Facility Logo"};

  IZRBoolean ORSVisualOverrideWLManipulation{user, "Override ORS 3D Window Level Manipulation", true};
  IZRBoolean AutoEnableDisableDragonNatSpeakMic{user, "Enable and Disable Dragon NaturallySpeaking Mic Automatically", false};
  IZRBoolean XMLIntegrationGotoNextStudy{user, "XML Integration Goto Next Study", false};
  IZRDouble ORSVisualSlabThickness{user, "Default Slab Thickness on Slab Mode (mm)", 10};
  IZRString ORSFusionColorRamp{user, "Fusion Color Ramp Name"};
  IZRString ORSVisualVolumeLUTForVR{user, "VolumeLUT For VR View", "organic1"};

  IZRString DictationServerURL{machine_key, "Dictation Server URL"};
  IZRMultiString XMLIntegrationSettings{machine_key, "XML Integration Settings"};
  IZRMultiString XMLIntegrationRequestXMLTemplate{machine_key, "XML Integration Request XML Template"};
  IZRMultiString XMLIntegrationStatusMapping{machine_key, "XML Integration Status Mappings"};
  IZRMultiString XMLIntegrationLauncher{machine_key, "XML Integration Launcher Settings"};

  IZRBoolean CBWorksShowReminder{seeded_key, "CBworks Show Reminder", true};
  IZRBoolean OrexScanIntoNewSeries{seeded_key, "Orex Scan Image Into New Series", true};
  IZRBoolean OrexDeleteRawImage{seeded_key, "Orex Delete Raw Image (orex.img)", true};
  IZRBoolean KodakPOCScanIntoNewSeries{seeded_key, "Kodak POC Scan Image Into New Series", true};
  IZRBoolean KodakPOCDeleteImageAfterImporting{seeded_key, "Kodak POC Delete Image After Importing", true};
  IZRBoolean KodakPOCMultiImageScanMode{seeded_key, "Kodak POC MultiImage Scan Mode", true};
  IZRBoolean TeraReconAQUsePACSLogin{seeded_key, "TeraRecon Aquarius Use PACS Login", true};
  IZRBoolean MagViewServerReceiveMessageLength{seeded_key, "TCP Server Receive Message Length", true};
  IZRBoolean VisageIntegrationUserServerSetting{seeded_key, "Visage Integration Use Server Setting", true};
  IZRBoolean VisageLockPatient{seeded_key, "Visage Integration Lock Patient", true};
  IZRBoolean VisageHideImportScreen{seeded_key, "Visage Integration Hide Import Screen", true};
  IZRBoolean OneViewAutoLaunchUponOpenStudy{seeded_key, "GE OneView Auto Launch Upon Open Study", true};
  IZRBoolean CBWorksIntegrationActive{seeded_key, "CBworks Integration Active", false};
  IZRBoolean OrexIntegrationActive{seeded_key, "Orex Integration Active", false};
  IZRBoolean OrexAutoCropImage{seeded_key, "Orex Auto Crop Image", false};
  IZRBoolean OrexAutoWindowImage{seeded_key, "Orex Auto Window Image", false};
  IZRBoolean OrexUseWindowPreset{seeded_key, "Orex Use Window Preset", false};
  IZRBoolean KodakPOCIntegrationActive{seeded_key, "Kodak POC Integration Active", false};
  IZRBoolean KodakPOCAutoCropImage{seeded_key, "Kodak POC Auto Crop Image", false};
  IZRBoolean KodakPOCAutoWindowImage{seeded_key, "Kodak POC Auto Window Image", false};
  IZRBoolean KodakPOCUseWindowPreset{seeded_key, "Kodak POC Use Window Preset", false};
  IZRBoolean KodakPOCOverrideIntegrationParameters{seeded_key, "Kodak POC Override Integration Parameters", false};
  IZRBoolean KodakPOCImportProcessedImage{seeded_key, "Kodak POC Import Processed Image", false};
  IZRBoolean TeraReconAQIntegrationEnabled{seeded_key, "TeraRecon Aquarius Integration Enabled", false};
  IZRBoolean NatSpeakIntegrationEnabled{seeded_key, "Dragon NaturallySpeaking Integration Enabled", false};
  IZRBoolean NatSpeakLoadCurrentUserProfile{seeded_key, "Dragon NaturallySpeaking Load Current User Profile", false};
  IZRBoolean NatSpeakEnableVoiceCommands{seeded_key, "Dragon NaturallySpeaking Enable Voice Commands", false};
  IZRBoolean NatSpeakEnableSignReportVoiceCommands{seeded_key, "Dragon NaturallySpeaking Enable Sign Report Voice Commands", false};
  IZRBoolean MagViewIntegrationEnabled{seeded_key, "MagView Workstation Integration Enabled", false};
  IZRBoolean MedImageAutoLaunchEnabled{seeded_key, "MedImage Auto Launch Enabled", false};
  IZRBoolean SendUncompressedImageToMedImage{seeded_key, "Send UnCompressed Image to MedImage", false};
  IZRBoolean VisageIntegrationEnabled{seeded_key, "Visage Integration Enabled", false};
  IZRBoolean VisageEnableAutoRetrieve{seeded_key, "Visage Integration Enable Auto Retrieve", false};
  IZRBoolean GEOneViewIntegrationEnabled{seeded_key, "GE OneView Integration Enabled", false};
  IZRBoolean MiradaXDIntegrationActive{seeded_key, "MiradaXD Integration Active", false};
  IZRBoolean InvivoIntegrationActive{seeded_key, "Invivo Integration Active", false};
  IZRInteger CBWorksReminderInterval{seeded_key, "CBworks Reminder Interval (min)", 5, {1, 120}};
  IZRInteger TeraReconAQPort{seeded_key, "TeraRecon Aquarius Port", 1200, {0}};
  IZRInteger NatSpeakSleepTimeBeforeActivate{seeded_key, "Dragon NaturallySpeaking Sleep Time Before Activate", 2000, {1000, 30000}};
  IZRInteger MagViewServerPort{seeded_key, "MagView Server Port", 8650, {0, 65535}};
  IZRInteger MagViewTessListeningPort{seeded_key, "MagView Tessarondel Listening Port", 8750, {0, 65535}};
  IZRString VoxarPath{seeded_key, "Voxar Path", R"(C:\Program Files\Barco\Voxar3D\Voxar3D.exe)"};
  IZRString OrexScannerInterfaceFile{seeded_key, "Orex Scanner Interface File", R"(C:\Program Files\Orex\ACL4SB\Bin\Scanner_Interface.exe)"};
  IZRString OrexCalibrationFile{seeded_key, "Orex Calibration File", R"(C:\Program Files\Orex\ACL4SB\Calib\Digident.ini)"};
  IZRString OrexWindowPreset{seeded_key, "Orex Window Preset"};
  IZRString OrexImagePath{seeded_key, "Orex Image Path", (TempBaseFolder() / "TolvaneOrex").string()};
  IZRString KodakPOCWindowPreset{seeded_key, "Kodak POC Window Preset"};
  IZRString KodakPOCImageFolder{seeded_key, "Kodak POC Image Folder", "RTImages"};
  IZRString KodakPOCParameters{seeded_key, "Kodak POC Parameters", "1,2,%LASTNAME%,%FIRSTNAME%,%ID%,%BIRTHDATE%,%GENDER%,%ACCESSION%,-1,-1"};
  IZRString TeraReconAQAppFileName{seeded_key, "TeraRecon Aquarius App File", R"(C:\AQNetClient\AquariusNetViewer.exe)"};
  IZRString TeraReconAQHostName{seeded_key, "TeraRecon Aquarius Host Name"};
  IZRString MagViewServerIP{seeded_key, "MagView Workstation IP", "127.0.0.1"};
  IZRString VisageServerURL{seeded_key, "Visage Integration Server URL"};
  IZRString VisageAutoRetrieveServer{seeded_key, "Visage Integration Auto Retrieve Server"};
  IZRString OneViewWebrootURL{seeded_key, "GE OneView Webroot URL"};
  IZRString OneViewDSN{seeded_key, "GE OneView DSN"};
  IZRString MiradaXDPath{seeded_key, "MiradaXD Path", R"(C:\Program Files\Mirada Medical\Mirada XD\3.2\bin\xd.exe)"};
};
// clang-format on

}  // namespace station
