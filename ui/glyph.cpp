#include "ui/glyph.h"

#include <QFont>
#include <QFontMetrics>
#include <QGuiApplication>
#include <QPainter>
#include <QPalette>
#include <algorithm>
#include <cmath>

namespace station {

namespace {

constexpr int kCentered = Qt::AlignCenter | Qt::TextSingleLine;

// A program that has the icon font adds it with QFontDatabase::addApplicationFont. Without it,
// another font shows what it has of the characters.
QString IconFont() {
  static const QString family = [] {
    const QString name = "zriconfont";
    QFont::insertSubstitution(name, "DejaVu Sans");
    return name;
  }();
  return family;
}

// Of a button that has no tile.
QColor ButtonTextColor(bool is_enabled) {
  return QGuiApplication::palette().color(is_enabled ? QPalette::Active : QPalette::Disabled,
                                          QPalette::ButtonText);
}

}  // namespace

void TZRCanvasD2DLabel::Paint(QPainter& painter, const QRect& rect) const {
  constexpr double kShareOfHeight = 0.55;
  constexpr double kLeastSize = 7.5;  // 10 pixels, which can still be read
  const double fitting = std::nearbyint(kShareOfHeight * std::min(rect.width(), rect.height()));
  painter.save();
  if (DrawBackground && GetBitmapBackgroundColor() != clNone) {
    painter.fillRect(rect, ToQColor(GetBitmapBackgroundColor()));
  }
  painter.setFont(Font(std::max(FontSize > 0 ? FontSize : fitting, kLeastSize)));
  painter.setPen(ToQColor(GetActualFontColor()));
  painter.drawText(rect, kCentered, DisplayText);
  painter.restore();
}

QPixmap TZRCanvasD2DLabel::GenerateBitmap(int width, int height, bool transparent) const {
  QPixmap bitmap(width, height);
  bitmap.fill(Qt::transparent);
  QPainter painter(&bitmap);
  if (!transparent) {
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setBrush(ToQColor(GetBitmapBackgroundColor()));
    painter.setPen(Qt::NoPen);
    painter.drawRoundedRect(bitmap.rect(), 1.5, 1.5);
  }
  painter.setPen(transparent && FontColor == clDefault ? ButtonTextColor(Enabled)
                                                       : ToQColor(GetActualFontColor()));
  if (DisplayText.isEmpty()) {
    painter.setBrush(Qt::NoBrush);
    painter.setPen(QPen(painter.pen().color(), 2));
    painter.drawRect(bitmap.rect().adjusted(1, 1, -1, -1));
  } else {
    painter.setFont(Font(FittingFontSize(width, height)));
    painter.drawText(bitmap.rect(), kCentered, DisplayText);
  }
  return bitmap;
}

TColor TZRCanvasD2DLabel::GetActualFontColor() const {
  if (FontColor != clDefault && FontColor != clWindowText) return FontColor;
  return Enabled ? 0xFFFFFF : 0x808080;
}

TColor TZRCanvasD2DLabel::GetBitmapBackgroundColor() const {
  const auto is_default = [](TColor color) { return color == clBtnFace || color == clDefault; };
  if (!Enabled) return is_default(BackgroundColorDisabled) ? 0x363636 : BackgroundColorDisabled;
  if (BackgroundColor == clNone) return 0x808080;
  return is_default(BackgroundColor) ? 0x8C5800 : BackgroundColor;
}

QFont TZRCanvasD2DLabel::Font(double points) const {
  constexpr double kPixelsPerPoint = 96.0 / 72;
  QFont font(FontName.isEmpty() ? IconFont() : FontName);
  font.setPixelSize(std::max(1, static_cast<int>(points * kPixelsPerPoint)));
  return font;
}

// The largest of six sizes that leaves a quarter of the bitmap free.
double TZRCanvasD2DLabel::FittingFontSize(int width, int height) const {
  double points = 0;
  for (int tenths = 7; tenths >= 2; --tenths) {
    points = std::floor(height * tenths / 10.0);
    const QSize text = QFontMetrics(Font(points)).size(Qt::TextSingleLine, DisplayText);
    if (text.height() + height / 4 <= height && text.width() + width / 4 <= width) break;
  }
  return points;
}

}  // namespace station
