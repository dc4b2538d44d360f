#pragma once

#include <cstdint>
#include <deque>
#include <string>
#include <vector>

#include "foundation/config/config_section.h"
#include "platform/lock.h"

namespace station {

struct TMonitorPhysicalSize {
  std::int32_t DPI = 0;  // 0 while the size is not known.
  double WidthInches = 0;
  double HeightInches = 0;
};

// What is known of one monitor. Settings of the first are stored under the plain names, those of
// the others with their number behind.
struct TMonitorSetupRecord {
  TMonitorSetupRecord(SettingStore& store, const std::string& number)
      : Bounds(store, "Monitor Bounds" + number),
        Color(store, "Monitor Color" + number, true),
        Bits(store, "Monitor Bits" + number, 8, {1}),
        Gamma(store, "Monitor Gamma Setup" + number, 1),
        Brightness(store, "Monitor Brightness Setup" + number, 1),
        Contrast(store, "Monitor Contrast Setup" + number, 1),
        Width(store, "Monitor Width" + number),
        Height(store, "Monitor Height" + number),
        Palette(store, "Monitor Palette" + number) {}

  IZRRect Bounds;
  IZRBoolean Color;
  IZRInteger Bits;
  IZRDouble Gamma;
  IZRDouble Brightness;
  IZRDouble Contrast;
  IZRDouble Width;  // Millimetres, as Height.
  IZRDouble Height;
  IZRBoolean Palette;
};

// How images, annotations and windows are shown.
class TConfigDrawing : public ConfigSection {
 public:
  using ConfigSection::ConfigSection;

  // Takes the bounds of the monitors over, at start and whenever they change. Until then there are
  // none.
  void SetupMonitors(std::vector<TRect> monitors, bool is_remote_session);
  int MonitorCount() const;
  // Throws std::out_of_range. The record stays valid when monitors change.
  TMonitorSetupRecord& GetMonitorSetup(int index);

  // The size of a screen pixel in millimetres, which measurements on the screen rely on; 0 when
  // it is not known.
  double GetPixelSpacingX(int monitor) const;
  double GetPixelSpacingY(int monitor) const;

  // By monitor. Empty in a remote session, whose pixels aren't those of the monitors here.
  std::vector<TMonitorPhysicalSize> PhysicalSizes() const;

  // The kind of interpolation in use.
  IZRInteger& Interpolate() { return UseFastInterpolate ? FastInterpolate : SlowInterpolate; }
  bool UseFastInterpolate = false;

  // One for each of the two main windows.
  IZRRect FormPos[2]{{seeded_key, "Main Window Position"}, {seeded_key, "Main Window Position1"}};
  IZRString ExplorerStorage[2]{{seeded_key, "Patient Explorer Storage"},
                               {seeded_key, "Patient Explorer Storage1"}};
  IZRString DocumentViewerStorage[2]{{seeded_key, "Document Viewer Storage"},
                                     {seeded_key, "Document Viewer Storage1"}};
  IZRString GeneralSearchStorage[2]{{seeded_key, "General Search Storage"},
                                    {seeded_key, "General Search Storage1"}};

  // clang-format off
  IZRBoolean DisplayLastLevelAnyway{station, "Display the last level anyway", true};
  IZRBoolean EnableDetailedROIAnnotations{station, "Enable Detailed ROI Annotations", true};
  IZRBoolean GlobalShowSpineLabelingXMark{station, "Show marks on Spine Labeling globally", false};
  IZRBoolean GlobalShowSpineLabelingArrows{station, "Show arrows on Spine Labeling globally", false};
  IZRBoolean UseOldImageClipboardCopy{station, "Use Old Image Clipboard Copy", false};
  IZRBoolean DrawIndividualCalc{station, "Draw Individual Calcifications", false};
  IZRInteger SensitivityFactorDspAnno{station, "Annotation Levels Sensitivity Display Factor", 50, {1, 100}};
  IZRInteger ShutterDisplay{station, "Shutter Display Color", -1, {-1, 255}};
  IZRInteger ShutterReport{station, "Shutter Report Color", 255, {-1, 255}};
  IZRInteger ShutterDICOMPrint{station, "Shutter DICOM Print Color", -1, {-1, 255}};
  IZRInteger ShutterPrint{station, "Shutter Windows Print Color", 255, {-1, 255}};
  IZRInteger SeriesGlyphSize{station, "Series Popup Menu Glyph Size", 64, {32, 128}};
  IZRInteger SchedulerResourePerPage{station, "Scheduler resource per page", 4, {0, 100}};
  IZRInteger SchedulerTimeScale{station, "Scheduler time scale", 15, {5, 60}};
  IZRInteger MeasuringToolTolerance{station, "Measuring Tool Tolerance", 15, {1, 100}};
  IZRString SchedulerStartTime{station, "Worklist Default Start Time", "6:00 AM"};
  IZRString SchedulerEndTime{station, "Worklist Default End Time", "8:00 PM"};

  IZRBoolean DisplayOverlays{user, "Display Overlays", true};
  IZRBoolean ShowOverlaysWhenScrolling{user, "Show Overlays When Scrolling", true};
  IZRBoolean ShowScoutlinesWhenScrolling{user, "Show Scoutlines When Scrolling", true};
  IZRBoolean DisplayRuler{user, "Display Ruler", true};
  IZRBoolean DisplayTopLeftAnnotations{user, "Display Top Left Annotations", true};
  IZRBoolean DisplayAnnotations{user, "Display Annotations", true};
  IZRBoolean DisplayUserAnnotations{user, "Display User Annotations", true};
  IZRBoolean ShowScrollBar{user, "Show Viewer Scroll Bar", true};
  IZRBoolean PlayForward{user, "Play the last cine forward action", true};
  IZRBoolean LockToolbars{user, "Lock Toolbars", true};
  IZRBoolean WheelScrollByPage{user, "Mouse Wheel Scroll by Image Page", true};
  IZRBoolean AcceleratedDragScroll{user, "Accelerated Drag Scrolling", false};
  IZRBoolean AnnotationsPressed{user, "Annotations Button Pressed", false};
  IZRBoolean LockScale{user, "Lock Scale", false};
  IZRBoolean EnableWindowLevelROI{user, "Enable window level ROI", false};
  IZRBoolean OverrideGlobalSpineLabelingLook{user, "Override global Spine Labeling Look and Feel", false};
  IZRBoolean UserShowSpineLabelingXMark{user, "Show marks on Spine Labeling", false};
  IZRBoolean UserShowSpineLabelingArrows{user, "Show arrows on Spine Labeling", false};
  IZRBoolean AutoRearrangeImageThumbnails{user, "Auto Rearrange Image Thumbnails To Match Screen", false};
  IZRInteger BorderThickness{user, "Image Border Thickness", 4, {1, 10}};
  IZRInteger HorizMonitorToolMode{user, "Horizontal Monitor Toolbar Mode", 1, {0, 3}};
  IZRInteger AutoDuplicateBarsWidth{user, "Auto Duplicate Toolbar Form Width", 0, {0, 20000}};
  IZRInteger WindowSensitivity{user, "Window Sensitivity", 40, {1, 80}};
  IZRInteger DynamicZoomSensitivity{user, "Dynamic Zoom Sensitivity", 20, {1, 40}};
  IZRInteger SlowInterpolate{user, "Interpolation Type", 4, {1, 16}};
  IZRInteger FastInterpolate{user, "Fast Interpolation Type", 2, {1, 16}};
  IZRInteger CineSpeed{user, "Cine Speed", 2, {0, 4}};
  IZRInteger Behavior{user, "last time behavior used", 0, {0, 2}};
  IZRInteger ImageManipulationUndoMaxCount{user, "Image Manipulation Maximum Undo Count", 15, {10, 30}};
  IZRInteger InitCSpineDirection{user, "Init CSpine direction", -1, {-1, 1}};
  IZRInteger InitTSpineDirection{user, "Init TSpine direction", -1, {-1, 1}};
  IZRInteger InitLSpineDirection{user, "Init LSpine direction", 1, {-1, 1}};
  IZRDouble FontSizeMultiplier{user, "Font Size Multiplier", 1};
  IZRDouble SchedulerPercentOnWorklist{user, "Scheduler percentage on worklist", 70, {5, 95}};
  IZRString InitCSpineVertebraID{user, "Init CSpine vertebra ID", "C2"};
  IZRString InitTSpineVertebraID{user, "Init TSpine vertebra ID", "T1"};
  IZRString InitLSpineVertebraID{user, "Init LSpine vertebra ID", "S1"};
  IZRPoint WindowLevelBrightnessMoreDirection{user, "WindowLevel Brightness More Direction", {0, -1}};
  IZRPoint WindowLevelContrastMoreDirection{user, "WindowLevel Contrast More Direction", {1, 0}};

  IZRBoolean EnableThreadTimerScrolling{user_key, "Enable Thread Timer Image Scrolling", true};
  IZRMultiString ExplorerStudyGridLayout{user_key, "Patient Explorer Study Grid Layout"};

  IZRBoolean PatientExplorerDefaultDocked{seeded_key, "Patient Explorer Default Docked", true};
  IZRBoolean PatientExplorerDefaultShowVertical{seeded_key, "Patient Explorer Default Show Vertical", true};
  IZRBoolean EnableDarkTheme{seeded_key, "Enable Dark Theme", true};
  IZRBoolean DetachWorklist{seeded_key, "Detach Worklist from Main Window", false};
  IZRBoolean UseDirectX{seeded_key, "Use DirectX", false};
  IZRBoolean PatientExplorerForceUseDefaultPos{seeded_key, "Patient Explorer Override Current Position With Default Position", false};
  IZRBoolean PatientExplorerUseDefaultPos{seeded_key, "Patient Explorer Use Default Position", false};
  IZRBoolean DocumentViewerForceUseDefaultPos{seeded_key, "Document Viewer Override Current Position With Default Position", false};
  IZRBoolean DocumentViewerUseDefaultPos{seeded_key, "Document Viewer Use Default Position", false};
  IZRInteger FontSize{seeded_key, "Font Size", 8, {4, 64}};
  IZRInteger FontColor{seeded_key, "Font Color", 16777215};
  IZRInteger FontStyle{seeded_key, "Font Style", 0, {0, 255}};
  IZRInteger FontCharset{seeded_key, "Font Character Set", 0, {0, 255}};
  IZRInteger XIconSize{seeded_key, "Thumbnail Width", 64, {32, 128}};
  IZRInteger YIconSize{seeded_key, "Thumbnail Height", 64, {32, 128}};
  IZRInteger ViewboxBorderActiveColor{seeded_key, "Viewbox Border Active Color", 16777215};
  IZRInteger CustomToolbarGlyphSize{seeded_key, "Custom Toolbar Glyph Size", 24, {12, 128}};
  IZRInteger ImageThumbSize{seeded_key, "Image Thumbnail Size", 128, {32, 256}};
  IZRInteger PatientExplorerStudyGridWidth{seeded_key, "Patient Explorer Study Grid Width", 0, {0}};
  IZRInteger PatientExplorerDefaultWindowState{seeded_key, "Patient Explorer Default Window State", 0, {0}};
  IZRInteger DocumentViewerDefaultWindowState{seeded_key, "Document Viewer Default Window State", 0, {0}};
  IZRInteger SelectionBoxSizePercentageOnToolIcon{seeded_key, " SelectionBoxSizeTimesToolIcon", 60, {50, 100}};
  IZRInteger PDFRenderInitialDelay{seeded_key, "PDF Render Initial Delay (ms)", 3000, {300, 15000}};
  IZRString FontName{seeded_key, "Font Name", "Arial"};
  IZRRect PatientExplorerDefaultPos{seeded_key, "Patient Explorer Default Position"};
  IZRRect DocumentViewerDefaultPos{seeded_key, "Document Viewer Default Position"};
  // clang-format on

 private:
  double GetPixelSpacing(int monitor, const char* operation, std::int32_t (TRect::*pixels)() const,
                         IZRDouble TMonitorSetupRecord::*millimetres) const;

  mutable Mutex mutex_;
  std::vector<TRect> monitors_ GUARDED_BY(mutex_);
  bool is_remote_session_ GUARDED_BY(mutex_) = false;
  std::deque<TMonitorSetupRecord> setup_ GUARDED_BY(mutex_);  // Grows only.
};

}  // namespace station
