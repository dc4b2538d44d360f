#include "ui/buttons.h"

#include <QEvent>
#include <QMenu>
#include <QPainter>
#include <QPointer>
#include <QStyleOptionButton>
#include <QStylePainter>
#include <algorithm>
#include <cmath>
#include <utility>

#include "ui/form.h"
#include "ui/tool_button.h"

namespace station {

namespace {

constexpr int kLeastIcon = 32;
constexpr int kMenuIcon = 16;

void Invert(QImage& image, int limit) {
  const int least = std::clamp(limit, 0, 100);
  const auto invert = [&](int value) { return std::clamp(255 - value, least, 255 - least); };
  for (int y = 0; y < image.height(); ++y) {
    auto* row = reinterpret_cast<QRgb*>(image.scanLine(y));
    std::transform(row, row + image.width(), row, [&](QRgb pixel) {
      return qRgba(invert(qRed(pixel)), invert(qGreen(pixel)), invert(qBlue(pixel)), qAlpha(pixel));
    });
  }
}

// Both as it is and disabled.
void AddTo(QIcon& icon, TZRCanvasD2DLabel glyph, int size, bool transparent) {
  for (const auto mode : {QIcon::Normal, QIcon::Disabled}) {
    glyph.Enabled = mode == QIcon::Normal;
    icon.addPixmap(glyph.GenerateBitmap(size, size, transparent), mode);
  }
}

// In dark colors, nobody sees the shade that styles give a button that stays pressed. A disabled
// one keeps it, since its gray text could hardly be read in another color.
void ShowPressed(QStyleOption& option) {
  if (!(option.state & QStyle::State_Enabled)) return;
  const QColor plain = option.palette.color(QPalette::Button);
  const QColor highlight = option.palette.color(QPalette::Highlight);
  option.palette.setColor(QPalette::Button, QColor((plain.red() + highlight.red()) / 2,
                                                   (plain.green() + highlight.green()) / 2,
                                                   (plain.blue() + highlight.blue()) / 2));
}

// The item on a bar.
class GlyphButtonControl : public ToolButton, public IEasySize {
 public:
  GlyphButtonControl(TZRdxBarLargeGlyphButton& item, QWidget* parent)
      : ToolButton(parent), item_(item) {
    setDefaultAction(&item);
    setToolButtonStyle(Qt::ToolButtonTextUnderIcon);
    setAutoRaise(true);
    Follow();
    connect(&item, &QAction::changed, this, [this] { Follow(); });
  }

  bool ResizeSelf(double ZoomFactor) override {
    item_.Zoom(ZoomFactor);
    return false;
  }

 protected:
  // Toolbars have all buttons show icons of one size.
  void initStyleOption(QStyleOptionToolButton* option) const override {
    QToolButton::initStyleOption(option);
    option->iconSize = iconSize();
    if (isChecked()) ShowPressed(*option);
  }

  void nextCheckState() override {
    const QPointer item = &item_;  // a click may close the form and delete this button
    if (item->OnBeforeClick) item->OnBeforeClick();
    if (item) item->trigger();
    if (item && item->OnAfterClick) item->OnAfterClick();
  }

  void changeEvent(QEvent* event) override {
    QToolButton::changeEvent(event);
    if (event->type() == QEvent::PaletteChange) item_.RegenerateGlyphs();
  }

 private:
  void Follow() {
    setIconSize({item_.IconSize(), item_.IconSize()});
    if (!item_.menu()) {
      setPopupMode(DelayedPopup);
    } else {
      setPopupMode(item_.DropDownOnClick() ? InstantPopup : MenuButtonPopup);
    }
  }

  TZRdxBarLargeGlyphButton& item_;
};

}  // namespace

QPixmap GlyphPicture::Scaled(int width) const {
  QImage image(AllSizesGlyph.size(), QImage::Format_ARGB32);
  image.fill(Qt::transparent);
  QPainter painter(&image);
  if (MetroColor != clNone) {
    painter.fillRect(image.rect().adjusted(2, 2, -2, -2), ToQColor(MetroColor));
  }
  painter.drawImage(image.rect(), AllSizesGlyph);  // whatever its pixel ratio
  painter.end();
  image = image.scaledToWidth(width, Qt::SmoothTransformation);
  image.convertTo(QImage::Format_ARGB32);
  if (InvertGlyph) Invert(image, InvertLimit);
  return QPixmap::fromImage(image);
}

TZRdxBarLargeGlyphButton::TZRdxBarLargeGlyphButton(QObject* owner) : QWidgetAction(owner) {
  RegenerateGlyphs();
}

void TZRdxBarLargeGlyphButton::SetGlyph(ButtonGlyph glyph) {
  glyph_ = std::move(glyph);
  RegenerateGlyphs();
}

void TZRdxBarLargeGlyphButton::SetIconSize(int IconSize) {
  icon_size_ = IconSize;
  RegenerateGlyphs();
}

void TZRdxBarLargeGlyphButton::SetDropDownOnClick(bool on) {
  drops_down_on_click_ = on;
  emit changed();
}

int TZRdxBarLargeGlyphButton::IconSize() const {
  const double zoomed = std::max(icon_size_, kLeastIcon) * zoom_factor_;
  return static_cast<int>(std::nearbyint(zoomed));
}

void TZRdxBarLargeGlyphButton::Zoom(double factor) {
  if (factor == zoom_factor_) return;
  zoom_factor_ = factor;
  RegenerateGlyphs();
}

void TZRdxBarLargeGlyphButton::RegenerateGlyphs() {
  const auto* picture = std::get_if<GlyphPicture>(&glyph_);
  if (picture && picture->AllSizesGlyph.isNull()) return emit changed();  // the old icons stay
  QIcon icon;
  for (const int size : {IconSize(), kMenuIcon}) {
    if (picture) {
      icon.addPixmap(picture->Scaled(size));
    } else {
      auto glyph = std::get<TZRCanvasD2DLabel>(glyph_);
      glyph.BackgroundColorDisabled = IsDarkSkinActive() ? 0x363636 : 0xC0C0C0;
      AddTo(icon, glyph, size, false);
    }
  }
  setIcon(icon);
}

QWidget* TZRdxBarLargeGlyphButton::createWidget(QWidget* parent) {
  if (qobject_cast<QMenu*>(parent)) return nullptr;  // an entry like the others
  if (const auto* form = dynamic_cast<const TZRForm*>(parent->parentWidget())) {
    Zoom(form->ZoomFactor());
  }
  return new GlyphButtonControl(*this, parent);
}

void TZRcxButton::SetGlyph(const TZRCanvasD2DLabel& glyph) {
  glyph_ = glyph;
  ResizeSelf(zoom_factor_);
}

bool TZRcxButton::ResizeSelf(double ZoomFactor) {
  zoom_factor_ = ZoomFactor;
  if (glyph_) setIconSize(QSize(1, 1) * LeastGlyphSize());
  RegenerateButtonGlyph();
  return false;
}

int TZRcxButton::GlyphSizeFor(QSize button) const {
  const double share = text().isEmpty() ? 0.8 : 0.7;
  const double size = std::min(button.width(), button.height()) * share;
  return std::max(LeastGlyphSize(), static_cast<int>(std::nearbyint(size)));
}

int TZRcxButton::LeastGlyphSize() const {
  return static_cast<int>(std::nearbyint(kLeastIcon * zoom_factor_));
}

void TZRcxButton::SetDown(bool down) {
  is_down_ = down;
  update();
}

void TZRcxButton::initStyleOption(QStyleOptionButton* option) const {
  QPushButton::initStyleOption(option);
  if (is_down_) {
    option->state |= QStyle::State_Sunken;
    option->state &= ~QStyle::State_Raised;
  }
  if (is_down_ || isChecked()) ShowPressed(*option);
}

// The icon follows the size of the button, which therefore can't ask for the size of the icon:
// iconSize() stays as it is.
void TZRcxButton::paintEvent(QPaintEvent* event) {
  if (!glyph_) return QPushButton::paintEvent(event);
  QStylePainter painter(this);
  QStyleOptionButton option;
  initStyleOption(&option);
  constexpr int kFrame = 2;
  const int room = std::min(width(), height()) - 2 * kFrame;
  option.iconSize = QSize(1, 1) * std::min(GlyphSizeFor(size()), room);
  painter.drawControl(QStyle::CE_PushButton, option);
}

void TZRcxButton::resizeEvent(QResizeEvent* event) {
  QPushButton::resizeEvent(event);
  RegenerateButtonGlyph();
}

void TZRcxButton::changeEvent(QEvent* event) {
  QPushButton::changeEvent(event);
  if (event->type() == QEvent::PaletteChange) RegenerateButtonGlyph();
}

void TZRcxButton::RegenerateButtonGlyph() {
  if (!glyph_) return;
  QIcon icon;
  AddTo(icon, *glyph_, GlyphSizeFor(size()), true);
  setIcon(icon);
}

}  // namespace station
