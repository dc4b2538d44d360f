#pragma once

#include <QIcon>
#include <QKeySequence>
#include <QPointer>
#include <QTabWidget>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "ui/form.h"

class QVBoxLayout;

namespace station {

// What a form may offer that lies in a sheet.
class IZRTabSheetForm {
 public:
  virtual ~IZRTabSheetForm() = default;
  // Whether the sheet is only hidden when the user closes it.
  virtual bool HideTabOnClose() { return false; }
  virtual void TabHiddenOnClose() {}
  // Another form takes its place, or the sheet goes away; the form is deleted next.
  virtual void FormReleasing() {}
  virtual void SheetShown() {}
  virtual void SheetHidden() {}
};

// A page with a form that fills it, and with small buttons at its right border.
class TZRcxTabSheet : public QWidget {
 public:
  explicit TZRcxTabSheet(QWidget* parent = nullptr);
  ~TZRcxTabSheet() override;

  // Shows this form in place of the one before, which it deletes.
  void SetForm(std::unique_ptr<TZRForm> form);
  TZRForm* Form() const { return form_; }

  // A button for each icon, from the bottom upward, in a strip of this width. They are zoomed when
  // they are there before the form around them is shown.
  void SetBorderButtons(int BorderRight, const std::vector<QIcon>& icons);
  std::function<void(int ButtonIndex)> OnBorderButtonClick;

 protected:
  void showEvent(QShowEvent* event) override;
  void hideEvent(QHideEvent* event) override;

 private:
  friend class TZRcxPageControl;
  IZRTabSheetForm* Offer() const;

  QPointer<TZRForm> form_;
  QWidget* border_ = nullptr;
};

// Pages with tabs. Their hints are those of the tabs, setTabToolTip.
class TZRcxPageControl : public QTabWidget {
 public:
  explicit TZRcxPageControl(QWidget* parent = nullptr);

  // Adds a page for the form, named after its title. A visible form becomes the current page.
  TZRcxTabSheet& DockForm(std::unique_ptr<TZRForm> form);

  // What the close button of a tab does: deletes the page, or hides it when its form wants that.
  void CloseTab(int index);

  // Called when the user drops a tab on another one, which moves neither. Without it, tabs move as
  // setMovable says.
  std::function<void(int AIndex, int ADestinationIndex)> OnDragDropTab;

 protected:
  bool eventFilter(QObject* watched, QEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;

 private:
  void PassOver(const std::function<void()>& select);
  void SelectByLetter(const QKeySequence& key);
  void SelectNeighborOf(int index);
  void HideClosedPage();

  struct Drag {
    int tab;
    QPoint start;
  };
  std::optional<Drag> drag_;
};

}  // namespace station
