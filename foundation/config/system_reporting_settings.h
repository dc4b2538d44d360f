#pragma once

#include "foundation/config/config_section.h"

namespace station {

// Reports: writing, dictating and signing them.
// clang-format off
struct ReportingSettings : ConfigSection {
  using ConfigSection::ConfigSection;

  IZRBoolean DisplayTemplatesWithBookmark{station, "Display Templates With Prepopulated Bookmarks", true};
  IZRBoolean AutoBookmarkStudy{station, "Auto bookmark when study closed", true};
  IZRBoolean ShowWordCountToolBar{station, "Show Word Count ToolBar in MS Word Reports", true};
  IZRBoolean RemovePicsFromRTF{station, "Remove Pictures from RTF", true};
  IZRBoolean DictationWorkflowHasPriority{station, "Dictation Workflow Has Priority", true};
  IZRBoolean ArrangeAllWindowsForWordReport{station, "Arrange All Windows For Word Report", true};
  IZRBoolean EnableWordKeyboardHook{station, "Enable Word Keyboard Hook", true};
  IZRBoolean AutoLaunchDocumentsForReadingPhysicianOrTranscriptionist{station, "Auto Launch Documents Only for Reading Physician or Transcriptionist", true};
  IZRBoolean FitPageWidthForWordReport{station, "Fit Page Width For Word Report", true};
  IZRBoolean EnableQuorvelStructuredReport{station, "Enable Quorvel Structured Report", true};
  IZRBoolean ViewWordReportOnEditorAfterSave{station, "View WordReport On Editor After Save", true};
  IZRBoolean WordReportDefault{station, "Word Report is Default", false};
  IZRBoolean EnableMainMenuBar{station, "Enable Main Menu Toolbar in Documents Viewer", false};
  IZRBoolean AttachReportDefault{station, "Attach Report is Default", false};
  IZRBoolean AllowHtmlReportURLNavigation{station, "Allow Html Report URL Navigation", false};
  IZRBoolean RequireAutoFaxToPopulateFaxNumberBookmark{station, "Require auto fax to populate fax number bookmark", false};
  IZRBoolean WordReportsUseImagingFacilityTemplate{station, "Word Reports Use Imaging Facility Template", false};
  IZRBoolean DistributeWordDocumentsOnly{station, "Allow Distribution of Word Documents Only", false};
  IZRBoolean AutoHideReportNavigator{station, "Auto Hide Report Navigator", false};
  IZRInteger MaxTemplatesQueryRecords{station, "Max Number of Templates in Documents Viewer", 50, {1, 500}};
  IZRInteger DictationMaxVolumeLevelDisplayed{station, "Dictation: Max Volume Level Displayed", 275, {0, 300}};
  IZRInteger DocumentViewerRefreshInterval{station, "Document Viewer Refresh Interval", 30, {1, 3600}};
  IZRInteger ReportDistributionUponMergeDays{station, "Report Distribution upon Merge Days", 30, {0, 365}};
  IZRInteger MaxPendingPagesScanReport{station, "Max Pending Pages Scan Report", 500, {1}};
  IZRString TemplateLibraryPath{station, "Template Library Path", R"(C:\Program Files\Tolvane\TemplateLibrary)"};
  IZRString ReportTempDirectory{station, "Report Temp Directory", R"(c:\Program Files\tolvane\temp)"};
  IZRString GlobalFacilityTemplateName{station, "Global Facility Template Name"};
  IZRBoolean AutoLaunchDictationModule{user, "Auto Launch Dictation Module", true};
  IZRBoolean AutoLaunchDocumentsViewer{user, "Auto Launch Documents Viewer", true};
  IZRBoolean LinkReports{user, "Link Prior Reports with Study Images", true};
  IZRBoolean DocumentViewerSelectTheFirstPriorReport{user, "Document Viewer Select The First Prior Report", true};
  IZRBoolean AutoPlaybackDictation{user, "Auto Playback Dictation", false};
  IZRBoolean AutoLaunchDocumentsViewerForNewDocument{user, "Auto Launch Documents Viewer If No Documents Exist", false};
  IZRBoolean AutoCreateDocumentFromTemplate{user, "Auto Create Document From Best Matched Template", false};
  IZRBoolean AutoCreateDocumentFromOnlyTemplate{user, "Auto Create Document From Only Template", false};
  IZRBoolean ReportGotoNextStudySRMustPresent{user, "Report go to Next Study - Report Must Present", false};
  IZRBoolean DocumentViewerCaptureKeyboardInput{user, "Document Viewer Capture Keyboard Input", false};
  IZRBoolean AutoEditExistingReports{user, "Automatically Edit Existing Reports", false};
  IZRBoolean DocumentAutoHideReportNavigator{user, "Document Viewer Auto Hide Report Navigator", false};
  IZRInteger ReportCreationOption{user, "Report Create Option", 0, {0, 2}};
  IZRInteger DefaultImportTypeIndex{user, "Default Import Dialog Filter Index", 1, {1, 5}};
  IZRInteger MinVolumeLevel{user, "Minimum Volume Level", 1000, {0, 10000}};
  IZRInteger LastAttachedFileFilterIndex{user, "Last Attached File Filter Index", 1, {1, 5}};
  IZRInteger LastScanReportDPI{user, "Last Scanned Report DPI", 150, {50, 9000}};
  IZRInteger LastScanReportColor{user, "Last Scanned Report Color", 0, {0, 9}};
  IZRInteger NavigatorSizeOnReportViewer{user, "Navigator Size On Report Viewer", 272, {1, 50000}};
  IZRInteger EditorPositionOnReportViewer{user, "Editor Position On Report Viewer", 0, {0, 50000}};
  IZRInteger DocumentViewerSplitterOrientation{user, "Document Viewer Splitter Orientation", 3, {1, 3}};
  IZRInteger DocumentViewerEditorPosition{user, "Report Editor First", 1, {1, 2}};
  IZRString LastScanReportName{user, "Last Scanned Report Name", "SCANNED DOCUMENT"};
  IZRString LastScanReportType{user, "Last Scanned Report Type Name", "ADMIN"};
  IZRString LastScanStudyDocumentType{user, "Last Scanned Document Type Name", "ADMIN"};
  IZRString LastScanPatientDocumentType{user, "Last Scanned Patient Document Type Name"};
  IZRString LastAttachReportName{user, "Last Attached Report Name", "ATTACHMENT"};
  IZRString LastAttachReportType{user, "Last Attached Report Type Name", "ADMIN"};
  IZRString LastAttachStudyDocumentType{user, "Last Attached Document Type Name", "ADMIN"};
  IZRString LastAttachPatientDocumentType{user, "Last Attached Patient Document Type Name"};
  IZRString LastReportType{user, "Last Report Type Name", "DIAGNOSTIC REPORT"};
  IZRString LastStudyDocumentType{user, "Last Document Type Name", "ADMIN"};
  IZRString LastPatientDocumentType{user, "Last Patient Document Type Name", "PATIENT FORMS"};
  IZRBoolean WordLoadTwoInstancesWorkaround{machine_key, "Enable Word Load Two Instances Workaround", true};
  IZRBoolean WordTerminateProcessOnClose{seeded_key, "Terminate Word Process On Close", false};
  IZRInteger ResetAutoLaunchTimerInterval{seeded_key, "Reset Auto Launch Timer Interval", 2000, {0}};

  IZRBoolean RenderReportHeadings{station, "Render Report Headings", true};
  IZRBoolean ReportUseStudyUTCTime{station, "Report Use Study UTC Time", true};
  IZRBoolean ReportSignatureDateTimeIncludeTimeBiasedString{station, "Report Signature DateTime Include Time Biased String", false};
  IZRInteger SignReportProcessInterval{station, "Sign Report Process Interval (s)", 60, {1, 3600}};
  IZRInteger SignReportResetFailureInterval{station, "Sign Report Reset Failure Interval (min)", 5, {1, 1440}};
  IZRInteger SignReportDelayInterval{station, "Sign Report Delay Interval (min)", 1, {0, 1440}};
  IZRDouble DefaultPaperSizeWidth{station, "Default Paper Size Width (inches)", 8.5};
  IZRDouble DefaultPaperSizeHeight{station, "Default Paper Size Height (inches)", 11};
  IZRString SignReportString{station, "Report Signature when not signed", "Dictated but not read"};
  IZRString ReportSignatureFormat{station, "Report Signature Format", "Electronically Signed by %s at %s"};
  IZRString ReportAmendSignatureFormat{station, "Report Amend Signature Format", "Amended by %s at %s"};
  IZRString ReportAmendSignatureNonReadingPhysicianFormat{station, "Report Amend Signature Format Non-Reading Physician", "Amended by %s at %s"};
  IZRString ReportAmendBlockBeginFormat{station, "Report Addendum Block Begin Format", "Addendum Begin"};
  IZRString ReportAmendBlockEndFormat{station, "Report Addendum Block End Format", "Addendum End"};
  IZRString ReportAmendBlockBeginSignedFormat{station, "Report Addendum Block Begin Signed Format", "Addendum Signed by %s at %s"};
  IZRString ReportViewerNotice{station, "Report Viewer Notice"};
  IZRString ReportStudyDateTimeFormat{station, "Report Study Date and Time Format", "dd-MMM-yyyy hh:mm:ss AM/PM"};
  IZRString ReportStudyDateFormat{station, "Report Study Date Only Format", "dd-MMM-yyyy"};
  IZRString ReportDisplayNameFormat{station, "Report Display Name Format", "%FIRSTNAME% %LASTNAME%"};
  IZRString ChartScriptDateFormat{station, "Chart Script Date Format", "MM/DD/YYYY"};
  IZRString ChartScriptTimeFormat{station, "Chart Script Time Format", "hh mm a/p"};
  IZRString ChartScriptServiceDateTimeFormat{station, "Chart Script Service DateTime Format", "MM/DD/YYYY hh:mm"};
  IZRString ChartScriptRadiologyReportDocumentType{station, "Chart Script Radiology Report Document Type", "4X"};
  IZRString ChartScriptXMLTrIDFieldValue{station, "Chart Script TrID Field Value", "TLV"};
  IZRString DefaultReportHeadingText{station, "Default Report Heading Text", "Report"};
  IZRString DefaultTextReportHeader{station, "Default Text Report Header", "Report"};

  IZRBoolean MModalLogEncryptionDisabled{station, "MModal Log Encryption Disabled", true};
  IZRBoolean MModalEnableFixForInsertedTextNotAppearingInMSWord{station, "MModal Enable Fix For Inserted Text Not Appearing In MS Word", true};
  IZRInteger RemoveDragonNSTagsStatus{station, "Remove Dragon NaturallySpeaking Tags Status", 200, {0}};
  IZRString NextVariableMacroName{station, "Next Variable Macro Name", "FieldAdvance"};
  IZRString AcceptDefaultsMacroName{station, "Accept Defaults Macro Name", "AcceptDefaults"};
  IZRString PreviousVariableMacroName{station, "Previous Variable Macro Name", "FieldRevert"};
  IZRString MModalBaseEndPoint{station, "MModal Base EndPoint"};
  IZRString MModalCDSHome{station, "MModal CDS Home"};
  IZRBoolean MModalEnableVoiceCommands{user, "MModal Enable Voice Commands", true};
  IZRBoolean MModalEnableSignReportVoiceCommand{user, "MModal Enable Sign Report Command", true};
  IZRBoolean MModalAutoEnableDisableMic{user, "MModal Enable and Disable Mic Automatically", false};
  IZRBoolean MModalEnableAudioBeep{user, "MModal Enable Audio Beep when turning ON/OFF Recording", false};
  IZRString ReportVRCommandPrefix{user, "Voice Recognition Command Prefix", "Show"};
  IZRBoolean VREnableRefreshDocument{machine_key, "VR Enable Refresh Document", false};
  IZRBoolean VRToggleDocumentProtection{machine_key, "VR Toggle Document Protection", false};
  IZRInteger VRRefreshDocumentTimerInterval{machine_key, "VR Refresh Document Timer Interval", 10000, {0}};
  IZRBoolean MModalKillDragonProcesses{seeded_key, "Kill Dragon Medical Processes", true};
  IZRBoolean MModalEnabled{seeded_key, "MModal Enabled", false};
  IZRBoolean MModalPositionSaved{seeded_key, "MModal Position Saved", false};
  IZRInteger ActivateReportDragonTimerInterval{seeded_key, "Activate Report Dragon Timer Interval", 1000, {0}};
  IZRInteger RedrawReportVRTimerInterval{seeded_key, "Redraw Report VR Timer Interval", 5000, {0}};
  IZRInteger MModalLeftPosition{seeded_key, "MModal Left Position", 1};
  IZRInteger MModalTopPosition{seeded_key, "MModal Top Position", 1};
  IZRInteger MModalNumOfSpaces{seeded_key, "MModal Insert Spaces", 1, {1, 2}};
  IZRInteger MModalSleepTimeBeforeActivate{seeded_key, "MModal Sleep Time Before Activate", 2000, {1000, 30000}};
  IZRInteger VRActivationInterval{seeded_key, "VR Switch Timer Interval (ms)", 250, {1}};
};
// clang-format on

}  // namespace station
