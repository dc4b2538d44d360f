#pragma once

#include <QImage>
#include <QPushButton>
#include <QWidgetAction>
#include <functional>
#include <optional>
#include <variant>

#include "ui/glyph.h"
#include "ui/resizer.h"

namespace station {

// A picture of any size as the glyph of a toolbar button.
struct GlyphPicture {
  QImage AllSizesGlyph;
  TColor MetroColor = clNone;  // of a tile behind the picture
  bool InvertGlyph = false;
  int InvertLimit = 0;  // keeps inverted colors so far away from black and white; at most 100

  // Returns the picture in this width and in its own proportions.
  QPixmap Scaled(int width) const;
};

// What a button shows: a character of the icon font or a picture.
using ButtonGlyph = std::variant<TZRCanvasD2DLabel, GlyphPicture>;

// A large button for toolbars, which makes its icons in the sizes that it needs: large on the bar,
// small in menus. On the bar it grows with the form.
class TZRdxBarLargeGlyphButton : public QWidgetAction {
 public:
  explicit TZRdxBarLargeGlyphButton(QObject* owner = nullptr);

  void SetGlyph(ButtonGlyph glyph);
  // Edge of the large icon in pixels at 96 DPI; 32 at least.
  void SetIconSize(int IconSize);
  // A click anywhere opens the menu, not only one on its arrow.
  void SetDropDownOnClick(bool on);
  bool DropDownOnClick() const { return drops_down_on_click_; }

  // Returns the edge of the large icon as it is now.
  int IconSize() const;
  void Zoom(double factor);
  // Draws the icons anew, for another skin.
  void RegenerateGlyphs();

  // Called before and after a click on the bar runs the command.
  std::function<void()> OnBeforeClick;
  std::function<void()> OnAfterClick;

 protected:
  QWidget* createWidget(QWidget* parent) override;

 private:
  ButtonGlyph glyph_;
  int icon_size_ = 0;
  double zoom_factor_ = 1;
  bool drops_down_on_click_ = false;
};

// A push button that can show a character of the icon font and stay pressed.
class TZRcxButton : public QPushButton, public IEasySize {
 public:
  using QPushButton::QPushButton;

  void SetGlyph(const TZRCanvasD2DLabel& glyph);
  // Returns the edge of the icon in pixels: most of the shorter side, and at least 32 at 96 DPI.
  int GlyphSizeFor(QSize button) const;

  bool ResizeSelf(double ZoomFactor) override;

  // Shows the button pressed until it is set back.
  void SetDown(bool down);
  bool Down() const { return is_down_; }

 protected:
  void initStyleOption(QStyleOptionButton* option) const override;
  void paintEvent(QPaintEvent* event) override;
  void resizeEvent(QResizeEvent* event) override;
  void changeEvent(QEvent* event) override;

 private:
  void RegenerateButtonGlyph();
  int LeastGlyphSize() const;

  std::optional<TZRCanvasD2DLabel> glyph_;
  double zoom_factor_ = 1;
  bool is_down_ = false;
};

}  // namespace station
