#pragma once

#include "foundation/config/config_section.h"

namespace station {

// Images: showing them, having them at hand and putting them on discs.
// clang-format off
struct ViewingSettings : ConfigSection {
  using ConfigSection::ConfigSection;

  IZRBoolean SetNeighborLoadPriority{station, "Set Neighbor Load Priority", true};
  IZRBoolean SelectAllLinkedImagesOnStudyLinking{station, "Select All Linked Images For StudyLinking", true};
  IZRBoolean DisplayMeasurementByRealWorldValueMappingSeqWhenProbing{station, "Display Measurement by RealWorldValueMapping Seq When Probing", true};
  IZRBoolean FixNonLinearVOILUT{station, "Fix Invalid Non Linear VOI LUT Sequence", true};
  IZRBoolean ApplyUnsharpMaskToEntireImage{station, "Apply Unsharp Mask To Entire Image", true};
  IZRBoolean ApplyMammoEdgeDetection{station, "Apply Mammo Edge Detection", true};
  IZRBoolean AutoSwitchNormalModeWhenLoadingCompleted{station, "Auto Switch Normal Mode When Loading Completed", true};
  IZRBoolean AllowRemoteRendering{station, "Allow Remote Rendering", true};
  IZRBoolean ProcessMGSpecific{station, "Process MG specific for AutoWindow", false};
  IZRBoolean DisplayForProcessingImages{station, "Display FOR PROCESSING/RAW Images", false};
  IZRBoolean DisablePixelPadding{station, "Disable pixel padding value", false};
  IZRBoolean DrawTransparentR2Objects{station, "Draw Transparent R2 Objects", false};
  IZRBoolean PopulateEmptyViewboxesWhenResize{station, "Populate Empty Viewports When Resizing", false};
  IZRBoolean SplitUSImageIntoFrameset{station, "Split US images into separate Framesets", false};
  IZRBoolean ReconstructItemLinks{station, "Reconstruct ItemLinks when loading toolbar manager", false};
  IZRBoolean AllowCineSkipFrames{station, "Allow Cine Skip Frames", false};
  IZRBoolean DisplayThumbnailsForEachFrame{station, "Display Thumbnails For Each Frame", false};
  IZRBoolean SecondaryCaptureRetiredSOPClass{station, "Secondary Capture Retired SOP Class", false};
  IZRInteger MaxPSPerSeries{station, "Maximum Presentation State Per Series", 10, {5, 50}};
  IZRInteger MPRObliqueSliceTolerance{station, "MPR Oblique Slice Angle Tolerance", 10, {1, 20}};
  IZRInteger PlaneLinkingSliceAngleTolerance{station, "Plane Linking Slice Angle Tolerance", 50, {45, 90}};
  IZRInteger ScoutLinesSliceAngleTolerance{station, "Scout lines Slice Angle Tolerance", 30, {0, 90}};
  IZRInteger NeighborBoundary{station, "Neighbor Boundary Distance", 3, {1, 10}};
  IZRInteger MinNumberOfOutOfPhaseSlicesToSplit{station, "Minimum number of out of phase slices to split", 5, {1, 99999}};
  IZRInteger MaxNumberOfImagesAllowedImageLevelThumbnails{station, "Max Number of Series Images Allowed to have Image Level Thumbnails", 50, {1, 5000}};
  IZRInteger NumSimultaneousVideos{station, "Number of Simultaneous Videos that can be played", 4, {1, 128}};
  IZRString ModalitiesShowROIAnnotationByDefault{station, "Modalities Show ROI Annotation By Default", R"(US\CT\PT)"};
  IZRString ModalitiesShowPlumbLineTool{station, "Modalities Show Plumb Line Tool", R"(MR\CR\DX)"};
  IZRBoolean Mouse3DPointerDisplayRelatedSeries{user, "Display Releated Series On 3D Pointer Click", true};
  IZRBoolean DisplayMGViewsInAnatomicalPosition{user, "Display MG Views In Anatomical Position", false};
  IZRInteger LeftClickScrollSensitivity{user, "Left Click Scroll Sensitivity", 3, {1, 5}};
  IZRInteger ImageViewerDblClickSpeed{user, "Image Viewer Double Click Time Frame", 120, {1, 1000}};
  IZRInteger MinPixelValueEdgeDetection{machine_key, "Min Pixel Value for Edge Detection", 5, {1, 100}};
  IZRBoolean ShowProgressbar{seeded_key, "Show Loading Progressbar", false};
  IZRBoolean PrecreateTessInstance{seeded_key, "Pre-create Tessarondel Instance", false};
  IZRInteger MaxNumberStudyDesktop{seeded_key, "Max Number Study Desktop", 2, {1, 10}};

  IZRBoolean UsePrefSingleMonitorProtocolForUnmatchedStudy{station, "Use Preferred Single Monitor Protocol for Unmatched Study", true};
  IZRBoolean UseOldHPPrefMatching{station, "Use Old Hanging Protocols Preferred Matching Algorithm", true};
  IZRBoolean RefreshHPAsMonitorSwitch{station, "Refresh Hanging Protocol when monitor profile is changed", true};
  IZRBoolean DoDecimateWhenApplyingHP{station, "Decimate When Applying Hanging Protocol", true};
  IZRBoolean ExtendOpenedStudyWhenOpenInMonitor{station, "Extend Opened Study on Open in Monitor", true};
  IZRBoolean SaveMonDetailHPWhenSaveLayoutAsHP{station, "Save Monitor Detail When Save Layout as HP", true};
  IZRInteger DefaultHPQueryModel{station, "Default Hanging Protocol Relevant Prior Query Model", 9999999, {0}};
  IZRInteger MonitorResolutionForFormResize{station, "Max monitor resolution to disable Form Resizing", 2073600, {786432}};
  IZRInteger MonitorResDiffTolerance{station, "Mon Resolution Diff Tolerance Percent", 10, {0, 100}};
  IZRString StretchSerAcrossMonModalities{station, "Stretch Series Across All Monitors", "CR/DR/DX/US"};
  IZRBoolean UseHighestResMonitors{seeded_key, "Use HighRes Monitors", true};
  IZRBoolean EnableFormResizing{seeded_key, "Enable Resolution Scaling", true};
  IZRBoolean ForceAutoMonitorSetup{seeded_key, "Force Auto Monitor Setup Done", false};
  IZRBoolean AutoMonitorSetupDone{seeded_key, "Auto Monitor Setup Done", false};
  IZRInteger HPDropDownCount{seeded_key, "Hanging Protocol DropDown Count", 20, {8, 200}};
  IZRInteger NumMonitorsDetected{seeded_key, "Number of Monitors Detected", 1, {1, 20}};

  IZRBoolean PrefetchRelevantPriorsAnyTime{station, "Prefetch Relevant Priors Any Time", true};
  IZRBoolean PushToCacheUseCompression{station, "Push to Cache Use Compression", false};
  IZRBoolean UseDefaultCacheSettingsOnly{station, "Use Default Cache Settings Only", false};
  IZRBoolean DefaultCacheActiveAlways{station, "Default Cache Active Always", false};
  IZRInteger PushToCacheTimeout{station, "Push to Cache Timeout", 1440, {1}};
  IZRInteger RelevantPriorsFetchStartTime{station, "Relevant Priors Fetch Start Time", 60, {0, 1440}};
  IZRInteger RelevantPriorsFetchEndTime{station, "Relevant Priors Fetch End Time", 300, {0, 1200}};
  IZRInteger PushQueueCleanupMaxRecords{station, "PushQueue Cleanup Max Records Per Try", 500, {100}};
  IZRInteger PushQueueCleanupInterval{station, "PushQueue Cleanup Interval (s)", 60, {1, 1440}};
  IZRInteger MaxNumberOfProcessRelevantPriors{station, "Max Number of Process Relevant Priors", 100, {1, 10000}};
  IZRInteger MinGlobalMemorySizeToPrecreateTessInstance{station, "Min Global Memory to Precreate Tess Instance (M)", 3584, {512}};
  IZRBoolean PushStudyPriors{user, "Push Study Priors", true};
  IZRBoolean PushStudySameAsCurrent{user, "Push Study Same As Current", true};
  IZRBoolean PullStudyPriors{user, "Pull Study Priors", true};
  IZRBoolean PullStudySameAsCurrent{user, "Pull Study Same As Current", true};
  IZRInteger PushStudyPriorPriority{user, "Push Study Prior Priority", 20, {0}};
  IZRInteger PullStudyPriorPriority{user, "Pull Study Prior Priority", 20, {0}};
  IZRString LastStationPushed{user, "Last Station has been pushed to"};
  IZRString LastUserPushed{user, "Last User has been pushed to"};
  IZRString LastClientMachinePushed{user, "Last Client Machine has been pushed to"};
  IZRString LastTargetState{user, "Last Target State has been pushed to", "Station"};
  IZRInteger MinCacheFreeSpace{machine_key, "Minimum Cache Free Space", 1000, {200}};
  IZRInteger MaxPurgeObjects{machine_key, "Maximum Number of Cached Objects Purged in one iteration", 10000, {100, 500000}};
  IZRBoolean CacheActiveWhenTessActive{seeded_key, "Cache Active Only When Tess Active", false};
  IZRInteger CachePollingInterval{seeded_key, "Cache/Server Polling Interval", 60000, {10000, 1800000}};
  IZRInteger MinFreeMemory{seeded_key, "Minimum Free Memory Space To Load Image", 104857600, {0}};
  IZRInteger MaxProcessMemoryPercent{seeded_key, "Max Process Memory Percent", 35, {1, 100}};
  IZRInteger MinPixelDataMemoryPercent{seeded_key, "Min Pixel Data Memory Percent", 15, {1, 100}};

  IZRBoolean AlwaysBurnInPS{station, "CD Burn Always Burn In Presentation State", true};
  IZRBoolean UseSecondaryCaptureSOPClassWhenBurningHC{station, "Use Secondary Capture SOP Class when burning Hard Copies", false};
  IZRBoolean BurnInPS{user, "CD Burn BurnIn PS", true};
  IZRBoolean BurnSignedDiagSR{user, "CD Burn signed diagnostic SR", true};
  IZRBoolean BurnImage{user, "CD Burn Image", true};
  IZRBoolean BurnViewer{user, "CD Burn Viewer", true};
  IZRBoolean BurnHC{user, "CD Burn HC", false};
  IZRBoolean BurnSR{user, "CD Burn SR", false};
  IZRBoolean BurnAllDiagSR{user, "CD Burn all diagnostic SR", false};
  IZRBoolean BurnPS{user, "CD Burn PS", false};
  IZRBoolean BurnCAD{user, "CD Burn CAD", false};
  IZRInteger QuennicDrive{machine_key, "DICOM CD Drive Index", -1, {-1}};
  IZRInteger QuennicSpeed{machine_key, "DICOM CD Write Speed", 0, {0}};
  IZRBoolean CDExportUncompressed{seeded_key, "Burn Uncompressed DICOM Objects", true};
  IZRBoolean ExportUncompressedImage{seeded_key, "Export Uncompressed DICOM Objects", true};
  IZRInteger IMAPISpeed{seeded_key, "IMAPI Device Write Speed", 0, {0}};
  IZRString IMAPIDriveID{seeded_key, "IMAPI Drive ID"};
};
// clang-format on

}  // namespace station
