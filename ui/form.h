#pragma once

#include <QMainWindow>
#include <QPointer>
#include <QScreen>
#include <QTimer>
#include <chrono>
#include <memory>
#include <optional>
#include <string>

#include "ui/form_storage.h"
#include "ui/resizer.h"

namespace station {

class TZRBaseEventDispatcher;
class TZRForm;

// Where a form appears that has no stored place.
enum class TPosition { poDesigned, poMainFormCenter, poOwnerFormCenter, poScreenCenter };

enum class TZRFormMaxConstraint { zrfmNone, zrfmFormMonitor, zrfmLargestMonitor };

// To be set before the form is shown for the first time.
struct FormOptions {
  TPosition Position = TPosition::poDesigned;  // where move() has put it
  // poMainFormCenter means the monitor under the mouse pointer, as poScreenCenter always does. Only
  // for forms that don't remember their place.
  bool MouseOverMonitor = true;
  bool AutoMaximize = false;  // when it is higher than the monitor on which it is centered
  TZRFormMaxConstraint MaxConstraints = TZRFormMaxConstraint::zrfmNone;

  bool Animate = false;             // fades in, for a quarter of a second
  bool DoManualAlphaBlend = false;  // can't be seen before ShowOpaque

  bool AutoScaleOnMonitorMovement = false;  // when the density changes while it is open
  bool DisableFormBorderResizing = false;   // zooms only what is in it
  bool AllResizeFeaturesDisabled = false;   // doesn't zoom at all
  TFormResizer::LogicOverride OnResizeLogicOverride;
  std::function<void(double ZoomFactor)> OnAfterFormResize;

  bool DoFormPersistance = true;        // remembers its place
  bool UndockedPersistanceOnly = true;  // but leaves that to the form in which it is docked

  std::function<void()> OnLaunchHelp;  // for the help button beside the title
};

// Keeps a form from painting for as long as one of its locks lives.
using DrawingLock = std::shared_ptr<const void>;
// Lets go of a lock after a while.
void UnlockFormDrawing(DrawingLock lock, std::chrono::milliseconds delay);

// A window that remembers its place and follows the density of its monitor: it is laid out for 96
// DPI and zoomed from there. It may also be docked, that is, lie in another form as a widget.
class TZRForm : public QMainWindow, public IZRFormPersistance, public INoEasySize {
 public:
  explicit TZRForm(QWidget* owner = nullptr);
  ~TZRForm() override;

  FormOptions options;

  void setVisible(bool visible) override;
  void ShowWithoutActivate();
  void ShowOpaque();
  void BringToForeground();
  // Centers a form that has become too small on the monitor under the mouse pointer, in a larger
  // size.
  void ResetNormalPosition(int MinWidth, int MinHeight);
  bool IsDocked() const { return !isWindow(); }

  double ZoomFactor() const { return resizer_.ZoomFactor(); }
  // Returns the bounds with the size that the form would have at 96 DPI.
  QRect GetUnscaledBounds() const;
  // Zooms to the density of the monitor.
  void DoResize();

  [[nodiscard]] DrawingLock LockFormDrawing(bool LockParentForm);

  // Returns the name of the class, which all forms of a kind share.
  std::string GetStorageName() const override;
  std::string SaveAndWriteStorageJSONStr() const override;
  void ApplyStorageJSONStr(const std::string& text) override;

  virtual void InitializeEventDispatcher(TZRBaseEventDispatcher* dispatcher) {
    FEventDispatcher = dispatcher;
  }

 protected:
  // Sees each key before the control that has the focus, which gets it unless the event is
  // accepted. The main form then sees the keys that nothing took in another one, the first
  // argument.
  virtual void KeyDown(TZRForm&, QKeyEvent&) {}

  virtual bool AllowFormClose() { return true; }

  // Whether this form is where it was when it closed.
  bool IsPersistenceHandlerPositionValid() const { return is_place_restored_; }

  virtual std::unique_ptr<TZRFormStorage> CreateStorage() const;
  virtual void LoadFromStorage(const TZRFormStorage& storage);
  virtual void SaveToStorage(TZRFormStorage& storage) const;

  bool event(QEvent* event) override;
  bool eventFilter(QObject* watched, QEvent* event) override;
  void showEvent(QShowEvent* event) override;
  void closeEvent(QCloseEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;

  TZRBaseEventDispatcher* FEventDispatcher = nullptr;

 private:
  void PrepareFirstShow();
  void MoveToMonitorAt(QPoint point);
  QScreen& Monitor() const;
  std::optional<QRect> AreaToCenterIn() const;
  void CenterIn(const QRect& area);
  void ApplyMaxConstraints();
  void FollowDensity();
  void StartFadeIn();
  // Returns false when one of them stays open.
  bool CloseOwnForms();

  bool UsesPersistance() const;
  void LoadPersistance();
  void SavePersistance() const;
  void LoadBounds(const TZRFormStorage& storage);
  void PutAt(const QRect& bounds, Qt::WindowStates state);
  void RememberPlace();
  QRect NormalBounds() const;
  QRect FormerBounds() const;

  TFormResizer resizer_;
  int sized_for_dpi_ = 96;
  // Where it is to open. Until then, Qt has it on the monitor of its owner.
  QPointer<QScreen> first_monitor_;
  bool is_prepared_ = false;
  bool is_place_restored_ = false;
  // Where it was when it was last neither maximized nor in full screen. Qt doesn't always know.
  struct Place {
    QRect bounds;
    QPoint frame;  // left of and above the content
  };
  Place normal_place_;
  QTimer place_timer_;
  QRect closed_bounds_;
  QMetaObject::Connection density_;
  QTimer density_timer_;
  QTimer fade_timer_;
  int opacity_ = 255;
  std::weak_ptr<const void> drawing_lock_;
};

}  // namespace station
